// The rules by which a shader's modes are tried and one of them is chosen. They know nothing of shaders: a mode is a
// number, and all that they see of it is how long the frames took that were measured in it.
#pragma once

#include "driver/profiler/settings.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace Profiler {

inline constexpr uint32_t kModes = 3;
inline constexpr uint32_t kNoMode = kModes;

struct Spread {
    float mean = 0;
    float deviation = 0;  // as a part of the mean; no number without frames or time
};
Spread SpreadOf(std::span<const uint64_t> frames);

// A shader that might be worth an experiment.
struct Contender {
    float share = 0;
    std::vector<uint64_t> frames;  // its time in each frame of the window
    uint64_t hash = 0;
    bool isDecided = false;
};

// The places of those to begin with, of a list that has the largest share first.
std::vector<size_t> PickCandidates(std::span<const Contender> contenders, const ExperimentRules& rules, size_t room);

// What an experiment knows so far.
struct Trial {
    struct Mode {
        std::vector<uint64_t> frames;  // the shader's time in each, once all of it is known
        uint32_t awaited = 0;          // frames whose times have yet to arrive
        uint32_t turns = 0;            // frames in this mode, whatever became of them
        uint32_t lastTurn = 0;         // of all turns
    };

    uint32_t natural = kNoMode;  // what the shader runs in by itself
    uint32_t leftOut = 0;        // modes that can't be had or aren't worth a try, one bit each
    std::array<Mode, kModes> modes;
};

// Whether more frames in this mode, or in any, would tell nothing new.
bool IsMeasured(const Trial& trial, uint32_t mode, const ExperimentRules& rules);
bool IsComplete(const Trial& trial, const ExperimentRules& rules);

// The mode for the next frame. The natural one begins; then comes that with the fewest turns, and of equals the one
// that ran last. Were two to alternate strictly, and the application's frames as well, each would see frames of one
// kind. After its first frame, a mode waits until the time of that is known: it may have been slow enough.
uint32_t NextMode(const Trial& trial, uint32_t mode, const ExperimentRules& rules);

struct Decision {
    uint32_t mode = kNoMode;
    bool isFinal = false;  // otherwise the shader may be tried again

    friend bool operator==(const Decision&, const Decision&) = default;
};

// Another mode has to win with its time taken as long, and that of the natural one as short, as they vary.
Decision Decide(const Trial& trial, const ExperimentRules& rules);

}  // namespace Profiler
