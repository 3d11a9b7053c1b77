// Primitives. Those of internal passes are drawn; an application's kernels only run on real hardware.
#include "host/gpu/pipeline/draw.h"

#include "host/gpu/commands/execute.h"
#include "host/gpu/commands/state_codes.h"
#include "host/gpu/passes/pass_drawing.h"

namespace host {
namespace {

DrawCounts CountsOf(const GpuContext& gpu, CommandDwords command) {
    const Registers& registers = gpu.registers;
    if (Bits(command[0], 10, 10)) {
        return {registers.Get(reg::kVertexCount), registers.Get(reg::kStartVertex), registers.Get(reg::kInstanceCount),
                registers.Get(reg::kStartInstance)};
    }
    const bool drawAuto = Bits(command[1], 9, 9);
    return {drawAuto ? registers.Get(reg::kDrawAutoVertices) : command[2], command[3], command[4], command[5]};
}

// The pixel kernel, if one is bound that the GPU stands in for.
const PixelKernel* BoundKernel(const GpuContext& gpu) {
    if (!Bits(gpu.Remembered(code::kPsExtra)[1], 31, 31)) return nullptr;
    return FindPixelKernel(gpu, gpu.instructions + AddressIn(gpu.Remembered(code::kPs), 1, 6));
}

}  // namespace

void DrawPrimitive(GpuContext& gpu, CommandDwords command) {
    if (Bits(command[0], 8, 8) && !gpu.Predicate()) return;
    const DrawCounts counts = CountsOf(gpu, command);
    if (!counts.vertices || !counts.instances) return;
    if (const PixelKernel* kernel = BoundKernel(gpu)) DrawPass(gpu, command, counts, *kernel);
}

}  // namespace host
