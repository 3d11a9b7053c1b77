#include "driver/profiler/trial.h"

#include <gtest/gtest.h>

namespace {

using namespace Profiler;

constexpr ExperimentRules kRules;

TEST(Trials, TheFirstShadersThatTakeEnoughAndAreSteadyArePicked) {
    const auto steady = [](float share, uint64_t hash = 5) { return Contender{share, {100, 101, 100}, hash}; };
    const Contender unsteady{0.2f, {100, 120, 100}, 5}, decided{0.2f, {100, 100, 100}, 5, true}, unknown{0.2f, {}, 5};
    ExperimentRules someHashes;
    someHashes.minHash = 5;
    someHashes.maxHash = 7;
    const struct {
        const char* what;
        std::vector<Contender> contenders;
        std::vector<size_t> picked;
        size_t room = 4;
        ExperimentRules rules = kRules;
    } kCases[] = {
        {"one is enough", {steady(0.3f), steady(0.2f)}, {0}},
        {"small ones add up", {steady(0.03f), steady(0.03f), steady(0.02f)}, {0, 1}},
        {"a hundredth is too little", {steady(0.0101f), steady(0.01f), steady(0.0101f)}, {0}},
        {"others are passed over", {unsteady, decided, unknown, steady(0.1f)}, {3}},
        {"no room", {steady(0.02f), steady(0.02f)}, {0}, 1},
        {"hashes", {steady(0.02f, 4), steady(0.02f, 5), steady(0.02f, 7), steady(0.02f, 8)}, {1, 2}, 4, someHashes},
    };
    for (const auto& [what, contenders, picked, room, rules] : kCases)
        EXPECT_EQ(PickCandidates(contenders, rules, room), picked) << what;
}

// Three frames with this mean and this deviation.
Trial::Mode Measured(double mean, double deviation) {
    const double step = mean * deviation * 1.2247448714;  // the root of 3/2
    const auto ticks = [](double value) { return static_cast<uint64_t>(value * 1e6); };
    return {.frames = {ticks(mean - step), ticks(mean), ticks(mean + step)}};
}

TEST(Trials, AnotherModeHasToWinAgainstTheNoise) {
    const struct {
        const char* what;
        std::array<Trial::Mode, kModes> modes;  // the second is the natural one
        Decision decision;
    } kCases[] = {
        {"clearly", {Measured(95, 0.01), Measured(100, 0.01), {}}, {0, true}},
        {"just", {Measured(98, 0.01), Measured(100, 0.01), {}}, {0, true}},
        {"without noise, 1 % is needed", {Measured(99.5, 0), Measured(100, 0), {}}, {1, true}},
        {"and enough", {Measured(98, 0), Measured(100, 0), {}}, {0, true}},
        {"the best of two", {Measured(90, 0.01), Measured(100, 0.01), Measured(80, 0.01)}, {2, true}},
        {"too noisy to know", {Measured(90, 0.01), Measured(100, 0.05), {}}, {1, false}},
        {"a noisy winner", {Measured(50, 0.05), Measured(100, 0.01), {}}, {1, false}},
        {"slower", {Measured(103, 0.01), Measured(100, 0.01), Measured(101, 0.01)}, {1, true}},
        {"nothing measured", {}, {1, true}},
        {"no time at all", {Measured(0, 0), Measured(0, 0), {}}, {1, false}},
    };
    for (const auto& [what, modes, decision] : kCases)
        EXPECT_EQ(Decide({.natural = 1, .modes = modes}, kRules), decision) << what;
}

TEST(Trials, ModesTakeTurnsUntilTheyAreMeasured) {
    const Trial::Mode none, begun{.awaited = 1, .turns = 1}, slow{{110}, 0, 1}, all{{100, 100, 100}, 0, 3};
    const auto one = [](uint32_t lastTurn) { return Trial::Mode{{100}, 0, 1, lastTurn}; };
    const struct {
        const char* what;
        Trial trial;
        uint32_t mode, next;
        bool isComplete = false;
    } kCases[] = {
        {"the natural one begins", {.natural = 1, .modes = {none, none, none}}, 2, 1},
        {"then the others", {.natural = 1, .modes = {one(2), one(1), none}}, 0, 2},
        {"which wait for their first times", {.natural = 1, .modes = {begun, begun, begun}}, 2, 1},
        {"of equals the last goes on", {.natural = 1, .modes = {one(2), one(1), one(3)}}, 2, 2},
        {"slow ones are done", {.natural = 1, .modes = {slow, one(1), all}}, 2, 1},
        {"or can't be had", {.natural = 1, .leftOut = 1, .modes = {none, one(1), all}}, 2, 1},
        {"all are done", {.natural = 1, .leftOut = 1, .modes = {none, all, slow}}, 2, 2, true},
    };
    for (const auto& [what, trial, mode, next, isComplete] : kCases) {
        EXPECT_EQ(NextMode(trial, mode, kRules), next) << what;
        EXPECT_EQ(IsComplete(trial, kRules), isComplete) << what;
    }
}

}  // namespace
