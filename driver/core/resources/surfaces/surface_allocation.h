// Gives a new resource its memory.
#pragma once

#include "driver/core/resources/resource.h"

namespace CORE {

// The main surface and all that the resource needs beside it. On failure the resource keeps what was made so far.
HRESULT AllocateSurfaces(Device& device, Resource& resource, const DXGI_DDI_PRIMARY_DESC* primary);

// What isn't shared with the main surface, so that an opened resource needs its own: stencil, and how far a buffer is
// filled.
HRESULT AllocateUnshared(Device& device, Resource& resource);

// The resource's `mapCopy`, unless it is there already.
HRESULT AllocateMapCopy(Device& device, Resource& resource);

// The same for its `resolveSurface`, which only back buffers have from the start.
HRESULT AllocateResolveSurface(Device& device, Resource& resource, const DXGI_DDI_PRIMARY_DESC* primary = nullptr);

// What some adapters need behind a vertex buffer.
uint32_t GuardBytes(const Device& device, const ResourceDesc& desc);

// The auxiliary surface in its memory, which may be the main surface's.
struct AuxiliaryPlace {
    uint64_t offset = 0;
    uint64_t size = 0;  // 0: there is none
};
AuxiliaryPlace PlaceOfAuxiliary(const Resource& resource);

// Takes note of an auxiliary surface behind the main one, if there is any.
void AdoptAuxiliary(Resource& resource);

}  // namespace CORE
