// What kernels find in the binding table beside what the application has bound. Each answers with a surface state in
// the batch, or 0; the caller has made room.
#pragma once

#include "driver/core/cmdbuf/space.h"
#include "driver/core/hardware/commands/bindings.h"
#include "driver/core/shaders/placed_program.h"

namespace CORE {

// What the application has chosen for the interfaces of a shader.
struct ClassInstances {
    UINT count = 0;
    const UINT* interfaces = nullptr;
    const D3D11DDIARG_POINTERDATA* pointers = nullptr;
};

// Room for all of it. Null: no program.
inline constexpr uint32_t kProgramSurfaceBytes = 7 * sizeof(SurfaceState);  // with their alignment
SpaceNeed ProgramDataNeed(const PlacedProgram* program);

// The program's own constants, as far as they don't stand in its code.
uint32_t PutImmediateConstants(Device& device, PlacedProgram* program);

uint32_t PutInterfaceData(Device& device, Stage stage, const PlacedProgram* program, const ClassInstances& instances);

// A tool that has put a kernel of its own in the place of the driver's may choose again whenever that is bound, and
// give it a buffer. It knows the kernel by a value; 0: it has left the driver's. `kernel` is the dword that leads
// there.
uint32_t PutToolBuffer(Device& device, uint64_t value, uint32_t& kernel);
constexpr uint32_t ToolBufferIndex(Stage stage, uint32_t kernel) {
    return kToolBufferIndex + (stage == Stage::Domain ? 1 - kernel : kernel);
}

// For whoever looks into a hang: where the kernels lie that were ever bound.
void LogKernels(Device& device, Stage stage, PlacedProgram& program);

}  // namespace CORE
