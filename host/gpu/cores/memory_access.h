// Instructions that reach surfaces and shared memory.
#pragma once

#include "host/gpu/cores/arithmetic.h"

#include <span>

namespace host {

class StageResources;
class StageWork;

struct SurfaceStep {
    const isa::Instruction& instruction;
    LaneMask lanes;
    LaneMask writers;  // those among them that may change memory
    Lanes entry;       // of the binding table
    Lanes sampler;
    const SourceLanes& from;
    LaneRegister& to;
    LaneRegister& second;
    std::span<std::byte> shared;

    // A source of one lane.
    std::array<uint32_t, 4> From(uint32_t source, uint32_t lane) const {
        return {(*from[source][0])[lane], (*from[source][1])[lane], (*from[source][2])[lane], (*from[source][3])[lane]};
    }
    // What was read, as the instruction swizzles it.
    void Set(uint32_t lane, const std::array<uint32_t, 4>& read) const {
        for (uint32_t i = 0; i < 4; ++i) to[i][lane] = read[instruction.surface.components >> 2 * i & 3];
    }
};

// False when the instruction is none of theirs.
bool ReadTexture(StageResources& resources, const SurfaceStep& step);
bool ReachMemory(StageResources& resources, const StageWork& work, const SurfaceStep& step);

}  // namespace host
