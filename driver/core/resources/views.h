// Views: a resource seen through a format, some mips and some slices. Each has its surface state ready, so that binding
// copies 64 bytes.
#pragma once

#include "driver/core/resources/resource.h"

namespace CORE {

struct alignas(16) View {
    SurfaceState surfaceState;
    D3D10DDI_HRESOURCE hResource;        // identities rotate and memory is renamed: look the resource up when emitting
    Resource* cachedResource = nullptr;  // whose fields the surface state has
    uint32_t format = 0;
    uint32_t firstMip = 0;
    uint32_t mipCount = 1;
    uint32_t firstSlice = 0;
    uint32_t sliceCount = 1;
    bool coversResource = false;
};

// A target may be written through a wider integer format, several pixels at a time.
enum class AliasKind : uint8_t { None = 0, R8G8B8A8_UINT = 2, R16G16B16A16_UINT = 3, R32G32B32A32_UINT = 4 };

struct RenderTargetView : View {
    AliasKind alias{};
    uint32_t aliasPixels = 1;  // pixels of the view in one element of the alias
    bool swapRedBlue = false;
    uint32_t elementCount = 0;  // of a buffer view
};

struct DepthStencilView : View {
    bool readOnlyDepth = false;
    bool readOnlyStencil = false;
};

struct ShaderResourceView : View {};

struct UnorderedAccessView : View {
    bool isRaw = false;
    std::unique_ptr<GpuAllocation> counter;  // of append and counter buffers
};

template <class ViewType, class Handle>
ViewType* ViewFrom(Handle handle) {
    return ObjectIn<ViewType>(handle.pDrvPrivate);
}

// Copies the resource's fields into the view's surface state again when another object stands behind the handle.
// Null when there is none.
Resource* RefreshView(View& view);

}  // namespace CORE
