// Kin11 keeps the first surface states of the pixel stage's binding table, render targets above all, and reads them
// again only after a flush. Whoever writes a table notes what is in it, and flushes behind the pointer to it.
#pragma once

#include "driver/core/hardware/records/surface_state.h"

namespace CORE {

struct Device;

struct TargetStates {
    std::array<SurfaceState, 9> known;
    bool changed = false;

    void Note(uint32_t index, const SurfaceState& state) {
        if (index >= known.size() || known[index] == state) return;
        known[index] = state;
        changed = true;
    }
};

// Writes a PIPE_CONTROL when something has changed; the caller has made room.
void FlushTargetStateCache(Device& device);

}  // namespace CORE
