/*
 * Turns shaders into records of the cache file and back. Pack compresses on request and takes a
 * hash of the original bytes; HeaderFor and RecordFor lay the result out for a given region;
 * Unpack reverses this and compares the hash before it hands anything out. The header check and
 * the build stamp decide whether a file fits this driver at all.
 */
#include "driver/shadercache/cache_format.h"

#include "driver/common/hash.h"

#include <zlib.h>

#include <algorithm>
#include <string_view>

namespace ShaderCache {
namespace {

// Works in a buffer of the worst-case size, then copies to an exact one, because the payload's
// buffer size is what the record states. Level 1 is zlib's fastest.
Buffer Compress(std::span<const std::byte> data) {
    uLongf size = compressBound(static_cast<uLong>(data.size()));
    Buffer bound(static_cast<uint32_t>(size));
    const int result = compress2(static_cast<Bytef*>(bound.GetData()), &size,
                                 reinterpret_cast<const Bytef*>(data.data()), static_cast<uLong>(data.size()), 1);
    if (result != Z_OK) throw std::runtime_error("Failed to compress.");
    Buffer compressed(static_cast<uint32_t>(size));
    std::ranges::copy(bound.Bytes().first(size), compressed.Bytes().begin());
    return compressed;
}

bool Uncompress(const Buffer& compressed, std::span<std::byte> data) {
    auto size = static_cast<uLongf>(data.size());
    auto consumed = static_cast<uLong>(compressed.GetSize());
    const int result = uncompress2(reinterpret_cast<Bytef*>(data.data()), &size,
                                   static_cast<const Bytef*>(compressed.GetData()), &consumed);
    // The stream must end properly, fill the output exactly and use up the whole payload;
    // left-over bytes on either side count as damage.
    return result == Z_OK && size == data.size() && consumed == compressed.GetSize();
}

}  // namespace

BuildStamp BuildStampWith(uint64_t compilerBuild) {
    constexpr std::string_view kDigits = "0123456789abcdef";
    BuildStamp stamp = kBuildStamp;
    for (char& digit : stamp) {
        // Each digit is combined with the lowest four bits left of the number: '5' with 0x13 gives
        // 5 ^ 3 = 6, and the next digit meets 1. A zero leaves the stamp as it is.
        digit = kDigits[(kDigits.find(digit) ^ compilerBuild) % kDigits.size()];
        compilerBuild /= kDigits.size();
    }
    return stamp;
}

bool CacheFileHeader::IsValid(const CacheFileHeader& opener, bool checkBuildStamp) const {
    return magic == opener.magic && device == opener.device && (!checkBuildStamp || buildStamp == opener.buildStamp);
}

uint64_t BlobCheckHash(std::span<const std::byte> shader) {
    return HashDwordsIn(shader);
}

StoredShader StoredShader::Pack(const Buffer& shader, uint8_t kind) {
    return {kind, shader.GetSize(), BlobCheckHash(shader.Bytes()),
            kind == ShaderHeader::kCompressed ? Compress(shader.Bytes()) : shader};
}

bool StoredShader::Unpack(Buffer& shader) const {
    // The size may come from a damaged file, so it is checked before memory is taken for it.
    if (size == 0 || size > kLargestShader) return false;
    Buffer unpacked = kind == ShaderHeader::kRaw ? payload : Buffer(size);
    if (kind == ShaderHeader::kCompressed && !Uncompress(payload, unpacked.Bytes())) return false;
    if (BlobCheckHash(unpacked.Bytes()) != checkHash) return false;
    // Assigned last, so the caller's buffer is untouched when the answer is false.
    shader = std::move(unpacked);
    return true;
}

uint32_t StoredShader::RecordSize() const {
    // A payload of 100 bytes makes a record of 112 compressed, with three numbers ahead of it, or
    // 108 raw, with two.
    const size_t prefix = kind == ShaderHeader::kCompressed ? sizeof(CompressedRecord) : sizeof(RawRecord);
    return static_cast<uint32_t>(prefix + payload.GetSize());
}

ShaderHeader StoredShader::HeaderFor(const Key& key, const FileRegion& region, uint32_t lastUse) const {
    return {.key = key,
            .lastUse = lastUse,
            .recordSize = region.recordSize,
            .kind = kind,
            .compressedSize = kind == ShaderHeader::kCompressed ? payload.GetSize() : 0,
            .flags = 0,
            .checkHash = checkHash};
}

Buffer StoredShader::RecordFor(const FileRegion& region) const {
    // The region must be at least RecordSize() long, as the subtraction is unsigned. A compressed
    // payload of 100 bytes in a region of 200 leaves 88.
    const uint32_t padding = PaddingIn(region);
    Buffer record(region.recordSize);
    auto rest = record.Bytes();
    const auto put = [&rest](std::span<const std::byte> bytes) {
        std::ranges::copy(bytes, rest.begin());
        rest = rest.subspan(bytes.size());
    };
    if (kind == ShaderHeader::kCompressed) {
        put(BytesOf(CompressedRecord{size, padding, payload.GetSize()}));
    } else {
        put(BytesOf(RawRecord{padding, payload.GetSize()}));
    }
    put(payload.Bytes());
    // By now `rest` is just the padding. Buffer doesn't clear its memory, so without this stray
    // heap contents would reach the file.
    std::ranges::fill(rest, std::byte{});
    return record;
}

}  // namespace ShaderCache
