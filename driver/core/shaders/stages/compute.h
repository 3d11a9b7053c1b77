// The commands of compute programs.
#pragma once

#include "driver/core/shaders/placed_program.h"

#include <array>

namespace CORE {

// What a dispatch copies: it lacks the tables of samplers and surfaces, and the scratch memory's place.
struct ComputeCommands {
    std::array<uint32_t, 9> threads;     // MEDIA_VFE_STATE
    std::array<uint32_t, 8> descriptor;  // INTERFACE_DESCRIPTOR_DATA
};

ComputeCommands ComputeCommandsOf(const Device& device, const PlacedProgram& program);
std::array<uint32_t, 8> DescriptorOf(const Device& device, const CompiledComputeProgram& program, GpuAddress kernel);

// Whether a dispatch needs more groups than the application says, which has to know how many those are.
inline bool ScalesGroups(const PlacedProgram& program) {
    if (!program || program.compiled->stage != static_cast<uint32_t>(Stage::Compute)) return false;
    const auto& compute = program.As<CompiledComputeProgram>();
    return compute.groupScaleX != 0 && compute.groupScaleY != 0;
}

// The memory that the threads of a program need together. With too much of it, Kin9 runs them on fewer slices.
struct ComputeScratch {
    uint64_t size = 0;
    uint32_t sliceDisable = 0;
};
ComputeScratch ComputeScratchOf(const AdapterInfo& info, uint32_t bytesPerThread);

}  // namespace CORE
