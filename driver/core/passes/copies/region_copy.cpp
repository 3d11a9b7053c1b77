/*
 * Carries out copies between resources by picking a route for each. The device functions check
 * handles, subresources and boxes and cut the extent to the target; then the copy waits, is
 * replaced by a move of the texels, or goes on to CopyRegion or CopyResource. These two settle the
 * memory they need before they reach Run, which takes the first fitting entry of a route table.
 * Which table it is depends on whether the copy overlaps itself and whether both sides are
 * buffers.
 */
#include "driver/core/passes/copies/region_copy.h"

#include "driver/common/copy.h"
#include "driver/core/core_interface.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/passes/copies/buffer_copy.h"
#include "driver/core/passes/copies/channel_copy.h"
#include "driver/core/passes/copies/waiting_copies.h"
#include "driver/core/passes/settling.h"
#include "driver/core/resources/cpu_access/subresource_copy.h"
#include "driver/core/resources/cpu_access/upload_buffer.h"
#include "driver/core/resources/memory_exchange.h"
#include "driver/core/resources/surfaces/channel_layout.h"
#include "driver/core/resources/surfaces/surface_allocation.h"

#include <algorithm>
#include <bit>

namespace CORE {
namespace {

// The sides refer to their resources, so a route can change a resource even through a const Copy.
struct Copy {
    CopySide to, from;
    CopyExtent extent;

