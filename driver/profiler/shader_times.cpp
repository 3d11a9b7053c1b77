/*
 * Turns the timed calls of a window into each shader's share of the GPU's time, alone and with its
 * descendants, in three passes over the list.
 */
#include "driver/profiler/shader_times.h"

namespace Profiler {

void Evaluate(std::span<ShaderTimes* const> shaders, const WindowTimes& window) {
    // Cleared in a pass of its own, since a child adds to its ancestors' sums wherever they stand
    // in the list.
    for (ShaderTimes* shader : shaders) shader->ticks = shader->subtreeTicks = 0;
    for (ShaderTimes* shader : shaders) {
        for (const FrameCalls& frame : shader->frames) shader->ticks += frame.Ticks();
        // Ancestors have to be in the list as well, or their sums would pile up from window to
        // window.
        for (ShaderTimes* one = shader; one; one = one->parent) one->subtreeTicks += shader->ticks;
    }
    for (ShaderTimes* shader : shaders) {
        if (shader->subtreeTicks == 0) continue;  // what was measured earlier holds
        const float msPerFrame = window.msPerTick / static_cast<float>(window.frames);
        shader->isKnown = true;
        shader->frameTime = {.share = window.ShareOf(shader->ticks),
                             .subtreeShare = window.ShareOf(shader->subtreeTicks),
                             .frameMs = static_cast<float>(shader->subtreeTicks) * msPerFrame,
                             .windowFrameMs = static_cast<float>(window.ticks) * msPerFrame};
    }
}

}  // namespace Profiler
