// Maps and updates that speak of a resource's memory as it is, tiled and with its auxiliary data.
#include "driver/adapter/adapter.h"
#include "driver/core/extensions/extensions.h"
#include "driver/core/extensions/resource_extension.h"
#include "driver/core/resources/cpu_access/subresource_copy.h"
#include "driver/core/resources/surfaces/surface_allocation.h"
#include "platform/memory.h"

#include <algorithm>
#include <cstring>

namespace CORE {
namespace {

// The sizes hold for 4-byte pointers only: six words make 24 bytes and four make 16.
static_assert(sizeof(void*) != 4 || (sizeof(MemoryRecord) == 24 && sizeof(AuxiliaryRecord) == 16));

struct TilingRow {
    uint32_t code, flags;
};
// In the order of TileMode.
constexpr TilingRow kTilings[] = {
    {3, 0},     // linear
    {2, 0x20},  // W
    {4, 0x40},  // X
    {5, 0x80},  // Y
};

// Linear subresources have an address of their own. Others lie somewhere among the tiles.
MemoryRecord RecordOf(Device& device, Resource& resource, uint32_t subresource) {
    const GpuAllocation& memory = resource.AllocationOf(subresource);
    const SurfaceLayout& layout = *memory.layout;
    // The mode is used directly as an index, so each TileMode needs its row.
    const TilingRow& tiling = kTilings[static_cast<uint32_t>(layout.tileMode)];
    // A buffer needs no place among tiles: its bytes start at the newest offset of its ring, and
    // its one row is the whole buffer.
    if (resource.desc.IsBuffer())
        return {.memory = memory.cpuAddress + resource.ring.NewestOffset(),
                .tiling = tiling.code,
                .rowPitch = resource.desc.ByteSize()};

    const SubresourceIndex index = IndexInMemory(resource, subresource);
    const SubresourcePlace place = device.adapter.layouts->PlaceSubresource(layout, index.mip, index.slice);
    const auto offset = static_cast<size_t>(place.offset);
    MemoryRecord record{
        .memory = memory.cpuAddress, .tiling = tiling.code, .rowPitch = place.rowPitch, .tilingFlags = tiling.flags};
    if (layout.IsLinear()) {
        record.memory = memory.cpuAddress + offset;
    } else {
        // The byte offset is split into a position within a row and a row: with a pitch of 512,
        // offset 1600 gives x = 64 and y = 3, to which firstRow is added.
        record.x = static_cast<uint32_t>(offset % place.rowPitch);
        record.y = static_cast<uint32_t>(offset / place.rowPitch) + place.firstRow;
    }
    return record;
}

// The last byte of the rows in the application's memory, counted from their first.
uint64_t BytesOf(const RowPitches& pitches, const FormatInfo& format, const D3D10_DDI_BOX& box) {
    const uint64_t rows = PitchesOf(format, box, 1).slice;
    // Whole slices, then whole rows, then only the used bytes of the last row: one slice of 4 rows
    // with a pitch of 256 and 100 bytes per row gives 0 + 3 * 256 + 100 = 868. The box must hold
    // at least one slice and one row, since both counts are reduced by one.
    return uint64_t{pitches.slice} * (box.back - box.front - 1) + (rows - 1) * pitches.row + RowBytesOf(format, box);
}

}  // namespace

bool TakesAuxiliary(const Device& device, const Resource& resource) {
    return !resource.extension->auxiliaryRecords.empty() && device.extensions->showsAuxiliary &&
           !resource.desc.IsShared() && !resource.desc.IsHiddenFromCpu();
}

bool ShowsMemory(const Device& device, const Resource& resource) {
    const bool isDirect = !resource.extension->memoryRecords.empty() && !resource.desc.IsHiddenFromCpu();
    return isDirect || TakesAuxiliary(device, resource);
}

// Refills the subresource's record and maps that record in place of texels. The pointer leads into
// the extension's own vector, so it holds only while that vector keeps its storage. One of the two
// vectors must have an entry for the subresource.
D3D10DDI_MAPPED_SUBRESOURCE ShowMemoryRecord(Device& device, Resource& resource, uint32_t subresource) {
    ResourceExtension& extension = *resource.extension;
    const MemoryRecord memory = RecordOf(device, resource, subresource);
    if (!extension.memoryRecords.empty()) {
        MemoryRecord& shown = extension.memoryRecords[subresource] = memory;
        return {&shown, sizeof shown, sizeof shown};
    }
    AuxiliaryRecord& shown = extension.auxiliaryRecords[subresource];
    shown = {.texels = memory.memory,
             .auxiliary = extension.auxiliary.data(),
             .rowPitch = memory.rowPitch,
             .auxiliaryBytes = extension.auxiliaryBytes};
    return {&shown, sizeof shown, sizeof shown};
}

HRESULT WriteAuxiliary(Device& device, Resource& resource, uint32_t subresource, const D3D10_DDI_BOX& box,
                       const void* record, uint32_t slicePitch) {
    AuxiliaryRecord given;
    if (!platform::IsReadable(record, sizeof given)) return kErrNullArgument;
    // From here on the copy is used, so the pointers that are tested are the ones that are read,
    // whatever the application does to its record.
    std::memcpy(&given, record, sizeof given);

    const FormatInfo& format = resource.desc.Format();
    const RowPitches pitches = PitchesOf(format, box, given.rowPitch, slicePitch);
    const AuxiliaryPlace place = PlaceOfAuxiliary(resource);
    // Zero stands for no auxiliary data to write. A longer input is cut to the size of the place.
    const uint64_t auxiliaryBytes = given.auxiliary ? std::min<uint64_t>(given.auxiliaryBytes, place.size) : 0;
    if (given.texels && !platform::IsReadable(given.texels, BytesOf(pitches, format, box))) return E_INVALIDARG;
    if (auxiliaryBytes && !platform::IsReadable(given.auxiliary, auxiliaryBytes)) return E_INVALIDARG;

    // The application's pointers have been tested by now, so a refusal above leaves the resource
    // unchanged.
    resource.onlyTexel.reset();
    SubresourceMapping texels;
    HRESULT hr = texels.Lock(device, LockFlags::Write, resource, subresource);
    if (Succeeded(hr) && given.texels)
        WriteSubresource(device, resource, subresource, box, static_cast<const std::byte*>(given.texels), pitches);
    if (Failed(hr) || !auxiliaryBytes) return hr;

    CpuMapping auxiliary;
    hr = auxiliary.Lock(device, LockFlags::Write, resource.AuxAllocation());
    if (Failed(hr)) return hr;
    std::memcpy(auxiliary.Bytes() + place.offset, given.auxiliary, auxiliaryBytes);
    // The new bytes may describe cleared or compressed blocks that the driver didn't make so
    // itself, hence marks that assume them.
    resource.auxRecord->blocks.ChangeForGood([&](BlockMarks& marks) {
        marks.anyCleared = true;
        marks.anyCompressed = resource.Compresses();
    });
    return S_OK;
}

}  // namespace CORE
