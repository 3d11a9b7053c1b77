// One cache: the shaders of one file, which other processes read and write as well.
//
// Two locks keep it in order, always taken in this order: the file's, which orders processes, and the map's, which
// guards what this process knows. Lookups need the second alone, so nobody reads or writes the file while he holds it.
// Whoever has taken the file looks first whether another process has written it, and then reads it anew.
#pragma once

#include "driver/shadercache/cache_file.h"
#include "driver/shadercache/cache_format.h"
#include "driver/shadercache/command_queue.h"
#include "driver/shadercache/eviction_policies.h"
#include "driver/shadercache/file_regions.h"
#include "driver/shadercache/shader_cache.h"
#include "driver/shadercache/statistics.h"

#include <atomic>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace ShaderCache {

class ShaderCacheFileBacked {
public:
    ShaderCacheFileBacked(const DeviceIdentifier& device, const ShaderCacheSettings& settings);
    ~ShaderCacheFileBacked();

    // False when there can't be a file. A file that can't be used is no failure, but nothing is found or stored then.
    bool Open(const std::u16string& folder, const std::u16string& fileName);

    bool IsAvailable() const { return usable_ && !full_; }
    bool Find(const Key& key, Buffer& shader);
    bool Store(const Key& key, const Buffer& shader);  // false also for a key that is there already
    bool MarkForEviction(const Key& key);
    bool MarkForUpdate();
    bool QueueForUpdate(const Key& key);

    // Runs one of the above on the cache's own thread.
    std::future<bool> Queue(CommandQueue::Command command);

    CacheCounters Statistics() const { return statistics_.Snapshot(); }

    // For tools that look into any cache file, and for tests. Unlike `Open` these change nothing in it, and throw when
    // it is damaged.
    void LoadCacheFile(const std::u16string& path);
    bool NextEntry(Key& key, Buffer& shader);  // false once after the last one, then from the first again

private:
    bool StoreInFile(const Key& key, const Buffer& shader);
    void WriteChanges();
    void BringUpToDate(const Key& key, const std::shared_ptr<const StoredShader>& shader);
    FileRegion FindPlace(const Key& key, const StoredShader& shader, uint32_t& lastUse);
    void WriteEntry(const Key& key, const std::shared_ptr<const StoredShader>& shader, const FileRegion& region,
                    uint32_t lastUse);

    void Refresh();
    void ResetFile();
    std::shared_ptr<const StoredShader> ReadShader(const ChangedRegion& region);
    void Adopt(const FileRegions::Changes& changes);

    bool Knows(const Key& key);
    // The map's lock is held for these.
    void Take(const ChangedRegion& region, std::shared_ptr<const StoredShader> shader);
    void Forget(const KnownRegion& region);
    bool Remember(const Key& key, const LoadedEntry& entry);
    void Evict(EntryMap::iterator entry);   // its place is free from now on
    void Forget(EntryMap::iterator entry);  // its place is somebody else's

    const CacheFileHeader header_;  // of the files that it writes
    const ShaderCacheSettings settings_;
    ShaderCacheStatistics statistics_;
    std::unique_ptr<CacheFile> file_;
    std::optional<FileRegions> regions_;
    std::atomic<bool> usable_ = false;
    std::atomic<bool> full_ = false;  // and nothing can be evicted

    std::mutex mapMutex_;
    EntryMap entries_;
    uint64_t heldBytes_ = 0;  // of all payloads
    std::unique_ptr<IEvictionPolicy> policy_;

    std::vector<std::pair<Key, std::shared_ptr<const StoredShader>>> loaded_;  // what `NextEntry` goes through
    size_t nextLoaded_ = 0;

    CommandQueue queue_;  // the last member: its commands use the others
};

}  // namespace ShaderCache
