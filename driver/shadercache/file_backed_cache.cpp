#include "driver/shadercache/file_backed_cache.h"

#include "driver/shadercache/cache_folder.h"

#include <utility>

namespace ShaderCache {

ShaderCacheFileBacked::ShaderCacheFileBacked(const DeviceIdentifier& device, const ShaderCacheSettings& settings)
    : header_{.device = device, .buildStamp = BuildStampWith(settings.compilerBuild)},
      settings_(settings),
      statistics_(settings.statistics),
      policy_(MakeEvictionPolicy(settings.eviction)) {}

ShaderCacheFileBacked::~ShaderCacheFileBacked() {
    // The next run wants to know what this one used and evicted, after what is still queued.
    Attempt([this] {
        if (!queue_.IsWorking()) return MarkForUpdate();
        queue_.Add([this] { return MarkForUpdate(); });
        return true;
    });
}

bool ShaderCacheFileBacked::Open(const std::u16string& folder, const std::u16string& fileName) {
    constexpr size_t kLongestPath = 260;
    const std::u16string path = folder + u'\\' + fileName;
    if (path.size() > kLongestPath || platform::CreateFolder(folder) != 0) return false;
    usable_ = Attempt([&] {
        file_ = std::make_unique<CacheFile>(path);
        regions_.emplace(*file_);
        return PruneCacheFolder(folder);
    });
    if (usable_) {
        Attempt([&] {  // when others keep the file for long, the first store reads it
            const CacheFileLock lock(*file_);
            Refresh();
            return true;
        });
    }
    return true;
}

std::future<bool> ShaderCacheFileBacked::Queue(CommandQueue::Command command) try {
    return queue_.Add(std::move(command));
} catch (const std::exception&) {
    return ReadyFuture(false);
}

bool ShaderCacheFileBacked::Find(const Key& key, Buffer& shader) {
    const Stopwatch watch;
    std::shared_ptr<const StoredShader> stored;
    {
        const std::scoped_lock lock(mapMutex_);
        if (const auto found = entries_.find(key); found != entries_.end()) stored = found->second.shader;
    }
    const bool hit = stored && stored->Unpack(shader);
    if (stored && !hit) {  // damaged: its place is free for others
        const std::scoped_lock lock(mapMutex_);
        const auto found = entries_.find(key);
        if (found != entries_.end() && found->second.shader == stored) Evict(found);
    }
    statistics_.RecordFind(watch.ElapsedMicroseconds(), hit);
    return hit;
}

bool ShaderCacheFileBacked::MarkForEviction(const Key& key) {
    const Stopwatch watch;
    const std::scoped_lock lock(mapMutex_);
    if (const auto found = entries_.find(key); found != entries_.end()) Evict(found);
    statistics_.RecordStage1Eviction(watch.ElapsedMicroseconds(), key);
    return true;
}

bool ShaderCacheFileBacked::QueueForUpdate(const Key& key) {
    const std::scoped_lock lock(mapMutex_);
    policy_->Touch(key);
    return true;
}

bool ShaderCacheFileBacked::MarkForUpdate() {
    {
        const std::scoped_lock lock(mapMutex_);
        if (!usable_ || !policy_->HasPendingWork()) return true;
    }
    const CacheFileLock fileLock(*file_);
    Refresh();
    WriteChanges();
    return true;
}

// Brings marks and uses into the entries' headers.
void ShaderCacheFileBacked::WriteChanges() {
    std::vector<HeaderChange> changes;
    {
        const std::scoped_lock lock(mapMutex_);
        if (policy_->HasPendingWork()) changes = policy_->PendingChanges(entries_);
    }
    for (const HeaderChange& change : changes) {
        if (change.lastUse)
            regions_->MarkUsed(change.offset, *change.lastUse);
        else
            regions_->MarkFree(change.offset);
    }
    const std::scoped_lock lock(mapMutex_);
    policy_->Written(changes);
}

// --- storing -----------------------------------------------------------------------------------------------------

bool ShaderCacheFileBacked::Store(const Key& key, const Buffer& shader) {
    const Stopwatch watch;
    const bool stored = Attempt([&] { return StoreInFile(key, shader); });
    statistics_.RecordStore(watch.ElapsedMicroseconds(), stored);
    return stored;
}

bool ShaderCacheFileBacked::StoreInFile(const Key& key, const Buffer& shader) {
    if (!IsAvailable() || shader.GetSize() == 0 || shader.GetSize() > kLargestShader) return false;
    const bool raw = settings_.store == ShaderCacheSettings::Store::Raw;
    if (!raw && Knows(key)) return false;
    const auto stored = std::make_shared<const StoredShader>(
        StoredShader::Pack(shader, raw ? ShaderHeader::kRaw : ShaderHeader::kCompressed));
    if (settings_.store == ShaderCacheSettings::Store::MemoryOnly) {
        const std::scoped_lock lock(mapMutex_);
        return Remember(key, {{}, stored});
    }

    const CacheFileLock fileLock(*file_);
    Refresh();
    if (raw) BringUpToDate(key, stored);
    if (Knows(key)) return false;
    FileRegion place;
    const bool written = Attempt([&] {
        WriteChanges();  // no shader that this run needs is evicted, nor an evicted one found beside what replaces it
        uint32_t lastUse = 0;
        place = FindPlace(key, *stored, lastUse);
        if (place.offset != 0) WriteEntry(key, stored, place, lastUse);
        return place.offset != 0;
    });
    if (written) {
        statistics_.RecordBlob(key, stored->size, stored->payload.GetSize(), stored->PaddingIn(place));
    } else {  // this process can still find it
        const std::scoped_lock lock(mapMutex_);
        Remember(key, {{}, stored});
    }
    return written;
}

// A raw store of a shader that is there replaces it where it stands, if it is as large. One that the file didn't take
// gets another chance.
void ShaderCacheFileBacked::BringUpToDate(const Key& key, const std::shared_ptr<const StoredShader>& shader) {
    FileRegion place;
    {
        const std::scoped_lock lock(mapMutex_);
        const auto known = entries_.find(key);
        if (known == entries_.end() || known->second.shader->size != shader->size) return;
        place = known->second.region;
        if (place.offset == 0) return Forget(known);
        if (place.recordSize < shader->RecordSize()) return;
        Forget(known);
        Remember(key, {place, shader});
    }
    WriteEntry(key, shader, place, regions_->HeaderAt(place.offset).lastUse);
}

// Where the file takes a new shader; nowhere when it is full.
FileRegion ShaderCacheFileBacked::FindPlace(const Key& key, const StoredShader& shader, uint32_t& lastUse) {
    constexpr uint64_t kHeaders = sizeof(ShaderHeader) + sizeof(CompressedRecord);
    const uint64_t end = regions_->End();
    const uint64_t most = settings_.maximumCacheSize;
    const auto budget = static_cast<uint32_t>(end + kHeaders < most ? most - end - kHeaders : 0);
    uint32_t size = shader.payload.GetSize();
    const std::scoped_lock lock(mapMutex_);
    if (shader.kind == ShaderHeader::kCompressed) {
        if (const auto space = policy_->FindSpace(key, size, budget)) {
            if (space->evicted) {
                if (const auto victim = entries_.find(*space->evicted); victim != entries_.end()) Forget(victim);
            }
            lastUse = space->lastUse;
            return space->region;
        }
    }
    if (size > budget) {
        full_ = !policy_->CanEvict();
        return {};
    }
    return {end, shader.RecordSize() + size - shader.payload.GetSize()};
}

// The record comes first and its header last. Whoever is interrupted leaves an end that the next one cuts off, or a
// free region.
void ShaderCacheFileBacked::WriteEntry(const Key& key, const std::shared_ptr<const StoredShader>& shader,
                                       const FileRegion& region, uint32_t lastUse) {
    const bool isAppended = region.offset == regions_->End();
    try {
        if (!isAppended) regions_->MarkFree(region.offset);
        file_->Write(region.offset + sizeof(ShaderHeader), shader->RecordFor(region).Bytes());
        regions_->WriteHeader(region.offset, shader->HeaderFor(key, region, lastUse));
        const std::scoped_lock lock(mapMutex_);
        if (isAppended) policy_->AddEntry(key, region, lastUse);
        Remember(key, {region, shader});
    } catch (const std::exception&) {
        file_->ForgetState();
        {
            const std::scoped_lock lock(mapMutex_);
            isAppended ? policy_->Forget(region) : policy_->MarkForEviction(region);
        }
        if (isAppended) {
            regions_->Forget(region.offset);
            file_->SetSize(region.offset);
            file_->RememberState();  // a full disk has changed nothing
        }
        throw;
    }
}

// --- what this process knows ---------------------------------------------------------------------------------------

bool ShaderCacheFileBacked::Knows(const Key& key) {
    const std::scoped_lock lock(mapMutex_);
    return entries_.contains(key);
}

// Entries of the file always have room, since the file has the same limit; others only while they do.
bool ShaderCacheFileBacked::Remember(const Key& key, const LoadedEntry& entry) {
    const uint32_t size = entry.shader->payload.GetSize();
    if (entry.region.offset == 0 && heldBytes_ + size > settings_.maximumCacheSize) return false;
    const bool isNew = entries_.emplace(key, entry).second;
    if (isNew) heldBytes_ += size;
    return isNew;
}

void ShaderCacheFileBacked::Evict(EntryMap::iterator entry) {
    const FileRegion region = entry->second.region;
    Forget(entry);
    policy_->MarkForEviction(region);
}

void ShaderCacheFileBacked::Forget(EntryMap::iterator entry) {
    heldBytes_ -= entry->second.shader->payload.GetSize();
    entries_.erase(entry);
}

}  // namespace ShaderCache
