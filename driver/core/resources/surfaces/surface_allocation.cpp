/*
 * Gives a resource its memory, along with the surfaces it needs beside it. For each surface a
 * LayoutRequest is built, the layout library makes a layout from it, and memory is then allocated
 * for that layout. AllocateSurfaces runs the steps in order and stops at the first failure: main
 * surface, depth extras and fill counter, auxiliary surface, then a resolve surface for
 * multisampled back buffers. The main surface has to come first, because the auxiliary step reads
 * its layout to see whether room was made behind it and how it is tiled.
 */
#include "driver/core/resources/surfaces/surface_allocation.h"

#include "driver/adapter/adapter.h"
#include "driver/common/round_up.h"
#include "driver/core/cmdbuf/submission_log.h"
#include "driver/core/device/device.h"
#include "driver/core/extensions/resource_extension.h"
#include "driver/core/resources/surfaces/surface_requests.h"
#include "driver/core/resources/tiles/tile_mappings.h"
#include "kernel_driver/adapter_fields.h"
#include "kernel_driver/products.h"

#include <bit>
#include <cstring>
#include <new>
#include <numeric>
#include <utility>

namespace CORE {
namespace {

// --- the main surface ----------------------------------------------------------------------------------------------

// The pictures of a video decoder are shown one by one, so that each needs memory of its own.
bool HasSeparateSlices(const Device& device, const ResourceDesc& desc) {
    if (!desc.Binds(D3D11_DDI_BIND_DECODER) || desc.IsCrossAdapter()) return false;
    // A shared picture that can be presented gets memory of its own even if the array has a single
    // slice. Otherwise it takes at least two slices and an adapter that asks for this.
    return (desc.IsShared() && desc.Binds(D3D10_DDI_BIND_PRESENT)) ||
           (desc.arraySize > 1 && device.info.Has(adapter_info::kSeparateDecoderSlices));
}

// Gives each slice its own layout and allocation. The caller has already set the request's
// arraySize to 1, so the number of slices is taken from the description instead.
HRESULT AllocateSlices(Device& device, Resource& resource, const LayoutRequest& request) {
    constexpr uint32_t kUsualSlices = 32;
    const uint32_t count = resource.desc.arraySize;
    // A larger count is reported but still served; the array below is sized by the real count.
    if (count > kUsualSlices) WriteSwTagEvent(device, DriverEvent::TooManySlices);

    SurfaceLayoutClient& layouts = *device.adapter.layouts;
    resource.slices = std::make_unique<GpuAllocation[]>(count);
    SurfaceLayout* first = layouts.CreateLayout(request);
    // The other layouts are cloned from this one, so the method has to end here without it.
    if (!first) return E_OUTOFMEMORY;
    resource.slices[0].layout = first;
    for (uint32_t i = 1; i < count; ++i) resource.slices[i].layout = layouts.CloneLayout(*first);
    return AllocateForLayouts(device, resource.Allocations(), resource.hRTResource);
}

constexpr uint32_t kAuxiliaryBinds =
    D3D10_DDI_BIND_SHADER_RESOURCE | D3D10_DDI_BIND_RENDER_TARGET | D3D10_DDI_BIND_PRESENT;

// Tiles may be shown by several resources, of which only one would know what its auxiliary surface says.
bool MayHaveAuxiliary(const ResourceDesc& desc, uint32_t binds = kAuxiliaryBinds) {
    // The mask test asks that no bind lies outside `binds`, so a resource without binds passes
    // too. Render target together with unordered access fails with the default set, but passes
    // with the wider one used for render compression.
    return !desc.IsBuffer() && !desc.IsTiled() && desc.usage == D3D10_DDI_USAGE_DEFAULT && !(desc.bindFlags & ~binds);
}

// Whether the render pipeline compresses the resource's texels. That doesn't always pay, so a switch has to ask for it.
// The auxiliary surface then lies behind the main one, where whoever opens the resource finds it.
bool QualifiesForRenderCompression(const Device& device, const ResourceDesc& desc) {
    constexpr uint32_t kBinds = kAuxiliaryBinds | D3D11_DDI_BIND_UNORDERED_ACCESS;
    // A resource with mapFlags is left out, since FlagsOf would ask for a linear surface for it.
    return device.adapter.switches.renderCompression && MayHaveAuxiliary(desc, kBinds) &&
           desc.dimension == D3D10DDIRESOURCE_TEXTURE2D && desc.sampleCount == 1 && desc.mapFlags == 0 &&
           !desc.isPrimary && !desc.IsCrossAdapter() && IsCompressible(desc.format);
}

// Where the surface is sampled. As for colours, a switch has to ask for it.
bool HasCompressedStencil(const Device& device, const ResourceDesc& desc) {
    // AddRoom and AllocateDepthAux both ask here, so that the alignment of the depth surface and
    // the compression of its stencil follow the same answer.
    return device.adapter.switches.renderCompression && desc.IsDepthStencil() && desc.Format().hasStencil &&
           desc.Binds(D3D10_DDI_BIND_SHADER_RESOURCE) && desc.sampleCount > 1;
}

// Texels that fill a row up, so that the next one begins where another GPU looks for it.
uint32_t CrossAdapterTexels(const LayoutRequest& request) {
    // The smallest number of elements whose bytes are a multiple of the pitch step. Were that step
    // 128, elements of 12 bytes would share a divisor of 4 with it and give 32 elements, or 384
    // bytes. Multiplying by blockWidth below turns elements into texels.
    const uint32_t step = kCrossAdapterPitchStep / std::gcd(kCrossAdapterPitchStep, request.elementBytes);
    const auto width = static_cast<uint32_t>(request.width);
    return RoundUp(width, step * request.blockWidth) - width;
}

// What some adapters need beyond the library's choice.
void AddRoom(const Device& device, const ResourceDesc& desc, LayoutRequest& request) {
    constexpr uint32_t kCaptureRows = 32, kFarAlignment = 2 << 20;
    const AdapterInfo& info = device.info;
    const LayoutFlags& flags = request.flags;
    const bool isCapture = flags.Has(LayoutFlag::Capture) && !flags.Has(LayoutFlag::Linear) && request.maxLod == 0;
    // A height of 1080 is raised to 1088, which is 34 times 32, and extraHeight becomes 8.
    if (isCapture && info.Has(adapter_info::kTallCaptures))
        request.extraHeight = RoundUp(request.height, kCaptureRows) - request.height;
    const bool hasRows = desc.IsCrossAdapter() && !desc.IsBuffer();
    // The unit depends on the case: texels for a cross-adapter texture, bytes for a guarded vertex
    // buffer. For the rest GuardBytes gives 0.
    request.extraWidth = hasRows ? CrossAdapterTexels(request) : GuardBytes(device, desc);
    // The request carries the enlarged size as well as what was added, so the size of the picture
    // can still be worked out by subtraction.
    request.height += request.extraHeight;
    request.width += request.extraWidth;
    // The question is about stencil, but what moves to a multiple of 2 MiB is the main surface,
    // which holds the depth.
    if (info.Has(adapter_info::kFarCompressedStencil) && HasCompressedStencil(device, desc))
        request.baseAlignment = kFarAlignment;
}

// The CPU writes some resources again and again, and copies constants for draws. The address space of a 32-bit process
// has no room to show the others too.
bool StaysMapped(const Resource& resource) {
    const ResourceDesc& desc = resource.desc;
    return desc.usage == D3D10_DDI_USAGE_DYNAMIC || desc.usage == D3D10_DDI_USAGE_STAGING ||
           desc.Binds(D3D10_DDI_BIND_CONSTANT_BUFFER) || resource.ring.capacity != 0;
}

// Makes the surface that holds the application's contents. Tiled resources and tile pools take a
// path of their own; for the others the request is built up step by step, and each step relies on
// what the earlier ones have put in.
HRESULT AllocateMain(Device& device, Resource& resource, const DXGI_DDI_PRIMARY_DESC* primary) {
    const ResourceDesc& desc = resource.desc;
    if (desc.IsTiled() || desc.IsTilePool()) {
        LayoutRequest request = MainSurface(desc, nullptr, false);
        // The layout of a pool describes one chunk, not the size of the whole pool.
        if (desc.IsTilePool()) request.width = TilePool::kChunkBytes;
        SurfaceLayout* const layout = device.adapter.layouts->CreateLayout(request);
        return desc.IsTiled() ? ReserveTiles(device, layout, resource) : AllocateTilePool(device, layout, resource);
    }
    // A plain layout takes precedence: such a resource isn't compressed even if it qualifies.
    const bool isCompressed = !HasPlainLayout(resource) && QualifiesForRenderCompression(device, desc);
    LayoutRequest request = MainSurface(desc, primary, isCompressed);
    // The ring's capacity replaces the size of the buffer. This has to happen before AddRoom,
    // which adds the guard bytes to whatever width it finds.
    if (resource.ring.capacity) request.width = resource.ring.capacity;
    request.flags.Set(LayoutFlag::NotKeptMapped, !StaysMapped(resource));
    AddRoom(device, desc, request);
    // Comes last, so that what the extension asks for is applied to a request that is otherwise
    // complete.
    if (resource.extension) AddRequested(*resource.extension, request);

    HRESULT hr;
    if (HasSeparateSlices(device, desc)) {
        // Each slice gets a layout of its own, so a layout must describe just one.
        request.arraySize = 1;
        hr = AllocateSlices(device, resource, request);
    } else {
        SurfaceLayout* layout = device.adapter.layouts->CreateLayout(request);
        hr = AllocateForLayout(device, layout, resource.hRTResource, resource.main);
    }
    if (desc.Has(kResourceMiscTreatedAsPrimary))
        for (GpuAllocation& allocation : resource.Allocations()) allocation.isPrimary = true;
    return hr;
}

// --- what lies beside it -------------------------------------------------------------------------------------------

// The runtime does not know such memory, so it is not shared with the resource.
HRESULT AllocateBeside(Device& device, const LayoutRequest& request, GpuAllocation& allocation) {
    return AllocateForLayout(device, device.adapter.layouts->CreateLayout(request), nullptr, allocation);
}

// Few resources have such memory.
HRESULT AllocateBeside(Device& device, const LayoutRequest& request, std::unique_ptr<GpuAllocation>& place) {
    // A failed allocation of the record itself is turned into E_OUTOFMEMORY instead of an
    // exception.
    std::unique_ptr<GpuAllocation> allocation(new (std::nothrow) GpuAllocation);
    const HRESULT hr = allocation ? AllocateBeside(device, request, *allocation) : E_OUTOFMEMORY;
    // `place` is filled on success alone. Callers that take a filled place as done, such as
    // AllocateMapCopy, can therefore try again after a failure.
    if (Succeeded(hr)) place = std::move(allocation);
    return hr;
}

bool HasHierarchicalDepth(const Device& device, const ResourceDesc& desc) {
    // AllocateBeside makes this memory without the runtime's handle, so whoever opened a shared
    // depth surface would not get it.
    return device.adapter.switches.hierarchicalDepth && desc.usage == D3D10_DDI_USAGE_DEFAULT && !desc.IsShared() &&
           !desc.IsTiled();
}

// Makes up to three surfaces: stencil, hierarchical depth and the clear value that belongs to the
// latter. They are made in this order, and a failure ends the sequence.
HRESULT AllocateDepthAux(Device& device, const ResourceDesc& desc, DepthAux& depth) {
    HRESULT hr = S_OK;
    // Tiled depth with stencil is refused before anything is allocated, and the caller sees it as
    // a lack of memory.
    if (desc.IsTiled() && desc.Format().hasStencil) {
        WriteSwTagEvent(device, DriverEvent::NoStencil);
        return E_OUTOFMEMORY;
    }
    if (desc.Format().hasStencil)
        hr = AllocateBeside(device, StencilSurface(desc, HasCompressedStencil(device, desc)), depth.stencil);
    // Going without hierarchical depth is no failure; the result is then that of the stencil.
    if (Failed(hr) || !HasHierarchicalDepth(device, desc)) return hr;
    hr = AllocateBeside(device, HierarchicalDepthSurface(desc), depth.hierarchical);
    return Failed(hr) ? hr : AllocateBeside(device, HierarchicalClearValue(desc), depth.clearValue);
}

// --- auxiliary surfaces ----------------------------------------------------------------------------------------------

// They end with the mip whose width and height are 1. Volumes that are deeper go on below it.
bool HasAllMipsBeside(const ResourceDesc& desc) {
    // The bit width of the largest side is the number of mips down to 1x1. A side of 256 allows 9.
    // A volume of 4x4x16 with 5 mips fails, because a side of 4 allows 3.
    const uint32_t largest = std::max(desc.mip0.TexelWidth, desc.mip0.TexelHeight);
    return desc.mipLevels <= static_cast<uint32_t>(std::bit_width(largest));
}

bool HasFastClears(const Device& device, const ResourceDesc& desc, const SurfaceLayout& layout) {
    constexpr uint32_t kNever = ByFamily<uint32_t>(0, kResourceMiscProtected | kResourceMisc40000);

    const bool isCompressed = layout.auxiliarySize != 0;
    // An auxiliary size in the main layout means that the surface is compressed. Kin9 adapters
    // with this field then have to do without fast clears.
    if (kFamily == Family::Kin9 && isCompressed && device.info.Has(adapter_info::kCompressesOrClears)) return false;

    const bool volumes = kFamily == Family::Kin11 || products::kClearVolumesFast.Has(device.traits.productFamily);
    const bool hasShape =
        desc.dimension == D3D10DDIRESOURCE_TEXTURE2D || (desc.IsVolume() && volumes && HasAllMipsBeside(desc));
    // The tile mode is read from the finished layout, because the request doesn't tell what the
    // library chose. Of shared resources, those that can be presented qualify.
    return hasShape && !desc.Has(kNever) && layout.tileMode == TileMode::TileY &&
           desc.Binds(D3D10_DDI_BIND_RENDER_TARGET) && desc.sampleCount == 1 && IsCompressible(desc.format) &&
           (!desc.IsShared() || desc.Binds(D3D10_DDI_BIND_PRESENT));
}

// Zero stands for blocks that are neither compressed nor cleared.
HRESULT ResetAuxiliary(Device& device, Resource& resource) {
    // The place is found through auxRecord, so the record and any memory of its own have to be
    // there by now. Without a record the size would be 0 and nothing would be cleared.
    const auto [offset, size] = PlaceOfAuxiliary(resource);
    CpuMapping mapping;
    if (const HRESULT hr = mapping.Lock(device, LockFlags::Write, resource.AuxAllocation()); Failed(hr)) return hr;
    std::memset(mapping.Bytes() + offset, 0, size);
    return S_OK;
}

HRESULT AllocateAuxiliary(Device& device, Resource& resource) {
    const ResourceDesc& desc = resource.desc;
    if (desc.IsBuffer() || desc.IsTiled() || HasPlainLayout(resource)) return S_OK;
    // Has to precede the test of the binds. A compressed surface may also have unordered access,
    // which the default set of MayHaveAuxiliary turns down; its record keeps it from being dropped
    // there.
    AdoptAuxiliary(resource);
    if (!resource.auxRecord && !MayHaveAuxiliary(desc)) return S_OK;

    // It would say which samples are equal, and other devices don't have it.
    const bool isMultisampled =
        desc.dimension == D3D10DDIRESOURCE_TEXTURE2D && desc.sampleCount > 1 && !desc.IsShared();
    // HasFastClears accepts one sample per texel, so multisampled textures are let in separately.
    const bool fastClears = isMultisampled || HasFastClears(device, desc, resource.Layout());
    if (!resource.auxRecord) {
        // Without compression, fast clears are the one reason left to spend memory on an auxiliary
        // surface for a texture with one sample.
        if (!fastClears) return S_OK;
        resource.auxRecord = std::make_unique<AuxRecord>(desc);
        const HRESULT hr = AllocateBeside(device, AuxiliarySurface(desc), resource.auxRecord->own);
        if (Failed(hr)) return hr;
    }
    resource.auxRecord->fastClears = fastClears;
    // New memory and room behind the main surface are both zeroed, even where fast clears are off,
    // since compression reads the same blocks.
    return ResetAuxiliary(device, resource);
}

}  // namespace

uint32_t GuardBytes(const Device& device, const ResourceDesc& desc) {
    const bool isGuarded = device.info.Has(adapter_info::kGuardsVertexBuffers);
    return isGuarded && desc.Binds(D3D10_DDI_BIND_VERTEX_BUFFER) ? kPage : 0;
}

AuxiliaryPlace PlaceOfAuxiliary(const Resource& resource) {
    // There are three cases: no record gives size 0, memory of its own begins at offset 0, and
    // otherwise the place lies inside the main surface as its layout says.
    if (!resource.auxRecord) return {};
    const GpuAllocation& own = resource.auxRecord->own;
    return own ? AuxiliaryPlace{0, own.surfaceSize}
               : AuxiliaryPlace{resource.Layout().auxiliaryOffset, resource.Layout().auxiliarySize};
}

void AdoptAuxiliary(Resource& resource) {
    // Needs the layout of the main surface. A size of 0 leaves auxRecord as it is.
    if (resource.Layout().auxiliarySize == 0) return;
    resource.auxRecord = std::make_unique<AuxRecord>(resource.desc);
    resource.auxRecord->compresses = true;
}

HRESULT AllocateUnshared(Device& device, Resource& resource) {
    const ResourceDesc& desc = resource.desc;
    const HRESULT hr = resource.depth ? AllocateDepthAux(device, desc, *resource.depth) : S_OK;
    // Leaves with the result of the depth step, which is success for a resource without depth,
    // unless there is a fill counter to make.
    if (Failed(hr) || !desc.Binds(D3D10_DDI_BIND_STREAM_OUTPUT)) return hr;
    resource.filledSize = std::make_unique<GpuCounter>();
    resource.filledSize->access = MemoryUsage::RegisterLoad;
    return AllocateBeside(device, FilledSizeCounter(desc), resource.filledSize->memory);
}

HRESULT AllocateMapCopy(Device& device, Resource& resource) {
    return resource.mapCopy ? S_OK : AllocateBeside(device, MapCopy(resource.desc), resource.mapCopy);
}

HRESULT AllocateResolveSurface(Device& device, Resource& resource, const DXGI_DDI_PRIMARY_DESC* primary) {
    if (resource.resolveSurface) return S_OK;
    // `primary` may be null when the surface is made later; the request then goes without a
    // display mode.
    return AllocateBeside(device, ResolveSurface(resource.desc, primary), resource.resolveSurface);
}

HRESULT AllocateSurfaces(Device& device, Resource& resource, const DXGI_DDI_PRIMARY_DESC* primary) {
    const ResourceDesc& desc = resource.desc;
    HRESULT hr = AllocateMain(device, resource, primary);
    if (Succeeded(hr)) hr = AllocateUnshared(device, resource);
    if (Succeeded(hr)) hr = AllocateAuxiliary(device, resource);
    if (Succeeded(hr) && desc.Binds(D3D10_DDI_BIND_PRESENT) && desc.sampleCount > 1)
        hr = AllocateResolveSurface(device, resource, primary);
    return hr;
}

}  // namespace CORE
