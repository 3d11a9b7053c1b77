/*
 * Gives out priorities that count down from the largest number within a batch but stop at a floor,
 * which each batch lowers by as many as it gave out.
 */
#include "driver/core/shaders/compiler/compile_priorities.h"

#include "driver/core/device/device.h"
#include "driver/core/shaders/compiler/shader_compiler.h"

#include <algorithm>

namespace CORE {

uint32_t CompilePriorities::Next() {
    const std::scoped_lock lock(mutex_);
    return std::max(next_--, lowest_);
}

void CompilePriorities::Roll() {
    if (next_ == UINT32_MAX) return;
    const std::scoped_lock lock(mutex_);
    const uint32_t given = UINT32_MAX - next_;
    // The floor stops at zero instead of wrapping round.
    lowest_ -= std::min(lowest_, given);
    next_ = UINT32_MAX;
}

void RollCompilePriorities(Device& device) {
    if (device.compiler) device.compiler->priorities.Roll();
}

}  // namespace CORE
