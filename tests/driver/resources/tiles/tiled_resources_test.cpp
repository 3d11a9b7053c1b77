// Tiled resources as applications create and use them: what a tile holds, what is packed, and what is refused.
#include "host/runtime/swap_chain.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/colors.h"
#include "tests/drawing.h"
#include "tests/resource_contents.h"

#include <string>

namespace {

using host::Buffer;
using host::Texture;
using testing::Each;
using testing::ElementsAre;
using testing::IsEmpty;

using Start = D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE;
using Size = D3DWDDM1_3DDI_TILE_REGION_SIZE;

constexpr UINT kTile = 0x10000;
constexpr UINT kTiled = D3DWDDM1_3DDI_RESOURCE_MISC_TILED;
constexpr UINT kPool = D3DWDDM1_3DDI_RESOURCE_MISC_TILE_POOL;

class TiledResources : public DeviceTest {
protected:
    // The size of a pool is given in bytes, so it is always a whole number of tiles here.
    D3D10DDI_HRESOURCE CreatePool(UINT tiles) { return device.Create(Buffer{.size = tiles * kTile, .misc = kPool}); }

    // Null coordinates and sizes stand for the whole resource as one region, and the null range
    // length for as many tiles as that has. With flags of 0 they lead to successive tiles of the
    // pool from `offset` on, so a texture of two tiles at offset 1 takes tiles 1 and 2.
    HRESULT Map(D3D10DDI_HRESOURCE resource, D3D10DDI_HRESOURCE pool, UINT flags = 0, UINT offset = 0) {
        return device.UpdateTileMappings(resource, 1, nullptr, nullptr, pool, 1, &flags, &offset, nullptr, 0);
    }

