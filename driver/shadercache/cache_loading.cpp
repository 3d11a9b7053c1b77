// Reading a cache file, which may be damaged in any way, and repairing it.
#include "driver/shadercache/file_backed_cache.h"

#include <utility>
#include <vector>

namespace ShaderCache {
// Brings what this process knows in line with the file, which it has locked.
void ShaderCacheFileBacked::Refresh() {
    uint64_t size = file_->GetSize();
    // Both must match, the write time and the length; otherwise the regions are read again.
    if (file_->IsUnchanged() && size == regions_->End()) return;
    if (size > settings_.maximumCacheSize) {
        usable_ = false;
        throw ShaderCacheFileBackedException("Size of the file exceeds maximum size of cache file.");
    }
    CacheFileHeader header;
    if (size >= sizeof header) file_->Read(0, std::as_writable_bytes(std::span(&header, 1)));
    // A file just created has no bytes and takes this way too: the reset gives it its header.
    if (size < sizeof header || !header.IsValid(header_, settings_.checkBuildStamp)) {
        ResetFile();
        size = sizeof header;
    }
    const FileRegions::Changes changes = regions_->Refresh(size);
    // The damaged end is cut off before the intact regions are adopted.
    if (!changes.damage.empty()) file_->SetSize(changes.intactSize);
    Adopt(changes);
    // Comes last, so that a throw above doesn't mark this state as known. It also lets the lock's
    // destructor accept its own new stamp as known if this process writes.
    file_->RememberState();
}

void ShaderCacheFileBacked::ResetFile() {
    file_->SetSize(0);
    file_->Write(0, BytesOf(header_));
    const std::scoped_lock lock(mapMutex_);
    // The shaders stay in memory; an empty region says that they no longer have a place in the
    // file.
    for (auto& [key, entry] : entries_) entry.region = {};
}

// Null when the disk doesn't give it.
std::shared_ptr<const StoredShader> ShaderCacheFileBacked::ReadShader(const ChangedRegion& region) try {
    const ShaderHeader& header = region.header;
    {
        // Its use may be all that has changed.
        const std::scoped_lock lock(mapMutex_);
        const auto known = entries_.find(header.key);
        // The same place and the same check hash mean that the payload in memory still fits, which
        // saves reading it again.
        if (known != entries_.end() && known->second.region == region.Place() &&
            known->second.shader->checkHash == header.checkHash) {
            return known->second.shader;
        }
    }
    Buffer payload(region.payloadSize);
    file_->Read(region.payloadOffset, payload.Bytes());
    // The payload is taken as read. Whether it is intact shows in Unpack, when somebody asks for
    // the shader.
    return std::make_shared<const StoredShader>(
        StoredShader{header.kind, region.uncompressedSize, header.checkHash, std::move(payload)});
} catch (const CacheFileReadFailedException&) {
    return nullptr;
}

void ShaderCacheFileBacked::Forget(const KnownRegion& region) {
    policy_->Forget(region.Place());
    const auto entry = entries_.find(region.header.key);
    // The key may have moved meanwhile: if its entry now points to offset 500, forgetting the
    // region at 26 must not drop it. Callers hold mapMutex_.
    if (entry != entries_.end() && entry->second.region == region.Place()) Forget(entry);
}

void ShaderCacheFileBacked::Take(const ChangedRegion& region, std::shared_ptr<const StoredShader> shader) {
    if (region.IsFree()) return policy_->AddFreeRegion(region.Place());
    // Of two entries with one key the later one counts, and both before one that the file hadn't taken.
    const Key key = region.header.key;
    if (const auto earlier = entries_.find(key); earlier != entries_.end()) Evict(earlier);
    policy_->AddEntry(key, region.Place(), region.header.lastUse);
    // A shader that couldn't be read is left out of the map, but the policy knows its region and
    // can give the space to another.
    if (shader) Remember(key, {region.Place(), std::move(shader)});
}

// Without heap for all of it, none counts as known.
void ShaderCacheFileBacked::Adopt(const FileRegions::Changes& changes) try {
    std::vector<std::shared_ptr<const StoredShader>> shaders;
    shaders.reserve(changes.found.size());
    // All reading is done before the lock below, since ReadShader takes mapMutex_ itself and those
    // who need the map shouldn't wait for the disk.
    for (const ChangedRegion& region : changes.found) shaders.push_back(region.IsFree() ? nullptr : ReadShader(region));

    const std::scoped_lock lock(mapMutex_);
    // What is gone goes first; the other way round, a place in both lists would lose its new
    // entry.
    for (const KnownRegion& region : changes.gone) Forget(region);
    for (size_t i = 0; i < changes.found.size(); ++i) Take(changes.found[i], std::move(shaders[i]));
} catch (...) {
    // The locals of a function's try block are destroyed before its handler runs, so the mutex is
    // free again even if the throw came while it was held.
    const std::scoped_lock lock(mapMutex_);
    for (const KnownRegion& region : changes.gone) Forget(region);
    for (const KnownRegion& region : changes.found) {
        Forget(region);
        // Forgotten here as well, so that these regions don't pass for known at the next refresh.
        regions_->Forget(region.offset);
    }
    throw;
}

void ShaderCacheFileBacked::LoadCacheFile(const std::u16string& path) {
    // Opened for reading only: damage ends in an exception here, where Refresh would cut the file.
    file_ = std::make_unique<CacheFile>(path, platform::Access::Read);
    regions_.emplace(*file_);
    const CacheFileLock lock(*file_);
    const uint64_t size = file_->GetSize();
    if (size > settings_.maximumCacheSize) {
        throw ShaderCacheFileBackedException("Size of the file exceeds maximum size of cache file.");
    }
    if (size == 0) throw ShaderCacheFileBackedException("Failed deserializing.");
    if (size < sizeof(CacheFileHeader))
        throw ShaderCacheFileBackedCorruptedCacheFileException("Cache file header corrupted!");
    const FileRegions::Changes changes = regions_->Refresh(size);
    if (!changes.damage.empty()) throw ShaderCacheFileBackedCorruptedCacheFileException(changes.damage);
    Adopt(changes);
    const std::scoped_lock mapLock(mapMutex_);
    loaded_.clear();
    // A snapshot for NextEntry. The shared pointers keep the shaders alive even if the map drops
    // them during the walk.
    for (const auto& [key, entry] : entries_) loaded_.emplace_back(key, entry.shader);
    nextLoaded_ = 0;
}

bool ShaderCacheFileBacked::NextEntry(Key& key, Buffer& shader) {
    const std::scoped_lock lock(mapMutex_);
    while (nextLoaded_ < loaded_.size()) {
        const auto& [nextKey, stored] = loaded_[nextLoaded_++];
        key = nextKey;
        // Damaged shaders are passed over. `key` is already overwritten by then, so it means
        // something only when the answer is true.
        if (stored->Unpack(shader)) return true;
    }
    // False ends one pass; the next call starts again from the first entry.
    nextLoaded_ = 0;
    return false;
}

}  // namespace ShaderCache
