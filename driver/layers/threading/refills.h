// Small buffers whose contents an application replaces, as many do for every draw. They are mapped without the core:
// the application writes to memory of the layer's own, and the contents go to the queue when it is done.
#pragma once

#include "ddi/types.h"

#include <array>
#include <cstddef>
#include <cstdint>

// What the layer keeps of a buffer, in the runtime's memory for it, behind the word that is the core's. The thread that
// carries calls out finds the buffer there: what changed with every map would keep it waiting.
struct BufferState {
    uint32_t refilledBytes;  // when it can be refilled; 0: not, or not known yet

    // Where another one was mapped last. It is still there unless the core has had occasion to move resources since.
    uint32_t mappedBytes;
    void* mapped;
    uint32_t moves;
};
static_assert(sizeof(BufferState) == 16);  // as much as there is
inline BufferState& StateOf(D3D10DDI_HRESOURCE hBuffer) {
    return *reinterpret_cast<BufferState*>(static_cast<void**>(hBuffer.pDrvPrivate) + 1);
}

class MappedRefills {
public:
    static constexpr uint32_t kMostBytes = 4096;

    // Null when too many are mapped at once.
    std::byte* Map(D3D10DDI_HRESOURCE hBuffer) {
        const int place = PlaceOf(hBuffer.pDrvPrivate), any = place < 0 ? PlaceOf(nullptr) : place;
        if (any < 0) return nullptr;
        buffers_[any] = hBuffer.pDrvPrivate;
        return places_[any].data();
    }
    // What was written, which stays until the next map. Null for a buffer that isn't mapped here.
    const std::byte* Unmap(D3D10DDI_HRESOURCE hBuffer) {
        const int place = PlaceOf(hBuffer.pDrvPrivate);
        if (place < 0) return nullptr;
        buffers_[place] = nullptr;
        return places_[place].data();
    }

private:
    static constexpr int kPlaces = 4;
    int PlaceOf(const void* buffer) const {
        for (int i = 0; i < kPlaces; ++i)
            if (buffers_[i] == buffer) return i;
        return -1;
    }

    std::array<const void*, kPlaces> buffers_{};
    alignas(64) std::array<std::array<std::byte, kMostBytes>, kPlaces> places_;
};
