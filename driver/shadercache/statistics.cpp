#include "driver/shadercache/statistics.h"

#include "platform/file.h"
#include "platform/process.h"

#include <algorithm>
#include <charconv>

namespace ShaderCache {
namespace {

constexpr char16_t kFolder[] = u"C:\\Kalvo\\tovx\\ShaderCacheStats";
constexpr char16_t kParentFolder[] = u"C:\\Kalvo\\tovx";

// With a point in whatever language the application has chosen: a comma begins the next column.
std::string Fixed(float value) {
    std::array<char, 64> text;
    const auto [end, error] = std::to_chars(text.begin(), text.end(), value, std::chars_format::fixed, 6);
    return {text.begin(), end};
}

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

void CacheCounters::Timing::Add(uint64_t microseconds) {
    ++count;
    minimum = count == 1 ? microseconds : std::min(minimum, microseconds);
    maximum = std::max(maximum, microseconds);
    milliseconds += static_cast<float>(microseconds) / 1000;
}

uint64_t CacheCounters::Timing::Average() const {
    return count == 0 ? 0 : static_cast<uint64_t>(milliseconds * 1000 / static_cast<float>(count));
}

void CacheCounters::Allocate(uint32_t size) {
    constexpr uint32_t kChunkSize = 1 << 20;
    if (uint64_t{chunkOffset} + size > kChunkSize) {
        const uint32_t left = kChunkSize - std::min(chunkOffset, kChunkSize);
        deadSpace += left;
        allocatedSize += left;
        ++chunk;
        chunkOffset = 0;
    }
    chunkOffset += size;
    allocatedSize += size;
}

CacheCounters ShaderCacheStatistics::Snapshot() const {
    const std::scoped_lock lock(mutex_);
    return counters_;
}

void ShaderCacheStatistics::RecordFind(uint64_t microseconds, bool hit) {
    if (!enabled_) return;
    const std::scoped_lock lock(mutex_);
    counters_.finds.Add(microseconds);
    ++(hit ? counters_.hits : counters_.misses);
}

void ShaderCacheStatistics::RecordStore(uint64_t microseconds, bool stored) {
    if (!enabled_) return;
    const std::scoped_lock lock(mutex_);
    counters_.stores.Add(microseconds);
    ++(stored ? counters_.stored : counters_.notStored);
}

void ShaderCacheStatistics::RecordStage1Eviction(uint64_t microseconds, const Key& key) {
    if (!enabled_) return;
    const std::scoped_lock lock(mutex_);
    counters_.evictions.Add(microseconds);
    if (const auto chunk = counters_.chunkOf.find(key); chunk != counters_.chunkOf.end())
        ++counters_.evictionsInChunk[chunk->second];
}

void ShaderCacheStatistics::RecordBlob(const Key& key, uint32_t size, uint32_t storedSize, uint32_t padding) {
    if (!enabled_) return;
    const std::scoped_lock lock(mutex_);
    ++counters_.blobs;
    counters_.uncompressedSize += size;
    counters_.fragmentation[storedSize + padding] += padding;
    counters_.Allocate(storedSize);
    if (counters_.chunk >= counters_.entriesInChunk.size()) return;
    ++counters_.entriesInChunk[counters_.chunk];
    counters_.chunkOf[key] = counters_.chunk;
}

std::string CacheCounters::ToText() const {
    const auto text = [](const auto& value) { return std::to_string(value); };
    const auto same = [](uint32_t value) { return value; };
    const std::pair<const char*, std::string> rows[] = {
        {"FindImplRequestCount", text(finds.count)},
        {"FindImplTotalProcessing_ms", Fixed(finds.milliseconds)},
        {"FindImplMinProcessingTime_us", text(finds.minimum)},
        {"FindImplMaxProcessingTime_us", text(finds.maximum)},
        {"FindImplAvgProcessing_us", text(finds.Average())},
        {"NumSCacheHits", text(hits)},
        {"NumSCacheMisses", text(misses)},
        {"StoreImplRequestCount", text(stores.count)},
        {"StoreImplSuccessfullStoreCount", text(stored)},
        {"StoreImplUnsuccessfullStoreCount", text(notStored)},
        {"StoreImplTotalProcessing_ms", Fixed(stores.milliseconds)},
        {"StoreImplMinProcessingTime_us", text(stores.minimum)},
        {"StoreImplMaxProcessingTime_us", text(stores.maximum)},
        {"StoreImplAvgProcessing_us", text(stores.Average())},
        {"Stage1EvictionRequestCount", text(evictions.count)},
        {"Stage1EvictMaxProcessingTime_us", text(evictions.maximum)},
        {"Stage1EvictionAvgProcessing_us", text(evictions.Average())},
        {"Stage1EvictionTotalProcessing_ms", Fixed(evictions.milliseconds)},
        {"TotalCacheSize_uncompressed", text(uncompressedSize)},
        {"NumShaderBlobsInCache", text(blobs)},
        {"AllocatorCacheSize_compressed", text(allocatedSize)},
        {"AllocatorDeadspace_compressed", text(deadSpace)},
        {"AllocatorEntryDistribution", List(entriesInChunk, same)},
        {"AllocatorEvictionDistribution", List(evictionsInChunk, same)},
        {"InternalFragmentationBucketSizes", List(fragmentation, [](const auto& pair) { return pair.first; })},
        {"InternalFragmentation", List(fragmentation, [](const auto& pair) { return pair.second; })},
    };
    std::string result;
    for (const auto& [name, value] : rows) result += std::string(name) + "," + value + "\n";
    return result;
}

ShaderCacheStatistics::~ShaderCacheStatistics() {
    if (!enabled_) return;
    try {
        WriteFile(counters_.ToText());
    } catch (const std::exception&) {  // measurements are worth no failure
    }
}

}  // namespace ShaderCache
