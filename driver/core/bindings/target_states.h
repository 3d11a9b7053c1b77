// Kin11 keeps the first surface states of the pixel stage's binding table, render targets above all, and reads them
// again only after a flush. Whoever writes a table notes what is in it, and flushes behind the pointer to it. On Kin9,
// only passes do, for those behind them.
#pragma once

#include "driver/core/hardware/records/surface_state.h"

#include <emmintrin.h>

namespace CORE {

struct Device;

// Four dwords at a time.
inline bool AreEqual(const SurfaceState& one, const SurfaceState& other) {
    const auto compare = [&](size_t at) {
        return _mm_cmpeq_epi32(_mm_loadu_si128(reinterpret_cast<const __m128i*>(&one.dwords[at])),
                               _mm_loadu_si128(reinterpret_cast<const __m128i*>(&other.dwords[at])));
    };
    const __m128i equal = _mm_and_si128(_mm_and_si128(compare(0), compare(4)), _mm_and_si128(compare(8), compare(12)));
    return _mm_movemask_epi8(equal) == 0xFFFF;
}

struct TargetStates {
    std::array<SurfaceState, 9> known;
    bool changed = false;

    // Whether it was known.
    bool Note(uint32_t index, const SurfaceState& state) {
        if (index >= known.size()) return false;
        if (AreEqual(known[index], state)) return true;
        known[index] = state;
        changed = true;
        return false;
    }
};

// Writes a PIPE_CONTROL when something has changed; the caller has made room.
void FlushTargetStateCache(Device& device);

}  // namespace CORE
