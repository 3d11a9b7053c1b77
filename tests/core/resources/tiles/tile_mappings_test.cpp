// Tiled resources against a model: pools grow and shrink, and whatever is written through a tile is found wherever else
// its memory is mapped.
#include "kernel_driver/adapter_fields.h"
#include "tests/core/core_test.h"
#include "tests/drawing.h"
#include "tests/random_seed.h"
#include "tests/resource_contents.h"

#include <memory>
#include <numeric>
#include <optional>
#include <string_view>

namespace CORE {
namespace {

using Start = D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE;
using Size = D3DWDDM1_3DDI_TILE_REGION_SIZE;

// Drives a device with random operations on tiled resources and does the same to a model in plain
// memory. In the model a pool owns chunks of tiles, and a tiled resource holds a shared pointer
// for each of its tiles; two places mapped to the same memory hold the same pointer, so a write
// through one is seen through the other. Each step takes one action on both sides, and the
// contents are read back and compared at intervals. The random numbers start from one seed, so an
// added or moved draw changes the whole run.
constexpr uint32_t kTile = 0x10000;
// The model's pools grow and shrink by this many tiles, which is 8 MiB.
constexpr uint32_t kTilesOfChunk = 128;

// --- what is tried ---------------------------------------------------------------------------------------------------

// Elements are texels, blocks, or 16 bytes of a buffer.
struct Kind {
    TextureCase texture;
    uint32_t width, height, depth;  // of a tile, in elements
    bool isBuffer = false;

    bool IsMultisampled() const { return texture.texture.samples > 1; }
    bool IsDrawn() const { return !isBuffer && texture.texture.dimension == k2D && texture.texture.bind & kTarget; }
};
constexpr UINT kTiled = D3DWDDM1_3DDI_RESOURCE_MISC_TILED;
constexpr UINT kDrawn = kTarget | kSampled;
// The sizes leave tiles at the edges partly filled. The texture of 130 by 70 takes 3 by 2 tiles of
// 64 by 64, the last column just 2 texels wide. The buffer ends 4096 bytes before the end of its
// fifth tile.
const std::vector<Kind> kKinds = {
    // clang-format off
    {{"buffer", {.width = 5 * kTile - 4096}, 16}, 4096, 1, 1, true},
    {{"texture", {.width = 130, .height = 70, .format = DXGI_FORMAT_R32G32B32A32_UINT, .bind = kDrawn, .misc = kTiled}, 16}, 64, 64, 1},
    {{"array", {.width = 130, .height = 66, .format = DXGI_FORMAT_R32G32_UINT, .bind = kDrawn, .misc = kTiled, .slices = 2}, 8}, 128, 64, 1},
    {{"volume", {.width = 18, .height = 17, .depth = 33, .format = DXGI_FORMAT_R32G32B32A32_UINT, .bind = kDrawn, .misc = kTiled, .dimension = k3D}, 16}, 16, 16, 16},
    {{"blocks", {.width = 270, .height = 300, .format = DXGI_FORMAT_BC7_UNORM, .bind = kSampled, .misc = kTiled}, 16, 4, 4}, 64, 64, 1},
    {{"samples", {.width = 66, .height = 34, .format = DXGI_FORMAT_R32G32_UINT, .bind = kDrawn, .misc = kTiled, .samples = 4}, 8}, 64, 32, 1},
    // clang-format on
};

// How the adapter is set up for a run: the features that are added to the default ones, the size
// of the heaps and the pace of the GPU.
struct Case {
    const char* name;
    std::vector<AdapterBit> features;
    uint32_t heapBytes = 0;  // 0: as they are
    host::Pace pace = host::Pace::AtOnce;
};
const std::vector<Case> kCases = {
    {"plain", {}},
    {"small heaps, late", {}, 0x4000, host::Pace::Late},
    {"edited tables", {adapter_info::kHardwareBindingTables, adapter_info::kGatherPool}, 0, host::Pace::Mixed},
    {"pool of tables", {adapter_info::kBindingTablePoolRequired}, 0x4000},
    {"CPU addresses", {adapter_info::kCpuAddressesForGpu}, 0, host::Pace::Mixed},
};

AdapterInfo InfoOf(const Case& kind) {
    AdapterInfo info = host::DefaultAdapterInfo(kFamily);
    for (const AdapterBit feature : kind.features) info.Set(feature);
    return info;
}

// --- the model -------------------------------------------------------------------------------------------------------

// The memory of a tile, as it lies in linear memory.
struct Tile {
    ByteVector bytes;
    uint8_t* Data() {
        // Sized at first use, which fills it with zeros; later calls leave it as it is. Tiles that
        // are never touched thus cost no 64 KiB, and a fresh tile reads as zero.
        bytes.resize(kTile);
        return bytes.data();
    }
};
using TilePointer = std::shared_ptr<Tile>;
using Chunk = std::vector<TilePointer>;

// The model of a tile pool. Chunks that a shrinking pool gives up aren't forgotten but wait in the
// retired list, and a growing pool takes them back with their old contents before it makes new
// ones.
struct Pool {
    D3D10DDI_HRESOURCE handle;
    uint32_t id;  // lasts longer than the handle
    std::vector<Chunk> chunks, retired;

