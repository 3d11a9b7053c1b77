// Contents that the application has in its own memory, and may change as soon as the call returns.
#include "driver/common/copy.h"
#include "driver/common/round_up.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/draw/multi_draw_request.h"
#include "driver/core/extensions/resource_extension.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/passes/copies/uploads.h"
#include "driver/core/passes/settling.h"
#include "driver/core/resources/cpu_access/cpu_writes.h"
#include "driver/core/resources/cpu_access/subresource_copy.h"
#include "driver/core/resources/cpu_access/upload_buffer.h"
#include "driver/core/resources/surfaces/surface_allocation.h"
#include "driver/core/resources/waiting_work.h"

#include <algorithm>

namespace CORE {
namespace {

// --- written by the CPU --------------------------------------------------------------------------------------------

// Whether the GPU has still to write older contents, which would come over those that the CPU adds now. What it copies
// of additions is in the way of the same bytes alone, so that the CPU soon writes again.
[[gnu::noinline]] bool HasLateWrites(const Device& device, const Resource& buffer, const D3D10_DDI_BOX* part) {
    constexpr uint32_t kWrittenByShaders =
        D3D10_DDI_BIND_RENDER_TARGET | D3D10_DDI_BIND_STREAM_OUTPUT | D3D11_DDI_BIND_UNORDERED_ACCESS;
    const LateWrites& late = buffer.lateWrites;
    if (IsPending(device, buffer.desc.Binds(kWrittenByShaders) ? buffer.main.lastWriteFence : late.copied)) return true;
    return IsPending(device, late.added) && (!part || (part->left < late.end && part->right > late.begin));
}

// Buffers that applications write again and again have free slots for new contents, so nobody waits. What reaches beyond
// the buffer is left out.
void WriteBuffer(Device& device, Resource& buffer, const D3D10_DDI_BOX* part, const void* contents, UINT copyFlags) {
    if (part && IsEmpty(*part)) return;
    const uint32_t size = buffer.desc.ByteSize();
    const uint32_t left = part ? part->left : 0, right = part ? std::min<uint32_t>(part->right, size) : size;
    if (!contents) return ReportError(device, kErrNullArgument, ErrorSite::UpdateConstantBuffer);
    if (left >= right) return;

    const bool addsOnly = copyFlags & D3D11_1DDI_COPY_NO_OVERWRITE && !HasLateWrites(device, buffer, part);
    const bool replacesAll = right - left == size || copyFlags & D3D11_1DDI_COPY_DISCARD;
    std::byte* place;
    const HRESULT hr = addsOnly      ? WriteNoOverwrite(device, buffer, place)
                       : replacesAll ? DiscardContents(device, buffer, place)
                                     : MoveContents(device, buffer, place);
    if (Failed(hr)) return ReportError(device, hr, addsOnly ? ErrorSite::MapNoOverwrite : ErrorSite::MapDiscard);
    FastMemCopy(place + left, contents, right - left);
}

// --- uploaded ------------------------------------------------------------------------------------------------------

struct Update {
    Resource& resource;
    uint32_t subresource;
    D3D10_DDI_BOX box;
    const std::byte* rows;
    uint32_t rowPitch;
    uint32_t slicePitch;
};

RowPitches PitchesOf(const Update& update) {
    return PitchesOf(update.resource.desc.Format(), update.box, update.rowPitch, update.slicePitch);
}

struct Rows {
    const std::byte* first;
    uint32_t pitch;
    uint32_t bytes;  // of each
    uint32_t count;
};

// The same rows of each depth slice.
HRESULT UploadRows(Device& device, const Update& update, const D3D10_DDI_BOX& box, const Rows& rows, uint32_t pitch) {
    const size_t slices = box.back - box.front;
    uint32_t offset = 0;
    if (const HRESULT hr = TakeUploadSpace(device, slices * rows.count * pitch, pitch, offset); Failed(hr)) return hr;
    GpuAllocation& memory = device.uploads->memory;
    std::byte* to = memory.cpuAddress + offset;
    for (size_t slice = 0; slice < slices; ++slice) {
        const std::byte* from = rows.first + slice * update.slicePitch;
        for (uint32_t left = rows.count; left > 0; --left, to += pitch, from += rows.pitch)
            StreamingCopy(to, from, rows.bytes);
    }
    return LinearUploadPass(device, update.resource, update.subresource, box, {memory, offset, pitch});
}

HRESULT UploadBytes(Device& device, const Update& update) {
    HRESULT hr = S_OK;
    D3D10_DDI_BOX piece = update.box;
    for (; piece.left < update.box.right && Succeeded(hr); piece.left = piece.right) {
        const uint32_t bytes = std::min<uint32_t>(update.box.right - piece.left, UploadBuffer::kSize);
        piece.right = piece.left + bytes;
        const std::byte* from = update.rows + (piece.left - update.box.left);
        hr = UploadRows(device, update, piece, {from, 0, bytes, 1}, UploadPitch(bytes, 1));
    }
    return hr;
}

HRESULT UploadTexels(Device& device, const Update& update) {
    const FormatInfo& format = update.resource.desc.Format();
    const uint32_t rowBytes = RowBytesOf(format, update.box);
    const uint32_t pitch = UploadPitch(rowBytes, format.elementBytes);
    uint32_t left = PitchesOf(format, update.box, 1).plane;
    Rows rows{update.rows, update.rowPitch, rowBytes, 0};

    HRESULT hr = S_OK;
    D3D10_DDI_BOX piece = update.box;
    for (; left > 0 && Succeeded(hr); left -= rows.count, piece.top = piece.bottom) {
        rows.count = std::min(left, UploadBuffer::kSize / pitch);
        piece.bottom = std::min<INT>(piece.top + rows.count * format.blockHeight, update.box.bottom);
        hr = UploadRows(device, update, piece, rows, pitch);
        rows.first += size_t{rows.count} * rows.pitch;
    }
    return hr;
}

// As many slices at a time as fit whole.
HRESULT UploadVolume(Device& device, Update update) {
    const FormatInfo& format = update.resource.desc.Format();
    const uint32_t pitch = UploadPitch(RowBytesOf(format, update.box), format.elementBytes);
    const uint32_t most = std::max(UploadBuffer::kSize / PitchesOf(format, update.box, pitch).slice, 1u);
    HRESULT hr = S_OK;
    for (const INT end = update.box.back; update.box.front < end && Succeeded(hr); update.box.front = update.box.back) {
        update.box.back = update.box.front + std::min<uint32_t>(end - update.box.front, most);
        hr = UploadTexels(device, update);
        update.rows += size_t{update.slicePitch} * most;
    }
    return hr;
}

// Surfaces of several planes go through a copy of the resource.
bool NeedsCopy(const Resource& resource) {
    return resource.desc.Format().planeCount > 1 || resource.depth;
}

// While maps may show the copy that there is, an update has one of its own.
class CopyBesideMaps {
public:
    explicit CopyBesideMaps(Resource& resource) : resource_(resource) {
        if (resource.mappedSubresources > 0) shown_ = std::move(resource.mapCopy);
    }
    ~CopyBesideMaps() {
        if (shown_) resource_.mapCopy = std::move(shown_);
    }
    CopyBesideMaps(const CopyBesideMaps&) = delete;
    CopyBesideMaps& operator=(const CopyBesideMaps&) = delete;

private:
    Resource& resource_;
    std::unique_ptr<GpuAllocation> shown_;
};

// A copy that serves again stays with the resource.
HRESULT UploadThroughCopy(Device& device, const Update& update) {
    constexpr uint32_t kUploadsToKeep = 2;
    Resource& resource = update.resource;
    const CopyBesideMaps besideMaps(resource);
    HRESULT hr = AllocateMapCopy(device, resource);
    if (Succeeded(hr)) hr = RenameAllocation(device, *resource.mapCopy);
    if (Failed(hr)) return hr;

    const GpuAllocation& copy = *resource.mapCopy;
    WriteRows(device, copy, IndexOf(resource.desc, update.subresource), update.box, update.rows, PitchesOf(update));
    hr = StagingWriteBackPass(device, resource, update.subresource, update.box);
    UnlockAllocation(device, *resource.mapCopy);

    const uint64_t copyBytes = copy.surfaceSize;
    if (++resource.uploadsThroughCopy < kUploadsToKeep) resource.mapCopy.reset();
    return Failed(hr) ? hr : LimitUploads(device, copyBytes);
}

uint64_t BytesOf(const Update& update) {
    const D3D10_DDI_BOX& box = update.box;
    if (update.resource.desc.IsBuffer()) return box.right - box.left;
    const FormatInfo& format = update.resource.desc.Format();
    return uint64_t{PitchesOf(format, box, RowBytesOf(format, box)).slice} * (box.back - box.front);
}

// The kernel driver maps all of the memory, however little is written. A copy of the resource would take more.
bool IsWorthMapping(const Update& update) {
    constexpr uint32_t kMuch = 1 << 20, kWorthMuch = 64 << 10;
    const GpuAllocation& memory = update.resource.AllocationOf(update.subresource);
    return memory.cpuAddress || memory.surfaceSize <= kMuch || NeedsCopy(update.resource) ||
           BytesOf(update) >= kWorthMuch;
}

// Fails when the GPU uses the resource, or only it may write there or knows whether to, or when the process has no
// addresses left for so much memory: then the GPU writes the update, as it does where that takes less.
HRESULT WriteInPlace(Device& device, const Update& update) {
    if (update.resource.desc.IsHiddenFromCpu() || device.predicationEnabled) return D3DDDIERR_WASSTILLDRAWING;
    if (!IsWorthMapping(update)) return D3DDDIERR_WASSTILLDRAWING;
    SubresourceMapping mapping;
    const HRESULT hr =
        mapping.Lock(device, LockFlags::Write | LockFlags::DonotWait, update.resource, update.subresource);
    if (Succeeded(hr))
        WriteSubresource(device, update.resource, update.subresource, update.box, update.rows, PitchesOf(update));
    return hr;
}

HRESULT Upload(Device& device, const Update& update) {
    const ResourceDesc& desc = update.resource.desc;
    if (Succeeded(WriteInPlace(device, update))) return S_OK;
    if (desc.IsBuffer()) return UploadBytes(device, update);
    if (desc.IsVolume()) return UploadVolume(device, update);
    return NeedsCopy(update.resource) ? UploadThroughCopy(device, update) : UploadTexels(device, update);
}

// --- which way -----------------------------------------------------------------------------------------------------

constexpr uint32_t kInputs = D3D10_DDI_BIND_VERTEX_BUFFER | D3D10_DDI_BIND_INDEX_BUFFER;

// The process may have no addresses for a large mesh, which the GPU still reaches. Leaves it mapped for the update.
bool IsMappable(Device& device, Resource& buffer) {
    return buffer.ring.capacity != 0 ||
           Succeeded(LockAllocationForCpu(device, LockFlags::WriteUnsynchronised, buffer.main));
}

// Only the GPU knows whether the predicate holds.
bool IsWrittenByCpu(Device& device, Resource& resource, const D3D10_DDI_BOX* part, UINT copyFlags) {
    const ResourceDesc& desc = resource.desc;
    if (device.predicationEnabled || desc.IsTiled()) return false;
    if (desc.Binds(D3D10_DDI_BIND_CONSTANT_BUFFER)) return true;
    const bool isWhole = !part || (part->left <= 0 && part->right >= static_cast<INT>(desc.ByteSize()));
    return desc.Binds(kInputs) && (isWhole || copyFlags != 0) && IsMappable(device, resource);
}

// Like any other update. But what the GPU copied before is no later for that.
[[gnu::noinline]] void AddLater(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hMesh, const D3D10_DDI_BOX* part,
                                const void* contents) {
    Resource& mesh = *ResourceFrom(hMesh);
    const D3D10_DDI_BOX added = part ? *part : BoxOf(mesh.desc, 0);
    LateWrites late = mesh.lateWrites;
    if (!IsPending(DeviceFrom(hDevice), late.added)) late.begin = late.end = added.left;
    ResourceUpdateSubresourceUP(hDevice, hMesh, 0, part, contents, 0, 0, 0);
    late.added = std::max(late.added, mesh.lateWrites.copied);
    late.begin = std::min(late.begin, added.left);
    late.end = std::max(late.end, added.right);
    mesh.lateWrites = late;
}

}  // namespace

void DDI_CALL ResourceUpdateSubresourceUP(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hDst, UINT dstSubresource,
                                          const D3D10_DDI_BOX* pDstBox, const void* pSysMem, UINT rowPitch,
                                          UINT depthPitch, UINT copyFlags) {
    Resource* const resource = ResourceFrom(hDst);
    if (!resource) return;
    Device& device = DeviceFrom(hDevice);
    if (TakeMultiDrawRequest(device, hDst, dstSubresource, pDstBox, pSysMem)) return;
    const ResourceDesc& desc = resource->desc;
    if (copyFlags & D3D11_1DDI_COPY_NO_OVERWRITE && desc.Binds(kInputs) && HasLateWrites(device, *resource, pDstBox))
        [[unlikely]]
        return AddLater(hDevice, hDst, pDstBox, pSysMem);
    if (IsWrittenByCpu(device, *resource, pDstBox, copyFlags)) {
        WriteBuffer(device, *resource, pDstBox, pSysMem, copyFlags);
        // Without slots for new contents it is seldom written again, and needs no addresses until then. Where parts are
        // added, more of them follow.
        const bool isWrittenAgain = resource->ring.capacity != 0 || (pDstBox && copyFlags != 0);
        if (!isWrittenAgain && resource->mappedSubresources == 0) UnlockAllocation(device, resource->main);
        return NoteNewContents(device, *resource);
    }
    D3D10_DDI_BOX box = pDstBox ? *pDstBox : BoxOf(desc, dstSubresource);
    if (!IsInside(box, desc, dstSubresource)) [[unlikely]]
        box = PartInside(box, desc, dstSubresource);
    if (IsEmpty(box)) return;
    const Update update{*resource, dstSubresource, box, static_cast<const std::byte*>(pSysMem), rowPitch, depthPitch};
    const bool isReplaced = copyFlags == D3D11_1DDI_COPY_DISCARD && !device.predicationEnabled;  // else it may stay
    HRESULT hr = pSysMem ? S_OK : kErrNullArgument;
    if (pSysMem) {
        if (isReplaced) DropClear(*resource);
        if (Failed(SettleMemory(device, *resource))) return;
        const bool hasAuxiliary = resource->extension && TakesAuxiliary(device, *resource);
        hr = hasAuxiliary ? WriteAuxiliary(device, *resource, dstSubresource, update.box, pSysMem, depthPitch)
                          : Upload(device, update);
    }
    if (Failed(hr))
        ReportOnce(device, hr, desc.Binds(kInputs) ? ErrorSite::UpdateSubresource : ErrorSite::UpdateTexture);
    NoteWritten(device, *resource);
}

void DDI_CALL DefaultConstantBufferUpdateSubresourceUP(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hDst, UINT,
                                                       const D3D10_DDI_BOX* pDstBox, const void* pSysMem, UINT, UINT,
                                                       UINT copyFlags) {
    Resource* const buffer = ResourceFrom(hDst);
    if (!buffer) return;
    Device& device = DeviceFrom(hDevice);
    if (device.predicationEnabled) [[unlikely]] {
        ReplayRecordedCalls(device);
        return ResourceUpdateSubresourceUP(hDevice, hDst, 0, pDstBox, pSysMem, 0, 0, copyFlags);
    }
    WriteBuffer(device, *buffer, pDstBox, pSysMem, copyFlags);
    NoteNewContents(device, *buffer);
}

}  // namespace CORE
