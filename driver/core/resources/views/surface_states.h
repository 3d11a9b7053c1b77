// Surface states in the batch being written, where binding tables name them.
#pragma once

#include "driver/core/device/device.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/resources/views/views.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {

// Says where the surface lies now. The batch uses its memory from here on.
inline void RelocateSurfaceState(Device& device, SurfaceState& state, GpuAllocation& memory, uint64_t offset,
                                 bool write) {
    ReferenceAllocation(device, memory, write);
    state.SetAddress(AddressOf(memory, offset));
}

// Says the same of the surface beside it that knows which blocks are compressed or cleared, where the state names one.
void RelocateAuxiliary(Device& device, Resource& resource, SurfaceState& state, bool write);

// The view's surface state, ready to be put into the batch. Nothing can be read or written where the resource is gone.
const SurfaceState& RelocateView(Device& device, View& view, bool write);
const SurfaceState& RelocateView(Device& device, UnorderedAccessView& view);

// Puts a finished surface state into the batch and returns its offset, as binding tables hold it. The caller has made
// room.
inline uint32_t AllocSurfaceState(Device& device, const SurfaceState& state) {
    const HeapSpace space = device.commands.surfaceHeap.Take(sizeof state, sizeof state);
    CopyLine(space.cpu, state.dwords.data());
    return space.offset;
}

// The same for a surface whose address may be another one each time.
[[gnu::always_inline]] inline uint32_t AllocSurfaceState(Device& device, const SurfaceState& state,
                                                         GpuAddress address) {
    constexpr size_t kAddressAt = 8, kBehind = kAddressAt + 2;
    const uint64_t qword = SurfaceState::EncodeAddress(address);
    const HeapSpace space = device.commands.surfaceHeap.Take(sizeof state, sizeof state);
    auto* const to = reinterpret_cast<uint32_t*>(space.cpu);
    std::memcpy(to, state.dwords.data(), kAddressAt * sizeof *to);
    StoreDwords(to + kAddressAt, std::array{LowHalf(qword), HighHalf(qword)});
    std::memcpy(to + kBehind, &state.dwords[kBehind], sizeof state - kBehind * sizeof *to);
    return space.offset;
}

// The commands that set the view's surfaces, or that there are none.
struct DepthStencilSurfaces {
    DepthBuffer depth;
    StencilBuffer stencil;
    HierDepthBuffer hierarchical;
};
DepthStencilSurfaces RelocateDepthStencil(Device& device, DepthStencilView& view);
// The same without a view: the depth buffer has all but what belongs to the memory.
DepthStencilSurfaces RelocateDepthStencil(Device& device, Resource& resource, DepthBuffer depth);

// Before a resource is sampled: on some adapters the texture cache doesn't notice that it was read in another format.
// The caller has made room for a barrier.
void InvalidateForFormat(Device& device, Resource& resource, SurfaceFormat format);
inline void TrackSurfaceFormatChange(Device& device, Resource& resource, SurfaceFormat format) {
    if (device.info.Has(adapter_info::kFormatChangeInvalidates)) [[unlikely]]
        InvalidateForFormat(device, resource, format);
}

}  // namespace CORE
