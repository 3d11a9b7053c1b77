/*
 * Holds the records of shaders and turns a window's timings into a ranking. RecordOf creates each
 * record once and fills it from the cache if its consumers want that. ForgetCalls and Rank walk
 * only the ring seen_, not the whole map. Rank has all times evaluated together before it picks
 * the shaders above the least share.
 */
#include "driver/profiler/record_table.h"

#include "driver/profiler/results.h"

#include <algorithm>
#include <utility>

namespace Profiler {

uint32_t RecordTable::Consumers::Mask() const {
    // The tuner has a value even when nothing is tuned, hence the flag.
    return (isTuned ? MaskOf(tuner) : 0u) |
           (frameTimes != Settings::FrameTimes::Off ? MaskOf(Consumer::FrameTimes) : 0u);
}

RecordTable::RecordTable(const Consumers& consumers, uint32_t windowFrames, const ShaderCacheHandle& cache)
    : consumers_(consumers), windowFrames_(windowFrames), cache_(cache) {}

ShaderRecord& RecordTable::RecordOf(const Key& key, ShaderRecord* parent) {
    const std::scoped_lock creation(creation_);
    if (const auto known = records_.find(key); known != records_.end()) return *known->second;
    auto record = std::make_unique<ShaderRecord>(key, parent, consumers_.Mask(), windowFrames_, seen_);
    if (consumers_.isTuned) LoadOutcome(cache_, consumers_.tuner, *record);
    if (consumers_.frameTimes == Settings::FrameTimes::Kept) LoadFrameTime(cache_, *record);
    // It goes into the map only after loading, so that other threads get it complete. Behind a
    // unique_ptr its address outlasts rehashing, which the returned reference relies on.
    return *records_.emplace(key, std::move(record)).first->second;
}

void RecordTable::ForEachSeen(auto work) {
    for (RingPlace* place = seen_.next; place != &seen_;) {
        // Steps on before the work is done, so that a record may leave the ring meanwhile.
        auto& record = static_cast<ShaderRecord&>(*std::exchange(place, place->next));
        work(record);
    }
}

void RecordTable::ForgetCalls() {
    ForEachSeen([](ShaderRecord& record) { record.ForgetCalls(); });
}

void RecordTable::Rank(const WindowTimes& window) {
    std::vector<ShaderTimes*> times;
    ForEachSeen([&](ShaderRecord& record) { times.push_back(&record.times); });
    Evaluate(times, window);

    ranking_.clear();
    ForEachSeen([&](ShaderRecord& record) {
        if (record.times.isKnown) record.DropInterest(Consumer::FrameTimes);
        Contender contender{.share = window.ShareOf(record.times.ticks), .hash = record.Hash()};
        // A share equal to the least one is left out too.
        if (contender.share <= consumers_.leastShare) return;
        for (const FrameCalls& frame : record.times.frames)
            if (frame.AreKnown()) contender.frames.push_back(frame.Ticks());
        ranking_.push_back({&record, std::move(contender)});
    });
    // The largest share comes first, and equal ones keep their order in the ring.
    std::ranges::stable_sort(ranking_, std::greater(), [](const RankedShader& one) { return one.contender.share; });
}

void RecordTable::KeepFrameTimes() {
    if (consumers_.frameTimes != Settings::FrameTimes::Kept) return;
    for (const auto& [key, record] : records_)
        if (record->times.isKnown) StoreFrameTime(cache_, *record);
}

}  // namespace Profiler
