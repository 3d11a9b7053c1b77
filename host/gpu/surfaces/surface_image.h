// The texels of a surface as the GPU sees them, whatever its auxiliary surface says of their blocks.
//
// An auxiliary surface has a byte for each block of 8 x 4 texels. It hides what nobody may rely on: memory below a
// cleared block keeps its old contents, and that of a compressed one is scrambled. Whoever reads the memory without the
// auxiliary surface, as the CPU does, sees what a missing resolve leaves behind. Hierarchical depth is the same for
// depth. Several samples of a colour can never be read without: a resolve only writes what was cleared.
#pragma once

#include "host/gpu/surfaces/surface.h"

#include <optional>

namespace host {

enum class BlockState : uint8_t {
    Plain = 0,       // the texels, as they lie in memory; of several samples of a colour, all are like the first
    Cleared = 1,     // the clear colour
    Compressed = 2,  // the texels, scrambled
};

// Refuses memory that was written and would be read as it was before.
void CheckReadable(const GpuContext& gpu, const RenderCache::Bytes& bytes, bool isByPass = false);
// The same for kernels that read what others store.
void CheckStored(const GpuContext& gpu, const RenderCache::Bytes& bytes);

// One slice of a mip. Elements of compressed formats count as texels.
class SurfaceImage {
public:
    enum class Use : uint8_t {
        Drawn,
        Stored,   // by a kernel
        Sampled,  // refused where something was written and is not readable yet, or only cleared
        Copied,   // by an internal pass: these flush, but invalidate nothing
        Tested,   // depth and stencil that are only compared,
        Updated,  // and those that may change
    };

    SurfaceImage(GpuContext& gpu, const Surface& surface, uint32_t mip, uint32_t slice, Use use);

    const PixelRectangle& Extent() const { return extent_; }
    bool Has(int32_t x, int32_t y) const { return x >= 0 && y >= 0 && x < extent_.right && y < extent_.bottom; }

    // All of these want texels inside the extent.
    Texel Read(uint32_t x, uint32_t y, uint32_t sample = 0) const;
    void Write(uint32_t x, uint32_t y, uint32_t sample, const Texel& texel);
    void Fill(const PixelRectangle& area, const Texel& texel);  // all samples
    bool IsCleared(uint32_t x, uint32_t y) const {
        return auxiliary_ && static_cast<BlockState>(*StateOf(x, y)) == BlockState::Cleared;
    }

    // A fast clear: whole blocks become cleared, and texels of others are written.
    void Clear(const PixelRectangle& area);
    // Afterwards memory holds what the blocks stand for. A partial resolve leaves them compressed.
    void Resolve(const PixelRectangle& area, bool partial = false);
    // Memory was written by somebody who doesn't know of the blocks: it counts again.
    void TakeMemory(const PixelRectangle& area);

private:
    RenderCache::Bytes CachedBytes(uint32_t mip) const;
    PlacedRow RowOf(uint32_t y, uint32_t sample) const;
    std::byte* StateOf(uint32_t x, uint32_t y) const;
    Texel ReadAs(BlockState state, uint32_t x, uint32_t y, uint32_t sample) const;
    void WriteAs(BlockState state, uint32_t x, uint32_t y, uint32_t sample, const Texel& texel);
    void Turn(uint32_t x, uint32_t y, BlockState wanted);
    template <class Visit>
    void ForEachBlock(const PixelRectangle& area, Visit visit);

    const Surface surface_;
    PlacedMip placed_;
    PixelRectangle extent_;
    std::byte* memory_;
    std::optional<PlacedMip> auxiliary_;
    std::byte* auxiliaryMemory_ = nullptr;
    Texel clearTexel_{};
    bool canReadClears_ = true;
};

}  // namespace host
