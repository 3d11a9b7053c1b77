// Copies between the tiles of a tiled resource and linear memory, where each tile has 64 KiB and its rows follow one
// another.
#include "driver/common/copy.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/passes/copies/buffer_copy.h"
#include "driver/core/passes/copies/uploads.h"
#include "driver/core/passes/settling.h"
#include "driver/core/passes/slice_surface.h"
#include "driver/core/resources/cpu_access/subresource_copy.h"
#include "driver/core/resources/cpu_access/upload_buffer.h"
#include "driver/core/resources/tiles/tile_mappings.h"
#include "driver/core/resources/tiles/tile_walk.h"

#include <algorithm>

namespace CORE {
namespace {

constexpr uint32_t kMostRows = 16384;  // of a surface

enum class Direction : uint8_t { ToTiles, FromTiles };

// --- texels --------------------------------------------------------------------------------------------------------

// A row of tiles as the pass sees it: what they show of their mip, and linear memory with one tile below the other.
class TileCopyPass {
public:
    TileCopyPass(Device& device, Resource& resource, const TileShape& shape, Direction direction)
        : device_(device), resource_(resource), shape_(shape), direction_(direction) {}

    // Splits a row of tiles into passes, as one pass takes a limited number of rectangles and its
    // linear surface a limited number of rows. Tiles of 32 x 32 x 16 texels have 512 rows each in
    // linear memory, so no more than 16384 / 512 = 32 of them go into one pass. The first failure
    // ends the loop and leaves out the tiles after it.
    HRESULT Copy(const TileRow& row, const BytePlace& linear) {
        const uint32_t mostTiles = std::min(InternalPass::kMostRectangles, kMostRows / (shape_.height * shape_.depth));
        HRESULT hr = S_OK;
        for (uint32_t done = 0, count; done < row.count && Succeeded(hr); done += count) {
            count = std::min(row.count - done, mostTiles);
            hr = Draw({row.subresource, row.x + done, row.y, row.z, count}, linear + uint64_t{done} * kTileBytes);
        }
        return hr;
    }

private:
    // Samples of a texel lie side by side in linear memory, each as wide as a texel.
    uint32_t Samples() const { return resource_.desc.sampleCount; }
    bool IsToTiles() const { return direction_ == Direction::ToTiles; }

    // With one sample the same kernel serves both directions, because Draw only swaps the two
    // surfaces. With more, writing samples and reading them take different kernels.
    const BuiltinKernel& Kernel() const {
        if (Samples() == 1) return kCopyTexelsKernel;
        return IsToTiles() ? kWriteTileSamplesKernel : kReadTileSamplesKernel;
    }

    // Cuts a tile at the right and lower edges of the mip, but its place in linear memory stays
    // that of a whole tile. With tiles of 128 x 128 texels and a mip 300 wide, tile 2 begins at
    // 256 and keeps min(128, 44) = 44 columns. The tile has to begin inside the mip, as what is
    // left is an unsigned difference.
    PassRectangle RectangleOf(const TileRow& row, uint32_t tile, const SurfaceState& mip) const {
        const uint32_t left = (row.x + tile) * shape_.width, top = row.y * shape_.height;
        const TexelArea inMip{left, top, std::min(shape_.width, mip.Get<surface::kWidth>() - left),
                              std::min(shape_.height, mip.Get<surface::kHeight>() - top)};
        TexelArea inMemory{0, tile * shape_.height * shape_.depth, inMip.width, inMip.height};
        if (IsToTiles()) return RectangleOfTexels(inMip, inMemory);
        // Here linear memory is drawn to, one pixel for each sample, so a tile is as many times
        // wider as there are samples.
        inMemory.width *= Samples();
        return RectangleOfTexels(inMemory, inMip);
    }

