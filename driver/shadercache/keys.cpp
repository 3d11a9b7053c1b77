#include "driver/shadercache/keys.h"

#include "driver/common/city_hash.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <stdexcept>

namespace ShaderCache {
namespace {

std::string ToHex(std::span<const uint8_t> bytes) {
    constexpr std::string_view kDigits = "0123456789abcdef";
    std::string text;
    text.reserve(bytes.size() * 2);
    for (const uint8_t byte : bytes) {
        text += kDigits[byte >> 4];
        text += kDigits[byte & 15];
    }
    return text;
}

// Each pair of digits becomes a byte, and so does a last single digit; the bytes behind them are 0.
template <size_t size>
std::array<uint8_t, size> FromHex(std::string_view text) {
    if (text.size() > size * 2) throw std::invalid_argument("too many digits for a hash");
    std::array<uint8_t, size> bytes{};
    for (size_t at = 0; at < text.size(); at += 2) {
        const std::string_view digits = text.substr(at, 2);
        const char* end = digits.data() + digits.size();
        const auto [stop, error] = std::from_chars(digits.data(), end, bytes[at / 2], 16);
        if (error != std::errc() || stop != end) throw std::invalid_argument("a hash has hexadecimal digits only");
    }
    return bytes;
}

}  // namespace

std::string Hash64::ToString() const {
    auto bytes = std::bit_cast<std::array<uint8_t, 8>>(value);
    std::ranges::reverse(bytes);
    return ToHex(bytes);
}

Hash64 Hash64::FromString(std::string_view text) {
    auto bytes = FromHex<8>(text);
    std::ranges::reverse(bytes);
    return {std::bit_cast<uint64_t>(bytes)};
}

Hash256::Hash256(const void* data, size_t size)
    : bytes(std::bit_cast<std::array<uint8_t, 32>>(CityHashCrc256(data, size))) {}

std::string Hash256::ToString() const {
    return ToHex(bytes);
}

Hash256 Hash256::FromString(std::string_view text) {
    Hash256 hash;
    hash.bytes = FromHex<32>(text);
    return hash;
}

Key::Key(const Hash256& hash) : hash64{CityHash64(hash.bytes.data(), hash.bytes.size())}, hash256(hash) {}

uint64_t DeviceIdentifier::ToNumber() const {
    uint64_t number = 0;
    std::memcpy(&number, this, sizeof *this);
    return number;
}

DeviceIdentifier DeviceIdentifier::FromNumber(uint64_t number) {
    return *ReadRecord<DeviceIdentifier>(BytesOf(number));
}

std::string DeviceIdentifier::ToString() const {
    char text[80];
    std::snprintf(text, sizeof text, "DeviceId=%04X_DeviceRevisionId=%04X_DevicePciAddr=%u.%u.%u", deviceId, revisionId,
                  address.bus, address.device, address.function);
    return text;
}

}  // namespace ShaderCache
