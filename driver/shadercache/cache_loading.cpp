// Reading a cache file, which may be damaged in any way, and repairing it.
#include "driver/shadercache/file_backed_cache.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace ShaderCache {
namespace {

using Corrupted = ShaderCacheFileBackedCorruptedCacheFileException;

// What stands before the payload of an entry.
struct EntryHead {
    ShaderHeader header;
    uint32_t uncompressedSize = 0;
    uint32_t payloadSize = 0;
    uint64_t payloadOffset = 0;
};

// No length is believed before it fits what it lies in.
EntryHead ReadHead(const CacheFile& file, uint64_t offset, uint64_t fileSize) {
    std::array<std::byte, sizeof(ShaderHeader) + sizeof(CompressedRecord)> bytes{};
    const uint64_t left = fileSize - offset;
    if (left <= sizeof(ShaderHeader)) throw Corrupted("Shader header or shader blob corrupted!");
    file.Read(offset, std::span(bytes).first(static_cast<size_t>(std::min<uint64_t>(left, bytes.size()))));

    EntryHead head{.header = *ReadRecord<ShaderHeader>(bytes)};
    const uint64_t recordSize = head.header.recordSize;
    const bool recordFits = recordSize <= std::min<uint64_t>(left - sizeof(ShaderHeader), kLargestRecord);
    // The record of a free region means nothing: somebody may have been interrupted while writing a new one.
    if (recordFits && (head.header.flags & ShaderHeader::kFree) != 0) return head;

    const auto locatePayload = [&](size_t prefixSize, uint32_t padding, uint32_t size, const char* damage) {
        if (!recordFits || prefixSize + uint64_t{size} + padding != recordSize) throw Corrupted(damage);
        head.payloadSize = size;
        head.payloadOffset = offset + sizeof(ShaderHeader) + prefixSize;
    };
    const auto record = std::span(bytes).subspan(sizeof(ShaderHeader));
    if (head.header.kind == ShaderHeader::kCompressed) {
        const auto [uncompressedSize, padding, size] = *ReadRecord<CompressedRecord>(record);
        locatePayload(sizeof(CompressedRecord), padding, size, "Compressed buffer corrupted!");
        head.uncompressedSize = uncompressedSize;
    } else if (head.header.kind == ShaderHeader::kRaw) {
        const auto [padding, size] = *ReadRecord<RawRecord>(record);
        locatePayload(sizeof(RawRecord), padding, size, "Raw buffer corrupted!");
        head.uncompressedSize = size;
    } else {
        throw Corrupted("Shader header or shader blob corrupted!");
    }
    return head;
}

}  // namespace

// The regions of a file, up to its end or to where it is damaged.
struct ShaderCacheFileBacked::Scan {
    struct Entry {
        Key key;
        uint32_t lastUse;
        LoadedEntry loaded;
    };
    std::vector<Entry> entries;
    std::vector<FileRegion> freeRegions;
    uint64_t end = sizeof(CacheFileHeader);
};

// Brings what this process knows in line with the file, which it has locked.
void ShaderCacheFileBacked::Refresh() {
    if (file_->IsUnchanged()) return;
    uint64_t size = file_->GetSize();
    if (size > settings_.maximumCacheSize) {
        usable_ = false;
        throw ShaderCacheFileBackedException("Size of the file exceeds maximum size of cache file.");
    }
    CacheFileHeader header;
    if (size >= sizeof header) file_->Read(0, std::as_writable_bytes(std::span(&header, 1)));
    if (size < sizeof header || !header.IsValid(device_, settings_.checkBuildStamp)) {
        ResetFile();
        size = sizeof header;
    }
    Scan scan;
    try {
        ReadEntries(size, scan);
    } catch (const Corrupted&) {
        file_->SetSize(scan.end);  // what stands before is intact; behind, nothing can be told apart
    }
    Adopt(scan);
    file_->RememberState();
}

