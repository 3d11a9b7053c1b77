// Instructions that only calculate: component by component, on all lanes.
#pragma once

#include "host/gpu/cores/lanes.h"
#include "host/shader_code/instructions.h"

namespace host {

using SourceLanes = std::array<std::array<const Lanes*, 4>, 4>;  // of each source, each component of the result
using ResultLanes = std::array<LaneRegister, 2>;

// The components of its sources that an instruction needs for these of its results.
uint32_t NeededComponents(const isa::Instruction& instruction, uint32_t results);

// False when the instruction is none that only calculates.
bool Calculate(const isa::Instruction& instruction, const SourceLanes& from, uint32_t components, ResultLanes& to);

}  // namespace host