    size_t Tiles() const { return chunks.size() * kTilesOfChunk; }
    // Tile 130, for example, is tile 2 of chunk 1.
    const TilePointer& At(size_t tile) const { return chunks[tile / kTilesOfChunk][tile % kTilesOfChunk]; }

    void Resize(uint64_t bytes) {
        constexpr uint64_t kChunk = uint64_t{kTilesOfChunk} * kTile;
        // Rounded up to whole chunks: 129 tiles take two, and 0 bytes take none.
        const auto wanted = static_cast<size_t>((bytes + kChunk - 1) / kChunk);
        // Emptying retires the chunks front to back, while shrinking retires them from the back.
        // As growth takes the last retired one first, chunks 0, 1, 2 come back as 2, 1, 0 after
        // emptying, but chunks 1 and 2 come back in their old order after a shrink to one.
        // Contents are expected accordingly, so the order matters.
        if (wanted == 0) std::ranges::move(std::exchange(chunks, {}), std::back_inserter(retired));
        for (; chunks.size() > wanted; chunks.pop_back()) retired.push_back(std::move(chunks.back()));
        while (chunks.size() < wanted) {
            if (retired.empty()) {
                chunks.emplace_back(kTilesOfChunk);
                for (TilePointer& tile : chunks.back()) tile = std::make_shared<Tile>();
            } else {
                chunks.push_back(std::move(retired.back()));
                retired.pop_back();
            }
        }
    }
};

// Serves as the position of an element, the position of a tile, and as a size; in sizes the slice
// stays 0.
struct Place {
    uint32_t slice, x, y, z;
};

struct Tiled {
    Kind kind;
    D3D10DDI_HRESOURCE handle;
    // An id and not a handle, so a new pool is told from a destroyed one even if the handle
    // recurs. 0 means none yet, as ids start at 1.
    uint32_t pool = 0;  // that it was mapped to last
    std::vector<TilePointer> tiles{};

    uint32_t Slices() const { return kind.isBuffer ? 1 : kind.texture.texture.slices; }
    // Elements of a slice, or of a volume.
    Place Extent() const {
        // A buffer is a single row of elements of 16 bytes.
        if (kind.isBuffer) return {0, kind.texture.texture.width / 16, 1, 1};
        const Rows rows = kind.texture.RowsOf(0u);
        return {0, rows.bytes / kind.texture.elementBytes, rows.count, rows.slices};
    }
    Place Grid() const {
        const Place extent = Extent();
        // Rounds up, so a partly filled tile at the edge counts: 130 elements at 64 a tile make 3.
        const auto count = [](uint32_t size, uint32_t tile) { return (size + tile - 1) / tile; };
        return {0, count(extent.x, kind.width), count(extent.y, kind.height), count(extent.z, kind.depth)};
    }
    uint32_t TilesOfSlice() const { return Grid().x * Grid().y * Grid().z; }
    uint32_t Count() const { return TilesOfSlice() * Slices(); }
    uint32_t NumberOf(const Place& tile) const {
        const Place grid = Grid();
        // Numbers run along x, then y, then z, then the slices. In a grid of 3 by 2, the tile at x
        // 1 and y 1 has number 4.
        return ((tile.slice * grid.z + tile.z) * grid.y + tile.y) * grid.x + tile.x;
    }
    Place PlaceOf(uint32_t number) const {
        const Place grid = Grid();
        // The inverse of NumberOf: 4 in a grid of 3 by 2 gives x = 4 % 3 = 1 and y = 4 / 3 % 2 =
        // 1.
        return {number / TilesOfSlice(), number % grid.x, number / grid.x % grid.y, number / grid.x / grid.y % grid.z};
    }
    Start StartOf(uint32_t number) const {
        const Place place = PlaceOf(number);
        return {place.x, place.y, place.z, place.slice};
    }

    // The samples of a texel lie together in a linear tile, so they count as one element: 4
    // samples of 8 bytes make 32, and 64 by 32 of those fill the 64 KiB.
    uint32_t ElementBytes() const { return kind.texture.elementBytes * kind.texture.texture.samples; }
    // Null where no tile is mapped.
    uint8_t* At(const Place& element) {
        const Place tile{element.slice, element.x / kind.width, element.y / kind.height, element.z / kind.depth};
        const TilePointer& memory = tiles[NumberOf(tile)];
        if (!memory) return nullptr;
        const uint32_t row = element.z % kind.depth * kind.height + element.y % kind.height;
        // In the texture, element 70, 3 lies in tile 1 at row 3 and column 6, which is byte (3 *
        // 64 + 6) * 16 = 3168 of it.
        return memory->Data() + (row * kind.width + element.x % kind.width) * ElementBytes();
    }