    HRESULT Draw(const TileRow& row, const BytePlace& linear) {
        const TexelFormat format = RawTexelsOf(resource_.desc.Format().elementBytes);
        // A tile fills its 64 KiB without gaps: 128 texels of 4 bytes give a pitch of 512, and 128
        // such rows give 65536 bytes.
        const uint32_t width = shape_.width * Samples(), pitch = width * format.bytes;
        const uint32_t firstSlice = row.z * shape_.depth;
        const auto depth = static_cast<uint32_t>(BoxOf(resource_.desc, row.subresource).back);
        // The linear view of a later slice begins that many slices further down, so the same
        // rectangles serve all slices. Its rows shrink by as much, and it ends where the first one
        // does. With 2 tiles of 16 slices and 32 rows, slice 1 begins at row 32 and has (32 - 1) *
        // 32 = 992 rows; tile 1 is still at row 512 of that view, which is row 544 of the memory.
        const auto surfacesOf = [&](uint32_t slice) {
            const BytePlace place = linear + uint64_t{slice} * shape_.height * pitch;
            const uint32_t rows = (row.count * shape_.depth - slice) * shape_.height;
            std::array surfaces = {
                SurfaceOf(device_, resource_, {row.subresource, firstSlice + slice}, format, IsToTiles()),
                SurfaceOfRows(device_, place, pitch, width, rows, format, !IsToTiles())};
            return surfaces;
        };

        // The pair for slice 0 gives the sizes: those of the mip to cut the rectangles, those of
        // the target for the pass.
        const auto first = surfacesOf(0);
        std::array<PassRectangle, InternalPass::kMostRectangles> rectangles;
        for (uint32_t tile = 0; tile < row.count; ++tile) rectangles[tile] = RectangleOf(row, tile, first[0].state);
        const SurfaceState& target = first[IsToTiles() ? 0 : 1].state;
        InternalPass pass(device_, {.kernel = Kernel(),
                                    .width = target.Get<surface::kWidth>(),
                                    .height = target.Get<surface::kHeight>(),
                                    .samples = IsToTiles() ? Samples() : 1,
                                    .closing = IsToTiles() ? ClosingFor(resource_) : Barrier::TextureInvalidate});
        pass.SetRectangles(std::span(rectangles).first(row.count));
        // A mip may end inside the last layer of tiles. With 20 slices and tiles 16 deep, the
        // layer at z = 1 begins at slice 16 and gets min(16, 4) = 4 draws.
        for (uint32_t slice = 0; slice < std::min(shape_.depth, depth - firstSlice); ++slice) {
            auto surfaces = surfacesOf(slice);
            if (!IsToTiles()) std::swap(surfaces[0], surfaces[1]);
            pass.Draw(surfaces);
        }
        // Has to follow the draws, so that the fence is the one of this copy. Only this direction
        // needs the buffer: UploadRow gives a bare place in memory, and it copies to tiles.
        if (!IsToTiles()) linear.buffer->lateWrites.copied = linear.memory.lastWriteFence;
        return pass.Finish();
    }

    Device& device_;
    Resource& resource_;
    const TileShape shape_;
    const Direction direction_;
};

// --- rows of tiles ---------------------------------------------------------------------------------------------------

HRESULT CopyBufferTiles(Device& device, Resource& resource, const TileRow& row, const BytePlace& linear,
                        Direction direction) {
    const uint64_t first = uint64_t{row.x} * kTileBytes;
    const BytePlace tiles = BytesOf(resource, first);
    // The last tile of a buffer may be filled in part. Of 100000 bytes, tile 1 holds 100000 -
    // 65536 = 34464, and no more than these are copied, though the tile still takes 64 KiB of
    // linear memory.
    const auto bytes =
        static_cast<uint32_t>(std::min(uint64_t{row.count} * kTileBytes, resource.desc.ByteSize() - first));
    return direction == Direction::ToTiles ? CopyBytes(device, tiles, linear, bytes)
                                           : CopyBytes(device, linear, tiles, bytes);
}

HRESULT CopyRow(Device& device, Resource& resource, const TileShape& shape, const TileRow& row, const BytePlace& linear,
                Direction direction) {
    if (resource.desc.IsBuffer()) return CopyBufferTiles(device, resource, row, linear, direction);
    return TileCopyPass(device, resource, shape, direction).Copy(row, linear);
}

// What both device functions are given.
struct TileRegion {
    Resource* resource;
    const D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE* start;
    const D3DWDDM1_3DDI_TILE_REGION_SIZE* size;

