#include "driver/shadercache/file_regions.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <span>
#include <utility>

namespace ShaderCache {
namespace {

using Corrupted = ShaderCacheFileBackedCorruptedCacheFileException;

// Headers are small and many, so they are read with what lies around them.
class HeaderReader {
public:
    HeaderReader(const CacheFile& file, uint64_t fileSize) : file_(file), fileSize_(fileSize) {}

    // As many bytes as the file still has there, up to those of a header and what begins a record.
    std::span<const std::byte> At(uint64_t offset) {
        const auto size = static_cast<size_t>(std::min<uint64_t>(fileSize_ - offset, kHeadBytes));
        if (offset < begin_ || offset + size > begin_ + block_.size()) Load(offset);
        return std::span(block_).subspan(static_cast<size_t>(offset - begin_), size);
    }

private:
    static constexpr size_t kHeadBytes = sizeof(ShaderHeader) + sizeof(CompressedRecord);
    static constexpr uint64_t kBlockBytes = 64 << 10;

    void Load(uint64_t offset) {
        block_.resize(static_cast<size_t>(std::min(fileSize_ - offset, kBlockBytes)));
        file_.Read(offset, block_);
        begin_ = offset;
    }

    const CacheFile& file_;
    const uint64_t fileSize_;
    uint64_t begin_ = 0;
    std::vector<std::byte> block_;
};

bool IsUnchanged(const KnownRegion& known, std::span<const std::byte> bytes, uint64_t fileSize) {
    return known.Place().End() <= fileSize && std::memcmp(&known.header, bytes.data(), sizeof known.header) == 0;
}

// No length is believed before it fits what it lies in.
ChangedRegion Locate(std::span<const std::byte> bytes, uint64_t offset, uint64_t fileSize) {
    const uint64_t left = fileSize - offset;
    if (left <= sizeof(ShaderHeader)) throw Corrupted("Shader header or shader blob corrupted!");
    ChangedRegion region{{offset, *ReadRecord<ShaderHeader>(bytes)}};
    const uint64_t recordSize = region.header.recordSize;
    const bool recordFits = recordSize <= std::min<uint64_t>(left - sizeof(ShaderHeader), kLargestRecord);
    // The record of a free region means nothing: somebody may have been interrupted while writing a new one.
    if (recordFits && region.IsFree()) return region;

    const auto locatePayload = [&](size_t prefixSize, uint32_t padding, uint32_t size, const char* damage) {
        if (!recordFits || prefixSize + uint64_t{size} + padding != recordSize) throw Corrupted(damage);
        region.payloadSize = size;
        region.payloadOffset = offset + sizeof(ShaderHeader) + prefixSize;
    };
    std::array<std::byte, sizeof(CompressedRecord)> record{};  // zeros where the file ends
    std::ranges::copy(bytes.subspan(sizeof(ShaderHeader)), record.begin());
    if (region.header.kind == ShaderHeader::kCompressed) {
        const auto [uncompressedSize, padding, size] = *ReadRecord<CompressedRecord>(record);
        locatePayload(sizeof(CompressedRecord), padding, size, "Compressed buffer corrupted!");
        region.uncompressedSize = uncompressedSize;
    } else if (region.header.kind == ShaderHeader::kRaw) {
        const auto [padding, size] = *ReadRecord<RawRecord>(record);
        locatePayload(sizeof(RawRecord), padding, size, "Raw buffer corrupted!");
        region.uncompressedSize = size;
    } else {
        throw Corrupted("Shader header or shader blob corrupted!");
    }
    return region;
}

}  // namespace

FileRegions::Changes FileRegions::Refresh(uint64_t fileSize) {
    Changes changes;
    std::vector<KnownRegion> regions;
    regions.reserve(regions_.size());
    HeaderReader reader(file_, fileSize);
    auto known = regions_.cbegin();
    uint64_t end = sizeof(CacheFileHeader);
    try {
        while (end < fileSize) {
            const std::span<const std::byte> bytes = reader.At(end);
            while (known != regions_.cend() && known->offset < end) changes.gone.push_back(*known++);
            if (known != regions_.cend() && known->offset == end && IsUnchanged(*known, bytes, fileSize)) {
                regions.push_back(*known++);
            } else {
                changes.found.push_back(Locate(bytes, end, fileSize));
                regions.push_back(changes.found.back());
            }
            end = regions.back().Place().End();
        }
    } catch (const Corrupted& damage) {
        changes.damage = damage.what();
    }
    changes.gone.insert(changes.gone.end(), known, regions_.cend());
    changes.intactSize = end;
    regions_ = std::move(regions);
    return changes;
}

std::vector<KnownRegion>::const_iterator FileRegions::Find(uint64_t offset) const {
    return std::ranges::lower_bound(regions_, offset, {}, &KnownRegion::offset);
}

void FileRegions::Forget(uint64_t offset) {
    if (const auto place = Find(offset); Knows(place, offset)) regions_.erase(place);
}

void FileRegions::Remember(uint64_t offset, const ShaderHeader& header) {
    const auto place = regions_.begin() + (Find(offset) - regions_.cbegin());
    if (Knows(place, offset)) {
        place->header = header;
    } else {
        regions_.insert(place, {offset, header});
    }
}

void FileRegions::WriteHeader(uint64_t offset, const ShaderHeader& header) {
    file_.Write(offset, BytesOf(header));
    Remember(offset, header);
}

void FileRegions::MarkFree(uint64_t offset) {
    file_.Write(offset + offsetof(ShaderHeader, flags), BytesOf(ShaderHeader::kFree));
    ShaderHeader header = HeaderAt(offset);
    header.flags = ShaderHeader::kFree;
    Remember(offset, header);
}

void FileRegions::MarkUsed(uint64_t offset, uint32_t lastUse) {
    file_.Write(offset + offsetof(ShaderHeader, lastUse), BytesOf(lastUse));
    ShaderHeader header = HeaderAt(offset);
    header.lastUse = lastUse;
    Remember(offset, header);
}

}  // namespace ShaderCache
