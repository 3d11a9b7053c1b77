/*
 * Turns the runtime's creation arguments into a Resource behind its handle. The arguments become a
 * ResourceDesc, Check refuses what cannot exist, surfaces are allocated and their state is built,
 * and then the initial contents are written through CPU mappings or, for protected textures, left
 * as a waiting copy for the GPU. The resource belongs to a unique_ptr until the end of Create, so
 * a failure on the way frees it and the handle keeps the null that CreateResource put there first.
 * The counters in device.resources are shared with other creating threads.
 */
#include "driver/common/copy.h"
#include "driver/core/device/device.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/extensions/extensions.h"
#include "driver/core/extensions/resource_extension.h"
#include "driver/core/passes/copies/uploads.h"
#include "driver/core/resources/cpu_access/subresource_copy.h"
#include "driver/core/resources/resource_counts.h"
#include "driver/core/resources/surfaces/surface_allocation.h"
#include "driver/core/resources/surfaces/surface_state_template.h"
#include "driver/core/resources/waiting_work.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace CORE {
namespace {

constexpr uint32_t kMaxSubresources = 15 * 2048;  // mips of the largest texture, and slices

// --- the description -----------------------------------------------------------------------------------------------

SamplePattern PatternOf(UINT quality) {
    constexpr UINT kCentrePattern = 0xFFFFFFFE;
    if (quality == kCentrePattern) return SamplePattern::Centre;
    return quality == 1 ? SamplePattern::Quality1 : SamplePattern::Standard;
}

// A resource has the extents that its dimension knows, and 1 in the others.
D3D10DDI_MIPINFO FirstMipOf(const D3D11DDIARG_CREATERESOURCE& arguments) {
    // Reads only the first entry, the extent of mip 0, and changes a copy because the arguments
    // belong to the runtime. The physical extents stay as they came.
    D3D10DDI_MIPINFO extent = *arguments.pMipInfoList;
    const auto dimension = arguments.ResourceDimension;
    const bool isBuffer = dimension == D3D10DDIRESOURCE_BUFFER || dimension == D3D11DDIRESOURCE_BUFFEREX;
    if (isBuffer || dimension == D3D10DDIRESOURCE_TEXTURE1D) extent.TexelHeight = 1;
    if (dimension != D3D10DDIRESOURCE_TEXTURE3D) extent.TexelDepth = 1;
    return extent;
}

// Nothing is refused here, only put in order. A sample count of 0 becomes 1, which later tests for
// a single sample rely on, and a constant buffer gets a format of four floats whatever format came
// with it, since shaders read it in such vectors.
ResourceDesc DescriptionOf(const D3D11DDIARG_CREATERESOURCE& arguments) {
    constexpr UINT kLastDecoderBufferType = 22;
    const bool isConstantBuffer = arguments.BindFlags & D3D10_DDI_BIND_CONSTANT_BUFFER;
    const bool isDecoderBuffer =
        arguments.BindFlags & D3D11_DDI_BIND_DECODER && arguments.DecoderBufferType <= kLastDecoderBufferType;
    const DXGI_DDI_PRIMARY_DESC* primary = arguments.pPrimaryDesc;
    return {
        .mip0 = FirstMipOf(arguments),
        .dimension = arguments.ResourceDimension,
        .usage = arguments.Usage,
        .bindFlags = arguments.BindFlags,
        .mapFlags = arguments.MapFlags,
        .miscFlags = arguments.MiscFlags,
        .format = isConstantBuffer ? DXGI_FORMAT_R32G32B32A32_FLOAT : arguments.Format,
        .sampleCount = std::max(arguments.SampleDesc.Count, 1u),
        .samplePattern = PatternOf(arguments.SampleDesc.Quality),
        .mipLevels = arguments.MipLevels,
        .arraySize = arguments.ArraySize,
        .byteStride = arguments.ByteStride,
        .textureLayout = arguments.TextureLayout,
        .decoderBufferType = isDecoderBuffer ? arguments.DecoderBufferType : 0,
        .isPrimary = primary != nullptr,
        .primaryIndirect = primary && primary->Flags & DXGI_DDI_PRIMARY_INDIRECT,
    };
}

bool IsPossible(const ResourceDesc& desc) {
    if (desc.dimension < D3D10DDIRESOURCE_BUFFER || desc.dimension > D3D11DDIRESOURCE_BUFFEREX) return false;
    const auto& [width, height, depth, physicalWidth, physicalHeight, physicalDepth] = desc.mip0;
    const bool isEmptyPool = width == 0 && desc.IsTilePool();  // it gets memory when it is resized
    if ((width == 0 && !isEmptyPool) || height == 0 || depth == 0) return false;

    // Widened before the product, which could wrap in 32 bits: 3 mips of 0x55555556 slices would
    // come out as 2 and pass for a small texture.
    const uint64_t subresources = uint64_t{desc.mipLevels} * desc.arraySize;
    if (desc.IsBuffer()) return subresources == 1;
    // The array size of a cube counts faces: 12 makes two cubes, 8 is refused. A size of 0 gets
    // past this remainder but fails the test for subresources above 0.
    if (desc.dimension == D3D10DDIRESOURCE_TEXTURECUBE && desc.arraySize % kCubeFaces != 0) return false;
    // A chain ends at 1 texel, so the largest extent bounds its length: bit_width(256) is 9, for
    // 256, 128 and so on down to 1. A 256 by 64 texture may thus have 9 mips but not 10.
    return subresources > 0 && subresources <= kMaxSubresources &&
           desc.mipLevels <= static_cast<uint32_t>(std::bit_width(std::max({width, height, depth})));
}

// Tiled resources have no memory that the CPU or others could open.
bool AreTilesPossible(const ResourceDesc& desc) {
    if (desc.IsTilePool()) return !desc.IsTiled() && desc.dimension == D3D10DDIRESOURCE_BUFFER;
    return !desc.IsTiled() || (desc.usage == D3D10_DDI_USAGE_DEFAULT && desc.mapFlags == 0 && !desc.IsShared() &&
                               !desc.Binds(D3D10_DDI_BIND_CONSTANT_BUFFER));
}

// Another GPU knows only texels that lie in plain rows.
bool ArePlainRowsPossible(const ResourceDesc& desc) {
    return !desc.IsCrossAdapter() || (!desc.IsDepthStencil() && !desc.IsTiled() && desc.sampleCount == 1);
}

// Boxes have signs, and must reach all bytes that can be copied.
bool IsTooLarge(const ResourceDesc& desc) {
    return desc.ByteSize() > INT32_MAX && desc.IsBuffer() && !desc.IsTilePool();
}

// Looks at one entry for each subresource, so it may run only after IsPossible has limited the
// product of mips and slices. Otherwise it could read past the runtime's array. Having no contents
// at all is fine, but a list with a null pointer in it is not, because the writes read through
// them.
bool LacksContents(const D3D11DDIARG_CREATERESOURCE& arguments) {
    const D3D10_DDIARG_SUBRESOURCE_UP* const contents = arguments.pInitialDataUP;
    return contents && std::ranges::any_of(std::span(contents, arguments.MipLevels * arguments.ArraySize),
                                           [](const auto& each) { return !each.pSysMem; });
}

HRESULT Check(const D3D11DDIARG_CREATERESOURCE& arguments, const ResourceDesc& desc) {
    if (!IsPossible(desc)) return E_INVALIDARG;
    if (LacksContents(arguments)) return kErrNullArgument;
    if (IsTooLarge(desc)) return E_OUTOFMEMORY;
    if (!AreTilesPossible(desc)) return E_INVALIDARG;
    if (!ArePlainRowsPossible(desc)) return DXGI_DDI_ERR_UNSUPPORTED;

    // The display turns no picture unless it comes turned. DXGI then puts a surface of its own between, if it hears why.
    DXGI_DDI_PRIMARY_DESC* const primary = arguments.pPrimaryDesc;
    const bool isRotated = primary && !(primary->Flags & DXGI_DDI_PRIMARY_NONPREROTATED) &&
                           primary->ModeDesc.Rotation >= DXGI_DDI_MODE_ROTATION_ROTATE90;
    if (isRotated) primary->DriverFlags |= DXGI_DDI_PRIMARY_DRIVER_FLAG_NO_SCANOUT;
    return isRotated ? DXGI_DDI_ERR_UNSUPPORTED : S_OK;
}

// --- contents ------------------------------------------------------------------------------------------------------

// The channels of a texture that has a single texel and never gets another one from a shader.
std::optional<std::array<uint32_t, 4>> OnlyTexelOf(const ResourceDesc& desc, const void* contents) {
    constexpr uint32_t kWritten =
        D3D10_DDI_BIND_RENDER_TARGET | D3D10_DDI_BIND_PRESENT | D3D11_DDI_BIND_UNORDERED_ACCESS;
    const D3D10DDI_MIPINFO& mip0 = desc.mip0;
    const FormatInfo& format = desc.Format();
    const bool isSingle = std::max({mip0.TexelWidth, mip0.TexelHeight, mip0.TexelDepth, desc.SubresourceCount()}) == 1;
    if (desc.IsBuffer() || !isSingle || !format.HasPlainChannels() || desc.Binds(kWritten)) return std::nullopt;

    uint64_t texel = 0;  // no format with such channels has more bits
    std::memcpy(&texel, contents, format.elementBytes);
    std::array<uint32_t, 4> values{};
    // Channels are taken from the lowest bits up, and each is shifted out after it was read. With
    // four channels of 8 bits, the bytes 10 20 30 40 (hex) load as 0x40302010 and give 0x10, 0x20,
    // 0x30 and 0x40. A channel of 0 bits has a mask of 0 and gives 0, and the 64-bit 1 keeps the
    // shift defined for a channel of 32 bits.
    for (size_t i = 0; i < values.size(); texel >>= format.channelBits[i++])
        values[i] = static_cast<uint32_t>(texel & ((uint64_t{1} << format.channelBits[i]) - 1));
    return values;
}

// Writes one whole subresource. A resource with a map copy gets its contents there and not in its
// surface, which is how WriteProtectedContents can reuse this function.
void Write(Device& device, Resource& resource, uint32_t subresource, const D3D10_DDIARG_SUBRESOURCE_UP& contents) {
    const D3D10_DDI_BOX box = BoxOf(resource.desc, subresource);
    const auto& [rows, rowPitch, slicePitch] = contents;
    const RowPitches pitches = PitchesOf(resource.desc.Format(), box, rowPitch, slicePitch);
    const auto* const first = static_cast<const std::byte*>(rows);
    if (resource.mapCopy)
        WriteRows(device, *resource.mapCopy, IndexOf(resource.desc, subresource), box, first, pitches);
    else
        WriteSubresource(device, resource, subresource, box, first, pitches);
}

// The work of the waiting copy that WriteProtectedContents leaves behind. It goes subresource by
// subresource and stops at the first error, which it returns.
HRESULT WriteFromCopy(Device& device, Resource& resource, GpuAllocation& copy) {
    HRESULT hr = S_OK;
    for (uint32_t i = 0; i < resource.desc.SubresourceCount() && Succeeded(hr); ++i) {
        const D3D10_DDI_BOX box = BoxOf(resource.desc, i);
        hr = CopyTexels(device, CornerOf(resource, i, box), CornerOf(resource, i, box, &copy), ExtentOf(box));
    }
    return hr;
}

// Only the GPU can write protected texels. It does so when the texture is first used, because creations run beside the
// thread that writes batches.
HRESULT WriteProtectedContents(Device& device, Resource& resource, const D3D10_DDIARG_SUBRESOURCE_UP* contents) {
    std::shared_ptr<GpuAllocation> copy;
    CpuMapping mapping;  // of the copy, which has to outlive it
    // The map copy is part of the resource for a while, since Write picks its target by
    // resource.mapCopy.
    HRESULT hr = AllocateMapCopy(device, resource);
    if (Succeeded(hr)) hr = mapping.Lock(device, LockFlags::Write, *resource.mapCopy);
    if (Failed(hr)) return hr;
    for (uint32_t i = 0; i < resource.desc.SubresourceCount(); ++i) Write(device, resource, i, contents[i]);
    // Taken out only after the loop, which still needs it there. From here on the memory lives as
    // long as the waiting copy and no longer as long as the resource.
    copy = std::move(resource.mapCopy);
    // The closure holds the resource by reference. That stays valid when Create releases the
    // pointer into the handle, as the object does not move. EndResource has to forget or finish
    // the copy, or keep the resource along with it.
    resource.waitingCopy = std::make_shared<WaitingCopy>(
        [&resource, copy](Device& user) { return WriteFromCopy(user, resource, *copy); }, resource);
    return S_OK;
}

HRESULT WriteContents(Device& device, Resource& resource, const D3D10_DDIARG_SUBRESOURCE_UP* contents) {
    // With slices, each allocation holds the mips of one slice: 3 mips and 4 slices make 4
    // allocations, which take subresources 0 to 2, 3 to 5, 6 to 8 and 9 to 11. Otherwise the
    // single allocation takes all 12.
    const uint32_t perAllocation = resource.slices ? resource.desc.mipLevels : resource.desc.SubresourceCount();
    CpuMapping stencil;
    if (resource.HasSeparateStencil()) {
        const HRESULT hr = stencil.Lock(device, LockFlags::Write, resource.depth->stencil);
        if (Failed(hr)) return hr;
    }
    uint32_t subresource = 0;
    for (GpuAllocation& allocation : resource.Allocations()) {
        CpuMapping mapping;
        if (const HRESULT hr = mapping.Lock(device, LockFlags::Write, allocation); Failed(hr)) return hr;
        for (const uint32_t end = subresource + perAllocation; subresource < end; ++subresource)
            Write(device, resource, subresource, contents[subresource]);
    }
    return S_OK;
}

// What stream output leaves unwritten is drawn as zeros.
HRESULT WriteZeros(Device& device, Resource& resource) {
    CpuMapping mapping;
    const HRESULT hr = mapping.Lock(device, LockFlags::Write, resource.main);
    if (Succeeded(hr)) std::memset(mapping.Bytes(), 0, resource.desc.ByteSize());
    return hr;
}

// Meshes are seldom written again. Those that are get addresses with an update.
bool IsMesh(const ResourceDesc& desc) {
    return desc.usage == D3D10_DDI_USAGE_DEFAULT &&
           desc.Binds(D3D10_DDI_BIND_VERTEX_BUFFER | D3D10_DDI_BIND_INDEX_BUFFER);
}

HRESULT Fill(Device& device, Resource& resource, const D3D10_DDIARG_SUBRESOURCE_UP* contents) {
    constexpr uint32_t kStreamed = D3D10_DDI_BIND_VERTEX_BUFFER | D3D10_DDI_BIND_STREAM_OUTPUT;
    const ResourceDesc& desc = resource.desc;
    if (desc.IsTiled() || desc.IsTilePool()) return S_OK;  // nothing is mapped yet that could keep contents
    // Both bind flags are needed for zeros. A plain vertex buffer without contents is left as it
    // was allocated.
    if (!contents) return (desc.bindFlags & kStreamed) == kStreamed ? WriteZeros(device, resource) : S_OK;
    resource.onlyTexel = OnlyTexelOf(desc, contents->pSysMem);
    const bool isProtected = !desc.IsBuffer() && desc.Has(kResourceMiscProtected);
    const HRESULT hr =
        isProtected ? WriteProtectedContents(device, resource, contents) : WriteContents(device, resource, contents);
    if (IsMesh(desc)) UnlockAllocation(device, resource.main, true);
    FinishCopies();  // this may be another thread than the one that submits
    return hr;
}

bool IsRestrictedShared(const ResourceDesc& desc) {
    return desc.IsShared() && desc.Has(D3D11_1DDI_RESOURCE_MISC_RESTRICTED_CONTENT) &&
           !desc.Has(D3D11_1DDI_RESOURCE_MISC_RESTRICT_SHARED);
}

HRESULT Create(Device& device, const D3D11DDIARG_CREATERESOURCE& arguments, D3D10DDI_HRESOURCE hResource,
               RuntimeHandle hRTResource) {
    // Taken away even when no resource comes of it.
    const std::optional<Request> request = TakeRequest(device, RequestTarget::ResourceOrView);
    // Has to come before DescriptionOf, which reads the list.
    if (!arguments.pMipInfoList) return E_INVALIDARG;
    const ResourceDesc desc = DescriptionOf(arguments);
    if (const HRESULT hr = Check(arguments, desc); Failed(hr)) return hr;
    auto resource = std::make_unique<Resource>(desc);
    ++device.resources.created;
    resource->hRTResource = hRTResource;
    // A request gets two turns: before memory is allocated, and again once the surfaces and their
    // state exist. Without a request both steps are skipped.
    HRESULT hr = request ? PrepareRequested(device, *request, arguments, *resource) : S_OK;
    if (Succeeded(hr)) hr = AllocateSurfaces(device, *resource, arguments.pPrimaryDesc);
    if (Failed(hr)) return hr;
    // Held by the resource, so the count falls again when it is destroyed, also when a step
    // further down fails.
    if (IsRestrictedShared(resource->desc)) resource->countedAsRestricted.emplace(device.resources.restrictedShared);
    NoteKind(device, *resource);
    BuildResourceSurfaceState(device, *resource);
    if (request) hr = CompleteRequested(device, *request, *resource);
    if (Succeeded(hr) && !HasOwnMemory(*resource)) hr = Fill(device, *resource, arguments.pInitialDataUP);
    if (Succeeded(hr)) hr = NameIfAsked(device, *resource);
    if (Failed(hr)) return hr;
    // Nothing may fail after this line, as the handle owns the resource from here and EndResource
    // ends it.
    PutObject(hResource.pDrvPrivate, resource.release());
    return S_OK;
}

}  // namespace

void DDI_CALL CreateResource(D3D10DDI_HDEVICE hDevice, const D3D11DDIARG_CREATERESOURCE* pCreateResource,
                             D3D10DDI_HRESOURCE hResource, RuntimeHandle hRTResource) {
    // Some runtimes destroy what could not be created.
    PutObject<Resource>(hResource.pDrvPrivate, nullptr);
    Device& device = DeviceFrom(hDevice);
    const auto* const contents = pCreateResource ? pCreateResource->pInitialDataUP : nullptr;
    // Initial data can carry a request record instead of contents. Then nothing is created, the
    // handle stays null and no error is reported.
    if (contents && TakeRequestRecord(device, *contents)) return;
    const HRESULT hr = pCreateResource ? Create(device, *pCreateResource, hResource, hRTResource) : kErrNullArgument;
    if (Failed(hr)) ReportError(device, hr, ErrorSite::CreateResource);
}

}  // namespace CORE
