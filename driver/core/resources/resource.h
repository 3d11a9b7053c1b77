// A buffer or texture: what it was created as, its memory, and what is still owed to it.
#pragma once

#include "ddi/resource_records.h"
#include "driver/common/pooled.h"
#include "driver/core/cmdbuf/gpu_counter.h"
#include "driver/core/device/handles.h"
#include "driver/core/device/state_groups.h"
#include "driver/core/hardware/records/surface_state.h"
#include "driver/core/resources/formats/format_table.h"
#include "driver/core/resources/resource_counts.h"
#include "driver/core/resources/tiles/tile_pool.h"
#include "driver/core/stage.h"

#include <array>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace CORE {

inline constexpr uint32_t kCubeFaces = 6;
inline constexpr uint32_t kAllCubeFaces = 0x3F;  // one bit each

struct ResourceDesc {
    D3D10DDI_MIPINFO mip0{};
    D3D10DDIRESOURCE_TYPE dimension{};
    uint32_t usage = 0;
    uint32_t bindFlags = 0;
    uint32_t mapFlags = 0;
    uint32_t miscFlags = 0;
    uint32_t format = 0;  // a DXGI format, or one of the driver's private ones
    uint32_t sampleCount = 1;
    ::SamplePattern samplePattern = ::SamplePattern::Standard;  // not the command of this name
    uint32_t mipLevels = 1;
    uint32_t arraySize = 1;  // cube faces count
    uint32_t byteStride = 0;
    uint32_t textureLayout = 0;
    uint32_t decoderBufferType = 0;
    bool isPrimary = false;
    bool primaryIndirect = false;  // the primary is not scanned out directly

    bool IsBuffer() const { return dimension == D3D10DDIRESOURCE_BUFFER || dimension == D3D11DDIRESOURCE_BUFFEREX; }
    bool IsVolume() const { return dimension == D3D10DDIRESOURCE_TEXTURE3D; }
    bool IsDepthStencil() const { return Binds(D3D10_DDI_BIND_DEPTH_STENCIL); }
    bool IsShared() const { return Has(D3D10_DDI_RESOURCE_MISC_SHARED | kResourceMiscCrossAdapter); }
    bool IsCrossAdapter() const { return Has(kResourceMiscCrossAdapter); }
    bool IsTiled() const { return Has(D3DWDDM1_3DDI_RESOURCE_MISC_TILED); }
    bool IsTilePool() const { return Has(D3DWDDM1_3DDI_RESOURCE_MISC_TILE_POOL); }
    // Only the GPU can reach the memory of these.
    bool IsHiddenFromCpu() const { return Has(kResourceMiscProtected) || IsTiled(); }
    bool Binds(uint32_t anyOf) const { return (bindFlags & anyOf) != 0; }
    bool Has(uint32_t anyMiscFlagOf) const { return (miscFlags & anyMiscFlagOf) != 0; }
    const FormatInfo& Format() const { return FormatOf(format); }

    uint32_t ByteSize() const { return mip0.TexelWidth; }  // of a buffer
    uint32_t SubresourceCount() const { return mipLevels * arraySize; }
};

// A subresource by what its number stands for. Cube faces are slices, six a cube.
struct SubresourceIndex {
    uint32_t mip = 0;
    uint32_t slice = 0;
};
inline SubresourceIndex IndexOf(const ResourceDesc& desc, uint32_t subresource) {
    return {subresource % desc.mipLevels, subresource / desc.mipLevels};
}

// Slots of one allocation that discards of a buffer take in turn, so that most of them cost an addition.
struct DiscardRing {
    static constexpr uint32_t kMostBytes = 0x100000;

    uint32_t slotSize = 0;
    uint32_t capacity = 0;        // bytes; 0: every discard takes fresh memory
    uint32_t nextOffset = 0;      // behind the slot that holds the newest contents
    uint32_t mapsThisPeriod = 0;  // a period lasts until the first wrap in another batch
    uint32_t wrapsThisPeriod = 0;
    uint32_t mapsLastPeriod = 0;
    uint32_t wrapsLastPeriod = 0;
    uint32_t periodStamp = 0;
    uint32_t noOverwriteStamp = 0;

    bool HasFreeSlot() const { return capacity != 0 && nextOffset + slotSize <= capacity; }
    uint32_t NewestOffset() const { return nextOffset - slotSize; }
};

// The batches that copy into a buffer, where the CPU must not write first what is to come after them.
struct LateWrites {
    uint64_t copied = 0;  // the last
    uint64_t added = 0;   // the last of those that only add something, all of it between these bytes
    int begin = 0, end = 0;
};