    // Calls visit(memory, position in the tile's own 64 KiB, bytes) for each row of the elements that a tile shows.
    template <class Visit>
    void ForEachRow(uint32_t number, Visit visit) {
        const Place extent = Extent(), tile = PlaceOf(number);
        // Clipped to the resource: the third column of 130 elements starts at 128 and shows 2. The
        // visitor is called for unmapped tiles too, with null memory.
        const uint32_t x = tile.x * kind.width, columns = std::min(kind.width, extent.x - x);
        for (uint32_t z = tile.z * kind.depth; z < std::min((tile.z + 1) * kind.depth, extent.z); ++z)
            for (uint32_t y = tile.y * kind.height; y < std::min((tile.y + 1) * kind.height, extent.y); ++y)
                visit(At({tile.slice, x, y, z}),
                      (z % kind.depth * kind.height + y % kind.height) * kind.width * ElementBytes(),
                      columns * ElementBytes());
    }
};

// Some tiles in the terms of the interface, and the same tiles as numbers. The numbers are in the
// order in which ranges and contents are dealt out to the region.
struct Region {
    Start start{};
    Size size{};
    std::vector<uint32_t> tiles;
};

// --- the application -------------------------------------------------------------------------------------------------

class Application : OpenedDevice {
public:
    Application(const Kind& itsKind, const Case& itsCase, uint32_t seed)
        : OpenedDevice(InfoOf(itsCase)), kind_(itsKind), random_(seed) {
        // Done before anything is created, so that pools and resources already live with the small
        // heaps.
        if (itsCase.heapBytes) ShrinkHeaps(itsCase.heapBytes);
        adapter.kernel.SetGpuPace(itsCase.pace);
        for (int i = 0; i < 2; ++i) CreatePool();
        for (int i = 0; i < 3; ++i) CreateTiled();
        linear_ = device.Create(host::Buffer{.size = kLinearTiles * kTile, .bind = kVertices});
        // Zeros, which the buffer gets as well, so that both sides start equal.
        linearContents_.resize(kLinearTiles * kTile);
        device.Update(linear_, linearContents_.data());
    }

    void Step() {
        using Action = void (Application::*)();
        // Mapping and updating tiles are listed twice and so come up twice as often as the others.
        // An action that doesn't suit the kind of resource returns without doing anything.
        static constexpr Action kActions[] = {
            &Application::Map,         &Application::Map,       &Application::CopyMappings, &Application::UpdateTiles,
            &Application::UpdateTiles, &Application::ReadTiles, &Application::WriteTiles,   &Application::UpdateBox,
            &Application::CopyBox,     &Application::Clear,     &Application::Draw,         &Application::Dispatch,
            &Application::Resize,      &Application::Replace,   &Application::FailToMap,
        };
        // Names no resource, so it holds for all of them. The model has nothing to do for it.
        if (Below(3) == 0) device.TiledResourceBarrier(0, nullptr, 0, nullptr);
        (this->*kActions[Below(std::size(kActions))])();
    }

    void ExpectContents() {
        for (Tiled& tiled : tiled_) ExpectContents(tiled);
    }

private:
    static constexpr uint32_t kLinearTiles = 6;

    uint32_t Below(size_t end) { return static_cast<uint32_t>(random_() % end); }
    Tiled& AnyTiled() { return tiled_[Below(tiled_.size())]; }
    // The flag promises that the GPU is done with the tiles.
    UINT MaybeNoOverwrite() {
        if (Below(2)) return 0;
        device.TiledResourceBarrier(0, nullptr, 0, nullptr);
        device.Flush(0, 0);
        // The bit means no overwriting in the calls that map tiles and in those that copy them, so
        // callers can pass it alone or combine it with a copy direction.
        return 1;
    }

    void CreatePool() {
        // One pool in four starts empty. The others needn't fill their last chunk, whose tiles the
        // model offers for mapping nevertheless.
        const uint32_t size = Below(4) ? Below(3 * kTilesOfChunk) * kTile : 0;
        pools_.push_back(
            {device.Create(host::Buffer{.size = size, .misc = D3DWDDM1_3DDI_RESOURCE_MISC_TILE_POOL}), ++lastPool_});
        ASSERT_TRUE(pools_.back().handle.pDrvPrivate);
        pools_.back().Resize(size);
    }

    void CreateTiled() {
        const host::Texture& texture = kind_.texture.texture;
        tiled_.push_back({kind_, kind_.isBuffer ? device.Create(host::Buffer{
                                                      .size = texture.width,
                                                      .bind = kSampled | kAccessed,
                                                      .misc = kTiled | D3D11_DDI_RESOURCE_MISC_BUFFER_ALLOW_RAW_VIEWS})
                                                : device.Create(texture)});
        ASSERT_TRUE(tiled_.back().handle.pDrvPrivate);
        // The pointers start as null: nothing is mapped yet.
        tiled_.back().tiles.resize(tiled_.back().Count());
    }

    // --- regions ---

