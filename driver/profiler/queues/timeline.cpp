#include "driver/profiler/queues/timeline.h"

#include <algorithm>

namespace Profiler {
namespace {

// A gap before a submission: since the work on its own queue, and since that of the other one.
struct Gaps {
    uint64_t sinceMain = 0, sinceAsync = 0;

    bool Count(const ThreadLimitRules& rules, float msPerTick) const {
        return msPerTick * static_cast<float>(std::max(sinceMain, sinceAsync)) > rules.shortestGapMs;
    }
};

Gaps GapsBefore(uint64_t begin, const Submission& main, const Submission& async) {
    return {begin - main.end, begin - async.end};
}

// Whether the first is larger beyond doubt.
bool Dominates(uint64_t one, uint64_t other, const ThreadLimitRules& rules) {
    return (1 - rules.margin) * static_cast<float>(one) > static_cast<float>(other);
}

// It began as soon as the later of the two was over, and could have begun when the earlier one was.
void AddGaps(Delays& delays, const Gaps& gaps, const ThreadLimitRules& rules, float msPerTick) {
    if (!gaps.Count(rules, msPerTick)) return;
    if (Dominates(gaps.sinceMain, gaps.sinceAsync, rules))
        delays.behindAsync += gaps.sinceMain;
    else if (Dominates(gaps.sinceAsync, gaps.sinceMain, rules))
        delays.behindMain += gaps.sinceAsync;
}

float TicksOf(const Submission& submission) {
    return static_cast<float>(submission.end - submission.begin);
}

float SpanOf(const std::vector<Submission>& queue) {
    const auto first = std::ranges::find_if(queue, &Submission::IsTimed);
    const auto last = std::find_if(queue.rbegin(), queue.rend(), [](const Submission& one) { return one.IsTimed(); });
    return first == queue.end() ? 0 : static_cast<float>(last->end - first->begin);
}

float WeightOf(int32_t level, const ThreadLimitRules& rules) {
    constexpr float kLeast = 0.1f, kRange = 0.8f;
    if (!rules.weights.empty()) return rules.weights.at(static_cast<size_t>(level));
    return static_cast<float>(level) / static_cast<float>(rules.levels) * kRange + kLeast;
}

}  // namespace

bool Submission::WaitsFor(const Submission& other) const {
    return std::ranges::any_of(waits, [&](const FenceEvent& wait) {
        return std::ranges::any_of(other.signals, [&](const FenceEvent& signal) {
            return signal.fence == wait.fence && wait.value <= signal.value;
        });
    });
}

Delays DelaysIn(const Timeline& timeline, const ThreadLimitRules& rules, float msPerTick) {
    Delays delays;
    const auto& [main, async] = timeline;
    for (size_t j = 0; j < async.size(); ++j) {
        for (size_t i = 0; i < main.size(); ++i) {
            if (!async[j].Overlaps(main[i])) continue;
            if (j + 1 < async.size() && async[j + 1].IsTimed() && async[j + 1].WaitsFor(main[i]))
                AddGaps(delays, GapsBefore(async[j + 1].begin, main[i], async[j]), rules, msPerTick);
            if (i + 1 == main.size() || !main[i + 1].WaitsFor(async[j])) continue;
            // The end of a frame takes no time: it is there when both are over.
            const uint64_t begin = main[i + 1].isFrameEnd ? std::max(main[i].end, async[j].end) : main[i + 1].begin;
            if (begin != Submission::kNoTime) AddGaps(delays, GapsBefore(begin, main[i], async[j]), rules, msPerTick);
        }
    }
    return delays;
}

int32_t NextLevel(int32_t level, const Delays& delays, const ThreadLimitRules& rules, float msPerTick) {
    const auto decides = [&](uint64_t one, uint64_t other) {
        return msPerTick * static_cast<float>(one) > rules.shortestDelayMs && Dominates(one, other, rules);
    };
    if (rules.levels == 0) return level;
    if (decides(delays.behindAsync, delays.behindMain)) return std::min(level + 1, rules.levels - 1);
    if (decides(delays.behindMain, delays.behindAsync)) return std::max(level - 1, 0);
    return level;
}

// Main work takes longer as its own part of the GPU shrinks, and asynchronous work as that of the others does. A main
// submission that has to wait for asynchronous work is held up by the slower of the two.
bool PaysOff(const Timeline& timeline, int32_t level, int32_t next, const ThreadLimitRules& rules, float msPerTick) {
    if (level < 0 || level >= rules.levels) return true;  // there is nothing to compare with
    const auto& [main, async] = timeline;
    const float weight = WeightOf(level, rules), nextWeight = WeightOf(next, rules);
    float busy = 0;
    for (size_t i = 0; i < main.size(); ++i) {
        if (!main[i].IsTimed()) continue;
        const auto beside = std::ranges::find_if(async, [&](const Submission& one) { return one.Overlaps(main[i]); });
        if (beside == async.end()) {
            busy += TicksOf(main[i]);
            continue;
        }
        const float own = TicksOf(main[i]) * (1 - weight) / (1 - nextWeight);
        const bool waits = i + 1 < main.size() && main[i + 1].WaitsFor(*beside);
        busy += waits ? std::max(own, TicksOf(*beside) * weight / nextWeight) : own;
    }
    return msPerTick * SpanOf(main) > msPerTick * busy + rules.shortestDelayMs;
}

}  // namespace Profiler
