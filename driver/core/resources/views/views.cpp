/*
 * Creates and destroys views for the runtime and points them at their resource's memory. Each
 * creating entry point runs CreateView, where Build finds the resource, settles the format, turns
 * the runtime's record into a ViewRange, has ShowResource check and describe it, and lets the
 * Complete overload of that kind add the rest. The view is put into the runtime's private memory
 * only once all this has succeeded. ShowMemory serves creation, and again RefreshView when another
 * resource stands behind a view's handle.
 */
#include "driver/core/resources/views/views.h"

#include "driver/core/device/device.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/extensions/extensions.h"
#include "driver/core/resources/resource_counts.h"
#include "driver/core/resources/surfaces/surface_state_template.h"
#include "driver/core/resources/views/view_surfaces.h"

#include <mutex>

namespace CORE {
namespace {

// --- the memory ----------------------------------------------------------------------------------------------------

bool ReadsStencil(uint32_t format) {
    return format == DXGI_FORMAT_X24_TYPELESS_G8_UINT || format == DXGI_FORMAT_X32_TYPELESS_G8X24_UINT;
}

// The stencil surface has a byte a texel, which shaders expect in green.
void DescribeStencil(const Device& device, const GpuAllocation& memory, SurfaceState& state) {
    DescribeMemory(device, memory, state);
    // The state may still hold auxiliary fields taken from the resource, which describe another
    // surface than the stencil.
    state.TakeAuxiliaryFrom({});
    SetSurfaceFormat(device, state, SurfaceFormat::R8_UINT);
    state.Set<surface::kRedFrom>(ChannelSource::Zero);
    state.Set<surface::kGreenFrom>(ChannelSource::Red);
    state.Set<surface::kBlueFrom>(ChannelSource::Zero);
    state.Set<surface::kAlphaFrom>(ChannelSource::One);
}

}  // namespace

// Another thread may be creating the view while the resource takes fresh memory, so all that would be the same there
// comes from the resource's own surface state.
void ShowMemory(const Device& device, Resource& resource, View& view) {
    const bool isStencil = ReadsStencil(view.format) && resource.HasSeparateStencil();
    view.cachedResource = &resource;
    // Where slices have allocations of their own, the view gets that of its first slice, so
    // firstSlice must be set before this runs.
    view.memory = isStencil         ? &resource.depth->stencil
                  : resource.slices ? &resource.slices[view.firstSlice]
                                    : &resource.main;

    SurfaceState& state = view.surfaceState;
    const auto type = SurfaceType(state.Get<surface::kType>());
    // The null target of a depth-stencil view describes no memory. On a refresh only the pointers
    // above change, and RelocateDepthStencil reads the memory from the resource.
    if (type == SurfaceType::Null) return;
    // Format and size were made for this view by ShowBuffer and must stay.
    if (type == SurfaceType::Buffer) return state.Take<surface::kMemoryControl>(resource.surfaceState);
    if (isStencil) return DescribeStencil(device, *view.memory, state);
    state.TakeMemoryFrom(resource.surfaceState);
    // Samplers read compressed texels only in formats that the render pipeline could have written.
    const bool isKnown = !resource.Compresses() || FormatOf(view.format).CanBeTarget();
    // A default state empties the fields, which could otherwise keep what an earlier resource left
    // there.
    state.TakeAuxiliaryFrom(isKnown ? resource.surfaceState : SurfaceState());
}

namespace {

// --- what the runtime's records ask for ----------------------------------------------------------------------------

ViewRange ElementsOf(const D3D10DDIARG_BUFFER_VIEW& buffer) {
    return {.first = buffer.FirstElement, .count = buffer.NumElements};
}
ViewRange ElementsOf(const D3D11DDIARG_BUFFEREX_VIEW& buffer) {
    return {.first = buffer.FirstElement, .count = buffer.NumElements, .bufferFlags = buffer.Flags};
}

// Mips and slices pass through unchecked, kAllInView included; CountAll resolves and checks them.
ViewRange RangeOf(const D3D11DDIARG_CREATESHADERRESOURCEVIEW& arguments) {
    const auto& array = arguments.Tex1D;  // a 2D range begins like a 1D range
    const auto& volume = arguments.Tex3D;
    const auto& cube = arguments.TexCube;
    switch (arguments.ResourceDimension) {
        case D3D10DDIRESOURCE_BUFFER:
            return ElementsOf(arguments.Buffer);
        case D3D11DDIRESOURCE_BUFFEREX:
            return ElementsOf(arguments.BufferEx);
        case D3D10DDIRESOURCE_TEXTURE3D:
            // The record narrows a volume by mips only, so all its slices are in view.
            return {volume.MostDetailedMip, volume.MipLevels, 0, kAllInView};
        case D3D10DDIRESOURCE_TEXTURECUBE:
            // Cubes become faces: first face 6 with 2 cubes covers faces 6 to 17. kAllInView must
            // not be multiplied, or CountAll wouldn't recognise it, and 64 bits keep a large
            // product from wrapping.
            return {cube.MostDetailedMip, cube.MipLevels, cube.First2DArrayFace,
                    cube.NumCubes == kAllInView ? kAllInView : uint64_t{cube.NumCubes} * kCubeFaces};
        default:
            return {array.MostDetailedMip, array.MipLevels, array.FirstArraySlice, array.ArraySize};
    }
}

// For views of one mip. The ranges of all textures begin alike.
template <class Arguments>
ViewRange RangeOf(const Arguments& arguments) {
    if (SurfaceTypeOf(arguments.ResourceDimension) == SurfaceType::Buffer) return ElementsOf(arguments.Buffer);
    const D3D10DDIARG_TEXTURE_VIEW& texture = arguments.Tex1D;
    return {.mip = texture.MipSlice, .first = texture.FirstArraySlice, .count = texture.ArraySize};
}

// Being no template, this overload is preferred for depth-stencil records, whose range is read
// from Texture.
ViewRange RangeOf(const D3D11DDIARG_CREATEDEPTHSTENCILVIEW& arguments) {
    const D3D10DDIARG_TEXTURE_VIEW& texture = arguments.Texture;
    return {.mip = texture.MipSlice, .first = texture.FirstArraySlice, .count = texture.ArraySize};
}

// --- what each kind has beside its surface state -------------------------------------------------------------------

HRESULT Complete(Device&, const D3D11DDIARG_CREATESHADERRESOURCEVIEW&, ShaderResourceView&) {
    return S_OK;
}

HRESULT Complete(Device& device, const D3D10DDIARG_CREATERENDERTARGETVIEW&, RenderTargetView& view) {
    // Needs the memory, first mip, format and width that ShowResource has settled.
    UseAlias(device, view);
    return S_OK;
}

// Names the depth part alone, since stencil has its own surface: D32_FLOAT_S8X24_UINT becomes
// D32_FLOAT. Any other format, typeless ones included, gives nothing, and the view is refused with
// E_INVALIDARG.
std::optional<DepthFormat> DepthFormatOf(uint32_t format) {
    switch (format) {
        case DXGI_FORMAT_D32_FLOAT:
        case DXGI_FORMAT_D32_FLOAT_S8X24_UINT:
            return DepthFormat::D32_FLOAT;
        case DXGI_FORMAT_D24_UNORM_S8_UINT:
            return DepthFormat::D24_UNORM_X8;
        case DXGI_FORMAT_D16_UNORM:
            return DepthFormat::D16_UNORM;
        default:
            return {};
    }
}

HRESULT Complete(Device&, const D3D11DDIARG_CREATEDEPTHSTENCILVIEW& arguments, DepthStencilView& view) {
    const Resource& resource = *view.cachedResource;
    const std::optional<DepthFormat> format = DepthFormatOf(view.format);
    if (!format || !resource.depth) return E_INVALIDARG;

    const uint32_t width = resource.desc.mip0.TexelWidth;
    const uint32_t height = resource.desc.mip0.TexelHeight;
    view.readOnlyDepth = arguments.Flags & D3D11_DDI_CREATE_DSV_READ_ONLY_DEPTH;
    view.readOnlyStencil = arguments.Flags & D3D11_DDI_CREATE_DSV_READ_ONLY_STENCIL;
    // Address, pitch and memory control are left for RelocateDepthStencil to fill in. Width and
    // height are those of mip 0, while level picks the mip. Slices 3 and 4 give a first slice of
    // 3, a count of 2 and a last slice of 4; the count is at least 1 after CountAll.
    view.depthBuffer = {
        .type = SurfaceType::TwoD,
        .format = *format,
        .depthWrite = !view.readOnlyDepth,
        .stencilWrite = resource.depth->stencil && !view.readOnlyStencil,
        .hierarchical = resource.depth->IsHierarchical(),
        .width = width,
        .height = height,
        .level = view.firstMip,
        .firstSlice = view.firstSlice,
        .slices = view.sliceCount,
        .lastSlice = view.firstSlice + view.sliceCount - 1,
    };
    // Replaces the state that ShowResource made, so it can't be set any earlier.
    view.surfaceState = NullTarget(width, height);
    return S_OK;
}

HRESULT Complete(Device& device, const D3D11DDIARG_CREATEUNORDEREDACCESSVIEW& arguments, UnorderedAccessView& view) {
    constexpr uint32_t kCounted = D3D11_DDI_BUFFER_UAV_FLAG_APPEND | D3D11_DDI_BUFFER_UAV_FLAG_COUNTER;
    static constexpr uint64_t kNoElements = 0;
    // Asked before Buffer.Flags is read, because a texture's record has its own range in that
    // place.
    if (!view.cachedResource->desc.IsBuffer()) return S_OK;
    view.isRaw = arguments.Buffer.Flags & D3D11_DDI_BUFFER_UAV_FLAG_RAW;
    if (!(arguments.Buffer.Flags & kCounted)) return S_OK;
    // Eight zero bytes, so counting starts at 0. RelocateView later puts the address into the
    // surface state. If the allocation fails, so does the creation of the view.
    return CreateInternalAllocation(device, AllocationKind::DataBlob, sizeof kNoElements, view.counter.memory,
                                    &kNoElements);
}

// --- creation ------------------------------------------------------------------------------------------------------

// What applications ask for resources, the next view takes away too, unless it is one of depth. Private formats have no
// other way into it.
HRESULT UseRequested(Device& device, const Resource& resource, ViewUse use, View& view) {
    const std::optional<Request> request = TakeRequest(device, RequestTarget::ResourceOrView);
    // A request of another kind, or one that meets a written view, is dropped without an error.
    if (!request || request->code != resource_request::kPrivateFormat || use != ViewUse::Sampled) return S_OK;
    // Private formats are numbered behind the DXGI ones, so argument 3 means kDxgiFormatCount + 3.
    // It has to be the resource's own format.
    view.format = kDxgiFormatCount + request->arguments[0];
    return view.format == resource.desc.format ? S_OK : E_INVALIDARG;
}

// On any thread, while another one may be rotating the buffers of a swap chain.
Resource* FindResource(Device& device, D3D10DDI_HRESOURCE hResource, View& view) {
    const std::scoped_lock lock(device.resources.identities);
    Resource* const resource = ResourceFrom(hResource);
    // The resource and its handle are read under one lock, so that no rotation comes between them.
    // RefreshView looks the resource up by this handle later.
    if (resource) view.hResource = resource->hResource;
    return resource;
}

template <class ViewType, class Arguments>
HRESULT Build(Device& device, const Arguments* arguments, ViewType& view) {
    constexpr ViewUse kUse = std::is_same_v<ViewType, ShaderResourceView> ? ViewUse::Sampled : ViewUse::Written;
    Resource* const resource = arguments ? FindResource(device, arguments->hDrvResource, view) : nullptr;
    if (!resource) return kErrNullArgument;
    // Set before UseRequested, which may replace it, and before ShowResource, which reads it.
    view.format = arguments->Format;
    HRESULT hr = S_OK;
    if constexpr (!std::is_same_v<ViewType, DepthStencilView>) hr = UseRequested(device, *resource, kUse, view);
    if (Succeeded(hr))
        hr = ShowResource(device, *resource, arguments->ResourceDimension, RangeOf(*arguments), kUse, view);
    return Failed(hr) ? hr : Complete(device, *arguments, view);
}

template <class ViewType, class Arguments>
void CreateView(D3D10DDI_HDEVICE hDevice, const Arguments* arguments, void* privateMemory, ErrorSite site) {
    Device& device = DeviceFrom(hDevice);
    // Emptied first, so that a failed creation leaves no stale pointer behind.
    PutObject<ViewType>(privateMemory, nullptr);
    auto view = std::make_unique<ViewType>();
    if (const HRESULT hr = Build(device, arguments, *view); Failed(hr)) return ReportError(device, hr, site);
    // The view is given up by its unique_ptr only after NameIfAsked has agreed; until then every
    // way out destroys it.
    if (NameIfAsked(device, view.get(), view->registration, site)) PutObject(privateMemory, view.release());
}

}  // namespace

// The entry points return nothing, so a failure is told through ReportError, with the site that
// names the kind of view.
void DDI_CALL CreateShaderResourceView(D3D10DDI_HDEVICE hDevice, const D3D11DDIARG_CREATESHADERRESOURCEVIEW* pCreateSRV,
                                       D3D10DDI_HSHADERRESOURCEVIEW hView, RuntimeHandle) {
    CreateView<ShaderResourceView>(hDevice, pCreateSRV, hView.pDrvPrivate, ErrorSite::ShaderResourceView);
}

void DDI_CALL CreateRenderTargetView(D3D10DDI_HDEVICE hDevice, const D3D10DDIARG_CREATERENDERTARGETVIEW* pCreateRTV,
                                     D3D10DDI_HRENDERTARGETVIEW hView, RuntimeHandle) {
    CreateView<RenderTargetView>(hDevice, pCreateRTV, hView.pDrvPrivate, ErrorSite::RenderTargetView);
}

void DDI_CALL CreateDepthStencilView(D3D10DDI_HDEVICE hDevice, const D3D11DDIARG_CREATEDEPTHSTENCILVIEW* pCreateDSV,
                                     D3D10DDI_HDEPTHSTENCILVIEW hView, RuntimeHandle) {
    CreateView<DepthStencilView>(hDevice, pCreateDSV, hView.pDrvPrivate, ErrorSite::DepthStencilView);
}

void DDI_CALL CreateUnorderedAccessView(D3D10DDI_HDEVICE hDevice,
                                        const D3D11DDIARG_CREATEUNORDEREDACCESSVIEW* pCreateUAV,
                                        D3D11DDI_HUNORDEREDACCESSVIEW hView, RuntimeHandle) {
    CreateView<UnorderedAccessView>(hDevice, pCreateUAV, hView.pDrvPrivate, ErrorSite::UnorderedAccessView);
}

// --- destruction ---------------------------------------------------------------------------------------------------

void DDI_CALL DestroyShaderResourceView(D3D10DDI_HDEVICE hDevice, D3D10DDI_HSHADERRESOURCEVIEW hView) {
    // Private memory is untyped, so each kind must be released as the type that its CreateView
    // call put there.
    ReleaseObject<ShaderResourceView>(hDevice, hView.pDrvPrivate);
}

void DDI_CALL DestroyUnorderedAccessView(D3D10DDI_HDEVICE hDevice, D3D11DDI_HUNORDEREDACCESSVIEW hView) {
    ReleaseObject<UnorderedAccessView>(hDevice, hView.pDrvPrivate);
}

void DDI_CALL DestroyRenderTargetView(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRENDERTARGETVIEW hView) {
    ReleaseObject<RenderTargetView>(hDevice, hView.pDrvPrivate);
}

void DDI_CALL DestroyDepthStencilView(D3D10DDI_HDEVICE hDevice, D3D10DDI_HDEPTHSTENCILVIEW hView) {
    ReleaseObject<DepthStencilView>(hDevice, hView.pDrvPrivate);
}

}  // namespace CORE