    Region RegionIn(const Tiled& tiled, uint32_t most) {
        // Chooses either a run of consecutive tiles or a box within one slice, with no more than
        // the given number of tiles.
        Region region;
        const uint32_t first = Below(tiled.Count());
        region.start = tiled.StartOf(first);
        if (Below(2)) {
            // A run may go on into the next slice, as the tiles of all slices are numbered
            // through.
            region.size.NumTiles = 1 + Below(std::min(tiled.Count() - first, most));
            region.tiles.resize(region.size.NumTiles);
            std::iota(region.tiles.begin(), region.tiles.end(), first);
            return region;
        }
        const Place grid = tiled.Grid(), at = tiled.PlaceOf(first);
        const uint32_t width = 1 + Below(std::min(grid.x - at.x, most));
        // What the width leaves of the limit bounds the height, and both bound the depth. With a
        // limit of 6 and a width of 4, 6 / 4 leaves a height of 1. The quotients don't fall below
        // 1, since each side stays within its own limit.
        const uint32_t height = 1 + Below(std::min(grid.y - at.y, most / width));
        const uint32_t depth = 1 + Below(std::min(grid.z - at.z, most / width / height));
        region.size = {.NumTiles = 7,  // doesn't count
                       .bUseBox = TRUE,
                       .Width = width,
                       .Height = static_cast<UINT16>(height),
                       .Depth = static_cast<UINT16>(depth)};
        for (uint32_t z = 0; z < depth; ++z)
            for (uint32_t y = 0; y < height; ++y)
                for (uint32_t x = 0; x < width; ++x)
                    region.tiles.push_back(tiled.NumberOf({at.slice, at.x + x, at.y + y, at.z + z}));
        return region;
    }

    // --- mappings ---

    struct Mapping {
        std::vector<Start> starts;
        std::vector<Size> sizes;
        std::vector<UINT> flags, offsets, counts;
        // A tile can appear more than once, as regions may overlap. The last target then wins,
        // because they are applied in order.
        std::vector<uint32_t> tiles;
        // Tells three cases apart: no value for a skipped tile, a null pointer for one that is
        // unmapped, and a pointer for one that gets memory.
        std::vector<std::optional<TilePointer>> targets;  // nothing: as before
    };

    Mapping AnyMapping(const Tiled& tiled, const Pool* pool) {
        Mapping mapping;
        // The bound is drawn anew in each round, so there are one to three regions.
        for (uint32_t i = 0; i < 1 + Below(3); ++i) {
            const Region region = RegionIn(tiled, tiled.Count());
            mapping.starts.push_back(region.start);
            mapping.sizes.push_back(region.size);
            mapping.tiles.insert(mapping.tiles.end(), region.tiles.begin(), region.tiles.end());
        }
        // Ranges are cut from the sum of the tiles regardless of where regions end, so one range
        // can span several regions. The counts add up to the number of tiles.
        for (size_t left = mapping.tiles.size(); left > 0; left -= mapping.counts.back()) {
            const uint32_t count = 1 + Below(left);
            // Without a pool there is no room at all, so each range becomes a null range. The same
            // happens to a range that is longer than the pool.
            const uint32_t room = pool ? static_cast<uint32_t>(pool->Tiles()) : 0;
            static constexpr UINT kFlags[] = {0, 0, 0, kTileRangeReuseSingleTile, kTileRangeNull, kTileRangeSkip};
            const UINT flags = room < count ? kTileRangeNull : kFlags[Below(std::size(kFlags))];
            // Near the start, so that tiles meet in one place, or across the end of a chunk.
            const uint32_t offset = room < count ? 0 : std::min(Below(2) ? Below(8) : kTilesOfChunk - 2, room - count);
            mapping.flags.push_back(flags);
            mapping.offsets.push_back(offset);
            mapping.counts.push_back(count);
            for (uint32_t i = 0; i < count; ++i) {
                auto& target = mapping.targets.emplace_back();
                if (flags == kTileRangeNull) target = TilePointer();
                // The whole range shares one tile of memory, where later writes through one place
                // show in the others.
                if (flags == kTileRangeReuseSingleTile) target = pool->At(offset);
                if (flags == 0) target = pool->At(offset + i);
            }
        }
        return mapping;
    }

    HRESULT Send(const Tiled& tiled, const Pool* pool, const Mapping& mapping) {
        return device.UpdateTileMappings(tiled.handle, static_cast<UINT>(mapping.starts.size()), mapping.starts.data(),
                                         mapping.sizes.data(), pool ? pool->handle : D3D10DDI_HRESOURCE{},
                                         static_cast<UINT>(mapping.counts.size()), mapping.flags.data(),
                                         mapping.offsets.data(), mapping.counts.data(), MaybeNoOverwrite());
    }

    static void SetPool(Tiled& tiled, uint32_t pool) {
        // Mapping to another pool drops the mappings to the former one. A call without a pool, or
        // with the same one, keeps them.
        if (!pool || tiled.pool == pool) return;
        tiled.pool = pool;
        std::ranges::fill(tiled.tiles, nullptr);
    }

    void Map() {
        Tiled& tiled = AnyTiled();
        const Pool* const pool = Below(6) ? &pools_[Below(pools_.size())] : nullptr;
        const Mapping mapping = AnyMapping(tiled, pool);
        ASSERT_EQ(Send(tiled, pool, mapping), S_OK);
        // Has to come before the new mappings are entered, as it may clear the whole list.
        SetPool(tiled, pool ? pool->id : 0);
        for (size_t i = 0; i < mapping.tiles.size(); ++i)
            if (mapping.targets[i]) tiled.tiles[mapping.tiles[i]] = *mapping.targets[i];
    }

