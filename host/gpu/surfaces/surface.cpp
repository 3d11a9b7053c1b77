/*
 * Turns the sixteen words of a surface state into a Surface, or throws a Refusal where they
 * describe something that can't be laid out. An index of the binding table leads to the state's
 * offset, and the state to a type and a format. There the paths part: a buffer becomes one long
 * row and returns early, while a texture has its shape filled in and checked before its auxiliary
 * surface is read. The order matters, as the checks use fields that are set before them.
 */
#include "host/gpu/surfaces/surface.h"

#include "host/gpu/surfaces/binding_table.h"

#include <bit>

namespace host {
namespace {

using SurfaceState = std::array<uint32_t, 16>;

// The number of elements of a buffer is spread over the size fields.
uint64_t BufferElements(const SurfaceState& state) {
    // Fields of 7, 14 and 11 bits make up a 32-bit count less one: 1000 elements are stored as
    // 999, with 103 in the lowest field and 7 in the next. Adding the one in 64 bits keeps 2^32
    // elements from wrapping to 0.
    return (Bits(state[2], 6, 0) | Bits(state[2], 29, 16) << 7 | Bits(state[3], 31, 21) << 21) + uint64_t{1};
}

// Hierarchical depth is an auxiliary surface too.
void ReadControl(const GpuContext& gpu, const SurfaceState& state, Surface& surface) {
    constexpr uint32_t kHierarchicalDepth = 3, kColorCompression = 5, kPitchUnit = 128;
    const uint32_t mode = Bits(state[6], 2, 0);
    if (mode == 0) return;
    // The pitch field holds units of 128 bytes less one, so 3 means 512 bytes; on Kin9 it is a bit
    // narrower. With several samples, any mode but 0 counts as compressing.
    surface.auxiliary = {
        .address = AddressIn(state, 10, 12),
        .rowPitch = (Bits(state[6], gpu.family == Family::Kin9 ? 11 : 12, 3) + 1) * kPitchUnit,
        .sliceRows = Bits(state[6], 30, 16) * 4,
        .compresses = mode == kColorCompression || surface.shape.sampleCount > 1,
        .isDepth = mode == kHierarchicalDepth,
    };
    gpu.At(surface.auxiliary.address, 1);
    // The colour normally fills the state's last four words. With this bit set on Kin11, the words
    // from 12 on hold its address instead.
    const bool isColorInMemory = gpu.family == Family::Kin11 && Bits(state[10], 10, 10);
    if (isColorInMemory)
        surface.clearColor = gpu.Load<Color>(AddressIn(state, 12, 6));
    else
        std::copy_n(&state[12], surface.clearColor.size(), surface.clearColor.begin());
}

// What would make texels of one surface lie on each other.
void CheckShape(const Surface& surface) {
    const SurfaceShape& shape = surface.shape;
    if (shape.verticalAlignment < kVerticalAlignment) throw Refusal{"a surface state has no vertical alignment"};
    if (shape.tileMode != TileMode::Linear && surface.address % (shape.hasLargeTiles ? kTileBytes : 4096))
        throw Refusal{"a tiled surface begins at " + Hex(surface.address) + ", in the middle of a tile"};
    if (shape.left + uint64_t{shape.width} * shape.elementBytes > shape.rowPitch)
        throw Refusal{"a surface's rows are longer than its pitch of " + std::to_string(shape.rowPitch)};
    if (shape.rowPitch % TileShapeOf(shape).Width())
        throw Refusal{"a surface's pitch of " + std::to_string(shape.rowPitch) + " cuts its tiles"};
    // A lone slice has no neighbour to run into, so its distance isn't checked and may even be 0.
    // Samples count as slices here.
    const bool hasSlices = surface.firstSlice || surface.sliceCount > 1 || shape.sampleCount > 1;
    if (hasSlices && shape.sliceRows < RowsOfMips(shape, surface.mip + 1))
        throw Refusal{"a surface's slices overlap, " + std::to_string(shape.sliceRows) + " rows apart"};
}

}  // namespace

void ReadTiledResourceMode(uint32_t mode, uint32_t mipTailStart, SurfaceShape& shape) {
    constexpr uint32_t kLargeTiles = 1;
    if (mode == 0) return;
    // Relies on tile mode, element size and sample count being in the shape already. Elements of
    // 12 bytes, for one, are refused because 12 is no power of two.
    if (mode != kLargeTiles || shape.tileMode != TileMode::TileY || !std::has_single_bit(shape.elementBytes) ||
        (shape.sampleCount != 1 && shape.sampleCount != 4))
        throw Refusal{"a tiled resource has tiles of a kind that there isn't"};
    shape.hasLargeTiles = true;
    shape.mipTailStart = mipTailStart;
}

Surface ReadSurfaceState(const GpuContext& gpu, uint64_t stateAddress) {
    const auto state = gpu.Load<SurfaceState>(stateAddress);
    Surface surface;
    surface.type = static_cast<SurfaceType>(Bits(state[0], 31, 29));
    // A null surface keeps its defaults, so format stays a null pointer: look at the type before
    // using it.
    if (surface.type == SurfaceType::Null) return surface;

    const uint32_t formatCode = Bits(state[0], 27, 18);
    surface.format = FindSurfaceFormat(formatCode);
    if (!surface.format) throw Refusal{"a surface state has format " + Hex(formatCode) + ", which is none"};
    surface.address = AddressIn(state, 8);

    SurfaceShape& shape = surface.shape;
    shape.elementBytes = surface.format->Bytes();
    if (surface.type == SurfaceType::Buffer) {
        const uint64_t bytes = BufferElements(state) * shape.elementBytes;
        // This limit also makes the narrowing to the 32-bit row pitch below exact.
        if (bytes > INT32_MAX)
            throw Refusal{"a surface state describes a buffer of " + std::to_string(bytes) + " bytes"};
        shape.rowPitch = static_cast<uint32_t>(bytes);
        shape.width = shape.rowPitch / shape.elementBytes;
        return surface;
    }
    shape.blockWidth = surface.format->BlockWidth();
    shape.blockHeight = surface.format->BlockHeight();
    shape.tileMode = static_cast<TileMode>(Bits(state[0], 13, 12));
    shape.verticalAlignment = 2u << Bits(state[0], 17, 16);
    shape.width = Bits(state[2], 13, 0) + 1;
    shape.height = Bits(state[2], 29, 16) + 1;
    shape.rowPitch = Bits(state[3], 17, 0) + 1;
    shape.sliceRows = Bits(state[1], 14, 0) * 4;
    shape.sampleCount = 1u << Bits(state[4], 5, 3);
    // In bytes, whereas top is in rows: a field of 2 with elements of 4 bytes gives 32.
    shape.left = Bits(state[5], 31, 25) * 4 * shape.elementBytes;
    shape.top = Bits(state[5], 23, 21) * 4;
    ReadTiledResourceMode(Bits(state[5], 19, 18), Bits(state[5], 11, 8), shape);
    shape.isVolume = surface.type == SurfaceType::Texture3D;
    surface.firstSlice = Bits(state[4], 28, 18);
    surface.sliceCount = (surface.type == SurfaceType::Texture3D ? Bits(state[4], 17, 7) : Bits(state[3], 31, 21)) + 1;
    surface.mip = Bits(state[5], 3, 0);
    // Must follow the slices, the mip and the tiled resource mode, which decide the rows needed
    // per slice and the alignment of the address.
    CheckShape(surface);
    surface.firstMip = Bits(state[5], 7, 4);
    surface.channelSources = Bits(state[7], 27, 16);
    ReadControl(gpu, state, surface);
    return surface;
}

Surface BoundSurface(const GpuContext& gpu, uint32_t index) {
    // Offset 0 marks an unbound entry; others count from gpu.surfaceState.
    const uint32_t offset = BindingTableEntry(gpu, isa::Stage::Pixel, index);
    if (!offset) throw Refusal{"entry " + std::to_string(index) + " of the pixel stage's binding table is unbound"};
    return ReadSurfaceState(gpu, gpu.surfaceState + offset);
}

}  // namespace host