// Which subresources have something to settle.
class SubresourceMarks {
public:
    explicit SubresourceMarks(uint32_t subresources) : marked_(subresources) {}

    bool Any() const { return count_ != 0; }
    bool Has(uint32_t subresource) const { return marked_[subresource]; }
    void Set(uint32_t subresource, bool on = true) {
        count_ += on - marked_[subresource];
        marked_[subresource] = on;
    }

private:
    std::vector<uint8_t> marked_;
    uint32_t count_ = 0;
};

// What a depth surface holds, as its hierarchical surface has it and as it has it itself.
struct DepthMarks {
    explicit DepthMarks(const ResourceDesc& desc) : cleared(desc.SubresourceCount()) {}

    float clearDepth = 0;         // what cleared blocks of the hierarchical surface stand for
    SubresourceMarks cleared;     // only there: the depth surface itself still has its old contents
    bool writtenBeneath = false;  // the hierarchical surface may not know of it yet
};

// What a depth-stencil resource has beside its depth surface.
struct DepthAux {
    explicit DepthAux(const ResourceDesc& desc) : marks(desc) {}

    GpuAllocation stencil;       // empty when the format has none
    GpuAllocation hierarchical;  // empty when depth is neither tested nor cleared by blocks
    GpuAllocation clearValue;    // 16 bytes, with the hierarchical surface

    Journaled<DepthMarks> marks;

    bool IsHierarchical() const { return bool(hierarchical); }
    void NoteWrittenBeneath() {
        marks.ChangeForGood([](DepthMarks& now) { now.writtenBeneath = true; });
    }
};

// What all cleared blocks of a surface stand for.
struct BlockColor {
    SurfaceFormat format{};           // in which they were cleared
    std::array<uint32_t, 4> texel{};  // as it would lie in memory
    std::array<uint32_t, 4> value{};  // the clear value that gives the texel in that format

    friend bool operator==(const BlockColor&, const BlockColor&) = default;
};

struct BlockMarks {
    BlockColor clear;
    bool anyCleared = false;     // in the auxiliary surface alone
    bool anyCompressed = false;  // perhaps
};

// The place among those whose blocks have to be settled whenever the application flushes: other devices that share the
// texture know nothing of them. It stays there from the first such block on.
struct SharedBlocks : RingPlace {
    ~SharedBlocks() { Leave(); }

    struct Resource* resource = nullptr;
};

// An auxiliary surface says which blocks of a colour surface are compressed, or cleared without having been written.
// That of a multisampled one says which samples are equal, too.
struct AuxRecord {
    explicit AuxRecord(const ResourceDesc& desc)
        : blocks(BlockMarks{.clear = {.format = SurfaceFormatOf(desc.format, false)}}) {}

    GpuAllocation own;  // empty when the auxiliary surface lies behind the main one, in the same memory
    bool fastClears = false;
    bool compresses = false;  // whoever reads the surface past the render pipeline has to know
    Journaled<BlockMarks> blocks;
    SharedBlocks shared;
};

struct ResourceExtension;
struct WaitingClear;  // carried out when the resource is next used
struct WaitingCopy;   // carried out when its source or destination is next used
struct MapState;

struct alignas(16) Resource : DeviceObject, Pooled<Resource> {
    explicit Resource(const ResourceDesc& desc);
    ~Resource();

    // Of the whole resource, for views and passes to start from. These stay as they were made, since any thread may be
    // creating a view.
    SurfaceState surfaceState;
    SubresourcePlace secondPlane;  // of a format that has two

    GpuAllocation main;
    std::unique_ptr<GpuAllocation[]> slices;  // one for each array slice; `main` is empty then

    // Where it is bound, so that fresh memory reaches the pipeline.
    StateMask boundMask = 0;
    std::array<uint32_t, kStages> boundCbSlots{};

    // These stay with the runtime's handle when identities rotate. This one lasts as long as that: it leads to whichever
    // resource has the identity now.
    D3D10DDI_HRESOURCE hResource{this};
    std::unique_ptr<Resource*> identity;  // behind the handle, of targets; nobody rotates others
    RuntimeHandle hRTResource = nullptr;

    bool hasChangedPlaces = false;  // as a buffer of a swap chain that others see

    ResourceDesc desc;
    uint32_t currentOffset = 0;  // of the slot that the GPU reads, in the buffer's memory
    DiscardRing ring;
    LateWrites lateWrites;

    std::optional<SurfaceFormat> readFormat;  // in which it was last sampled, where the texture cache has to know

