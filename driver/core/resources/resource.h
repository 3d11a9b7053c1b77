// A buffer or texture: what it was created as, its memory, and what is still owed to it.
#pragma once

#include "ddi/resource_records.h"
#include "driver/core/device/handles.h"
#include "driver/core/device/state_groups.h"
#include "driver/core/memory/gpu_allocation.h"
#include "driver/core/resources/format_table.h"
#include "driver/core/stage.h"
#include "driver/core/state/records/surface_state.h"

#include <array>
#include <memory>
#include <vector>

namespace CORE {

struct ResourceDesc {
    D3D10DDI_MIPINFO mip0{};
    D3D10DDIRESOURCE_TYPE dimension{};
    uint32_t usage = 0;
    uint32_t bindFlags = 0;
    uint32_t mapFlags = 0;
    uint32_t miscFlags = 0;
    uint32_t format = 0;  // a DXGI format, or one of the driver's private ones
    uint32_t sampleCount = 1;
    uint32_t sampleQuality = 0;
    uint32_t mipLevels = 1;
    uint32_t arraySize = 1;
    uint32_t byteStride = 0;
    uint32_t textureLayout = 0;
    uint32_t decoderBufferType = 0;
    bool isPrimary = false;
    bool primaryIndirect = false;  // the primary is not scanned out directly

    bool IsBuffer() const { return dimension == D3D10DDIRESOURCE_BUFFER || dimension == D3D11DDIRESOURCE_BUFFEREX; }
    bool Binds(uint32_t anyOf) const { return (bindFlags & anyOf) != 0; }
    uint32_t Subresources() const { return IsBuffer() ? 1 : mipLevels * arraySize; }
};

// Slots of one allocation that discards of a buffer take in turn, so that most of them cost an addition.
struct DiscardRing {
    uint32_t slotSize = 0;
    uint32_t capacity = 0;  // bytes; 0: every discard takes fresh memory
    uint32_t nextOffset = 0;
    uint32_t mapsThisPeriod = 0;  // a period lasts from a flush to the first wrap after the next one
    uint32_t wrapsThisPeriod = 0;
    uint32_t mapsLastPeriod = 0;
    uint32_t wrapsLastPeriod = 0;
    uint32_t periodStamp = 0;
    uint32_t noOverwriteStamp = 0;
};

// A clear that is carried out when the resource is next used.
struct PendingClear;
// A copy that is carried out when its source or destination is next used.
struct PendingCopy;
// Hierarchical depth and separate stencil.
struct DepthAux;
// Compression of a colour surface.
struct AuxRecord;

struct AuxState {
    bool enabled = false;
    bool resolved = false;
    bool compressed = false;
    bool resolvePending = false;
    bool writtenSinceResolve = false;
};

struct alignas(16) Resource {
    Resource();
    ~Resource();

    SurfaceState surfaceState;  // of the whole resource: views and passes start from it
    GpuAllocation main;
    std::unique_ptr<GpuAllocation[]> slices;  // one for each array slice; `main` is empty then

    // Where it is bound, so that fresh memory reaches the pipeline.
    StateMask boundMask = 0;
    std::array<uint32_t, kStages> boundCbSlots{};

    // These stay with the handle when identities rotate.
    D3D10DDI_HRESOURCE hResource;
    RuntimeHandle hRTResource = nullptr;

    ResourceDesc desc;
    uint32_t currentOffset = 0;  // of the slot that the GPU reads, in the buffer's memory
    DiscardRing ring;

    AuxState aux;
    std::unique_ptr<AuxRecord> auxRecord;
    std::unique_ptr<DepthAux> depth;
    std::unique_ptr<PendingClear> pendingClear;     // exists where a clear may be put off
    std::unique_ptr<PendingCopy> pendingCopy;       // exists where a copy may be put off
    std::unique_ptr<GpuAllocation> resolveSurface;  // what a multisampled back buffer is shown from
    std::unique_ptr<GpuAllocation> filledSize;      // how far stream output has filled the buffer

    // The memory of a subresource.
    GpuAllocation& AllocationOf(uint32_t subresource) { return slices ? slices[subresource / desc.mipLevels] : main; }
};

inline Resource* ResourceFrom(D3D10DDI_HRESOURCE handle) {
    return ObjectIn<Resource>(handle.pDrvPrivate);
}

struct Device;

// --- getting it ready ------------------------------------------------------------------------------------------------

// Carries out what was put off and resolves auxiliary data, so that anything may read or write the resource.
void PrepareResourceForUse(Device& device, Resource& resource, bool skipAux = false);
void ResolvePendingClear(Device& device, Resource& resource);
void ResolvePendingCopy(Device& device, Resource& resource);

}  // namespace CORE
