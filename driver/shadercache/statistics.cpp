#include "driver/shadercache/statistics.h"

#include "platform/file.h"
#include "platform/process.h"

#include <algorithm>

namespace ShaderCache {
namespace {

constexpr char16_t kFolder[] = u"C:\\Kalvo\\tovx\\ShaderCacheStats";
constexpr char16_t kParentFolder[] = u"C:\\Kalvo\\tovx";

template <class Values, class Projection>
std::string List(const Values& values, Projection projection) {
    std::string text;
    for (const auto& value : values) text += std::to_string(std::invoke(projection, value)) + ",";
    return text;
}

void WriteFile(const std::string& text) {
    // Only where somebody has made room for measurements.
    if (!platform::FolderExists(kParentFolder) || platform::CreateFolder(kFolder) != 0) return;
    const std::string name = "CacheStats_" + std::to_string(platform::ProcessId()) + "_" +
                             platform::ExecutablePath().filename().string() + "_" +
                             std::to_string(platform::SteadyClock::now().time_since_epoch().count()) + ".csv";
    platform::File file;
    uint64_t end;
    size_t written;
    const auto path = std::u16string(kFolder) + u"\\" + std::filesystem::path(name).u16string();
    if (file.Open(path, platform::Access::ReadWrite, platform::Share::ReadWrite) != 0 || file.Size(end) != 0) return;
    file.Write(end, std::as_bytes(std::span(text)), written);
}

}  // namespace

void ShaderCacheStatistics::Timing::Add(uint64_t microseconds) {
    ++count;
    minimum = count == 1 ? microseconds : std::min(minimum, microseconds);
    maximum = std::max(maximum, microseconds);
    milliseconds += static_cast<float>(microseconds) / 1000;
}

uint64_t ShaderCacheStatistics::Timing::Average() const {
    return count == 0 ? 0 : static_cast<uint64_t>(milliseconds * 1000 / static_cast<float>(count));
}

void ShaderCacheStatistics::RecordFind(uint64_t microseconds, bool hit) {
    if (!enabled_) return;
    const std::scoped_lock lock(mutex_);
    finds_.Add(microseconds);
    ++(hit ? hits_ : misses_);
}

void ShaderCacheStatistics::RecordStore(uint64_t microseconds, bool stored) {
    if (!enabled_) return;
    const std::scoped_lock lock(mutex_);
    stores_.Add(microseconds);
    ++(stored ? stored_ : notStored_);
}

void ShaderCacheStatistics::RecordStage1Eviction(uint64_t microseconds, const Key& key) {
    if (!enabled_) return;
    const std::scoped_lock lock(mutex_);
    evictions_.Add(microseconds);
    if (const auto chunk = chunkOf_.find(key); chunk != chunkOf_.end()) ++evictionsInChunk_[chunk->second];
}

void ShaderCacheStatistics::RecordBlob(const Key& key, uint32_t size, uint32_t storedSize, uint32_t padding) {
    if (!enabled_) return;
    const std::scoped_lock lock(mutex_);
    ++blobs_;
    uncompressedSize_ += size;
    fragmentation_[storedSize + padding] += padding;
    SimulateAllocation(storedSize);
    if (chunk_ >= entriesInChunk_.size()) return;
    ++entriesInChunk_[chunk_];
    chunkOf_[key] = chunk_;
}

void ShaderCacheStatistics::SimulateAllocation(uint32_t size) {
    if (uint64_t{chunkOffset_} + size > kChunkSize) {
        const uint32_t left = kChunkSize - std::min(chunkOffset_, kChunkSize);
        deadSpace_ += left;
        allocatedSize_ += left;
        ++chunk_;
        chunkOffset_ = 0;
    }
    chunkOffset_ += size;
    allocatedSize_ += size;
}

std::string ShaderCacheStatistics::ToText() const {
    const std::scoped_lock lock(mutex_);
    const auto text = [](const auto& value) { return std::to_string(value); };
    const auto same = [](uint32_t value) { return value; };
    const std::pair<const char*, std::string> rows[] = {
        {"FindImplRequestCount", text(finds_.count)},
        {"FindImplTotalProcessing_ms", text(finds_.milliseconds)},
        {"FindImplMinProcessingTime_us", text(finds_.minimum)},
        {"FindImplMaxProcessingTime_us", text(finds_.maximum)},
        {"FindImplAvgProcessing_us", text(finds_.Average())},
        {"NumSCacheHits", text(hits_)},
        {"NumSCacheMisses", text(misses_)},
        {"StoreImplRequestCount", text(stores_.count)},
        {"StoreImplSuccessfullStoreCount", text(stored_)},
        {"StoreImplUnsuccessfullStoreCount", text(notStored_)},
        {"StoreImplTotalProcessing_ms", text(stores_.milliseconds)},
        {"StoreImplMinProcessingTime_us", text(stores_.minimum)},
        {"StoreImplMaxProcessingTime_us", text(stores_.maximum)},
        {"StoreImplAvgProcessing_us", text(stores_.Average())},
        {"Stage1EvictionRequestCount", text(evictions_.count)},
        {"Stage1EvictMaxProcessingTime_us", text(evictions_.maximum)},
        {"Stage1EvictionAvgProcessing_us", text(evictions_.Average())},
        {"Stage1EvictionTotalProcessing_ms", text(evictions_.milliseconds)},
        {"TotalCacheSize_uncompressed", text(uncompressedSize_)},
        {"NumShaderBlobsInCache", text(blobs_)},
        {"AllocatorCacheSize_compressed", text(allocatedSize_)},
        {"AllocatorDeadspace_compressed", text(deadSpace_)},
        {"AllocatorEntryDistribution", List(entriesInChunk_, same)},
        {"AllocatorEvictionDistribution", List(evictionsInChunk_, same)},
        {"InternalFragmentationBucketSizes", List(fragmentation_, [](const auto& pair) { return pair.first; })},
        {"InternalFragmentation", List(fragmentation_, [](const auto& pair) { return pair.second; })},
    };
    std::string result;
    for (const auto& [name, value] : rows) result += std::string(name) + "," + value + "\n";
    return result;
}

ShaderCacheStatistics::~ShaderCacheStatistics() {
    if (!enabled_) return;
    try {
        WriteFile(ToText());
    } catch (const std::exception&) {  // measurements are worth no failure
    }
}

}  // namespace ShaderCache
