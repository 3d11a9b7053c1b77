// Small buffers whose contents an application replaces, as many do for every draw. They are mapped without the core:
// the application writes to memory of the layer's own, and the contents go to the queue when it is done.
#pragma once

#include "ddi/types.h"

#include <algorithm>
#include <array>
#include <atomic>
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
        int place = 0;
        for (void* mapped; (mapped = At(place)) && mapped != hBuffer.pDrvPrivate;)
            if (++place == kPlaces) return nullptr;
        buffers_[place].store(hBuffer.pDrvPrivate, std::memory_order_relaxed);
        return places_[place].data();
    }
    // What was written, which stays until the next map. Null for a buffer that isn't mapped here.
    const std::byte* Unmap(D3D10DDI_HRESOURCE hBuffer) {
        int place = 0;
        while (At(place) != hBuffer.pDrvPrivate)
            if (++place == kPlaces) return nullptr;
        buffers_[place].store(nullptr, std::memory_order_relaxed);
        return places_[place].data();
    }
    bool AreNone() const {
        return std::ranges::none_of(buffers_,
                                    [](const auto& buffer) { return buffer.load(std::memory_order_relaxed); });
    }
    // For one that is destroyed, on any thread. Nobody maps or unmaps it meanwhile.
    void Forget(D3D10DDI_HRESOURCE hBuffer) {
        for (int place = 0; place < kPlaces; ++place)
            if (At(place) == hBuffer.pDrvPrivate) buffers_[place].store(nullptr, std::memory_order_relaxed);
    }

private:
    static constexpr int kPlaces = 4;

    void* At(int place) const { return buffers_[place].load(std::memory_order_relaxed); }

    std::array<std::atomic<void*>, kPlaces> buffers_{};  // most applications map one at a time: the first
    alignas(64) std::array<std::array<std::byte, kMostBytes>, kPlaces> places_;
};