    // Nothing changes then.
    void FailToMap() {
        Tiled& tiled = AnyTiled();
        const Pool& pool = pools_[Below(pools_.size())];
        Mapping mapping = AnyMapping(tiled, &pool);
        adapter.kernel.FailCall(host::KernelCall::UpdateGpuVirtualAddress, 1, E_OUTOFMEMORY);
        // A single null range replaces the random ones. Those might all be skipped, and the kernel
        // call that is to fail might then not be made.
        mapping.flags.assign(1, kTileRangeNull);
        mapping.counts.assign(1, static_cast<UINT>(mapping.tiles.size()));
        ASSERT_EQ(Send(tiled, &pool, mapping), E_OUTOFMEMORY);
        // Zero failures left over shows that the kernel call was really made. The model isn't
        // touched: both the mappings and the pool must be as before.
        ASSERT_EQ(adapter.kernel.CancelFailures(), 0u);
        ASSERT_THAT(device.TakeErrors(), testing::ElementsAre(E_OUTOFMEMORY));
    }

    void CopyMappings() {
        Tiled &to = AnyTiled(), &from = AnyTiled();
        const Region region = RegionIn(from, from.Count());
        Start start = region.start;
        std::vector<uint32_t> written = region.tiles;
        // A box is copied to the same place, where it fits because all resources of a run have the
        // same shape. A run of tiles may land elsewhere: 4 tiles of 6 can start at 0, 1 or 2.
        if (!region.size.bUseBox) {
            const uint32_t first = Below(to.Count() - region.size.NumTiles + 1);
            start = to.StartOf(first);
            std::iota(written.begin(), written.end(), first);
        }
        ASSERT_EQ(
            device.CopyTileMappings(to.handle, &start, from.handle, &region.start, &region.size, MaybeNoOverwrite()),
            S_OK);
        // Gathered before the target changes, since source and target can be the same resource
        // with overlapping regions, and entries would otherwise be read after they were
        // overwritten.
        std::vector<TilePointer> tiles;
        for (const uint32_t tile : region.tiles) tiles.push_back(from.tiles[tile]);
        SetPool(to, from.pool);
        for (size_t i = 0; i < tiles.size(); ++i) to.tiles[written[i]] = tiles[i];
    }

    // --- pools and resources ---

    void Resize() {
        Pool& pool = pools_[Below(pools_.size())];
        const uint64_t size = Below(4) ? uint64_t{Below(4 * kTilesOfChunk)} * kTile : 0;
        device.ResizeTilePool(pool.handle, size);
        // Tiled resources keep their pointers into the chunks that are cut off, so what they show
        // doesn't change when the pool shrinks.
        pool.Resize(size);
    }

    // Memory stays as long as something is mapped to it.
    void Replace() {
        if (Below(3) == 0) {
            const size_t pool = Below(pools_.size());
            device.Destroy(pools_[pool].handle);
            // The model's tiles live on through the pointers of the resources that are mapped to
            // them. The new pool gets an id of its own, so mapping to it clears what was mapped to
            // the old one.
            pools_.erase(pools_.begin() + pool);
            CreatePool();
        } else {
            const size_t tiled = Below(tiled_.size());
            device.Destroy(tiled_[tiled].handle);
            tiled_.erase(tiled_.begin() + tiled);
            CreateTiled();
        }
    }

    // --- contents ---

    void Write(Tiled& tiled, const std::vector<uint32_t>& tiles, const uint8_t* contents) {
        // The contents hold 64 KiB for each tile, in the order of the region. Writes to unmapped
        // tiles are dropped, and where two tiles share memory the later one wins.
        for (size_t i = 0; i < tiles.size(); ++i) {
            tiled.ForEachRow(tiles[i], [&](uint8_t* memory, uint32_t at, uint32_t bytes) {
                if (memory) std::copy_n(contents + i * kTile + at, bytes, memory);
            });
        }
    }

    void UpdateTiles() {
        Tiled& tiled = AnyTiled();
        const Region region = RegionIn(tiled, kLinearTiles);
        const ByteVector contents = Pattern(region.tiles.size() * kTile, Below(1000));
        device.UpdateTiles(tiled.handle, &region.start, &region.size, contents.data(), MaybeNoOverwrite());
        Write(tiled, region.tiles, contents.data());
    }

    void WriteTiles() {
        Tiled& tiled = AnyTiled();
        const Region region = RegionIn(tiled, kLinearTiles);
        // Leaves room for the whole region: with 4 of the 6 tiles taken, it starts at tile 0, 1 or
        // 2.
        const auto first = Below(kLinearTiles - region.tiles.size() + 1) * kTile;
        device.CopyTiles(tiled.handle, &region.start, &region.size, linear_, first,
                         MaybeNoOverwrite() | kTileCopyLinearToTiled);
        Write(tiled, region.tiles, &linearContents_[first]);
    }

    void ReadTiles() {
        Tiled& tiled = AnyTiled();
        Read(tiled, RegionIn(tiled, kLinearTiles));
    }