    // Every subresource without gaps, from a staging copy.
    std::vector<ByteVector> Read(D3D10DDI_HRESOURCE resource, TextureCase like) {
        // A staging resource can be neither bound nor tiled, so both go before the copy is
        // created. `like` is passed by value, and the caller's case keeps its flags.
        like.texture.bind = like.texture.misc = 0;
        like.texture.usage = kStaging;
        const auto staging = device.Create(like.texture);
        device.ResourceCopy(staging, resource);
        std::vector<ByteVector> contents;
        // Subresources are numbered mip by mip within a slice, then slice by slice, which is the
        // order of the returned vectors. With 8 mips, index 9 is mip 1 of slice 1.
        for (UINT i = 0; i < like.texture.mips * like.texture.slices; ++i)
            contents.push_back(ReadMapped(device, staging, like.RowsOf(i), i));
        device.Destroy(staging);
        return contents;
    }
};
ON_BOTH_FAMILIES(TiledResources);

// One tile behind the first in each direction, and its texels row by row.
TEST_P(TiledResources, HaveTilesOfTheStandardShapes) {
    // In each row the product of width, height, depth and bytes per element is one tile of 65536
    // bytes, such as 128 * 64 * 8 for the small blocks or 32 * 16 * 16 * 8 for 64 bits deep. A new
    // row must keep to this, since the tile data below is sized by kTile.
    const struct {
        TextureCase kind;
        UINT width, height, depth;  // of a tile, in elements
        UINT swizzle;               // as the runtime numbers them
    } kShapes[] = {
        {{"8 bits", {.format = DXGI_FORMAT_R8_UINT}, 1}, 256, 256, 1, 265},
        {{"16 bits", {.format = DXGI_FORMAT_R16_UINT}, 2}, 256, 128, 1, 266},
        {{"32 bits", {.format = DXGI_FORMAT_R32_UINT}, 4}, 128, 128, 1, 266},
        {{"small blocks", {.format = DXGI_FORMAT_BC1_UNORM}, 8, 4, 4}, 128, 64, 1, 267},
        {{"8 bits deep", {.format = DXGI_FORMAT_R8_UINT, .dimension = k3D}, 1}, 64, 32, 32, 268},
        {{"16 bits deep", {.format = DXGI_FORMAT_R16_UINT, .dimension = k3D}, 2}, 32, 32, 32, 268},
        {{"32 bits deep", {.format = DXGI_FORMAT_R32_UINT, .dimension = k3D}, 4}, 32, 32, 16, 269},
        {{"64 bits deep", {.format = DXGI_FORMAT_R32G32_UINT, .dimension = k3D}, 8}, 32, 16, 16, 270},
    };
    // Volumes are two tiles long in each of three directions and need all eight; the flat textures
    // need four.
    const auto pool = CreatePool(8);
    for (auto [kind, width, height, depth, swizzle] : kShapes) {
        SCOPED_TRACE(kind.name);
        // A few elements more than one tile make a second tile in each direction that is only
        // partly used. For the small blocks this is (128 + 5) * 4 = 532 texels across, while width
        // and height in the table count blocks.
        kind.texture.width = (width + 5) * kind.blockWidth;
        kind.texture.height = (height + 3) * kind.blockHeight;
        kind.texture.depth = depth > 1 ? depth + 2 : 1;
        kind.texture.bind = kSampled;
        kind.texture.misc = kTiled;
        const auto texture = device.Create(kind.texture);
        ASSERT_EQ(Map(texture, pool), S_OK);
        UINT foundSwizzle = 0;
        D3DWDDM2_DDI_SUBRESOURCE_LAYOUT layout{};
        device.GetResourceLayout(texture, 1, 0, &foundSwizzle, nullptr, &layout);
        EXPECT_EQ(foundSwizzle, swizzle);
        // The pitch spans a whole row of tiles, not of texels: two tiles of 64 KB lie side by
        // side, whatever the format.
        EXPECT_EQ(layout.RowPitch, 2 * kTile);

        const bool isVolume = depth > 1;
        const ByteVector tile = Pattern(kTile, width);
        // The tile farthest from the origin. Its coordinates count tiles, and Z is 1 only where
        // there is a second layer.
        const Start last{1, 1, isVolume, 0};
        const Size one{.NumTiles = 1};
        // All shapes use the same pool, whose tiles still hold what the shape before wrote. The
        // zeros have to go in before the pattern, or they would wipe it out and the rest of the
        // texture would not match `expected`.
        const ByteVector empty(8 * kTile);
        const Size all{.NumTiles = isVolume ? 8u : 4u};
        const Start first{};
        device.UpdateTiles(texture, &first, &all, empty.data(), 0);
        device.UpdateTiles(texture, &last, &one, tile.data(), 0);

        const Rows rows = kind.RowsOf(0u);
        ByteVector expected(rows.Size());
        // Only 5 elements, 3 rows and, in volumes, 2 layers of the last tile lie within the
        // texture. The source steps by whole tile rows, the target by rows of the texture, one
        // tile further in each direction. For 8 bits, row 1 comes from tile[256] and goes to byte
        // (256 + 1) * rows.bytes + 256.
        for (UINT z = 0; z < (isVolume ? 2u : 1u); ++z)
            for (UINT y = 0; y < 3; ++y)
                std::copy_n(&tile[(z * height + y) * width * kind.elementBytes], 5 * kind.elementBytes,
                            &expected[((z + (isVolume ? depth : 0)) * rows.count + height + y) * rows.bytes +
                                      width * kind.elementBytes]);
        ASSERT_EQ(Read(texture, kind)[0], expected);
        device.Destroy(texture);
    }
}

// The smallest mips share a tile, and are drawn, copied and made from one another all the same.
TEST_P(TiledResources, PackTheirSmallestMips) {
    // Both have full mip chains and are slightly larger than one tile, 128 by 128 or 32 by 32 by
    // 16 texels. Mip 1 of the texture, 70 by 65, is still over half a tile each way and isn't
    // packed; mip 2, 35 by 32, is the first that is.
    const TextureCase kKinds[] = {
        // clang-format off
        {"texture", {.width = 140, .height = 130, .bind = kTarget | kSampled, .misc = kTiled, .mips = 8, .slices = 2}},
        {"volume", {.width = 36, .height = 34, .depth = 18, .bind = kTarget | kSampled, .misc = kTiled, .mips = 6, .dimension = k3D}},
        // clang-format on
    };
    for (const TextureCase& kind : kKinds) {
        SCOPED_TRACE(kind.name);
        const auto texture = device.Create(kind.texture);
        UINT packedMips = 0, tiles = 0;
        device.GetMipPacking(texture, &packedMips, &tiles);
        EXPECT_EQ(packedMips, kind.texture.mips - 2);
        EXPECT_EQ(tiles, 1u);

        // More than either kind needs: the texture takes 4 + 1 + 1 tiles in each of its two
        // slices, 12 in all, and the volume 8 + 1 + 1.
        const auto pool = CreatePool(64);
        ASSERT_EQ(Map(texture, pool), S_OK);
        // Reads everything back and expects one value throughout each subresource, so a mip that
        // spills into its neighbour in the shared tile shows up.
        const auto expectMips = [&](auto texelOf) {
            const std::vector<ByteVector> subresources = Read(texture, kind);
            for (UINT i = 0; i < subresources.size(); ++i) {
                Pixels texels(subresources[i].size() / sizeof(uint32_t));
                std::memcpy(texels.data(), subresources[i].data(), subresources[i].size());
                ASSERT_THAT(texels, Each(texelOf(i))) << "subresource " << i;
            }
        };
        // Each mip gets its own number as its red value, so mip 3 reads as 0xFF000003. The view
        // covers all slices, which is why the expected value depends on i % mips alone.
        for (UINT mip = 0; mip < kind.texture.mips; ++mip) {
            const auto view = device.Create(host::RenderTargetView{.resource = texture, .mip = mip});
            const Color color = {static_cast<float>(mip) / 255, 0, 0, 1};
            device.ClearRenderTargetView(view, color.data());
        }
        expectMips([&](UINT i) { return 0xFF000000 | i % kind.texture.mips; });

        const auto view = device.Create(host::ShaderResourceView{.resource = texture});
        // The mips are made from mip 0, whose red is 0, so the numbers of all the smaller ones
        // have to vanish.
        device.GenMips(view);
        expectMips([&](UINT) { return 0xFF000000; });

        // Without its tile a packed mip is gone, and the others stay.
        const Start start{.Subresource = kind.texture.mips - 1};
        const Size one{.NumTiles = 1};
        const UINT flags = kTileRangeNull;
        EXPECT_EQ(device.UpdateTileMappings(texture, 1, &start, &one, {}, 1, &flags, nullptr, nullptr, 0), S_OK);
        // Unmapped texels read as 0. In the texture those are subresources 2 to 7; subresources 10
        // to 15 are packed as well, but slice 1 has a tile of its own and keeps its contents.
        expectMips(
            [&](UINT i) { return i < kind.texture.mips && i >= kind.texture.mips - packedMips ? 0 : 0xFF000000; });
        device.Destroy(texture);
        device.Destroy(pool);
    }
}

// A pool may be larger than all memory that a batch should use, and any of its tiles may be used by one draw.
TEST_P(TiledResources, LieInPoolsOfAnySize) {
    AdapterInfo info = host::DefaultAdapterInfo(GetParam());
    // The adapter has 4 MB of local memory, while the pool below takes 200 * 64 KB = 12.5 MB.
    info.Set(adapter_info::kLocalMemorySize, 4 << 20);
    host::Adapter small(info);
    host::Device owner(small);
    const Texture plain{.width = 16, .height = 16, .bind = kTarget | kSampled};
    Texture tiled = plain;
    tiled.misc = kTiled;
    const auto texture = owner.Create(tiled);
    const auto pool = owner.Create(Buffer{.size = 200 * kTile, .misc = kPool});
    const UINT offset = 0;
    ASSERT_EQ(owner.UpdateTileMappings(texture, 1, nullptr, nullptr, pool, 1, nullptr, &offset, nullptr, 0), S_OK);
    owner.ClearRenderTargetView(owner.Create(host::RenderTargetView{texture}), kRed.data());

    // The clear wrote through the mapping and this draw samples through it, so a red picture needs
    // the tile to be present for both.
    Drawing drawing(owner, plain.width, plain.height);
    drawing.SetShaders(kPassPosition, kTexelsOfTexture);
    drawing.SetRectangle(-1, 1, 1, -1);
    const auto source = owner.Create(host::ShaderResourceView{texture});
    owner.PsSetShaderResources(0, 1, &source);
    owner.Draw(6, 0);
    EXPECT_THAT(drawing.Picture(), Each(kRedTexel));
}

TEST_P(TiledResources, TestDepth) {
    constexpr UINT kSize = 200;  // two tiles each way
    const TextureCase kind{
        "depth", {.width = kSize, .height = kSize, .format = DXGI_FORMAT_R32_TYPELESS, .bind = kDepth, .misc = kTiled}};
    const auto depth = device.Create(kind.texture);
    const auto view = device.Create(host::DepthStencilView{.resource = depth, .format = DXGI_FORMAT_D32_FLOAT});
    ASSERT_EQ(Map(depth, CreatePool(4)), S_OK);
    // The lower right tile is unmapped again after the whole texture was mapped, which leaves
    // three tiles with memory.
    const Start corner{1, 1, 0, 0};
    const Size one{.NumTiles = 1};
    const UINT flags = kTileRangeNull;
    ASSERT_EQ(device.UpdateTileMappings(depth, 1, &corner, &one, {}, 1, &flags, nullptr, nullptr, 0), S_OK);

    Drawing drawing(device, kSize, kSize);
    drawing.SetTarget(view);
    drawing.SetShaders(kPassPosition, kWhitePixels);
    device.ClearDepthStencilView(view, D3D10_DDI_CLEAR_DEPTH, 1, 0);
    device.ClearRenderTargetView(drawing.view, kRed.data());
    drawing.SetRectangle(-1, 1, 1, -1, 0.5f);
    device.Draw(1, 0);  // nothing, but the clears wait no more
    const Start first{};
    // This overwrites the cleared depth of 1 with 0 in the upper left tile. It must come after the
    // clear has been carried out, or the clear would win.
    device.UpdateTiles(depth, &first, &one, ByteVector(kTile).data(), 0);
    device.Draw(6, 0);

    // Where no tile is, depth is 0 as well, and nothing lies before it.
    Pixels expected;
    // The rectangle at depth 0.5 passes only where the cleared 1 is left, in the upper right and
    // lower left tiles. At x = 10, y = 150 the two comparisons differ and the texel is white; at x
    // = 10, y = 10 they agree and it stays red.
    for (UINT y = 0; y < kSize; ++y)
        for (UINT x = 0; x < kSize; ++x) expected.push_back((x < 128) == (y < 128) ? kRedTexel : 0xFFFFFFFF);
    EXPECT_EQ(drawing.Picture(), expected);
}

// A shared pool never changes its size, and stays as long as tiles lead there.
TEST_P(TiledResources, ShareTheirPoolBetweenDevices) {
    host::Device other(adapter);
    const auto pool = device.Create(Buffer{.size = 2 * kTile, .misc = kPool | D3D10_DDI_RESOURCE_MISC_SHARED});
    const auto opened = other.Open(device, pool);
    const Texture plain{.width = 16, .height = 16, .bind = kTarget | kSampled};
    Texture tiled = plain;
    tiled.misc = kTiled;
    const auto ours = device.Create(tiled), theirs = other.Create(tiled);
    // Asks to drop the very tile that both textures are mapped to next; the pool keeps it.
    other.ResizeTilePool(opened, 0);
    const UINT second = 1;
    // Both textures lead to tile 1 of the same pool, so what one device draws into `ours` can be
    // read by the other from `theirs`.
    ASSERT_EQ(Map(ours, pool, 0, second), S_OK);
    ASSERT_EQ(other.UpdateTileMappings(theirs, 1, nullptr, nullptr, opened, 1, nullptr, &second, nullptr, 0), S_OK);

    // Both handles of the pool go before anything is drawn. From here on only the mappings keep
    // its memory.
    device.Destroy(pool);
    other.Destroy(opened);
    device.ClearRenderTargetView(device.Create(host::RenderTargetView{ours}), kRed.data());
    // The devices have separate queues of work, so the clear has to be done before the other
    // device reads.
    device.Finish();
    EXPECT_THAT(ReadPicture(other, theirs, plain), Each(kRedTexel));
}

// What a barrier writes, and for whom.
TEST_P(TiledResources, WaitForOneAnother) {
    const auto create = [&] {
        return device.Create(Texture{.width = 8, .height = 8, .bind = kTarget | kSampled, .misc = kTiled});
    };
    // `used` and `unused` have pools of their own, so drawing to one never touches the memory of
    // the other. `unmapped` has no pool at all.
    const D3D10DDI_HRESOURCE used = create(), unused = create(), unmapped = create();
    ASSERT_EQ(Map(used, CreatePool(1)), S_OK);
    ASSERT_EQ(Map(unused, CreatePool(1)), S_OK);
    const auto view = device.Create(host::RenderTargetView{.resource = used});
    const auto unusedView = device.Create(host::ShaderResourceView{.resource = unused});

    host::SwapChain(device, 8, 8).Present();  // so that no flush ends a frame, which the driver may want to time
    adapter.kernel.KeepSubmissions();
    // Returns how many PIPE_CONTROL commands one more barrier adds. The clear makes sure that
    // there is rendering to wait for, and taking the count with one barrier from the count with
    // two removes the commands that the clear and the batch itself need.
    const auto countBarriers = [&](UINT before, const void* first, UINT after, const void* second) {
        const auto count = [&](int barriers) {
            device.ClearRenderTargetView(view, kRed.data());
            for (int i = 0; i < barriers; ++i) device.TiledResourceBarrier(before, first, after, second);
            device.Finish();
            size_t found = 0;
            for (const host::Submission& batch : adapter.kernel.TakeSubmissions())
                for (size_t at = 0; (at = batch.text.find("PIPE_CONTROL", at)) != std::string::npos; ++at) ++found;
            return found;
        };
        count(0);  // the first batches have more to set up
        const size_t one = count(1);
        return count(2) - one;
    };
    constexpr UINT kResource = D3D10DDI_HT_RESOURCE;
    // Null on both sides means any resource, so this barrier has to do everything: write out what
    // was rendered, and drop what may be read stale.
    const size_t both = countBarriers(0, nullptr, 0, nullptr);
    // Rendering came before, but `unused` has nothing to drop afterwards, so only the flush is
    // left. The next line is the reverse: nothing was written before, and only the invalidation is
    // left.
    const size_t flush = countBarriers(D3D10DDI_HT_RENDERTARGETVIEW, &view, kResource, &unused);
    const size_t invalidation = countBarriers(D3D10DDI_HT_SHADERRESOURCEVIEW, &unusedView, kResource, &used);
    EXPECT_GT(flush, 0u);
    EXPECT_GT(invalidation, 0u);
    EXPECT_EQ(both, flush + invalidation);
    EXPECT_EQ(countBarriers(kResource, &used, kResource, &used), both);
    // Without a pool, a resource in front of the barrier costs the same flush as the one that was
    // drawn to.
    EXPECT_EQ(countBarriers(kResource, &unmapped, kResource, &unused), flush);
    // Nothing was written to `unused`, and a shader handle is neither a resource nor a view of
    // one, so neither half of the barrier is needed.
    EXPECT_EQ(countBarriers(kResource, &unused, D3D10DDI_HT_SHADER, &used), 0u);
}

// The copy from the texture fills the whole buffer, and the update then replaces its first four
// bytes. NO_OVERWRITE lets the driver write without waiting, but were those bytes written before
// the copy ran, the copy would put the old ones back.
TEST_P(TiledResources, MeshesGetTheirTilesBeforeWhatIsAddedLater) {
    const auto texture = device.Create(Texture{.width = 128, .height = 128, .bind = kSampled, .misc = kTiled});
    const auto mesh = device.Create(Buffer{.size = kTile, .bind = kVertices});
    ASSERT_EQ(Map(texture, CreatePool(1)), S_OK);
    ByteVector contents = Pattern(kTile, 1);
    const Start first{};
    const Size one{.NumTiles = 1};
    device.UpdateTiles(texture, &first, &one, contents.data(), 0);
    device.CopyTiles(texture, &first, &one, mesh, 0, kTileCopyTiledToLinear);
    // For a buffer the box counts bytes from left to right: 0 to 4, in a single row and layer.
    const D3D10_DDI_BOX part{0, 0, 0, 4, 1, 1};
    std::fill_n(contents.begin(), 4, 9);
    device.Update(mesh, contents.data(), 0, 0, 0, &part, D3D11_1DDI_COPY_NO_OVERWRITE);
    EXPECT_EQ(ReadMapped(device, mesh, {kTile}), contents);
}

TEST_P(TiledResources, RefuseWhatCannotBeMapped) {
    device.bearsAllErrors = true;
    // Each entry has one trait that rules out tiles: a depth format with stencil, elements of 12
    // bytes, staging use, eight samples, sharing, or being a pool itself. The loop adds the tiled
    // flag to a copy.
    const Texture kImpossible[] = {
        {.width = 8, .height = 8, .format = DXGI_FORMAT_R24G8_TYPELESS, .bind = kDepth},
        {.width = 8, .height = 8, .format = DXGI_FORMAT_R32G32B32_FLOAT, .bind = kSampled},
        {.width = 8, .height = 8, .bind = kSampled, .usage = kStaging},
        {.width = 8, .height = 8, .bind = kTarget, .samples = 8},
        {.width = 8, .height = 8, .bind = kTarget, .misc = D3D10_DDI_RESOURCE_MISC_SHARED},
        {.width = 8, .height = 8, .bind = kTarget, .misc = kPool},
    };
    for (size_t i = 0; i < std::size(kImpossible); ++i) {
        SCOPED_TRACE(i);
        Texture texture = kImpossible[i];
        texture.misc |= kTiled;
        // A refused resource comes back as a handle without private data, and the refusal is
        // reported exactly once.
        EXPECT_FALSE(device.Create(texture).pDrvPrivate);
        EXPECT_EQ(device.TakeErrors().size(), 1u);
    }

    // At 200 texels across, the texture has two tiles, so `outside`, with X = 2, is the first
    // position past its end.
    const auto texture = device.Create(Texture{.width = 200, .height = 8, .bind = kSampled, .misc = kTiled});
    const auto plain = device.Create(Buffer{.size = kTile, .bind = kVertices}), pool = CreatePool(1);
    const Start first{}, outside{.X = 2};
    const Size one{.NumTiles = 1}, three{.NumTiles = 3};
    const ByteVector data(kTile);
    // The buffer isn't a pool, and in the next line it isn't tiled either. Each of these five
    // failing calls returns its code and also reports one error.
    EXPECT_EQ(Map(texture, plain), E_INVALIDARG);
    EXPECT_EQ(Map(plain, pool), E_INVALIDARG);
    EXPECT_EQ(Map(texture, pool, 0, 128 - 1), E_OUTOFMEMORY);  // the second tile lies behind the pool
    // Three tiles are one more than the texture has.
    EXPECT_EQ(device.CopyTileMappings(texture, &first, texture, &first, &three, 0), E_OUTOFMEMORY);
    EXPECT_EQ(device.CopyTileMappings(texture, &first, plain, &first, &one, 0), E_INVALIDARG);
    EXPECT_EQ(device.TakeErrors().size(), 5u);
    device.UpdateTiles(texture, &first, &one, nullptr, 0);
    device.UpdateTiles(texture, &outside, &one, data.data(), 0);
    device.UpdateTiles({}, &first, &one, data.data(), 0);
    // From byte 1 on, the buffer is one byte too short for a whole tile.
    device.CopyTiles(texture, &first, &one, plain, 1, kTileCopyTiledToLinear);
    for (const auto buffer : {D3D10DDI_HRESOURCE{}, pool})
        device.CopyTiles(texture, &first, &one, buffer, 0, kTileCopyTiledToLinear);
    device.ResizeTilePool(texture, kTile);
    device.ResizeTilePool(pool, uint64_t{1} << 40);
    constexpr HRESULT kNullArgument = static_cast<HRESULT>(0x88760885);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(kNullArgument, E_INVALIDARG, E_OUTOFMEMORY)) << "copies do what fits";
    // The refusals left both usable. The pool was created with one tile, yet both tiles of the
    // texture can be mapped from 0 on: the end that counts for mappings is the one met above at
    // tile 128, not the size asked for.
    EXPECT_EQ(Map(texture, pool), S_OK);
}

