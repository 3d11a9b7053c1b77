// Opens resources that another device or process shares. All that is known of them is the layout that came with their
// memory.
#include "driver/core/device/device.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/resources/surfaces/channel_layout.h"
#include "driver/core/resources/surfaces/surface_allocation.h"
#include "driver/core/resources/surfaces/surface_requests.h"
#include "driver/core/resources/surfaces/surface_state_template.h"

#include <algorithm>
#include <cstring>

namespace CORE {
namespace {

// Bounds the number of opened allocations, each of which is one slice when there are several.
constexpr uint32_t kMaxSlices = 2048;

// Anything may come from another process. This is the one error that a runtime bears from an opening.
constexpr HRESULT kForeignMemory = E_OUTOFMEMORY;

D3D10DDIRESOURCE_TYPE DimensionOf(LayoutType type) {
    switch (type) {
        case LayoutType::Texture1D:
            return D3D10DDIRESOURCE_TEXTURE1D;
        case LayoutType::Texture2D:
            return D3D10DDIRESOURCE_TEXTURE2D;
        case LayoutType::Texture3D:
            return D3D10DDIRESOURCE_TEXTURE3D;
        case LayoutType::Cube:
            return D3D10DDIRESOURCE_TEXTURECUBE;
        default:
            return D3D10DDIRESOURCE_BUFFER;
    }
}

// A staging layout binds nothing. Every other one counts as render target and present source,
// whatever its flags say, and the table adds what they do say.
uint32_t BindFlagsOf(const LayoutFlags& flags) {
    if (flags.Has(LayoutFlag::Staging)) return 0;
    uint32_t binds = D3D10_DDI_BIND_RENDER_TARGET | D3D10_DDI_BIND_PRESENT;
    for (const BindingFlag& binding : kBindingFlags) binds |= flags.Has(binding.flag) ? binding.bind : 0;
    return binds;
}

// Whatever is opened here is shared by definition, so that flag is set without a look at the
// layout. The rest is gathered from protection, memory usage and the sharing bits.
uint32_t MiscFlagsOf(const LayoutRequest& request) {
    uint32_t misc = D3D10_DDI_RESOURCE_MISC_SHARED;
    if (request.protection) misc |= kResourceMiscProtected;
    if (request.usage == MemoryUsage::CrossAdapter) misc |= kResourceMiscCrossAdapter;
    if (request.usage == MemoryUsage::TilePool) misc |= D3DWDDM1_3DDI_RESOURCE_MISC_TILE_POOL;
    for (const SharingFlag& flag : kSharingFlags) misc |= request.sharing & flag.sharing ? flag.misc : 0;
    return misc;
}

// The layout's size includes padding, which is taken off again. IsPossible has made sure that at
// least 1 is left. The physical size is at least a block: with blocks of 4, a width of 8 with 6
// extra gives 2 texels and a physical width of 4.
D3D10DDI_MIPINFO ExtentOf(const LayoutRequest& request) {
    const auto width = static_cast<UINT>(request.width - request.extraWidth);
    const uint32_t height = request.height - request.extraHeight;
    return {
        width,        height, request.depth, std::max(width, request.blockWidth), std::max(height, request.blockHeight),
        request.depth};
}

// The layout stands for one allocation. Several allocations are one slice each, so their number is
// the array size. A single one knows its slices itself, and a cube layout counts whole cubes, so 2
// of them give 12. The mip count is the highest level plus one.
ResourceDesc DescriptionOf(const LayoutRequest& request, uint32_t allocations) {
    constexpr uint32_t kReadAndWrite = 3;
    const bool isMappable = !(request.sharing & kNotMappable) && !request.flags.Has(LayoutFlag::Staging);
    const uint32_t slices = request.arraySize * (request.type == LayoutType::Cube ? kCubeFaces : 1);
    return {
        .mip0 = ExtentOf(request),
        .dimension = DimensionOf(request.type),
        .usage = D3D10_DDI_USAGE_DEFAULT,
        .bindFlags = BindFlagsOf(request.flags),
        .mapFlags = isMappable ? kReadAndWrite : 0,
        .miscFlags = MiscFlagsOf(request),
        .format = DxgiFormatOf(request.format),
        .sampleCount = request.sampleCount,
        .samplePattern = request.samplePattern,
        .mipLevels = request.maxLod + 1,
        .arraySize = allocations > 1 ? allocations : slices,
        .byteStride = request.structureBytes,
        .isPrimary = request.flags.Has(LayoutFlag::Primary),
    };
}

// --- what comes from elsewhere -------------------------------------------------------------------------------------

// Memory that drivers keep to themselves: it is laid out, or found, in another way than that of resources.
bool IsOfDriver(const LayoutRequest& request) {
    using enum MemoryUsage;
    constexpr MemoryUsage kUsages[] = {Auxiliary, TiledAuxiliary, DynamicStateHeap, InstructionHeap, Scratch};
    return std::ranges::count(kUsages, request.usage) != 0 || request.flags.Has(LayoutFlag::HierarchicalDepth);
}

// The library finds out whether a layout agrees with itself. Here it has to agree with what the driver makes of it.
bool IsPossible(const LayoutRequest& request, size_t allocations) {
    // ExtentOf subtracts these, so they must be smaller. A width or height of 0 fails as well,
    // since 0 >= 0.
    if (request.extraWidth >= request.width || request.extraHeight >= request.height) return false;
    if (IsOfDriver(request)) return false;
    // Buffers are settled before the next line, which therefore refuses tile pools only when they
    // are not buffers.
    if (request.type == LayoutType::Buffer) return allocations == 1;
    if (request.usage == MemoryUsage::TilePool || !HasKnownElements(request)) return false;
    if (NeighboursIn(request.flags) != 0 && !HasRoomForChannels(request)) return false;
    // Several allocations make up an array only if each is a plain 2D slice. Depth surfaces and
    // arrays inside an allocation are refused then.
    const bool isSlice =
        request.type == LayoutType::Texture2D && request.arraySize == 1 && !request.flags.Has(LayoutFlag::DepthStencil);
    return allocations == 1 || isSlice;
}

// Needs at least one entry, which Open has checked. Only the first layout is examined, and the
// others must match it byte for byte. So what holds for it holds for them, and Open can describe
// the whole resource from allocations[0].
bool ArePossible(std::span<const D3DDDI_OPENALLOCATIONINFO> opened) {
    SurfaceLayout layout;
    const auto& [hAllocation, data, size] = opened.front();
    if (!data || size != sizeof layout) return false;
    // Copied out because nothing promises that the runtime's pointer is aligned for a layout.
    std::memcpy(&layout, data, sizeof layout);
    return IsPossible(layout.request, opened.size()) && std::ranges::all_of(opened, [&](const auto& each) {
               return each.pPrivateDriverData && each.PrivateDriverDataSize == size &&
                      std::memcmp(each.pPrivateDriverData, data, size) == 0;
           });
}

// What the runtime has opened stays its own until there is a resource.
struct OpenedMemory {
    Device& device;
    std::unique_ptr<GpuAllocation[]> allocations;
    size_t count;
    std::unique_ptr<Resource> resource{};  // has them, once it is there