    // Copies tiles to the linear buffer on both sides and compares the whole buffer, so that bytes
    // written outside the region are found as well.
    void Read(Tiled& tiled, const Region& region) {
        const auto first = Below(kLinearTiles - region.tiles.size() + 1) * kTile;
        device.CopyTiles(tiled.handle, &region.start, &region.size, linear_, first,
                         MaybeNoOverwrite() | kTileCopyTiledToLinear);
        for (size_t i = 0; i < region.tiles.size(); ++i) {
            tiled.ForEachRow(region.tiles[i], [&](const uint8_t* memory, uint32_t at, uint32_t bytes) {
                uint8_t* const row = &linearContents_[first + i * kTile + at];
                // Unmapped tiles read as zeros, which have to replace what the buffer held. Bytes
                // of a tile beyond the resource's edge aren't visited and keep their old values.
                memory ? std::copy_n(memory, bytes, row) : std::fill_n(row, bytes, 0);
            });
        }
        const auto staging = device.Create(host::Buffer{.size = kLinearTiles * kTile, .usage = kStaging});
        device.ResourceCopy(staging, linear_);
        // Kept as a bool so that the staging buffer is destroyed before the assertion can return,
        // and so that a failure doesn't print 384 KiB.
        const bool isEqual = ReadMapped(device, staging, Rows{kLinearTiles * kTile}) == linearContents_;
        device.Destroy(staging);
        ASSERT_TRUE(isEqual) << "tiles in linear memory";
    }

    struct Box {
        Place first, size;
    };
    Box AnyBox(const Tiled& tiled) {
        const Place extent = tiled.Extent();
        // The first element lies inside the resource and the size is at least 1 in each direction,
        // so a box is never empty. Its depth is at most 3.
        const Place first{Below(tiled.Slices()), Below(extent.x), Below(extent.y), Below(extent.z)};
        return {first,
                {0, 1 + Below(extent.x - first.x), 1 + Below(extent.y - first.y),
                 1 + Below(std::min(extent.z - first.z, 3u))}};
    }
    D3D10_DDI_BOX TexelsOf(const Tiled& tiled, const Box& box) {
        const auto& [first, size] = box;
        // The interface counts in texels, or in bytes for a buffer, and the model in elements.
        const uint32_t blockWidth = tiled.kind.isBuffer ? 16 : tiled.kind.texture.blockWidth;
        const uint32_t blockHeight = tiled.kind.texture.blockHeight;
        D3D10_DDI_BOX texels{static_cast<INT>(first.x * blockWidth),
                             static_cast<INT>(first.y * blockHeight),
                             static_cast<INT>(first.z),
                             static_cast<INT>((first.x + size.x) * blockWidth),
                             static_cast<INT>((first.y + size.y) * blockHeight),
                             static_cast<INT>(first.z + size.z)};
        if (tiled.kind.isBuffer) return texels;
        const D3D10_DDI_BOX all = tiled.kind.texture.BoxOf(0);
        // The last block can reach past the edge: 68 blocks of 4 would end at 272, but the texture
        // ends at 270.
        texels.right = std::min(texels.right, all.right);
        texels.bottom = std::min(texels.bottom, all.bottom);
        return texels;
    }
    // Calls visit(element of the resource, number of the element in the box), row by row.
    template <class Visit>
    void ForEach(const Box& box, Visit visit) {
        const auto& [first, size] = box;
        size_t number = 0;
        for (uint32_t z = 0; z < size.z; ++z)
            for (uint32_t y = 0; y < size.y; ++y)
                for (uint32_t x = 0; x < size.x; ++x)
                    visit(Place{first.slice, first.x + x, first.y + y, first.z + z}, number++);
    }

    void UpdateBox() {
        Tiled& tiled = AnyTiled();
        // The interface takes no such updates of multisampled textures; those are written by tiles
        // and by clears.
        if (kind_.IsMultisampled()) return;
        const Box box = AnyBox(tiled);
        // The contents are packed, with rows of the box following each other without gaps, so the
        // element number gives the position in them.
        const uint32_t bytes = tiled.ElementBytes(), row = box.size.x * bytes;
        const ByteVector contents = Pattern(size_t{row} * box.size.y * box.size.z, Below(1000));
        const D3D10_DDI_BOX texels = TexelsOf(tiled, box);
        device.Update(tiled.handle, contents.data(), row, row * box.size.y, box.first.slice, &texels);
        ForEach(box, [&](const Place& element, size_t number) {
            if (uint8_t* const memory = tiled.At(element)) std::copy_n(&contents[number * bytes], bytes, memory);
        });
    }

    // Whether the outcome doesn't depend on the order in which texels are written.
    static bool AreApart(const Tiled& to, const Tiled& from) {
        // Lists the mapped tiles of the target. Null pointers are left out, so an unmapped tile of
        // the source isn't found among them below.
        std::vector<Tile*> written;
        for (const TilePointer& tile : to.tiles)
            if (tile) written.push_back(tile.get());
        std::ranges::sort(written);
        // Neighbours that are equal after sorting mean that two places of the target share memory,
        // where the last write would decide.
        if (std::ranges::adjacent_find(written) != written.end()) return false;
        return std::ranges::none_of(
            from.tiles, [&](const TilePointer& tile) { return std::ranges::binary_search(written, tile.get()); });
    }

