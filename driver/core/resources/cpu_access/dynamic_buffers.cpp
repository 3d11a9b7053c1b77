// Maps of dynamic constant, vertex and index buffers. Applications map some for every draw.
#include "driver/core/device/entry_points.h"
#include "driver/core/resources/cpu_access/cpu_writes.h"

namespace CORE {
namespace {

[[gnu::noinline]] void Refuse(Device& device, HRESULT hr, ErrorSite site, D3D10DDI_MAPPED_SUBRESOURCE& mapped) {
    // The application finds a null pointer and zero pitches, not what the record held before.
    mapped = {};
    ReportError(device, hr, site);
}

// `take` chooses the memory and is inlined into each entry point, so the common case costs no
// indirect call. It has to set `place` whenever it succeeds, because the record is filled from it
// without another check.
template <class Take>
[[gnu::always_inline]] inline void Map(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hBuffer,
                                       D3D10DDI_MAPPED_SUBRESOURCE* mapped, ErrorSite site, Take take) {
    Resource* const buffer = ResourceFrom(hBuffer);
    if (!buffer) [[unlikely]]
        return;
    Device& device = DeviceFrom(hDevice);
    if (!mapped) return ReportError(device, kErrNullArgument, site);
    // Comes before `take`, which reads the buffer's memory and ring to choose a place.
    PrepareResourceForUse(device, *buffer);
    std::byte* place;
    if (const HRESULT hr = take(device, *buffer, place); Failed(hr)) [[unlikely]]
        return Refuse(device, hr, site, *mapped);
    *mapped = {place, buffer->desc.ByteSize(), 0};
}

}  // namespace

void DDI_CALL DynamicConstantBufferMapDiscard(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource, UINT,
                                              D3D10_DDI_MAP, UINT, D3D10DDI_MAPPED_SUBRESOURCE* pMapped) {
    // Subresource, map type and flags are ignored: the entry point itself says which kind of map
    // it is.
    Map(hDevice, hResource, pMapped, ErrorSite::MapDiscard,
        [](Device& device, Resource& buffer, std::byte*& place) { return DiscardContents(device, buffer, place); });
}

void DDI_CALL DynamicConstantBufferMapNoOverwrite(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource, UINT,
                                                  D3D10_DDI_MAP, UINT, D3D10DDI_MAPPED_SUBRESOURCE* pMapped) {
    Map(hDevice, hResource, pMapped, ErrorSite::MapNoOverwrite,
        [](Device& device, Resource& buffer, std::byte*& place) { return WriteNoOverwrite(device, buffer, place); });
}

// The memory stays mapped for the next time.
void DDI_CALL DynamicConstantBufferUnmap(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource, UINT) {
    if (const Resource* const buffer = ResourceFrom(hResource)) NoteNewConstants(DeviceFrom(hDevice), *buffer);
}
// Nothing is copied or unlocked here. The application wrote straight into the slot, so it is
// enough to mark the state groups in `boundMask`; a buffer with no bits there marks nothing.
void DDI_CALL DynamicIABufferUnmap(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource, UINT) {
    if (const Resource* const buffer = ResourceFrom(hResource))
        DeviceFrom(hDevice).marks.stateDirty |= buffer->boundMask;
}

}  // namespace CORE
