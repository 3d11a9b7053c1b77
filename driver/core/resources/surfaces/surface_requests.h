// What the surface-layout library is asked for: the main surface of a resource, and the surfaces beside it.
#pragma once

#include "driver/core/resources/resource.h"

namespace CORE {

// The surface of the application's texels or bytes. `primary` describes the display mode of one that is shown.
LayoutRequest MainSurface(const ResourceDesc& desc, const DXGI_DDI_PRIMARY_DESC* primary, bool compressed);

LayoutRequest StencilSurface(const ResourceDesc& desc, bool compressed);
LayoutRequest HierarchicalDepthSurface(const ResourceDesc& desc);
LayoutRequest HierarchicalClearValue(const ResourceDesc& desc);

// The auxiliary surface, when it has memory of its own.
LayoutRequest AuxiliarySurface(const ResourceDesc& desc);

// One sample a texel, to show a multisampled back buffer from.
LayoutRequest ResolveSurface(const ResourceDesc& desc, const DXGI_DDI_PRIMARY_DESC* primary);

// All subresources of a texture as rows, depth and stencil in one element.
LayoutRequest MapCopy(const ResourceDesc& desc);

// How far stream output has filled a buffer.
LayoutRequest FilledSizeCounter(const ResourceDesc& desc);

// What the binding of a resource says to the kernel driver, and to whoever opens it.
struct BindingFlag {
    uint32_t bind;
    LayoutFlag flag;
};
inline constexpr BindingFlag kBindingFlags[] = {
    {D3D10_DDI_BIND_VERTEX_BUFFER, LayoutFlag::VertexBuffer},
    {D3D10_DDI_BIND_INDEX_BUFFER, LayoutFlag::IndexBuffer},
    {D3D10_DDI_BIND_CONSTANT_BUFFER, LayoutFlag::ConstantBuffer},
    {D3D10_DDI_BIND_STREAM_OUTPUT, LayoutFlag::StreamOutput},
    {D3D10_DDI_BIND_RENDER_TARGET, LayoutFlag::RenderTarget},
    {D3D10_DDI_BIND_DEPTH_STENCIL, LayoutFlag::DepthStencil},
    {D3D11_DDI_BIND_CAPTURE, LayoutFlag::Capture},
};

struct SharingFlag {
    uint32_t misc;
    uint32_t sharing;
};
inline constexpr SharingFlag kSharingFlags[] = {
    {D3D11_1DDI_RESOURCE_MISC_RESTRICTED_CONTENT, kRestrictedContent},
    {D3D11_1DDI_RESOURCE_MISC_RESTRICT_SHARED, kRestrictedSharing},
};

}  // namespace CORE