    void CopyBox() {
        Tiled &to = AnyTiled(), &from = AnyTiled();
        if (&to == &from || kind_.IsMultisampled() || !AreApart(to, from)) return;
        const Box box = AnyBox(from);
        const D3D10_DDI_BOX texels = TexelsOf(from, box);
        // Earlier steps may have written the same memory through other resources. The barrier
        // orders the accesses through the source before those through the target.
        device.TiledResourceBarrier(D3D10DDI_HT_RESOURCE, &from.handle, D3D10DDI_HT_RESOURCE, &to.handle);
        device.ResourceCopyRegion(to.handle, box.first.slice, texels.left, texels.top, texels.front, from.handle,
                                  box.first.slice, &texels, 0);
        ForEach(box, [&](const Place& element, size_t) {
            uint8_t *const written = to.At(element), *const read = from.At(element);
            // An unmapped source reads as zeros, and writes to an unmapped target are dropped.
            if (written)
                read ? std::copy_n(read, to.ElementBytes(), written) : std::fill_n(written, to.ElementBytes(), 0);
        });
    }

    void Clear() {
        Tiled& tiled = AnyTiled();
        // This leaves out buffers and blocks. Tiles that share memory need no check here, as the
        // colour is the same whichever write comes last.
        if (!(kind_.texture.texture.bind & kTarget)) return;
        const bool isVolume = kind_.texture.texture.dimension == k3D;
        const Box box = AnyBox(tiled);
        // The rectangle has no depth, so for a volume the view itself is narrowed to the layers of
        // the box.
        const auto view = device.Create(host::RenderTargetView{.resource = tiled.handle,
                                                               .first = isVolume ? box.first.z : box.first.slice,
                                                               .count = isVolume ? box.size.z : 1});
        // Whole numbers, which the integer formats take over exactly.
        const std::array<float, 4> color = {static_cast<float>(Below(100)), 2, 3, 4};
        const D3D10_DDI_BOX texels = TexelsOf(tiled, box);
        const D3D10_DDI_RECT rectangle{texels.left, texels.top, texels.right, texels.bottom};
        device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, color.data(), &rectangle, 1);
        device.Destroy(view);
        ForEach(box, [&](const Place& element, size_t) {
            uint8_t* const memory = tiled.At(element);
            for (uint32_t at = 0; memory && at < tiled.ElementBytes(); at += 4) {
                // Goes back to the first channel with each sample: in elements of 8 bytes, byte 12
                // belongs to the second sample and gets channel 12 % 8 / 4 = 1.
                const auto value = static_cast<uint32_t>(color[at % kind_.texture.elementBytes / 4]);
                std::memcpy(memory + at, &value, sizeof value);
            }
        });
    }