// Mapped without a pool, tiles go to other places of the one that the resource has.
TEST_P(TiledResources, GoOnWithTheirPool) {
    const auto buffer = device.Create(Buffer{.size = 2 * kTile, .bind = kVertices, .misc = kTiled});
    ASSERT_EQ(Map(buffer, CreatePool(4)), S_OK);
    const Start tiles[] = {{.X = 0}, {.X = 1}};
    const Size one{.NumTiles = 1}, two{.NumTiles = 2};
    device.UpdateTiles(buffer, &tiles[0], &two, Pattern(2 * kTile, 1).data(), 0);
    // Tile 0 of the buffer moves to tile 1 of the pool, where tile 1 of the buffer already lies,
    // so both halves of the buffer now share memory.
    const UINT flags = 0, second = 1;
    ASSERT_EQ(device.UpdateTileMappings(buffer, 1, &tiles[0], &one, {}, 1, &flags, &second, nullptr, 0), S_OK);
    const auto copy = device.Create(Buffer{.size = 2 * kTile, .usage = kStaging});
    device.ResourceCopy(copy, buffer);
    const ByteVector contents = ReadMapped(device, copy, {2 * kTile, 1});
    EXPECT_TRUE(std::equal(&contents[0], &contents[kTile], &contents[kTile]));
    // Equal halves alone could also mean that both are empty, so this checks that they hold the
    // second half of the pattern.
    EXPECT_EQ(contents[0], Pattern(2 * kTile, 1)[kTile]);
}

