// Many draws by one call, for which Direct3D has no function. The application updates a buffer with contents that begin
// with a tag: they are no contents but a request, which the next DrawInstancedIndirect carries out.
#pragma once

#include "ddi/resource_records.h"
#include "driver/core/family.h"

namespace CORE {

struct Device;
struct Resource;

enum class MultiDrawKind : uint32_t {
    None = 0,
    Plain = 0x40043,
    Indexed = 0x40044,
    PlainCounted = 0x40045,  // the number of draws lies in a buffer
    IndexedCounted = 0x40046,
};

struct MultiDrawRequest {
    MultiDrawKind kind{};
    uint32_t drawCount = 0;  // or the most that may be
    D3D10DDI_HRESOURCE arguments;
    uint32_t argumentsOffset = 0;
    uint32_t stride = 0;
    D3D10DDI_HRESOURCE count;
    uint32_t countOffset = 0;

    bool IsIndexed() const { return kind == MultiDrawKind::Indexed || kind == MultiDrawKind::IndexedCounted; }
    bool IsCounted() const { return kind == MultiDrawKind::PlainCounted || kind == MultiDrawKind::IndexedCounted; }
};

// For updates, before anything else: true when the contents were a request, kept or refused, and so not to be copied.
bool TakeMultiDrawRequest(Device& device, D3D10DDI_HRESOURCE hDst, UINT dstSubresource, const D3D10_DDI_BOX* pDstBox,
                          const void* pSysMem);

// For a buffer that ends: nobody may find it any more.
void DropMultiDrawRequest(Device& device, const Resource& buffer);

}  // namespace CORE
