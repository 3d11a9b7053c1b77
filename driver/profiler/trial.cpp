/*
 * Chooses which shaders to try, which mode runs next and which one wins, from frame times and
 * shares. PickCandidates() filters a ranked list; NextMode() then steers a trial frame by frame
 * until IsComplete(), and Decide() judges what was gathered. The comparisons rest on means and
 * relative deviations from SpreadOf(), and nothing is kept between calls.
 */
#include "driver/profiler/trial.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <numeric>
#include <utility>

namespace Profiler {

// Frames of 90 and 110 give a mean of 100 and a deviation of 0.1. No frames, or only zeros, make
// the deviation NaN, which fails every ordered comparison.
Spread SpreadOf(std::span<const uint64_t> frames) {
    const auto count = static_cast<float>(frames.size());
    const float mean = static_cast<float>(std::accumulate(frames.begin(), frames.end(), uint64_t{0})) / count;
    float squares = 0;
    for (const uint64_t frame : frames) squares += std::pow(static_cast<float>(frame) - mean, 2.0f);
    return {mean, std::sqrt(squares / count) / mean};
}

std::vector<size_t> PickCandidates(std::span<const Contender> contenders, const ExperimentRules& rules, size_t room) {
    std::vector<size_t> picked;
    float sum = 0;
    for (size_t i = 0; i < contenders.size() && picked.size() < room; ++i) {
        const Contender& one = contenders[i];
        if (one.isDecided) continue;
        // Shares only fall from here on, so nothing later can qualify. The sum is tested before a
        // share is added: with a budget of 0.05, shares of 0.04 and 0.03 are both picked, but not
        // a third.
        if (one.share <= rules.minShare || sum >= rules.shareBudget) break;
        // NaN isn't below the limit, so a shader without any time is passed over.
        const bool isSteady = SpreadOf(one.frames).deviation < rules.maxSpread;
        if (!isSteady || one.hash < rules.minHash || one.hash > rules.maxHash) continue;
        picked.push_back(i);
        sum += one.share;
    }
    return picked;
}

bool IsMeasured(const Trial& trial, uint32_t mode, const ExperimentRules& rules) {
    const Trial::Mode& measured = trial.modes[mode];
    if (trial.leftOut >> mode & 1 || measured.frames.size() >= rules.framesPerMode) return true;
    const std::vector<uint64_t>& natural = trial.modes[trial.natural].frames;
    if (mode == trial.natural || measured.frames.empty() || natural.empty()) return false;
    // With a cutoff of 1.1 and a natural mean of 1000, a mode that took 1200 in its first frame
    // needs no second.
    return SpreadOf(measured.frames).mean >= rules.slowCutoff * SpreadOf(natural).mean;
}

bool IsComplete(const Trial& trial, const ExperimentRules& rules) {
    for (uint32_t mode = 0; mode < kModes; ++mode)
        if (!IsMeasured(trial, mode, rules)) return false;
    return true;
}

uint32_t NextMode(const Trial& trial, uint32_t mode, const ExperimentRules& rules) {
    const auto isAwaited = [](const Trial::Mode& one) { return one.awaited && one.frames.empty(); };
    const Trial::Mode& natural = trial.modes[trial.natural];
    if (natural.frames.empty() && !isAwaited(natural)) return trial.natural;
    // Stays so if the other modes are measured or still wait for their first time.
    uint32_t next = mode;
    std::pair soonest(~0u, ~0u);
    for (uint32_t i = 0; i < kModes; ++i) {
        const Trial::Mode& one = trial.modes[i];
        // Inverting lastTurn makes the later one smaller: of two modes with two turns each, last
        // run at 7 and 5, the one at 7 goes next.
        const std::pair place(one.turns, ~one.lastTurn);
        if (place >= soonest || IsMeasured(trial, i, rules) || (i != trial.natural && isAwaited(one))) continue;
        next = i;
        soonest = place;
    }
    return next;
}

Decision Decide(const Trial& trial, const ExperimentRules& rules) {
    const auto spreadOf = [&](uint32_t mode) {
        const std::vector<uint64_t>& frames = trial.modes[mode].frames;
        return frames.empty() ? Spread{std::numeric_limits<float>::max(), 0} : SpreadOf(frames);
    };
    const Spread natural = spreadOf(trial.natural);
    const float toBeat = natural.mean * (1 - natural.deviation);
    // Written as a negation so that NaN ends here too, as does a natural time of zero.
    if (!(toBeat > 0) || natural.deviation >= rules.maxSpread) return {trial.natural, false};

    uint32_t best = trial.natural;
    Spread ofBest{toBeat, natural.deviation};
    for (uint32_t mode = 0; mode < kModes; ++mode) {
        const Spread spread = spreadOf(mode);
        if (mode != trial.natural && spread.mean < ofBest.mean) {
            best = mode;
            ofBest = spread;
        }
    }
    // A natural mean of 1000 with a deviation of 0.02 leaves 980 to beat. A mode at 900 with 0.02
    // counts as 918, a gain of about 0.06.
    const float gain = 1 - ofBest.mean * (1 + ofBest.deviation) / toBeat;
    const float needed = std::max(rules.minGain - ofBest.deviation - natural.deviation, 0.0f);
    if (gain < needed) return {trial.natural, true};
    // A winner that varies too much isn't taken, but the shader may be tried again.
    return ofBest.deviation < rules.maxSpread ? Decision{best, true} : Decision{trial.natural, false};
}

}  // namespace Profiler
