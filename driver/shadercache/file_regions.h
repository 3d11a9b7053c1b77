// The entries and free regions of a cache file, in their order, each with the header that this process last saw or
// wrote there. After other processes have written, only what differs has to be taken over.
#pragma once

#include "driver/shadercache/cache_file.h"
#include "driver/shadercache/cache_format.h"

#include <cstddef>
#include <cstdint>
#include <string>
#include <vector>

namespace ShaderCache {

struct KnownRegion {
    uint64_t offset = 0;
    ShaderHeader header;

    FileRegion Place() const { return {offset, header.recordSize}; }
    bool IsFree() const { return (header.flags & ShaderHeader::kFree) != 0; }
};

// A region that others have changed, and where the payload of its shader lies.
struct ChangedRegion : KnownRegion {
    uint32_t uncompressedSize = 0;
    uint32_t payloadSize = 0;
    uint64_t payloadOffset = 0;
};

// Everything happens under the file's lock.
class FileRegions {
public:
    explicit FileRegions(CacheFile& file) : file_(file) {}

    struct Changes {
        std::vector<KnownRegion> gone;
        std::vector<ChangedRegion> found;
        std::string damage;       // what is wrong with the file, if anything is
        uint64_t intactSize = 0;  // up to the damage: behind it, nothing can be told apart
    };
    // Looks at the whole file, whose size is given. When it can't be read, the next look finds the same changes.
    Changes Refresh(uint64_t fileSize);

    const ShaderHeader& HeaderAt(uint64_t offset) const { return Find(offset)->header; }
    uint64_t End() const { return regions_.empty() ? sizeof(CacheFileHeader) : regions_.back().Place().End(); }

    // For whoever couldn't take a region over: the next look finds it again.
    void Forget(uint64_t offset);

    // These write to the file.
    void WriteHeader(uint64_t offset, const ShaderHeader& header);
    void MarkFree(uint64_t offset);
    void MarkUsed(uint64_t offset, uint32_t lastUse);

private:
    bool Knows(std::vector<KnownRegion>::const_iterator place, uint64_t offset) const {
        return place != regions_.cend() && place->offset == offset;
    }
    std::vector<KnownRegion>::const_iterator Find(uint64_t offset) const;
    void Remember(uint64_t offset, const ShaderHeader& header);

    CacheFile& file_;
    std::vector<KnownRegion> regions_;
};

}  // namespace ShaderCache