    // Works without a resource too, because it is asked for before ForEachRow has checked the
    // handles.
    ErrorSite Site() const {
        return resource && resource->desc.IsBuffer() ? ErrorSite::UpdateBufferTiles : ErrorSite::UpdateTiles;
    }
};

// Runs copy(shape, row, offset in linear memory) for each row of the region.
template <class Copy>
HRESULT ForEachRow(Device& device, const TileRegion& region, Copy copy) {
    // Checks the region before anything is recorded, then settles the resource once for all rows.
    // The offset grows by whole tiles, also where a tile is cut at an edge: after a row of 3 tiles
    // the next one begins at 196608. A failed row ends the walk.
    const auto& [resource, start, size] = region;
    if (!resource || !resource->tiles || !start || !size) return E_INVALIDARG;
    const std::optional<TileShape> shape = TileShapeOf(resource->desc);
    if (!shape) return E_INVALIDARG;
    TileWalk walk(resource->desc, *shape, *start, *size);
    if (!walk.IsPossible()) return E_INVALIDARG;

    if (Failed(SettleMemory(device, *resource))) return kReportedFailure;
    uint64_t offset = 0;
    HRESULT hr = S_OK;
    for (std::optional<TileRow> row = walk.Next(); row && Succeeded(hr); row = walk.Next()) {
        hr = copy(*shape, *row, offset);
        offset += uint64_t{row->count} * kTileBytes;
    }
    return hr;
}

// --- from the application's memory -----------------------------------------------------------------------------------

// As many tiles at a time as the upload buffer holds.
HRESULT UploadRow(Device& device, Resource& resource, const TileShape& shape, const TileRow& row,
                  const std::byte* data) {
    constexpr uint32_t kMostTiles = UploadBuffer::kSize / kTileBytes;
    HRESULT hr = S_OK;
    for (uint32_t done = 0, count; done < row.count && Succeeded(hr); done += count) {
        count = std::min(row.count - done, kMostTiles);
        const uint32_t bytes = count * kTileBytes;
        uint32_t offset = 0;
        // Returned as it is, so that Tell reports it. A failure of the pass below becomes
        // kReportedFailure instead, which Tell passes over.
        if (hr = TakeUploadSpace(device, bytes, kPage, offset); Failed(hr)) return hr;
        GpuAllocation& memory = UploadsOf(device).memory;
        StreamingCopy(memory.cpuAddress + offset, data + size_t{done} * kTileBytes, bytes);
        const TileRow part{row.subresource, row.x + done, row.y, row.z, count};
        hr = ResultOfPass(CopyRow(device, resource, shape, part, {memory, offset}, Direction::ToTiles));
        if (Succeeded(hr)) hr = LimitUploads(device, bytes);
    }
    return hr;
}

// An application that asks for tiles that there aren't gets what fits.
void Tell(Device& device, HRESULT hr, ErrorSite site) {
    // Invalid regions are only logged, and so is a row for which CopyTiles finds no room in its
    // buffer.
    if (hr == E_INVALIDARG)
        LogError(device, hr, site);
    else if (Failed(hr))
        ReportOnce(device, hr, site);
}

}  // namespace

// --- device functions ------------------------------------------------------------------------------------------------

void DDI_CALL CopyTiles(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hTiledResource,
                        const D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE* pStart,
                        const D3DWDDM1_3DDI_TILE_REGION_SIZE* pRegionSize, D3D10DDI_HRESOURCE hBuffer,
                        UINT64 bufferOffset, UINT flags) {
    Device& device = DeviceFrom(hDevice);
    const TileRegion region{ResourceFrom(hTiledResource), pStart, pRegionSize};
    Resource* const buffer = ResourceFrom(hBuffer);
    if (!buffer || !buffer->desc.IsBuffer() || buffer->desc.IsTilePool())
        return Tell(device, E_INVALIDARG, region.Site());
    EndEarlierUse(device, flags);
    // Nothing is told here, since a failure to settle counts as reported, as in ForEachRow.
    if (Failed(SettleMemory(device, *buffer))) return;

    // Without this flag the copy goes from the tiles into the buffer, whatever else is set.
    const Direction direction = flags & kTileCopyLinearToTiled ? Direction::ToTiles : Direction::FromTiles;
    const HRESULT hr = ForEachRow(device, region, [&](const TileShape& shape, const TileRow& row, uint64_t offset) {
        const uint64_t first = bufferOffset + offset, size = buffer->desc.ByteSize();
        // Compares with what is left, so that the sum cannot overflow. In a buffer of 131072
        // bytes, a row of 2 tiles at 65536 is refused because 131072 > 65536. Rows before it have
        // been recorded by then.
        if (first > size || uint64_t{row.count} * kTileBytes > size - first) return E_INVALIDARG;
        return ResultOfPass(CopyRow(device, *region.resource, shape, row, BytesOf(*buffer, first), direction));
    });
    Tell(device, hr, region.Site());
}

void DDI_CALL UpdateTiles(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hDst,
                          const D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE* pStart,
                          const D3DWDDM1_3DDI_TILE_REGION_SIZE* pRegionSize, const void* pData, UINT flags) {
    Device& device = DeviceFrom(hDevice);
    const TileRegion region{ResourceFrom(hDst), pStart, pRegionSize};
    // Missing data is reported as an error, while a missing resource or region ends up in the log
    // through Tell.
    if (!pData) return ReportError(device, kErrNullArgument, region.Site());
    EndEarlierUse(device, flags);
    const HRESULT hr = ForEachRow(device, region, [&](const TileShape& shape, const TileRow& row, uint64_t offset) {
        // The data has to hold 64 KiB for each tile of the region, in the order of the walk.
        return UploadRow(device, *region.resource, shape, row,
                         static_cast<const std::byte*>(pData) + static_cast<size_t>(offset));
    });
    Tell(device, hr, region.Site());
}

}  // namespace CORE