    // Adds 1 to a dword in every 1024 of a buffer, some time later.
    void Dispatch() {
        if (!kind_.isBuffer) return;
        constexpr uint32_t kStep = 4096, kGroup = 16, kRawView = 1;
        Tiled& tiled = AnyTiled();
        const auto view = device.Create(
            host::UnorderedAccessView{.resource = tiled.handle, .format = DXGI_FORMAT_R32_TYPELESS, .flags = kRawView});
        device.CsSetShader(device.Create(ShaderFromText(R"(
            cs_5_0
            dcl_uav_raw u0
            dcl_input vThreadID.x
            dcl_thread_group 16, 1, 1
            dcl_temps 1
            ishl r0.x, vThreadID.x, l(12)
            ld_raw r0.y, r0.x, u0.x
            iadd r0.y, r0.y, l(1)
            store_raw u0.x, r0.x, r0.y
            ret
        )")));
        device.CsSetUnorderedAccessViews(0, 1, &view, nullptr);
        // The buffer has 79 steps of 4096 bytes, and 79 / 16 + 1 gives 5 groups, or 80 threads.
        // The last one falls past the end, where its write has no effect.
        device.Dispatch(kind_.texture.texture.width / kStep / kGroup + 1, 1, 1);
        device.Destroy(view);
        for (uint32_t at = 0; at < kind_.texture.texture.width; at += kStep) {
            uint32_t value;
            // The byte position is turned into an element, 16 bytes each. Steps that fall into
            // unmapped tiles are passed over, as nothing stays there.
            uint8_t* const memory = tiled.At({0, at / tiled.ElementBytes(), 0, 0});
            if (!memory) continue;
            std::memcpy(&value, memory, sizeof value);
            ++value;
            std::memcpy(memory, &value, sizeof value);
        }
    }

    // Each texel of the first slice gets what another resource has there, and 1 more.
    void Draw() {
        Tiled &to = AnyTiled(), &from = AnyTiled();
        const bool isArray = kind_.texture.texture.slices > 1;
        // Of the kinds, just the plain texture passes. Its elements have 16 bytes, which is what
        // the four dwords of the model below rely on.
        if (&to == &from || kind_.IsMultisampled() || isArray || !kind_.IsDrawn() || !AreApart(to, from)) return;
        const Place extent = to.Extent();
        Drawing drawing(device, extent.x, extent.y);
        drawing.SetShaders(kPassPosition, R"(
            ps_5_0
            dcl_resource_texture2d (uint,uint,uint,uint) t0
            dcl_input_ps_siv linear noperspective v0.xy, position
            dcl_output o0.xyzw
            dcl_temps 1
            ftou r0.xy, v0.xyxx
            mov r0.zw, l(0)
            ld r0, r0, t0
            iadd o0, r0, l(1, 1, 1, 1)
            ret
        )");
        drawing.SetRectangle(-1, 1, 1, -1);
        const auto target = device.Create(host::RenderTargetView{.resource = to.handle});
        const auto source = device.Create(host::ShaderResourceView{.resource = from.handle});
        device.SetRenderTargets(&target, 1, 7, {}, nullptr, nullptr, 0, 0, 0, 0);
        device.PsSetShaderResources(0, 1, &source);
        // Makes earlier writes through other resources visible to the draw. The one after it does
        // the same for the draw's own output, which others may see through shared tiles.
        device.TiledResourceBarrier(0, nullptr, 0, nullptr);
        device.Draw(6, 0);
        device.TiledResourceBarrier(0, nullptr, 0, nullptr);
        // Takes the view off the pipeline before it is destroyed.
        drawing.SetTarget({});
        device.Destroy(target);
        device.Destroy(source);
        ForEach({{}, extent}, [&](const Place& element, size_t) {
            // Stays zero where the source has no tile, so the target gets ones there.
            std::array<uint32_t, 4> value{};
            if (const uint8_t* const read = from.At(element)) std::memcpy(value.data(), read, sizeof value);
            for (uint32_t& channel : value) ++channel;
            if (uint8_t* const written = to.At(element)) std::memcpy(written, value.data(), sizeof value);
        });
    }

    void ExpectContents(Tiled& tiled) {
        // Multisampled textures can't be read through a mapped staging copy, so their tiles go
        // through the linear buffer, as many at a time as fit into it.
        if (kind_.IsMultisampled()) {
            for (uint32_t first = 0; first < tiled.Count() && !testing::Test::HasFatalFailure();
                 first += kLinearTiles) {
                Region region{.start = tiled.StartOf(first),
                              .size = {.NumTiles = std::min(kLinearTiles, tiled.Count() - first)}};
                region.tiles.resize(region.size.NumTiles);
                std::iota(region.tiles.begin(), region.tiles.end(), first);
                Read(tiled, region);
            }
            return;
        }
        host::Texture like = kind_.texture.texture;
        // The staging copy is an ordinary resource: it loses the tiled flag along with the
        // bindings.
        like.bind = like.misc = 0;
        like.usage = kStaging;
        const auto staging =
            kind_.isBuffer ? device.Create(host::Buffer{.size = like.width, .usage = kStaging}) : device.Create(like);
        device.ResourceCopy(staging, tiled.handle);
        const Rows rows = kind_.isBuffer ? Rows{like.width} : kind_.texture.RowsOf(0u);
        for (uint32_t slice = 0; slice < tiled.Slices(); ++slice) {
            const ByteVector found = ReadMapped(device, staging, rows, slice);
            Place extent = tiled.Extent();
            ForEach({{slice, 0, 0, 0}, extent}, [&](const Place& element, size_t number) {
                // Stands in for unmapped memory. The elements that get here have at most 16 bytes.
                static constexpr uint8_t kZeros[64] = {};
                const uint8_t* const memory = tiled.At(element);
                const uint32_t bytes = tiled.ElementBytes();
                // Only the first difference is reported; a wrong tile would otherwise fill the log
                // with thousands of them.
                if (testing::Test::HasFailure()) return;
                EXPECT_TRUE(
                    std::equal(memory ? memory : kZeros, (memory ? memory : kZeros) + bytes, &found[number * bytes]))
                    << "slice " << slice << " at " << element.x << ", " << element.y << ", " << element.z
                    << (memory ? "" : ", where no tile is");
            });
        }
        device.Destroy(staging);
    }

    // A reference, so the kind has to outlive the application; those passed in are in a constant
    // table.
    const Kind& kind_;
    std::mt19937 random_;
    std::vector<Pool> pools_;
    uint32_t lastPool_ = 0;
    std::vector<Tiled> tiled_;
    D3D10DDI_HRESOURCE linear_;
    ByteVector linearContents_;
};

void ExpectModel(std::string_view name) {
    constexpr int kSteps = 32, kStepsToLook = 16;
    std::mt19937 random(RandomSeed());
    // The name has to be in the table, since the result of the search is dereferenced unchecked.
    const Kind& kind = *std::ranges::find(kKinds, name, [](const Kind& each) { return each.texture.name; });
    const Case& adapterCase = kCases[random() % kCases.size()];
    SCOPED_TRACE(adapterCase.name);
    Application application(kind, adapterCase, random());
    for (int step = 1; step <= kSteps && !testing::Test::HasFailure(); ++step) {
        application.Step();
        // Looks after steps 16 and 32. The looks of multisampled kinds draw random numbers as
        // well, so another interval would change the steps that follow.
        if (step % kStepsToLook == 0) application.ExpectContents();
    }
}

TEST(SUITE(TileMappings), OfBuffers) {
    ExpectModel("buffer");
}
TEST(SUITE(TileMappings), OfTextures) {
    ExpectModel("texture");
}
TEST(SUITE(TileMappings), OfArrays) {
    ExpectModel("array");
}
TEST(SUITE(TileMappings), OfVolumes) {
    ExpectModel("volume");
}
TEST(SUITE(TileMappings), OfBlocks) {
    ExpectModel("blocks");
}
TEST(SUITE(TileMappings), OfSamples) {
    ExpectModel("samples");
}

}  // namespace
}  // namespace CORE