    // Runs on success too, but then the resource has been released and is null. With a single
    // allocation the array is still there, its element moved from.
    ~OpenedMemory() {
        if (resource) LeaveToRuntime(device, resource->Allocations());
        if (allocations) LeaveToRuntime(device, {allocations.get(), count});
    }
};

HRESULT Complete(Device& device, Resource& resource) {
    if (const HRESULT hr = AllocateUnshared(device, resource); Failed(hr)) return hr;
    AdoptAuxiliary(resource);
    NoteKind(device, resource);
    BuildResourceSurfaceState(device, resource);
    return resource.desc.IsTilePool() ? MakeTilePool(device, resource) : S_OK;
}

HRESULT Open(Device& device, const D3D10DDIARG_OPENRESOURCE& arguments, D3D10DDI_HRESOURCE hResource,
             RuntimeHandle hRTResource) {
    const uint32_t count = arguments.NumAllocations;
    if (!arguments.pOpenAllocationInfo || count == 0 || count > kMaxSlices) return kForeignMemory;
    const std::span opened(arguments.pOpenAllocationInfo, count);
    if (!ArePossible(opened)) return kForeignMemory;

    // The layouts say what the resource is, so they come before it.
    OpenedMemory memory{device, std::make_unique<GpuAllocation[]>(count), count};
    const std::span allocations(memory.allocations.get(), count);
    if (const HRESULT hr = OpenSharedAllocations(device, opened, allocations, hRTResource); Failed(hr)) return hr;

    memory.resource = std::make_unique<Resource>(DescriptionOf(allocations[0].layout->request, count));
    Resource& resource = *memory.resource;
    resource.hRTResource = hRTResource;
    // Moving the array keeps its elements in place and empties memory.allocations, so the
    // destructor then has just the resource to look after.
    if (count > 1)
        resource.slices = std::move(memory.allocations);
    else
        resource.main = std::move(allocations[0]);
    if (const HRESULT hr = Complete(device, resource); Failed(hr)) return hr;
    // Releasing the resource tells OpenedMemory that these allocations are no longer its concern,
    // so it has to be the last step.
    PutObject(hResource.pDrvPrivate, memory.resource.release());
    return S_OK;
}

}  // namespace

void DDI_CALL OpenResource(D3D10DDI_HDEVICE hDevice, const D3D10DDIARG_OPENRESOURCE* pOpenResource,
                           D3D10DDI_HRESOURCE hResource, RuntimeHandle hRTResource) {
    // A failed opening leaves null in the handle.
    PutObject<Resource>(hResource.pDrvPrivate, nullptr);
    Device& device = DeviceFrom(hDevice);
    const HRESULT hr = pOpenResource ? Open(device, *pOpenResource, hResource, hRTResource) : kErrNullArgument;
    if (Failed(hr)) ReportError(device, hr, ErrorSite::OpenResource);
}

}  // namespace CORE
