#include "host/companions/surface_layout/layout.h"

#include <algorithm>
#include <bit>

namespace host {
namespace {

constexpr uint32_t kPage = 0x1000;
constexpr uint32_t kLargePage = 0x10000;
constexpr uint32_t kHugePage = 0x200000;
constexpr uint32_t kLinearPitchStep = 64;

// What the fields of a surface state hold.
constexpr uint32_t kMaxExtent = 16384;
constexpr uint32_t kMaxVolumeExtent = 2048;
constexpr uint32_t kMaxSlices = 2048;
constexpr uint32_t kMaxPitch = 1u << 18;
constexpr uint32_t kMaxSliceRows = 0x7FFF * 4;
constexpr uint32_t kMaxSamples = 16;
constexpr uint32_t kMaxElementBytes = 16;
constexpr uint32_t kMaxBlock = 16;

constexpr bool InRange(uint64_t value, uint64_t maximum) {
    return value >= 1 && value <= maximum;
}

// Surfaces that hold control data of another surface, whose size the request gives.
bool IsAuxiliary(const LayoutRequest& request) {
    if (request.type == LayoutType::Buffer) return false;
    return request.flags.Has(LayoutFlag::HierarchicalDepth) || request.usage == MemoryUsage::Auxiliary ||
           request.usage == MemoryUsage::TiledAuxiliary;
}

bool HasPossibleSize(const LayoutRequest& request) {
    const bool volume = request.type == LayoutType::Texture3D;
    const uint32_t maxExtent = volume ? kMaxVolumeExtent : kMaxExtent;
    const uint32_t maxHeight = request.type == LayoutType::Texture1D ? 1 : maxExtent;
    if (!InRange(request.width, maxExtent) || !InRange(request.height, maxHeight)) return false;
    if (!InRange(request.depth, volume ? maxExtent : 1) || !InRange(request.arraySize, volume ? 1 : kMaxSlices))
        return false;
    const uint64_t largest = std::max({request.width, uint64_t{request.height}, uint64_t{request.depth}});
    return SliceCount(request, 0) <= kMaxSlices && request.maxLod < static_cast<uint32_t>(std::bit_width(largest));
}

bool HasPossibleSamples(const LayoutRequest& request) {
    if (request.sampleCount == 1) return true;
    const bool possible = InRange(request.sampleCount, kMaxSamples) && std::has_single_bit(request.sampleCount);
    return possible && request.type == LayoutType::Texture2D && request.maxLod == 0;
}

bool HasPossibleElements(const LayoutRequest& request) {
    if (!InRange(request.elementBytes, kMaxElementBytes)) return false;
    if (!InRange(request.blockWidth, kMaxBlock) || !InRange(request.blockHeight, kMaxBlock)) return false;
    if (request.planeCount == 1) return true;
    return request.planeCount == 2 && request.type == LayoutType::Texture2D && request.maxLod == 0 &&
           request.sampleCount == 1 && !IsAuxiliary(request);
}

bool IsPossibleTexture(const LayoutRequest& request) {
    return request.type >= LayoutType::Texture1D && request.type <= LayoutType::Cube && HasPossibleSize(request) &&
           HasPossibleSamples(request) && HasPossibleElements(request);
}

// Depth surfaces have no choice: the commands that set them hold no tile mode.
TileMode ChooseTileMode(const LayoutRequest& request) {
    const LayoutFlags& flags = request.flags;
    if (flags.Has(LayoutFlag::TiledResource)) return TileMode::TileY;
    if (flags.Has(LayoutFlag::DepthStencil) || flags.Has(LayoutFlag::Stencil)) return TileMode::TileY;
    if (flags.Has(LayoutFlag::Linear) || flags.Has(LayoutFlag::Staging)) return TileMode::Linear;
    if (request.type == LayoutType::Texture1D) return TileMode::Linear;
    if (!std::has_single_bit(request.elementBytes)) return TileMode::Linear;  // elements would straddle columns
    if (flags.Has(LayoutFlag::TileY)) return TileMode::TileY;
    if (flags.Has(LayoutFlag::TileW)) return TileMode::TileW;
    if (flags.Has(LayoutFlag::TileX) || flags.Has(LayoutFlag::Primary)) return TileMode::TileX;
    return TileMode::TileY;
}

// Rows from the start of a slice to its plane.
uint32_t FirstRowOfPlane(const SurfaceLayout& layout, uint32_t plane) {
    return plane == 0 ? 0 : static_cast<uint32_t>(RoundUp(layout.request.height, TileShapeOf(layout.tileMode).Rows()));
}

uint32_t PitchFor(const SurfaceShape& shape) {
    const uint32_t step = shape.tileMode == TileMode::Linear ? kLinearPitchStep : TileShapeOf(shape).Width();
    return static_cast<uint32_t>(RoundUp(uint64_t{shape.width} * shape.elementBytes, step));
}

uint64_t SizeOf(const SurfaceShape& shape, uint32_t slices) {
    const TileShape tile = TileShapeOf(shape);
    const uint64_t rows = RoundUp(uint64_t{slices} * shape.sampleCount, tile.Layers()) * shape.sliceRows;
    return RoundUp(rows, tile.Rows()) * shape.rowPitch;
}

void PlaceAuxiliaryBehind(SurfaceLayout& layout) {
    const LayoutRequest& request = layout.request;
    SurfaceShape shape = AuxiliaryShape(static_cast<uint32_t>(request.width), request.height, 0, 0);
    shape.rowPitch = layout.auxiliaryPitch = PitchFor(shape);
    shape.sliceRows = layout.auxiliarySliceRows = static_cast<uint32_t>(RowsOfMips(shape, request.maxLod + 1));
    layout.auxiliaryOffset = RoundUp(layout.mainSize, kPage);
    layout.auxiliarySize = SizeOf(shape, SliceCount(request, 0));
}

// Tiles of 64 KiB exist for elements of 1 to 16 bytes, for one sample or four, in planes and volumes.
bool HasLargeTiles(const LayoutRequest& request) {
    constexpr uint32_t kMostSampledBytes = 8;
    const bool isSingle = request.sampleCount == 1;
    return request.type != LayoutType::Texture1D && std::has_single_bit(request.elementBytes) &&
           request.planeCount == 1 && !IsAuxiliary(request) &&
           (isSingle || (request.sampleCount == 4 && request.elementBytes <= kMostSampledBytes));
}

uint32_t MipTailStart(const SurfaceLayout& layout) {
    const LayoutRequest& request = layout.request;
    const SurfaceShape shape = ShapeOf(layout);
    for (uint32_t mip = 0; mip <= request.maxLod && request.maxLod > 0; ++mip)
        if (FitsIntoMipTail(shape, mip, SliceCount(request, mip))) return mip;
    return shape.mipTailStart;
}

uint32_t ChoosePageSize(const SurfaceLayout& layout) {
    if (layout.request.flags.Has(LayoutFlag::TiledResource)) return kTileBytes;
    if (layout.request.baseAlignment > kLargePage) return kHugePage;
    const bool large = layout.SurfaceSize() >= kLargePage && !layout.request.flags.Has(LayoutFlag::ExistingMemory);
    return large || layout.request.baseAlignment > kPage ? kLargePage : kPage;
}

// Whatever the request says of its format, a buffer is one row of bytes.
bool LayOutBuffer(SurfaceLayout& layout) {
    LayoutRequest& request = layout.request;
    if (!InRange(request.width, UINT32_MAX)) return false;
    request.height = request.depth = request.arraySize = request.sampleCount = 1;
    request.elementBytes = request.blockWidth = request.blockHeight = request.planeCount = 1;
    request.maxLod = 0;
    layout.rowPitch = static_cast<uint32_t>(request.width);
    layout.sliceRows = 1;
    layout.mainSize = request.width;
    return true;
}

bool LayOutTexture(SurfaceLayout& layout) {
    const LayoutRequest& request = layout.request;
    if (!IsPossibleTexture(request)) return false;
    layout.tileMode = IsAuxiliary(request) ? TileMode::TileY : ChooseTileMode(request);
    if (request.flags.Has(LayoutFlag::TiledResource)) {
        if (!HasLargeTiles(request)) return false;
        layout.tiledResourceMode = 1;
        layout.mipTailStart = MipTailStart(layout);
    }

    const uint32_t lastPlane = request.planeCount - 1;
    const SurfaceShape shape = ShapeOf(layout);
    const uint64_t rows =
        FirstRowOfPlane(layout, lastPlane) + RowsOfMips(ShapeOf(layout, lastPlane), request.maxLod + 1);
    layout.rowPitch = PitchFor(shape);
    layout.sliceRows = static_cast<uint32_t>(RoundUp(rows, kVerticalAlignment));
    if (layout.rowPitch > kMaxPitch || layout.sliceRows > kMaxSliceRows) return false;

    layout.mainSize = SizeOf(ShapeOf(layout), SliceCount(request, 0));
    if (request.flags.Has(LayoutFlag::AuxiliaryInside)) PlaceAuxiliaryBehind(layout);
    return true;
}

}  // namespace

uint32_t SliceCount(const LayoutRequest& request, uint32_t mip) {
    switch (request.type) {
        case LayoutType::Texture3D:
            return std::max(request.depth >> mip, 1u);
        case LayoutType::Cube:
            return request.arraySize * 6;
        default:
            return request.arraySize;
    }
}

SurfaceShape ShapeOf(const SurfaceLayout& layout, uint32_t plane) {
    const LayoutRequest& request = layout.request;
    const uint32_t width = static_cast<uint32_t>(request.width);
    if (IsAuxiliary(request)) return AuxiliaryShape(width, request.height, layout.rowPitch, layout.sliceRows);
    const uint32_t shrink = plane + 1;  // the second plane has half the size, and both colour differences in an element
    return {
        .tileMode = layout.tileMode,
        .elementBytes = request.elementBytes * shrink,
        .blockWidth = request.blockWidth,
        .blockHeight = request.blockHeight,
        .width = Blocks(width, request.blockWidth * shrink),
        .height = Blocks(request.height, request.blockHeight * shrink),
        .rowPitch = layout.rowPitch,
        .sliceRows = layout.sliceRows,
        .sampleCount = request.sampleCount,
        .top = FirstRowOfPlane(layout, plane),
        .hasLargeTiles = layout.tiledResourceMode != 0,
        .isVolume = request.type == LayoutType::Texture3D,
        .mipTailStart = layout.mipTailStart,
    };
}

std::optional<SurfaceLayout> LayOut(const LayoutRequest& request) {
    SurfaceLayout layout;
    layout.request = request;
    if (request.valid != 1) return {};
    if (!(request.type == LayoutType::Buffer ? LayOutBuffer(layout) : LayOutTexture(layout))) return {};
    layout.pageSize = ChoosePageSize(layout);
    return layout;
}

}  // namespace host