// Some tiles may lead to a pool since a change to it failed, but none does after another change.
TEST_P(TiledResources, LetGoOfPoolsThatTheyLeave) {
    const auto texture = device.Create(Texture{.width = 200, .height = 8, .bind = kSampled, .misc = kTiled});
    const auto first = CreatePool(1), lost = CreatePool(1), last = CreatePool(1);
    EXPECT_EQ(Map(texture, first), S_OK);
    // The change to `lost` breaks off at the kernel call, when the texture may have tiles in
    // `first` and in `lost`. The full mapping to `last` must release both.
    adapter.kernel.FailCall(host::KernelCall::UpdateGpuVirtualAddress, 1, E_OUTOFMEMORY);
    EXPECT_EQ(Map(texture, lost), E_OUTOFMEMORY);
    EXPECT_EQ(device.TakeErrors().size(), 1u);
    EXPECT_EQ(Map(texture, last), S_OK);
    device.Finish();
    // Counted once the work is finished, so that only the pools destroyed next make a difference.
    // The texture still leads to `last`, which therefore stays, and 3 - 1 = 2 allocations go. A
    // reference left over from the failed change would make it fewer.
    const size_t before = device.kernel.Held().allocations;
    for (const auto pool : {first, lost, last}) device.Destroy(pool);
    device.Finish();
    EXPECT_EQ(before - device.kernel.Held().allocations, 2u);
}

