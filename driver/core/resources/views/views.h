// Views: a resource seen through a format, some mips and some slices. Each has its surface state ready, so that binding
// copies 64 bytes; only the address is filled in then, since memory moves.
#pragma once

#include "driver/core/extensions/object_registry.h"
#include "driver/core/hardware/commands/depth_stencil.h"
#include "driver/core/resources/resource.h"

namespace CORE {

struct alignas(16) View : DeviceObject {
    SurfaceState surfaceState;
    D3D10DDI_HRESOURCE hResource;        // identities rotate: look the resource up when emitting, with RefreshView
    Resource* cachedResource = nullptr;  // whose memory the surface state describes
    GpuAllocation* memory = nullptr;     // the part of it that holds what the view shows
    uint32_t offset = 0;                 // bytes from the memory's start, or from the slot that the buffer uses now
    uint32_t format = 0;
    uint32_t firstMip = 0;
    uint32_t mipCount = 1;
    uint32_t firstSlice = 0;  // cube faces count, and so do the depth slices of a volume
    uint32_t sliceCount = 1;
    bool coversResource = false;
    Registration registration;
};

// A target may be written through a wider integer format, several pixels at a time.
enum class AliasKind : uint8_t { None = 0, R8G8B8A8_UINT = 2, R16G16B16A16_UINT = 3, R32G32B32A32_UINT = 4 };

struct RenderTargetView : View {
    AliasKind alias{};
    uint32_t aliasPixels = 1;  // pixels of the view in one element of the alias
};

// Its surface state is a target of the same size that takes no writes, for draws without a colour target.
struct DepthStencilView : View {
    DepthBuffer depthBuffer;  // but for what belongs to the memory
    bool readOnlyDepth = false;
    bool readOnlyStencil = false;
};

// Its surface state is that of a plain texture at this address, unless that is 0, and the batch has it at `surface`
// while Bindings::surfacePlace is this one.
struct ShaderResourceView : View {
    uint32_t surfacePlace = 0;
    uint32_t surface = 0;
    GpuAddress surfaceAddress = 0;
};

struct UnorderedAccessView : View {
    bool isRaw = false;
    GpuCounter counter;  // of append and counter buffers
};

template <class ViewType, class Handle>
ViewType* ViewFrom(Handle handle) {
    return ObjectIn<ViewType>(handle.pDrvPrivate);
}

// Makes the view's surface state describe the memory of the resource, another one than before or the first.
void ShowMemory(const Device& device, Resource& resource, View& view);

// The resource that the view shows now. When another one stands behind the handle, the view learns about its memory.
// Null when there is none.
inline Resource* RefreshView(const Device& device, View& view) {
    Resource* const resource = ResourceFrom(view.hResource);
    if (resource && resource != view.cachedResource) [[unlikely]]
        ShowMemory(device, *resource, view);
    return resource;
}

}  // namespace CORE
