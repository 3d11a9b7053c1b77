/*
 * Builds the surface states that a program needs beside the application's bindings: for immediate
 * constants, the data of class instances and the buffer of a tool. ProgramDataNeed tells the
 * caller how much room to reserve, which must happen before the Put functions take it and answer
 * with an offset for the binding table. LogKernels stands apart and reports where kernels lie.
 */
#include "driver/core/shaders/stages/program_data.h"

#include "driver/core/cmdbuf/submission_log.h"
#include "driver/core/device/tool_link.h"
#include "driver/core/resources/views/surface_states.h"
#include "driver/core/shaders/compiler/shader_compiler.h"

namespace CORE {
namespace {

constexpr uint32_t kDataAlignment = 64;

}  // namespace

SpaceNeed ProgramDataNeed(const PlacedProgram* program) {
    // The extra 64 bytes cover the padding that alignment may put in front: data of 100 bytes asks
    // for 164.
    return {.dynamic = program ? program->compiled->interfaceDataSize + kDataAlignment : 0,
            .surfaces = kProgramSurfaceBytes};
}

uint32_t PutImmediateConstants(Device& device, PlacedProgram* program) {
    if (!program || !program->immediateConstants.memory) return 0;
    ProgramData& data = program->immediateConstants;
    RelocateSurfaceState(device, data.surface, data.memory, 0, false);
    return AllocSurfaceState(device, data.surface);
}

// The GPU may still read what was written for other instances, so that these get a place of their own.
uint32_t PutInterfaceData(Device& device, Stage stage, const PlacedProgram* program, const ClassInstances& instances) {
    // Indexed by the number of the stage, so the order must be that of Stage.
    constexpr std::array kFill = {
        &CompilerInterface::fillPixelInterfaces,    &CompilerInterface::fillVertexInterfaces,
        &CompilerInterface::fillGeometryInterfaces, &CompilerInterface::fillHullInterfaces,
        &CompilerInterface::fillDomainInterfaces,   &CompilerInterface::fillComputeInterfaces};
    if (!program || program->compiled->interfaceDataSize == 0) return 0;
    StateHeap& heap = device.commands.dynamicHeap;
    const HeapSpace space = heap.Take(program->compiled->interfaceDataSize, kDataAlignment);
    const PfnFillInterfaceData fill = device.compiler->functions.*kFill[static_cast<size_t>(stage)];
    fill(program->compiled, instances.count, instances.interfaces, instances.pointers, space.cpu);

    SurfaceState surface = DataBuffer(program->compiled->interfaceDataSize, MemoryControl(device, *heap.memory));
    surface.SetAddress(heap.Address(space.offset));
    return AllocSurfaceState(device, surface);
}

uint32_t PutToolBuffer(Device& device, uint64_t value, uint32_t& kernel) {
    // A value of 0 doesn't reach the tool. `kernel` is passed on by reference, so that the tool
    // can change the dword in the program's commands.
    GpuAllocation* const buffer = value ? device.tool->KernelBound(value, kernel) : nullptr;
    if (!buffer) return 0;
    SurfaceState surface = DataBuffer(static_cast<uint32_t>(buffer->surfaceSize), MemoryControl(device, *buffer));
    RelocateSurfaceState(device, surface, *buffer, 0, true);
    return AllocSurfaceState(device, surface);
}

void LogKernels(Device& device, Stage stage, PlacedProgram& program) {
    // The exchange lets a program be logged once, however often it is bound.
    if (std::exchange(program.isLogged, true)) return;
    for (size_t i = 0; i < program.offsets.size(); ++i)
        if (const Kernel& kernel = program.compiled->kernels[i])
            NotifyStageKernel(device, stage, program.memory->gpuAddress + program.offsets[i], kernel.size);
}

}  // namespace CORE