void ShaderCacheFileBacked::ResetFile() {
    file_->SetSize(0);
    file_->Write(0, BytesOf(CacheFileHeader{.device = device_}));
    const std::scoped_lock lock(mapMutex_);
    for (auto& [key, entry] : entries_) entry.region = {};
}

void ShaderCacheFileBacked::ReadEntries(uint64_t fileSize, Scan& scan) {
    while (scan.end < fileSize) {
        const EntryHead head = ReadHead(*file_, scan.end, fileSize);
        const ShaderHeader& header = head.header;
        const FileRegion region{scan.end, header.recordSize};
        if ((header.flags & ShaderHeader::kFree) != 0) {
            scan.freeRegions.push_back(region);
        } else {
            const Key key = header.key;
            auto shader = KnownShader(key, region, header.checkHash);
            if (!shader) {
                Buffer payload(head.payloadSize);
                file_->Read(head.payloadOffset, payload.Bytes());
                shader = std::make_shared<const StoredShader>(
                    StoredShader{header.kind, head.uncompressedSize, header.checkHash, std::move(payload)});
            }
            scan.entries.push_back({key, header.lastUse, {region, std::move(shader)}});
        }
        scan.end = region.End();
    }
}

// A shader that stands where it stood needs no reading.
std::shared_ptr<const StoredShader> ShaderCacheFileBacked::KnownShader(const Key& key, const FileRegion& region,
                                                                       uint64_t checkHash) {
    const std::scoped_lock lock(mapMutex_);
    const auto known = entries_.find(key);
    if (known == entries_.end() || known->second.region != region) return nullptr;
    return known->second.shader->checkHash == checkHash ? known->second.shader : nullptr;
}

void ShaderCacheFileBacked::Adopt(const Scan& scan) {
    EntryMap before;
    const std::scoped_lock lock(mapMutex_);
    before.swap(entries_);
    entries_.reserve(scan.entries.size());
    heldBytes_ = 0;
    const Evictions evicted = policy_->Clear();
    for (const FileRegion& region : scan.freeRegions) policy_->AddFreeRegion(region);
    for (const Scan::Entry& entry : scan.entries) {
        policy_->AddEntry(entry.key, entry.loaded.region, entry.lastUse);
        // Of two entries with one key the later one counts.
        if (const auto earlier = entries_.find(entry.key); earlier != entries_.end()) Evict(earlier);
        Remember(entry.key, entry.loaded);
        // What another process has used or stored there since is not what was evicted.
        const auto was = evicted.find(entry.loaded.region.offset);
        if (was != evicted.end() && was->second.key == entry.key && was->second.lastUse == entry.lastUse) {
            Evict(entries_.find(entry.key));
        }
    }
    for (const auto& [key, entry] : before) {
        if (entry.region.offset == 0) Remember(key, entry);
    }
}

void ShaderCacheFileBacked::LoadCacheFile(const std::u16string& path) {
    file_ = std::make_unique<CacheFile>(path);
    usable_ = true;
    const CacheFileLock lock(*file_);
    const uint64_t size = file_->GetSize();
    if (size > settings_.maximumCacheSize) {
        throw ShaderCacheFileBackedException("Size of the file exceeds maximum size of cache file.");
    }
    if (size == 0) throw ShaderCacheFileBackedException("Failed deserializing.");
    if (size < sizeof(CacheFileHeader)) throw Corrupted("Cache file header corrupted!");
    Scan scan;
    ReadEntries(size, scan);
    Adopt(scan);
    file_->RememberState();
    const std::scoped_lock mapLock(mapMutex_);
    loaded_.clear();
    for (const auto& [key, entry] : entries_) loaded_.emplace_back(key, entry.shader);
    nextLoaded_ = 0;
}

bool ShaderCacheFileBacked::NextEntry(Key& key, Buffer& shader) {
    const std::scoped_lock lock(mapMutex_);
    while (nextLoaded_ < loaded_.size()) {
        const auto& [nextKey, stored] = loaded_[nextLoaded_++];
        key = nextKey;
        if (stored->Unpack(shader)) return true;
    }
    nextLoaded_ = 0;
    return false;
}

}  // namespace ShaderCache
