/*
 * Reads and writes texels and rectangles of one mip and slice directly in GPU memory, and keeps
 * the state bytes of the auxiliary surface in step. The constructor places the mip and asks the
 * render cache whether the use is allowed; later calls don't ask it again. Write and Fill first
 * bring each block into the state they write, through Turn, and touch their own texels afterwards.
 * ReadAs and WriteAs translate between memory and texels for a given state. Clear and TakeMemory
 * can change a state byte alone, while Resolve goes through Turn so that the texels are rewritten
 * too.
 */
#include "host/gpu/surfaces/surface_image.h"

#include <algorithm>

namespace host {
namespace {

constexpr int32_t kBlockWidth = 8, kBlockHeight = 4;

// Scrambles and restores alike, since the same XOR done twice cancels out: 0x00 becomes 0xA5, and
// that becomes 0x00 again. Fill and WriteAs use it one way, ReadAs the other.
constexpr std::byte Scrambled(std::byte byte) {
    return byte ^ std::byte{0xA5};
}

// Samplers know cleared blocks of multisampled surfaces, of depth, and of compressed colours that are 0 or 1.
bool CanSampleClears(const Surface& surface) {
    if (surface.auxiliary.isDepth || surface.shape.sampleCount > 1) return true;
    // Channels are compared as the bits of floats, so 0x3F800000 counts as 1 but an integer 1 does
    // not. A single channel of 0.5 is enough to make the clear colour unreadable for samplers.
    return surface.auxiliary.compresses && std::ranges::all_of(surface.clearColor, [](uint32_t channel) {
               return channel == 0 || channel == std::bit_cast<uint32_t>(1.0f);
           });
}

// Tested and Updated both end up as depth. Sampled and Copied would too, so the constructor calls
// this only for the other uses.
RenderCache::Writer WriterOf(SurfaceImage::Use use) {
    return use == SurfaceImage::Use::Drawn    ? RenderCache::Writer::Target
           : use == SurfaceImage::Use::Stored ? RenderCache::Writer::Kernel
                                              : RenderCache::Writer::Depth;
}

}  // namespace

void CheckStored(const GpuContext& gpu, const RenderCache::Bytes& bytes) {
    if (gpu.renderCache.IsBeingStored(bytes))
        throw Refusal{"reaches what kernels of earlier work may be writing, at " + Hex(bytes.begin)};
}

void CheckReadable(const GpuContext& gpu, const RenderCache::Bytes& bytes, bool isByPass) {
    switch (gpu.renderCache.Of(bytes)) {
        case RenderCache::State::Unflushed:
            throw Refusal{"samples what was drawn since the last flush, at " + Hex(bytes.begin)};
        case RenderCache::State::Stale:
            // Copies get past stale memory but not past unflushed memory, which is refused to them
            // as to samplers.
            if (isByPass) return;
            throw Refusal{"samples what was drawn before the last invalidation of the texture cache, at " +
                          Hex(bytes.begin)};
        default:
            return;
    }
}

SurfaceImage::SurfaceImage(GpuContext& gpu, const Surface& surface, uint32_t mip, uint32_t slice, Use use)
    : surface_(surface),
      placed_(Place(surface.shape, mip, slice)),
      extent_{0, 0, static_cast<int32_t>(MipWidth(surface.shape, mip)),
              static_cast<int32_t>(MipHeight(surface.shape, mip))} {
    const SurfaceShape& shape = surface.shape;
    // The length reaches to the end of the last sample, the furthest that this mip and slice go.
    // The pointer stays at the start of the surface, because the offsets that RowOf yields count
    // from there.
    const uint32_t lastSample = shape.sampleCount - 1;
    memory_ = gpu.At(surface.address, EndOf(shape, mip, slice, lastSample)).data();

    const RenderCache::Bytes bytes = CachedBytes(mip);
    if (use == Use::Sampled || use == Use::Copied) {
        CheckReadable(gpu, bytes, use == Use::Copied);
    } else {
        const RenderCache::Writer writer = WriterOf(use);
        // Depth that is only tested has to pass this as well, although it leaves no note below,
        // since it writes nothing.
        if (gpu.renderCache.IsContested(writer, bytes))
            throw Refusal{"reaches what another cache still holds, at " + Hex(bytes.begin)};
        if (use == Use::Stored) CheckStored(gpu, bytes);
        // Comes after both checks, so that a use they refuse doesn't leave the range marked as
        // written.
        if (use != Use::Tested) gpu.renderCache.Note(writer, bytes);
    }

    // auxiliary_ stays empty here, and that is what the other methods test before they look for a
    // state byte.
    if (!surface.auxiliary.address) return;
    // For a surface of 16 x 8, mip 4 gives 16 >> 4 = 1 and is allowed, while mip 5 gives 0 and is
    // refused.
    if (mip > 0 && std::max(shape.width, shape.height) >> mip == 0)
        throw Refusal{"auxiliary surfaces end with the mip whose width and height are 1"};
    const SurfaceShape auxiliary =
        AuxiliaryShape(shape.width, shape.height, surface.auxiliary.rowPitch, surface.auxiliary.sliceRows);
    auxiliary_ = Place(auxiliary, mip, slice);
    auxiliaryMemory_ = gpu.At(surface.auxiliary.address, EndOf(auxiliary, mip, slice)).data();
    // Encoded once, as it serves both for reads of cleared blocks and for the texels that Clear
    // has to write.
    clearTexel_ = EncodeTexel(*surface.format, surface.clearColor);
    canReadClears_ = use != Use::Sampled || CanSampleClears(surface);
}

// Mips that share a tile count as if one were where it begins, so that one can be read while the next is drawn.
RenderCache::Bytes SurfaceImage::CachedBytes(uint32_t mip) const {
    const SurfaceShape& shape = surface_.shape;
    const uint64_t rowBytes = uint64_t{shape.rowPitch} * placed_.tile.Layers();
    const uint64_t begin = surface_.address + placed_.firstRow * rowBytes;
    if (shape.hasLargeTiles && mip >= shape.mipTailStart) return {begin + placed_.left, begin + placed_.left + 1};
    // Without large tiles the samples lie sliceRows apart, and the range must reach the last one:
    // 4 samples 64 rows apart, of a mip 50 high, take 3 * 64 + 50 = 242 rows.
    const uint64_t rowsOfSamples = shape.hasLargeTiles ? 0 : uint64_t{shape.sampleCount - 1} * shape.sliceRows;
    return {begin, begin + (rowsOfSamples + extent_.bottom) * rowBytes};
}

// --- texels --------------------------------------------------------------------------------------------------------

Texel SurfaceImage::Read(uint32_t x, uint32_t y, uint32_t sample) const {
    if (!auxiliary_ && surface_.shape.elementBytes == sizeof(uint32_t)) {  // most of them: no run cuts these
        uint32_t texel;
        std::memcpy(&texel, memory_ + RowOf(y, sample).At(x * sizeof texel), sizeof texel);
        return {texel};
    }
    return ReadAs(auxiliary_ ? static_cast<BlockState>(*StateOf(x, y)) : BlockState::Plain, x, y, sample);
}

void SurfaceImage::Write(uint32_t x, uint32_t y, uint32_t sample, const Texel& texel) {
    const BlockState written = surface_.auxiliary.compresses ? BlockState::Compressed : BlockState::Plain;
    // One byte speaks for the whole block, so a texel can't be written in another state than its
    // neighbours. The first write to a block pays for rewriting it, and later ones find the wanted
    // state already there.
    if (auxiliary_) Turn(x, y, written);
    WriteAs(written, x, y, sample, texel);
}

void SurfaceImage::Fill(const PixelRectangle& area, const Texel& texel) {
    const BlockState written = surface_.auxiliary.compresses ? BlockState::Compressed : BlockState::Plain;
    // Blocks at the rim of the area also have texels outside it. Turn carries those over into the
    // new state before the rows below overwrite the rest.
    ForEachBlock(area, [&](const PixelRectangle& part) { Turn(part.left, part.top, written); });

    const uint32_t texelBytes = surface_.shape.elementBytes;
    // The line is built and scrambled once, then copied to each row of each sample.
    std::vector<std::byte> line((area.right - area.left) * texelBytes);
    for (size_t at = 0; at < line.size(); at += texelBytes) std::memcpy(&line[at], texel.data(), texelBytes);
    if (written == BlockState::Compressed) std::ranges::transform(line, line.begin(), Scrambled);
    for (uint32_t sample = 0; sample < surface_.shape.sampleCount; ++sample) {
        for (int32_t y = area.top; y < area.bottom; ++y) {
            // A line may not be contiguous in memory, so it is copied run by run; done is how much
            // of it earlier runs have taken.
            RowOf(y, sample).ForEachRun(area.left * texelBytes, static_cast<uint32_t>(line.size()),
                                        [&](uint64_t offset, uint32_t done, uint32_t length) {
                                            std::memcpy(memory_ + offset, &line[done], length);
                                        });
        }
    }
}

PlacedRow SurfaceImage::RowOf(uint32_t y, uint32_t sample) const {
    // Without large tiles, samples follow each other like slices: with 64 sliceRows, row 5 of
    // sample 2 is row 2 * 64 + 5 = 133. With large tiles they are layers, so the row stays and the
    // layer moves.
    if (!surface_.shape.hasLargeTiles) return placed_.Row(y + sample * surface_.shape.sliceRows);
    PlacedMip ofSample = placed_;
    ofSample.layer += sample;
    return ofSample.Row(y);
}

// Goes by the state it is given and not by the block's byte, so that Turn can still read the old
// texels while it writes new ones.
Texel SurfaceImage::ReadAs(BlockState state, uint32_t x, uint32_t y, uint32_t sample) const {
    if (state == BlockState::Cleared) {
        if (!canReadClears_) throw Refusal{"samples blocks that are only cleared"};
        return clearTexel_;
    }
    // Sample 0 answers for all of them here: asking for sample 3 reads the memory of sample 0.
    if (state == BlockState::Plain && surface_.auxiliary.compresses) sample = 0;
    Texel texel{};
    auto* const bytes = reinterpret_cast<std::byte*>(texel.data());
    const uint32_t size = surface_.shape.elementBytes;
    RowOf(y, sample).ForEachRun(x * size, size, [&](uint64_t offset, uint32_t done, uint32_t length) {
        std::memcpy(bytes + done, memory_ + offset, length);
    });
    if (state == BlockState::Compressed) std::transform(bytes, bytes + size, bytes, Scrambled);
    return texel;
}

// Writes memory only, so the caller must make the block's byte agree. Callers hand in Plain or
// Compressed; Cleared would be written just like Plain.
void SurfaceImage::WriteAs(BlockState state, uint32_t x, uint32_t y, uint32_t sample, const Texel& texel) {
    Texel written = texel;
    auto* const bytes = reinterpret_cast<std::byte*>(written.data());
    const uint32_t size = surface_.shape.elementBytes;
    if (state == BlockState::Compressed) std::transform(bytes, bytes + size, bytes, Scrambled);
    RowOf(y, sample).ForEachRun(x * size, size, [&](uint64_t offset, uint32_t done, uint32_t length) {
        std::memcpy(memory_ + offset, bytes + done, length);
    });
}

// --- blocks --------------------------------------------------------------------------------------------------------

std::byte* SurfaceImage::StateOf(uint32_t x, uint32_t y) const {
    // Needs auxiliary_ to be set. Texel (19, 9) has its byte at 19 / 8 = 2 across and 9 / 4 = 2
    // down.
    return auxiliaryMemory_ + auxiliary_->Row(y / kBlockHeight).At(x / kBlockWidth);
}

// Writes the texels of a block anew when it has another state. It stands for the same ones afterwards. The first sample
// comes last, since all may be like it.
void SurfaceImage::Turn(uint32_t x, uint32_t y, BlockState wanted) {
    std::byte* const state = StateOf(x, y);
    const auto before = static_cast<BlockState>(*state);
    if (before == wanted) return;
    const uint32_t left = x / kBlockWidth * kBlockWidth, top = y / kBlockHeight * kBlockHeight;
    // Blocks at the right and bottom may stick out of the mip. In one 20 texels wide, the block
    // that begins at 16 ends at 20 and not at 24.
    const uint32_t right = std::min<uint32_t>(left + kBlockWidth, extent_.right);
    const uint32_t bottom = std::min<uint32_t>(top + kBlockHeight, extent_.bottom);
    // If sample 0 were scrambled first, sample 1 of a plain block would then be read from
    // scrambled bytes. The state byte follows after the loop, once all texels match it.
    for (uint32_t sample = surface_.shape.sampleCount; sample-- > 0;)
        for (uint32_t row = top; row < bottom; ++row)
            for (uint32_t column = left; column < right; ++column)
                WriteAs(wanted, column, row, sample, ReadAs(before, column, row, sample));
    *state = static_cast<std::byte>(wanted);
}

// Calls visit(part) for what the area has of each block.
template <class Visit>
void SurfaceImage::ForEachBlock(const PixelRectangle& area, Visit visit) {
    // Without an auxiliary surface there is nothing to visit: Fill goes on to write its rows,
    // while Resolve and TakeMemory do nothing.
    if (!auxiliary_) return;
    // Begins at the edge of the block that the area starts in, and Cut trims the result: 5 to 20
    // across becomes 5 to 8, 8 to 16 and 16 to 20.
    for (int32_t top = area.top / kBlockHeight * kBlockHeight; top < area.bottom; top += kBlockHeight)
        for (int32_t left = area.left / kBlockWidth * kBlockWidth; left < area.right; left += kBlockWidth)
            visit(area.Cut({left, top, left + kBlockWidth, top + kBlockHeight}));
}

void SurfaceImage::Clear(const PixelRectangle& area) {
    if (!auxiliary_) throw Refusal{"a fast clear needs an auxiliary surface"};
    ForEachBlock(area, [&](const PixelRectangle& part) {
        // Changing only the byte gives up all texels of the block, so the part must cover it. A
        // block that the mip's edge cuts off counts as whole: in a mip 20 wide, 16 to 20 will do.
        const bool isWhole = part.left % kBlockWidth == 0 && part.top % kBlockHeight == 0 &&
                             (part.right % kBlockWidth == 0 || part.right == extent_.right) &&
                             (part.bottom % kBlockHeight == 0 || part.bottom == extent_.bottom);
        if (isWhole)
            *StateOf(part.left, part.top) = static_cast<std::byte>(BlockState::Cleared);
        else
            Fill(part, clearTexel_);
    });
}

void SurfaceImage::Resolve(const PixelRectangle& area, bool partial) {
    const bool hasSamples = surface_.shape.sampleCount > 1 && surface_.auxiliary.compresses;
    ForEachBlock(area, [&](const PixelRectangle& part) {
        const auto state = static_cast<BlockState>(*StateOf(part.left, part.top));
        // Cleared blocks are turned in either kind of resolve. Compressed ones turn plain only in
        // a full resolve of a surface without hasSamples. Turn takes the whole block, even where
        // the area has just a part of it.
        if (state == BlockState::Cleared || !(partial || hasSamples))
            Turn(part.left, part.top, hasSamples ? BlockState::Compressed : BlockState::Plain);
    });
}

// Changes bytes and no texels, so a clear that was never resolved is dropped, and scrambled texels
// are from now on taken as they lie. This applies to each block the area touches, even in part.
void SurfaceImage::TakeMemory(const PixelRectangle& area) {
    ForEachBlock(area, [&](const PixelRectangle& part) {
        *StateOf(part.left, part.top) = static_cast<std::byte>(BlockState::Plain);
    });
}

}  // namespace host
