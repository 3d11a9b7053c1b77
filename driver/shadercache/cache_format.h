// The cache file: a header, then entries back to back, each a header and the record of a shader. A region once laid out
// keeps its size; later entries reuse it and fill what they leave over with zeros.
#pragma once

#include "driver/shadercache/buffer.h"
#include "driver/shadercache/keys.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <stdexcept>
#include <unordered_map>

namespace ShaderCache {

struct ShaderCacheFileBackedException : std::runtime_error {
    using runtime_error::runtime_error;
};
struct ShaderCacheFileBackedCorruptedCacheFileException : ShaderCacheFileBackedException {
    using ShaderCacheFileBackedException::ShaderCacheFileBackedException;
};

// Names the build that wrote a file, in hexadecimal digits: another one may make other kernels of the same shaders. The
// build makes it from the driver's sources. The compiler library, which can be replaced by itself, changes it as well.
using BuildStamp = std::array<char, 15>;
extern const BuildStamp kBuildStamp;
BuildStamp BuildStampWith(uint64_t compilerBuild);

// No shader is larger, stored or read back: a length in a damaged file can ask for this much and no more.
inline constexpr uint32_t kLargestShader = 64 << 20;
inline constexpr uint32_t kLargestRecord = kLargestShader + (1 << 20);  // compression can make a shader larger

#pragma pack(push, 1)

struct CacheFileHeader {
    std::array<char, 4> magic = {'K', 'V', 'S', 'C'};
    DeviceIdentifier device;
    BuildStamp buildStamp = kBuildStamp;

    bool IsValid(const CacheFileHeader& opener, bool checkBuildStamp) const;
};

struct ShaderHeader {
    static constexpr uint8_t kRaw = 0, kCompressed = 1;
    static constexpr uint8_t kFree = 1;

    Key key;
    uint32_t lastUse = 0;     // larger is later; 0: not since it was stored
    uint32_t recordSize = 0;  // of what follows this header
    uint8_t kind = kCompressed;
    uint32_t compressedSize = 0;  // 0 for a raw record
    uint8_t flags = 0;
    uint64_t checkHash = 0;  // of the shader's own bytes
};

// What a record begins with; the payload follows, then the padding.
struct RawRecord {
    uint32_t padding, size;
};
struct CompressedRecord {
    uint32_t uncompressedSize, padding, size;
};

#pragma pack(pop)

static_assert(sizeof(CacheFileHeader) == 26);
static_assert(sizeof(ShaderHeader) == 62 && offsetof(ShaderHeader, lastUse) == 40 &&
              offsetof(ShaderHeader, flags) == 53);

// The place of an entry in the file.
struct FileRegion {
    uint64_t offset = 0;  // of its header; 0: nowhere, since a file header stands there
    uint32_t recordSize = 0;

    uint64_t End() const { return offset + sizeof(ShaderHeader) + recordSize; }
    // The largest compressed payload that it takes.
    uint32_t Room() const { return recordSize < sizeof(CompressedRecord) ? 0 : recordSize - sizeof(CompressedRecord); }
    friend bool operator==(const FileRegion&, const FileRegion&) = default;
};

uint64_t BlobCheckHash(std::span<const std::byte> shader);

// A shader as the file holds it, and as it stays in memory: only those that are asked for are uncompressed.
struct StoredShader {
    uint8_t kind = ShaderHeader::kCompressed;
    uint32_t size = 0;
    uint64_t checkHash = 0;
    Buffer payload;

    static StoredShader Pack(const Buffer& shader, uint8_t kind);
    bool Unpack(Buffer& shader) const;  // false: it is damaged

    uint32_t RecordSize() const;  // without padding
    uint32_t PaddingIn(const FileRegion& region) const { return region.recordSize - RecordSize(); }
    ShaderHeader HeaderFor(const Key& key, const FileRegion& region, uint32_t lastUse) const;
    Buffer RecordFor(const FileRegion& region) const;
};

struct LoadedEntry {
    FileRegion region;  // without an offset it is in memory only
    std::shared_ptr<const StoredShader> shader;
};
using EntryMap = std::unordered_map<Key, LoadedEntry, HashOfKey>;

}  // namespace ShaderCache
