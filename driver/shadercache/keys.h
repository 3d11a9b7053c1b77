// The names of shaders and devices. They lie in memory as they lie in files: little-endian, without gaps.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>

namespace ShaderCache {

template <class Record>
std::span<const std::byte> BytesOf(const Record& record) {
    static_assert(std::is_trivially_copyable_v<Record>);
    return std::as_bytes(std::span(&record, 1));
}

// Reads a record from the beginning of the bytes; nothing when they are too few.
template <class Record>
std::optional<Record> ReadRecord(std::span<const std::byte> bytes) {
    static_assert(std::is_trivially_copyable_v<Record>);
    if (bytes.size() < sizeof(Record)) return std::nullopt;
    Record record;
    std::memcpy(&record, bytes.data(), sizeof record);
    return record;
}

// Texts are lower-case hexadecimal. A text that is none, or is too long, throws std::invalid_argument.

struct Hash64 {
    uint64_t value = 0;

    std::string ToString() const;  // the most significant byte first
    static Hash64 FromString(std::string_view text);
    friend auto operator<=>(const Hash64&, const Hash64&) = default;
};

struct Hash256 {
    std::array<uint8_t, 32> bytes{};

    Hash256() = default;
    Hash256(const void* data, size_t size);

    std::string ToString() const;  // byte 0 first
    static Hash256 FromString(std::string_view text);
    friend auto operator<=>(const Hash256&, const Hash256&) = default;
};

// What a shader is found by: the hash of all that went into compiling it. The default is the empty key, which no
// bytes have.
struct Key {
    Hash64 hash64;  // of the 256 bits
    Hash256 hash256;

    Key() = default;
    Key(const void* data, size_t size) : Key(Hash256(data, size)) {}
    explicit Key(const Hash256& hash);

    std::string ToString() const { return hash256.ToString(); }
    static Key FromString(std::string_view text) { return Key(Hash256::FromString(text)); }
    friend bool operator==(const Key&, const Key&) = default;
};
static_assert(sizeof(Key) == 40);

struct HashOfKey {
    size_t operator()(const Key& key) const { return static_cast<size_t>(key.hash64.value); }
};

struct PciBusAddress {
    uint8_t bus = 0, device = 0, function = 0;

    friend bool operator==(const PciBusAddress&, const PciBusAddress&) = default;
};

#pragma pack(push, 1)
struct DeviceIdentifier {
    uint16_t deviceId = 0;
    uint16_t revisionId = 0;
    PciBusAddress address;

    // The same as a number, by which devices are in the order of their addresses.
    uint64_t ToNumber() const;
    static DeviceIdentifier FromNumber(uint64_t number);

    std::string ToString() const;
    friend bool operator==(const DeviceIdentifier&, const DeviceIdentifier&) = default;
    friend auto operator<=>(const DeviceIdentifier& a, const DeviceIdentifier& b) {
        return a.ToNumber() <=> b.ToNumber();
    }
};
#pragma pack(pop)
static_assert(sizeof(DeviceIdentifier) == 7);

}  // namespace ShaderCache