    bool IsInBuffers() const { return to.resource.desc.IsBuffer() && from.resource.desc.IsBuffer(); }
    // In a buffer x and the width count bytes; y and z play no part.
    BytePlace ToBytes() const { return BytesOf(to.resource, to.x); }
    BytePlace FromBytes() const { return BytesOf(from.resource, from.x); }
};

// --- routes ----------------------------------------------------------------------------------------------------------

bool OverlapsItself(const Copy& copy) {
    const auto& [to, from, extent] = copy;
    if (&to.resource != &from.resource || to.subresource != from.subresource) return false;
    // Half-open ranges: with a size of 100, starts at 0 and 60 overlap, starts at 0 and 100 only
    // touch. The sums have 64 bits so that they can't wrap.
    const auto overlap = [](uint32_t one, uint32_t other, uint32_t size) {
        return one < uint64_t{other} + size && other < uint64_t{one} + size;
    };
    return overlap(to.x, from.x, extent.width) && overlap(to.y, from.y, extent.height) &&
           overlap(to.z, from.z, extent.depth);
}

// For failures to get memory. The copies underneath report their own.
HRESULT Report(Device& device, HRESULT hr) {
    ReportError(device, hr, ErrorSite::Memory);
    return hr;
}

// The only copy within a subresource of several samples, which have no other place to go.
bool StaysInPlace(const Device&, const Copy& copy) {
    // Asked only after OverlapsItself held, so equal corners mean that each texel would be copied
    // onto itself.
    const auto& [to, from, extent] = copy;
    return to.x == from.x && to.y == from.y && to.z == from.z;
}
HRESULT LeaveInPlace(Device&, const Copy&) {
    return S_OK;
}

bool IsInBuffers(const Device&, const Copy& copy) {
    return copy.IsInBuffers();
}

// Large parts need memory of their own. Bytes that lie as they do in the source are copied many at a time.
HRESULT CopyThroughBuffer(Device& device, const Copy& copy) {
    // A source offset of 70 gives a shift of 6, so 100 bytes take 106, and the copy in between
    // starts 6 bytes after a multiple of 64. Source and copy are then aligned alike, which lets
    // the first of the two copies use the widest texels.
    constexpr uint32_t kAlignment = 64;
    const uint32_t size = copy.extent.width, shift = copy.FromBytes().offset % kAlignment;
    const bool isSmall = size + shift <= UploadBuffer::kSize;
    GpuAllocation own;
    uint32_t offset = 0;
    HRESULT hr = isSmall ? TakeUploadSpace(device, size + shift, kAlignment, offset)
                         : CreateInternalAllocation(device, AllocationKind::DataBlob, size + shift, own);
    if (Failed(hr)) return Report(device, hr);
    const BytePlace between{isSmall ? UploadsOf(device).memory : own, uint64_t{offset} + shift};
    hr = CopyBytes(device, between, copy.FromBytes(), size);
    return Failed(hr) ? hr : CopyBytes(device, copy.ToBytes(), between, size);
}

// The test and the copy both take the pitch from here, so the space that is tested is the space
// that is taken.
uint32_t PitchOfRows(const Copy& copy) {
    const D3D10_DDI_BOX box{0, 0, 0, static_cast<INT>(copy.extent.width), 1, 1};
    return UploadPitch(RowBytesOf(copy.from.resource.desc.Format(), box), 1);
}

// Small parts of plain textures go through rows in the upload buffer.
bool IsInFewRows(const Device&, const Copy& copy) {
    // These limits are those of CopyIntoRows, which draws one slice of one plane with one texel
    // for an element. The power of two keeps out elements of 12 bytes, which need three texels.
    // For block formats the height in texels is more than the rows needed, so the space is always
    // enough.
    const Resource& resource = copy.from.resource;
    const ResourceDesc& desc = resource.desc;
    return !desc.IsVolume() && !resource.depth && desc.sampleCount == 1 && desc.Format().planeCount == 1 &&
           std::has_single_bit(desc.Format().elementBytes) &&
           uint64_t{PitchOfRows(copy)} * copy.extent.height <= UploadBuffer::kSize;
}
HRESULT CopyThroughRows(Device& device, const Copy& copy) {
    const uint32_t pitch = PitchOfRows(copy);
    uint32_t offset = 0;
    HRESULT hr = TakeUploadSpace(device, pitch * copy.extent.height, pitch, offset);
    if (Failed(hr)) return Report(device, hr);
    const LinearTexels rows{UploadsOf(device).memory, offset, pitch};
    hr = CopyIntoRows(device, rows, copy.from, copy.extent);
    return Failed(hr) ? hr : CopyRows(device, copy.to, rows, copy.extent);
}

// The resource keeps a copy that is small, for the next time.
HRESULT CopyThroughTemporary(Device& device, const Copy& copy) {
    constexpr uint64_t kMostKeptBytes = 1 << 20;
    Resource& resource = copy.from.resource;
    if (const HRESULT hr = AllocateMapCopy(device, resource); Failed(hr)) return Report(device, hr);
    // The temporary is laid out as the resource's own subresources are, so the part goes to the
    // same subresource and position there, and only the memory differs.
    CopySide between = copy.from;
    between.copy = resource.mapCopy.get();
    HRESULT hr = CopyTexels(device, between, copy.from, copy.extent);
    if (Succeeded(hr)) hr = CopyTexels(device, copy.to, between, copy.extent);
    // Above 1 MiB the copy is dropped again, but not while subresources are mapped.
    if (resource.mapCopy->surfaceSize > kMostKeptBytes && resource.mappedSubresources == 0) resource.mapCopy.reset();
    return hr;
}

// What the application reads back is there at once when the GPU has nothing to do with it.
bool IsSmallAndIdle(const Device& device, const Copy& copy) {
    // The limit is on the whole target and not on the part copied: 16 bytes into a staging buffer
    // of 8192 still go by the GPU. The CPU can't obey a predicate, so predication rules this route
    // out.
    constexpr uint32_t kSmallBytes = 4096;
    const ResourceDesc &to = copy.to.resource.desc, &from = copy.from.resource.desc;
    const auto isOthers = [](const ResourceDesc& desc) { return desc.IsShared() || desc.IsHiddenFromCpu(); };
    return to.usage == D3D10_DDI_USAGE_STAGING && to.ByteSize() < kSmallBytes && !device.predicationEnabled &&
           !isOthers(to) && !isOthers(from) && !IsBusy(device, copy.to.resource.main) &&
           !IsBusy(device, copy.from.resource.main);
}

HRESULT CopyBytes(Device& device, const Copy& copy) {
    return CopyBytes(device, copy.ToBytes(), copy.FromBytes(), copy.extent.width);
}

// The process may have no addresses left for all of a large buffer.
HRESULT CopyOnCpu(Device& device, const Copy& copy) {
    const BytePlace to = copy.ToBytes(), from = copy.FromBytes();
    CpuMapping written, read;
    // A lock that fails is no error here: the copy goes by the GPU, as if this route hadn't
    // fitted.
    if (Failed(written.Lock(device, LockFlags::Write, to.memory)) ||
        Failed(read.Lock(device, LockFlags::Read, from.memory)))
        return CopyBytes(device, copy);
    FastMemCopy(written.Bytes() + to.offset, read.Bytes() + from.offset, copy.extent.width);
    return S_OK;
}

// What has one byte in each channel can be taken apart.
bool TakesChannelsApart(const Device&, const Copy& copy) {
    return !copy.to.resource.desc.IsBuffer() && NeighboursIn(copy.to.resource) && !NeighboursIn(copy.from.resource) &&
           copy.from.resource.desc.Format().elementBytes == sizeof(uint32_t);
}
HRESULT TakeChannelsApart(Device& device, const Copy& copy) {
    return TakeChannelsApart(device, copy.to, copy.from, copy.extent);
}

// All of a picture that is apart, as far as others can show it.
bool StacksChannels(const Device&, const Copy& copy) {
    // Each of the three slices needs its own rows: a picture of 1080 rows needs a target of at
    // least 3240. Smaller targets fall through to CopyTexels.
    const auto& [to, from, extent] = copy;
    return !from.resource.desc.IsBuffer() && NeighboursIn(from.resource) && !NeighboursIn(to.resource) &&
           to.subresource == 0 && from.subresource == 0 && extent.height == from.resource.desc.mip0.TexelHeight &&
           to.resource.desc.mip0.TexelHeight >= 3 * extent.height;
}
HRESULT StackChannels(Device& device, const Copy& copy) {
    return StackChannels(device, copy.to.resource, copy.from.resource);
}

bool Always(const Device&, const Copy&) {
    return true;
}
HRESULT CopyTexels(Device& device, const Copy& copy) {
    return CopyTexels(device, copy.to, copy.from, copy.extent);
}

// The first that fits is taken. Failures are reported already.
struct Route {
    // A table has to end with Always, since Run looks for a fitting route without testing for the
    // end.
    bool (*fits)(const Device&, const Copy&);
    HRESULT (*run)(Device&, const Copy&);
};
// The order matters: a copy in place must be caught before anything is drawn, and IsInFewRows
// doesn't test for buffers itself, so IsInBuffers comes before it.
constexpr Route kOntoItself[] = {
    {StaysInPlace, LeaveInPlace},
    {IsInBuffers, CopyThroughBuffer},
    {IsInFewRows, CopyThroughRows},
    {Always, CopyThroughTemporary},
};
constexpr Route kBetweenBuffers[] = {
    {IsSmallAndIdle, CopyOnCpu},
    {Always, CopyBytes},
};
// CopyTexels takes whatever it is given, so the special layouts have to be recognised before it.
constexpr Route kBetweenOthers[] = {
    {TakesChannelsApart, TakeChannelsApart},
    {StacksChannels, StackChannels},
    {Always, CopyTexels},
};

// Overlap is asked first because the other tables read and write directly, and could read texels
// that the same copy has already written. Two different subresources of one resource don't overlap
// and use the ordinary tables.
const Route* RoutesOf(const Copy& copy) {
    if (OverlapsItself(copy)) return kOntoItself;
    return copy.IsInBuffers() ? kBetweenBuffers : kBetweenOthers;
}

// --- before and after ------------------------------------------------------------------------------------------------

HRESULT Run(Device& device, const Copy& copy) {
    const Route* route = RoutesOf(copy);
    while (!route->fits(device, copy)) ++route;
    return route->run(device, copy);
}

// All slices of a mip have the same size, and so the same pass.
HRESULT CopySubresources(Device& device, Resource& to, Resource& from) {
    const uint32_t mips = from.desc.mipLevels;
    const uint32_t subresources = std::min(to.desc.SubresourceCount(), from.desc.SubresourceCount());
    HRESULT hr = S_OK;
    // With 3 mips and 6 subresources the order is 0, 3, 1, 4, 2, 5. After a failure the inner loop
    // doesn't run again, and the error is returned.
    for (uint32_t mip = 0; mip < mips; ++mip) {
        for (uint32_t i = mip; i < subresources && Succeeded(hr); i += mips) {
            CopyExtent extent = ExtentOf(BoxOf(from.desc, i));
            // A buffer as target may be shorter than the source.
            if (to.desc.IsBuffer()) extent.width = std::min(extent.width, to.desc.ByteSize());
            hr = Run(device, {{to, i}, {from, i}, extent});
        }
    }
    return hr;
}

}  // namespace

// If either resource can't be settled nothing is copied, and the caller isn't told.
void CopyRegion(Device& device, const CopySide& to, const CopySide& from, const CopyExtent& extent) {
    if (Succeeded(SettleMemory(device, from.resource)) && Succeeded(SettleMemory(device, to.resource)))
        Run(device, {to, from, extent});
}

HRESULT CopyResource(Device& device, Resource& to, Resource& from) {
    if (&to == &from) return S_OK;
    if (const HRESULT hr = SettleMemory(device, from); Failed(hr)) return hr;
    // When every subresource is overwritten the target's old contents don't matter, so it is
    // replaced and not settled. A buffer is left out, since it may be longer than the source and
    // has to keep the bytes behind the copied ones.
    const bool isWhole = to.desc.SubresourceCount() == from.desc.SubresourceCount() && !to.desc.IsBuffer();
    if (!isWhole) {
        const HRESULT hr = SettleMemory(device, to);
        return Failed(hr) ? hr : CopySubresources(device, to, from);
    }
    Replacement replacement(device, to);
    HRESULT hr = replacement.Begin();
    if (Succeeded(hr)) hr = CopySubresources(device, to, from);
    // End is reached only when all subresources were copied.
    return Failed(hr) ? hr : replacement.End();
}

// --- device functions ------------------------------------------------------------------------------------------------

void DDI_CALL ResourceCopy(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hDst, D3D10DDI_HRESOURCE hSrc) {
    Resource *const to = ResourceFrom(hDst), *const from = ResourceFrom(hSrc);
    Device& device = DeviceFrom(hDevice);
    if (!to || !from) return;
    // LetCopyWait may still refuse, and then the copy is done now.
    const bool waits = IsWorthWaiting(device, *to, *from) && LetCopyWait(device, *to, *from);
    if (!waits) CopyResource(device, *to, *from);
}

void DDI_CALL ResourceCopyRegion(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hDst, UINT dstSubresource, UINT dstX,
                                 UINT dstY, UINT dstZ, D3D10DDI_HRESOURCE hSrc, UINT srcSubresource,
                                 const D3D10_DDI_BOX* pSrcBox, UINT copyFlags) {
    Resource *const to = ResourceFrom(hDst), *const from = ResourceFrom(hSrc);
    if (!to || !from || dstSubresource >= to->desc.SubresourceCount()) return;
    if (srcSubresource >= from->desc.SubresourceCount()) return;
    const D3D10_DDI_BOX box = pSrcBox ? *pSrcBox : BoxOf(from->desc, srcSubresource);
    // A box that reaches outside the source drops the whole copy; it isn't cut to fit.
    if (IsEmpty(box) || !IsInside(box, from->desc, srcSubresource)) return;

    // Where a slice ends the copy has to know; a texture's surface ends by itself, and before places get a sign.
    const CopyExtent room = ExtentOf(BoxOf(to->desc, dstSubresource));
    // Also keeps the subtractions below from wrapping.
    if (dstZ >= room.depth || (to->desc.IsBuffer() && dstX >= room.width)) return;
    // The sign bit of either coordinate survives the OR, so one test covers both.
    if (static_cast<INT>(dstX | dstY) < 0) return;
    CopyExtent extent = ExtentOf(box);
    // A box 4 deep, put at slice 6 of a target that is 8 deep, keeps 2 slices.
    extent.depth = std::min(extent.depth, room.depth - dstZ);
    if (to->desc.IsBuffer()) extent.width = std::min(extent.width, room.width - dstX);
    Device& device = DeviceFrom(hDevice);
    const bool isWhole = !pSrcBox && (dstX | dstY | dstZ) == 0 && to->desc.SubresourceCount() == 1;
    // When MoveTexels returns false the ordinary copy follows.
    if (copyFlags == kCopyGivesSourceUp && isWhole && MoveTexels(device, *to, *from)) return;
    // Within one resource the target's contents are the source's too, so they mustn't be
    // forgotten.
    if (copyFlags == D3D11_1DDI_COPY_DISCARD && to != from && Failed(ForgetContents(device, *to))) return;
    CopyRegion(device, {*to, dstSubresource, dstX, dstY, dstZ}, CornerOf(*from, srcSubresource, box), extent);
}

}  // namespace CORE