    // The channels of its only texel, while it still has the one that it was created with. Nobody reads them yet: they
    // are for who can use a texel that never changes.
    std::optional<std::array<uint32_t, 4>> onlyTexel;

    std::unique_ptr<AuxRecord> auxRecord;           // exists with an auxiliary surface
    std::unique_ptr<DepthAux> depth;                // exists for every depth-stencil resource
    std::unique_ptr<WaitingClear> waitingClear;     // exists where clears may wait
    std::shared_ptr<WaitingCopy> waitingCopy;       // the other resource of the copy has the same
    std::unique_ptr<GpuAllocation> resolveSurface;  // what a multisampled resource is shown from
    uint32_t mappedSubresources = 0;
    uint32_t heldPages = 0;                  // of memory, roughly, once it is released
    std::unique_ptr<MapState> maps;          // exists once a map could not show the memory itself
    std::unique_ptr<GpuAllocation> mapCopy;  // linear, for subresources that the CPU can't write as they lie
    uint32_t uploadsThroughCopy = 0;
    std::shared_ptr<TilePool> tilePool;            // of a pool, which has no other memory
    std::unique_ptr<TileMappings> tiles;           // of a tiled resource
    std::unique_ptr<ResourceExtension> extension;  // where the application asked for more
    std::unique_ptr<GpuCounter> filledSize;        // how far stream output has filled the buffer
    std::optional<Counted> countedAsRestricted;

    // All of its own memory.
    std::span<GpuAllocation> Allocations() {
        if (tilePool) return tilePool->chunks;
        return slices ? std::span(slices.get(), desc.arraySize) : std::span(&main, 1);
    }
    // The memory of one subresource. Its layout has a single slice when every slice has its own memory.
    GpuAllocation& AllocationOf(uint32_t subresource) { return slices ? slices[subresource / desc.mipLevels] : main; }
    const SurfaceLayout& Layout() const { return slices ? *slices[0].layout : *main.layout; }
    // The memory that holds the auxiliary surface; only with an `auxRecord`.
    GpuAllocation& AuxAllocation() { return auxRecord->own ? auxRecord->own : main; }
    bool Compresses() const { return auxRecord && auxRecord->compresses; }
    // Of formats with both, not all keep them in surfaces of their own.
    bool HasSeparateStencil() const { return depth && depth->stencil; }
    // Whether a clear or a copy may have to be carried out before anybody uses it. One test for both.
    bool MayHaveWaitingWork() const { return bool(waitingCopy) | bool(waitingClear); }
    bool HasClearedBlocks() const { return auxRecord && auxRecord->blocks->anyCleared; }
    // When the render pipeline writes it.
    void NoteDrawnTo(Device& device) {
        if (!Compresses()) return;
        auxRecord->blocks.ChangeForGood([](BlockMarks& marks) { marks.anyCompressed = true; });
        ShowToOthers(device);
    }
    // When it may have blocks that other devices can't read.
    void ShowToOthers(Device& device);
};

inline Resource* ResourceFrom(D3D10DDI_HRESOURCE handle) {
    return ObjectIn<Resource>(handle.pDrvPrivate);
}

struct Device;

// For object_ends.h.
bool EndResource(Device& device, DeviceObject& object);

// Lets the device know that it has a resource of this kind.
void NoteKind(Device& device, const Resource& resource);

// Whether the batch being written uses any of its memory.
bool IsInBatch(const Device& device, Resource& resource);

// --- getting it ready ------------------------------------------------------------------------------------------------

// After a failure, which is reported already, they wait on.
HRESULT CarryOutClear(Device& device, Resource& resource);
HRESULT CarryOutCopy(Device& device, Resource& resource);

// Whether a copy reads or writes the resource that waits, or may have to wait again.
bool IsCopied(const Resource& resource);

// For contents that the application gives up: a clear that waits for them never comes, unless a copy needs it.
void DropClear(Resource& resource);

// Carries out what waits, so that anything may read or write the resource. After a failure it lacks contents that it
// still gets: nobody should write there before. A clear that waits beside a copy is the older one, and the copy settles
// it in its turn.
[[gnu::always_inline]] inline HRESULT PrepareResourceForUse(Device& device, Resource& resource) {
    if (!resource.MayHaveWaitingWork()) [[likely]]
        return S_OK;
    if (resource.waitingCopy) [[unlikely]]
        if (const HRESULT hr = CarryOutCopy(device, resource); Failed(hr)) return hr;
    return resource.waitingClear ? CarryOutClear(device, resource) : S_OK;
}

}  // namespace CORE