// Whatever the kernel driver can't do, what was there before goes on working.
TEST_P(TiledResources, SurviveEveryFailure) {
    const TextureCase kind{"", {.width = 200, .height = 8, .bind = kTarget | kSampled, .misc = kTiled}};
    // The body runs with one kernel call after another failing, so creation may fail too, and
    // every handle is checked before use. Results are ignored, because which call fails differs
    // from run to run.
    WithEachCallFailing(adapter.kernel, E_OUTOFMEMORY, [&] {
        const auto pool = CreatePool(1);
        const auto texture = device.Create(kind.texture);
        if (pool.pDrvPrivate && texture.pDrvPrivate) {
            // 300 tiles reach far past tile 128, where a pool of one tile ends for mappings, so
            // growing takes new memory and more calls that can fail.
            device.ResizeTilePool(pool, 300 * kTile);
            Map(texture, pool);
            const auto view = device.Create(host::RenderTargetView{.resource = texture});
            if (view.pDrvPrivate) device.ClearRenderTargetView(view, kRed.data());
            // Shrinks the pool to nothing while the texture is still mapped to it and the clear
            // may not have run yet.
            device.ResizeTilePool(pool, 0);
        }
        // Work and errors of this run are cleared away before the next. The pool is destroyed
        // ahead of the texture, so it goes while tiles may still lead to it.
        device.Finish();
        device.TakeErrors();
        for (const auto resource : {pool, texture})
            if (resource.pDrvPrivate) device.Destroy(resource);
    });
}

}  // namespace
