// Small buffers whose contents an application replaces, as many do for every draw. They are mapped without the core:
// the application writes to memory of the layer's own, and the contents go to the queue when it is done.
#pragma once

#include "ddi/types.h"

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <utility>

// What the layer keeps of a resource, in the runtime's memory for it, behind the word that is the core's.
struct RefillState {
    uint16_t bytes;  // of a buffer that can be refilled; 0: not, or not known yet
    uint16_t place;  // that it is mapped to, counted from 1
};
inline RefillState& RefillStateOf(D3D10DDI_HRESOURCE hResource) {
    return static_cast<RefillState*>(hResource.pDrvPrivate)[1];
}

class MappedRefills {
public:
    static constexpr uint32_t kMostBytes = 4096;

    // Null for what can't be refilled, and when too many are mapped at once.
    std::byte* Map(RefillState& buffer) {
        if (buffer.place == 0) {
            if (buffer.bytes == 0 || free_ == 0) return nullptr;
            buffer.place = static_cast<uint16_t>(std::countr_zero(free_) + 1);
            free_ &= free_ - 1;
        }
        return places_[buffer.place - 1].data();
    }
    // What was written, which stays until the next map. Null for a buffer that isn't mapped here.
    const std::byte* Unmap(RefillState& buffer) {
        if (buffer.place == 0) return nullptr;
        const uint32_t place = std::exchange(buffer.place, 0) - 1;
        free_ |= 1 << place;
        return places_[place].data();
    }

private:
    static constexpr uint32_t kPlaces = 4;
    uint32_t free_ = (1 << kPlaces) - 1;
    alignas(64) std::array<std::array<std::byte, kMostBytes>, kPlaces> places_;
};
