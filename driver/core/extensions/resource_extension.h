// What an application has asked for one resource, at its creation.
#pragma once

#include "driver/core/extensions/object_registry.h"
#include "driver/core/extensions/pending_requests.h"
#include "driver/core/resources/resource.h"

#include <span>
#include <vector>

namespace CORE {

// What maps answer with, where the application wants the memory itself and not rows of texels.
struct MemoryRecord {
    void* memory = nullptr;
    uint32_t x = 0, y = 0;  // bytes and rows from there to the subresource, which is tiled
    uint32_t tiling = 0;
    uint32_t rowPitch = 0;
    uint32_t tilingFlags = 0;
};

// The same for texels that come with their auxiliary data. Updates take one too.
struct AuxiliaryRecord {
    void* texels = nullptr;
    void* auxiliary = nullptr;
    uint32_t rowPitch = 0;
    uint32_t auxiliaryBytes = 0;
};

struct ResourceExtension {
    struct alignas(kPage) Page {
        std::array<std::byte, kPage> bytes;
    };

    Registration registration;
    std::span<std::byte> ownMemory;  // the application's, which the resource never leaves
    bool hasPlainLayout = false;     // without an auxiliary surface
    uint32_t neighbours = 0;         // with channels apart: texels that share an element (channel_layout.h)

    // One for each subresource; empty when nobody has asked for them.
    std::vector<MemoryRecord> memoryRecords;
    std::vector<AuxiliaryRecord> auxiliaryRecords;
    std::vector<Page> auxiliary;  // what a staging resource has beside its texels
    uint32_t auxiliaryBytes = 0;
};

inline bool HasPlainLayout(const Resource& resource) {
    return resource.extension && resource.extension->hasPlainLayout;
}

inline bool HasOwnMemory(const Resource& resource) {
    return resource.extension && !resource.extension->ownMemory.empty();
}

// Whether others know the resource by its memory, so that it can't get fresh memory.
inline bool KeepsMemory(const Resource& resource) {
    return resource.desc.IsShared() || HasOwnMemory(resource);
}

// --- for creation ---------------------------------------------------------------------------------------------------

// What the request means for a resource that has no memory yet, and for one that has it.
HRESULT PrepareRequested(Device& device, const Request& request, const D3D11DDIARG_CREATERESOURCE& arguments,
                         Resource& resource);
HRESULT CompleteRequested(Device& device, const Request& request, Resource& resource);

// And for the layout of the memory.
void AddRequested(const ResourceExtension& extension, LayoutRequest& request);

// Gives the resource the name that the application wants for it.
HRESULT NameIfAsked(Device& device, Resource& resource);

// Whether its memory is free once the resource is destroyed: that of primaries, and the application's own. Others keep
// it until the thread that draws ends them.
inline bool EndsAtOnce(const Resource& resource) {
    return resource.desc.isPrimary || HasOwnMemory(resource);
}

// For destruction: the application may free its own memory as soon as the resource is gone.
void LeaveOwnMemory(Device& device, Resource& resource);

// --- for access by the CPU ------------------------------------------------------------------------------------------

// Whether a map answers with the record of a subresource, and which one, once the CPU has locked it.
bool ShowsMemory(const Device& device, const Resource& resource);
D3D10DDI_MAPPED_SUBRESOURCE ShowMemoryRecord(Device& device, Resource& resource, uint32_t subresource);

// Whether updates come with an AuxiliaryRecord, and what they do then: texels and auxiliary data are taken as they are.
// The resource's memory is settled, so that texels alone don't meet old auxiliary data.
bool TakesAuxiliary(const Device& device, const Resource& resource);
HRESULT WriteAuxiliary(Device& device, Resource& resource, uint32_t subresource, const D3D10_DDI_BOX& box,
                       const void* record, uint32_t slicePitch);

}  // namespace CORE
