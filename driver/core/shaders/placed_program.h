// Compiled programs in GPU memory, ready to be bound.
#pragma once

#include "companions/shader_compiler.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/hardware/records/surface_state.h"
#include "driver/core/memory/gpu_allocation.h"
#include "driver/core/shaders/stages/constant_pieces.h"
#include "driver/core/shaders/stages/stage_commands.h"
#include "driver/core/stage.h"

#include <array>
#include <memory>
#include <span>
#include <vector>

namespace CORE {

struct ShaderObject;

// The library's program, which goes back to it.
struct ReleaseProgram {
    PfnReleaseProgram release = nullptr;
    void operator()(const CompiledProgram* program) const { release(&program); }
};
using OwnedProgram = std::unique_ptr<const CompiledProgram, ReleaseProgram>;

// Data of a program that its kernels read through the binding table. Without memory there is none.
struct ProgramData {
    GpuAllocation memory;
    SurfaceState surface;  // lacks the address
};

inline constexpr uint32_t kAllLanes = kLanes8 | kLanes16 | kLanes32;

struct PlacedProgram {
    const CompiledProgram* compiled = nullptr;  // null: nothing to run
    GpuAllocation* memory = nullptr;            // of the kernels; stages that were compiled together share it
    std::array<uint32_t, 3> offsets{};          // of each kernel in there, multiples of 64
    uint32_t widths = kAllLanes;                // pixel: kernels that may run, of those that there are
    uint32_t widthMode = 0;                     // pixel, compute: what it runs in (widths.h)
    ProgramData immediateConstants;
    StageCommands commands;
    ConstantPieces pushed;
    SpaceNeed needOfDraws;          // for what they bring of its stage's bindings; empty until the program is bound
    uint32_t surfaceConstants = 0;  // slots whose buffers the kernels reach through their binding table
    uint32_t reachedBlocks = 0;     // of that table
    uint32_t vertexSlots = 0;       // of an entry in the vertex space
    bool isLogged = false;          // LogKernels
    std::array<uint64_t, 3> toolValues{};  // by which an instrumentation tool knows each kernel that it has replaced

    explicit operator bool() const { return compiled != nullptr; }

    // The program of a stage that the caller knows.
    template <class Program>
    const Program& As() const {
        return static_cast<const Program&>(*compiled);
    }
};

// A program that gets its place together with others.
struct ProgramToPlace {
    const CompiledProgram& compiled;  // has a kernel
    uint64_t codeHash;                // of its shader, for tools
    PlacedProgram& program;
    const UINT* code = nullptr;  // of its shader, if that is at hand
};

// Puts the kernels of some programs of a shader, or of a pipeline, into memory of their own, and gives each program
// what else it needs there.
HRESULT PlacePrograms(Device& device, std::span<const ProgramToPlace> programs, GpuAllocation& memory);

}  // namespace CORE
