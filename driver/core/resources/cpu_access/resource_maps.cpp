// Maps of everything but dynamic vertex, index and constant buffers.
#include "driver/common/exceptions.h"
#include "driver/core/cmdbuf/predication_off.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/extensions/resource_extension.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/passes/copies/uploads.h"
#include "driver/core/passes/settling.h"
#include "driver/core/resources/cpu_access/cpu_writes.h"
#include "driver/core/resources/cpu_access/map_state.h"
#include "driver/core/resources/surfaces/surface_allocation.h"

namespace CORE {
namespace {

// --- the memory ----------------------------------------------------------------------------------------------------

LockFlags LockFlagsFor(D3D10_DDI_MAP type, UINT flags) {
    // Stays for maps that read and write, and for discards that get no fresh memory.
    LockFlags lock = LockFlags::LockEntire;
    if (type == D3D10_DDI_MAP_READ) lock = LockFlags::Read;
    if (type == D3D10_DDI_MAP_WRITE) lock = LockFlags::Write;
    if (type == D3D10_DDI_MAP_WRITE_NOOVERWRITE) lock = LockFlags::WriteUnsynchronised;
    return flags & D3D10_DDI_MAP_FLAG_DONOTWAIT ? lock | LockFlags::DonotWait : lock;
}

// An application that polls instead of waiting relies on the work being submitted.
HRESULT SubmitUses(Device& device, const GpuAllocation& memory, D3D10_DDI_MAP type, UINT flags) {
    // A CPU read conflicts only with what the GPU writes, but a CPU write also with what the GPU
    // still reads.
    const uint64_t fence = type == D3D10_DDI_MAP_READ ? memory.lastWriteFence : memory.lastUseFence;
    // With `batchFence` at 12, a use at 11 is already submitted and left to the lock, while one at
    // 12 sits in the open batch and needs the flush.
    if (type == D3D10_DDI_MAP_WRITE_NOOVERWRITE || fence < device.commands.batchFence) return S_OK;
    if (flags & kMapFlagFailInsteadOfFlushing) return DXGI_DDI_ERR_WASSTILLDRAWING;
    return FlushCommandBuffer(device);
}

// --- buffers -------------------------------------------------------------------------------------------------------

HRESULT MapBuffer(Device& device, Resource& buffer, D3D10_DDI_MAP type, UINT flags, std::byte*& place) {
    if (type == D3D10_DDI_MAP_WRITE_DISCARD) return DiscardContents(device, buffer, place);
    if (type == D3D10_DDI_MAP_WRITE_NOOVERWRITE) return WriteNoOverwrite(device, buffer, place);
    // Submitted before the lock, which would otherwise wait for work that the GPU has not been
    // given.
    HRESULT hr = SubmitUses(device, buffer.main, type, flags);
    if (Succeeded(hr)) hr = LockAllocationForCpu(device, LockFlagsFor(type, flags), buffer.main);
    // The buffer may be a ring whose current contents lie in a later slot than the first.
    if (Succeeded(hr)) place = buffer.main.cpuAddress + buffer.ring.NewestOffset();
    return hr;
}

// --- textures ------------------------------------------------------------------------------------------------------

MappedSubresource& StateOf(Resource& resource, uint32_t subresource) {
    // Made at the first need, so resources that are always shown directly carry no state. The
    // allocation may throw; Map turns that into a result.
    if (!resource.maps) resource.maps = std::make_unique<MapState>(resource.desc);
    return resource.maps->subresources[subresource];
}

MappedSubresource& MakeRows(Resource& resource, uint32_t subresource, uint32_t rowPitch) {
    const D3D10_DDI_BOX box = BoxOf(resource.desc, subresource);
    MappedSubresource& state = StateOf(resource, subresource);
    // With a pitch of 1, the slice pitch is the number of rows. 16 rows with a pitch of 512 and 2
    // depth slices make 16 * 512 * 2 = 16384 bytes. The product is taken in 64 bits so that the
    // check below sees its true size.
    const uint64_t bytes = uint64_t{PitchesOf(resource.desc.Format(), box, 1).slice} * rowPitch * box.back;
    if (bytes > INT32_MAX) throw std::bad_alloc();  // more than the process has addresses for
    state.pitches = PitchesOf(resource.desc.Format(), box, rowPitch);
    // Rounded up to whole units of 16 bytes: 100 bytes take 7. Rows from an earlier map are reused
    // and not cleared.
    state.rows.resize((static_cast<size_t>(bytes) + sizeof state.rows[0] - 1) / sizeof state.rows[0]);
    return state;
}

// Plain memory takes the place of the subresource until it is unmapped.
void MapRows(Device& device, Resource& resource, uint32_t subresource, D3D10_DDI_MAP type, uint32_t rowPitch,
             D3D10DDI_MAPPED_SUBRESOURCE& mapped) {
    MappedSubresource& state = MakeRows(resource, subresource, rowPitch);
    const RowPitches& pitches = state.pitches;
    std::byte* const rows = state.rows.front().bytes.data();
    // A map that only writes needs the old contents too: the application may change just a part,
    // and WriteBack puts the whole subresource back.
    if (type != D3D10_DDI_MAP_WRITE_DISCARD)
        ReadSubresource(device, resource, subresource, BoxOf(resource.desc, subresource), rows, pitches);
    // Set only after the read. If that throws, the subresource still counts as mapped through its
    // own memory, and an unmap writes nothing back.
    state.through = MappedThrough::Rows;
    state.isWritten = type != D3D10_DDI_MAP_READ;
    mapped = {rows, pitches.row, pitches.slice};
}

D3D10DDI_MAPPED_SUBRESOURCE ShowRows(Device& device, const GpuAllocation& memory, const D3D10_DDI_BOX& box,
                                     SubresourceIndex index) {
    const LinearRows rows = LinearRowsOf(device, memory, index, box);
    return {rows.first, rows.pitches.row, rows.pitches.slice};
}

// Maps obey no predicate.
HRESULT MapThroughCopy(Device& device, Resource& resource, uint32_t subresource, D3D10_DDI_MAP type,
                       D3D10DDI_MAPPED_SUBRESOURCE& mapped) {
    const ScopedPredicationOff predicationOff(device);
    HRESULT hr = AllocateMapCopy(device, resource);
    // Copied for maps that only write as well, because the whole copy goes back at unmap.
    if (Succeeded(hr) && type != D3D10_DDI_MAP_WRITE_DISCARD) hr = CopyIntoStaging(device, resource, subresource);
    // The lock waits for the copy above, so the application sees finished contents.
    if (Succeeded(hr)) hr = LockAllocationForCpu(device, LockFlags::Write, *resource.mapCopy);
    if (Failed(hr)) return hr;
    // Noted only when nothing can fail any more, so a failed map leaves no write-back behind.
    MappedSubresource& state = StateOf(resource, subresource);
    state.through = MappedThrough::Copy;
    state.isWritten = type != D3D10_DDI_MAP_READ;
    mapped =
        ShowRows(device, *resource.mapCopy, BoxOf(resource.desc, subresource), IndexOf(resource.desc, subresource));
    return S_OK;
}

// Depth slices of small mips are shown without the gaps between them.
bool IsPacked(const ResourceDesc& desc, uint32_t subresource) {
    // With a single depth slice there is no gap to hide, so its memory can be shown as it is.
    return desc.usage == D3D10_DDI_USAGE_STAGING && desc.IsVolume() && subresource != 0 &&
           BoxOf(desc, subresource).back > 1;
}

// Not for memory that others know the resource by, or that holds more than what is discarded.
bool TakesFreshMemory(const ResourceDesc& desc, D3D10_DDI_MAP type) {
    return type == D3D10_DDI_MAP_WRITE_DISCARD && desc.usage == D3D10_DDI_USAGE_DYNAMIC && !desc.IsShared() &&
           desc.SubresourceCount() == 1;
}

// Linear memory is shown directly, or through packed rows for small mips of staging volumes. Fresh
// memory that isn't linear is filled from plain rows at unmap. Everything else goes through the
// resource's copy, as does shared linear memory that can't be locked.
HRESULT MapTexture(Device& device, Resource& resource, uint32_t subresource, D3D10_DDI_MAP type, UINT flags,
                   D3D10DDI_MAPPED_SUBRESOURCE& mapped) {
    const ResourceDesc& desc = resource.desc;
    const D3D10_DDI_BOX box = BoxOf(desc, subresource);
    GpuAllocation& memory = resource.AllocationOf(subresource);
    const bool isLinear = memory.layout->IsLinear(), isFresh = TakesFreshMemory(desc, type) && !IsCopied(resource);
    // What is there stays until there is room for the new contents.
    if (isFresh && !isLinear) MakeRows(resource, subresource, memory.layout->rowPitch);
    // Fresh memory needs no flush for earlier uses: the GPU goes on reading the old memory.
    HRESULT hr = isFresh ? DiscardMemory(device, memory) : SubmitUses(device, memory, type, flags);
    if (Failed(hr)) return hr;

    // What the CPU can't reach itself has a copy.
    if (!isFresh) hr = LockAllocationForCpu(device, LockFlagsFor(type, flags), memory);
    // An application that doesn't want to wait must hear that the GPU is still busy, so no copy is
    // made for it. For linear memory that isn't shared, the failure is final.
    if (Failed(hr) && (IsStillDrawing(hr) || (isLinear && !desc.IsShared()))) return hr;
    // Memory that isn't linear comes here even when its lock succeeded, since its rows can't be
    // shown in place.
    if (Failed(hr) || !(isLinear || isFresh)) return MapThroughCopy(device, resource, subresource, type, mapped);
    // Only discarded contents get here, so MapRows reads nothing, and the rows made above are
    // already large enough.
    if (!isLinear)
        MapRows(device, resource, subresource, type, memory.layout->rowPitch, mapped);
    else if (IsPacked(desc, subresource))
        MapRows(device, resource, subresource, type, RowBytesOf(desc.Format(), box), mapped);
    else
        mapped = ShowRows(device, memory, box, IndexInMemory(resource, subresource));
    return S_OK;
}

// --- both ----------------------------------------------------------------------------------------------------------

// For applications that know what the memory looks like. It keeps its contents, even when they are discarded.
HRESULT MapMemory(Device& device, Resource& resource, uint32_t subresource, D3D10_DDI_MAP type, UINT flags,
                  D3D10DDI_MAPPED_SUBRESOURCE& mapped) {
    // As a plain write it waits for earlier uses, which is needed because the memory isn't
    // replaced.
    if (type == D3D10_DDI_MAP_WRITE_DISCARD) type = D3D10_DDI_MAP_WRITE;
    GpuAllocation& memory = resource.AllocationOf(subresource);
    HRESULT hr = SubmitUses(device, memory, type, flags);
    if (Succeeded(hr)) hr = LockAllocationForCpu(device, LockFlagsFor(type, flags), memory);
    if (Succeeded(hr)) mapped = ShowMemoryRecord(device, resource, subresource);
    return hr;
}

// Neither this nor WriteBack throws: their callers have memory to unlock.
HRESULT Map(Device& device, Resource& resource, uint32_t subresource, D3D10_DDI_MAP type, UINT flags,
            D3D10DDI_MAPPED_SUBRESOURCE& mapped) try {
    // Checked before any use, since the number is an index into the map states and allocations.
    if (subresource >= resource.desc.SubresourceCount()) return E_INVALIDARG;
    if (resource.extension && ShowsMemory(device, resource)) [[unlikely]]
        return MapMemory(device, resource, subresource, type, flags, mapped);
    if (!resource.desc.IsBuffer()) return MapTexture(device, resource, subresource, type, flags, mapped);

    std::byte* place = nullptr;
    const HRESULT hr = MapBuffer(device, resource, type, flags, place);
    const UINT size = resource.desc.ByteSize();
    // A buffer is a single row, so both pitches are its whole size.
    if (Succeeded(hr)) mapped = {place, size, size};
    return hr;
} catch (...) {
    return ResultOfException();
}

// Subresources often share memory, so it stays locked until none is mapped. Slots for new contents serve the next maps.
void UnlockAll(Device& device, Resource& resource) {
    if (resource.ring.capacity != 0) return;
    for (GpuAllocation& memory : resource.Allocations()) UnlockAllocation(device, memory);
    if (resource.mapCopy) UnlockAllocation(device, *resource.mapCopy);
}

void Map(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource, UINT subresource, D3D10_DDI_MAP type, UINT flags,
         D3D10DDI_MAPPED_SUBRESOURCE* pMapped, ErrorSite site) {
    Resource* const resource = ResourceFrom(hResource);
    if (!resource) return;
    Device& device = DeviceFrom(hDevice);
    if (!pMapped) return ReportError(device, kErrNullArgument, ErrorSite::MapNullRecord);
    *pMapped = {};
    if (Failed(SettleMemory(device, *resource))) return;

    // Remembered to find out afterwards whether the map submitted a batch.
    const uint64_t batch = device.commands.batchFence;
    const HRESULT hr = Map(device, *resource, subresource, type, flags, *pMapped);
    if (Succeeded(hr)) {
        // ResourceUnmap counts down again, and the last unmap releases the locks.
        ++resource->mappedSubresources;
    } else {
        // A failed map may have locked memory on its way. That is undone only if no other
        // subresource is mapped, because they share the locks.
        if (resource->mappedSubresources == 0) UnlockAll(device, *resource);
        ReportOnce(device, IsStillDrawing(hr) ? DXGI_DDI_ERR_WASSTILLDRAWING : hr, site);
    }
    // The same fence means that nothing was flushed. Otherwise the work that follows a submission
    // is done here, after the map, whether it succeeded or not.
    if (device.commands.batchFence == batch) return;
    LetRuntimeCatchUp(device);
    EndReleasedObjects(device, EndsOf::Some);
}

// Puts what the application wrote elsewhere into its place.
HRESULT WriteBack(Device& device, Resource& resource, uint32_t subresource) try {
    MappedSubresource& state = resource.maps->subresources[subresource];
    // Reset before anything is written, so a second unmap without a map in between writes nothing,
    // even if this one fails.
    const MappedThrough through = std::exchange(state.through, MappedThrough::Memory);
    if (through == MappedThrough::Memory || !state.isWritten) return S_OK;

    const D3D10_DDI_BOX box = BoxOf(resource.desc, subresource);
    // The application's predicate must not keep its own written data from reaching the resource.
    const ScopedPredicationOff predicationOff(device);
    // The copy goes back with a pass on the device, the rows below from plain memory with the
    // pitches they were shown with.
    if (through == MappedThrough::Copy) return StagingWriteBackPass(device, resource, subresource, box);
    WriteSubresource(device, resource, subresource, box, state.rows.front().bytes.data(), state.pitches);
    return S_OK;
} catch (...) {
    return ResultOfException();
}

}  // namespace

void DDI_CALL ResourceMap(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource, UINT subresource,
                          D3D10_DDI_MAP mapType, UINT mapFlags, D3D10DDI_MAPPED_SUBRESOURCE* pMapped) {
    Map(hDevice, hResource, subresource, mapType, mapFlags, pMapped, ErrorSite::Map);
}
// Differs from ResourceMap only in the error site, so that reports tell the two apart.
void DDI_CALL StagingResourceMap(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource, UINT subresource,
                                 D3D10_DDI_MAP mapType, UINT mapFlags, D3D10DDI_MAPPED_SUBRESOURCE* pMapped) {
    Map(hDevice, hResource, subresource, mapType, mapFlags, pMapped, ErrorSite::StagingMap);
}

void DDI_CALL ResourceUnmap(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource, UINT subresource) {
    Resource* const resource = ResourceFrom(hResource);
    // WriteBack indexes the map states without a check of its own, so a bad number has to stop
    // here.
    if (!resource || subresource >= resource->desc.SubresourceCount()) return;
    Device& device = DeviceFrom(hDevice);
    // Written back while the memory is still locked; UnlockAll may release it in the next step.
    const HRESULT hr = resource->maps ? WriteBack(device, *resource, subresource) : S_OK;
    // The test for more than zero keeps an unmap without a map from counting below zero.
    if (resource->mappedSubresources > 0 && --resource->mappedSubresources == 0) UnlockAll(device, *resource);
    NoteWritten(device, *resource);
    // Reported last, so a failed write-back still unlocks the memory and notes the resource as
    // written.
    if (Failed(hr)) ReportOnce(device, hr, ErrorSite::Map);
}

// Whether a map would have to flush first. What is submitted already is waited for by the map itself.
BOOL DDI_CALL ResourceIsStagingBusy(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource) {
    Device& device = DeviceFrom(hDevice);
    Resource* const resource = ResourceFrom(hResource);
    // No resource counts as not busy.
    return resource && IsInBatch(device, *resource);
}

}  // namespace CORE
