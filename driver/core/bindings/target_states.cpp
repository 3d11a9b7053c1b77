/*
 * Flushes once after noted surface states have changed, then clears the mark.
 */
#include "driver/core/bindings/target_states.h"

#include "driver/core/cmdbuf/barriers.h"

namespace CORE {

void FlushTargetStateCache(Device& device) {
    if (std::exchange(device.targetStates.changed, false)) ForceBarrier(device, Barrier::TargetStates);
}

}  // namespace CORE
