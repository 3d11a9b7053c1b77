// Whatever a careless caller passes to blits, presents, offers, tiles and queries, the device refuses it or bears it.
#include "tests/device_test.h"
#include "tests/random_seed.h"
#include "tests/resource_flags.h"

#include <random>

namespace {

// Throws random calls at one device that holds many kinds of buffers, textures and queries, and
// asks only that it outlives them. The constructor fills two pools of handles. Call picks handles,
// numbers and an entry point, and the test repeats that up to 400 times. Every choice comes from
// one generator, so the seed in the trace leads back to the same calls only while the draws keep
// their number and order.
constexpr UINT kTile = 0x10000;
constexpr UINT kTiled = D3DWDDM1_3DDI_RESOURCE_MISC_TILED;
constexpr UINT kPool = D3DWDDM1_3DDI_RESOURCE_MISC_TILE_POOL;

class CarelessCalls : public DeviceTest {
protected:
    CarelessCalls() {
        // The tiled buffer has five tiles and the pool four, so that even a modest mapping can run
        // over the pool's end.
        const host::Buffer buffers[] = {
            {.size = 8 * kTile, .bind = kVertices},
            {.size = 5 * kTile, .bind = kVertices, .misc = kTiled},
            {.size = 4 * kTile, .misc = kPool},
            {.size = 256, .usage = kStaging},
        };
        // They differ in what limits a copy: samples, mips, slices, compressed blocks, planes,
        // depth, dimensions and CPU access. The tiled one has its full chain of eight mips, with
        // widths 200, 100, 50, 25, 12, 6, 3 and 1.
        const host::Texture textures[] = {
            {.width = 20, .height = 12, .bind = kTarget | kShown, .samples = 4, .primary = DXGI_DDI_PRIMARY_DESC{}},
            {.width = 200, .height = 140, .bind = kTarget | kSampled, .misc = kTiled, .mips = 8, .slices = 2},
            {.width = 20, .height = 12, .bind = kTarget | kSampled, .mips = 4, .slices = 3},
            {.width = 20, .height = 12, .format = DXGI_FORMAT_BC1_UNORM, .bind = kSampled},
            {.width = 20, .height = 12, .format = DXGI_FORMAT_NV12, .bind = kTarget | kSampled},
            {.width = 20, .height = 12, .format = DXGI_FORMAT_R32_TYPELESS, .bind = kDepth},
            {.width = 20, .height = 12, .depth = 5, .bind = kTarget, .dimension = k3D},
            {.width = 20, .bind = kTarget, .dimension = k1D},
            {.width = 20, .height = 12, .usage = kStaging},
        };
        for (const host::Buffer& buffer : buffers) resources_.push_back(device.Create(buffer));
        for (const host::Texture& texture : textures) resources_.push_back(device.Create(texture));
        for (UINT kind = 0; kind <= D3D11DDI_QUERY_STREAMOVERFLOWPREDICATE_STREAM0; ++kind)
            queries_.push_back(device.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY{kind}}));
    }

    // Gives 0 to end - 1, so end must not be 0.
    uint32_t Below(size_t end) { return static_cast<uint32_t>(random_() % end); }
    // Half the numbers are 0 to 3 and mostly valid, the others lie at edges. For the texture of 4
    // mips and 3 slices, 11 is the last subresource and 12 the first beyond it; 19, 20 and 21
    // surround the usual width. The largest ones overflow as soon as something is added or
    // multiplied.
    UINT Number() {
        static constexpr UINT kNumbers[] = {4,   5,   8,   11,   12,      13,         19,         20,        21,
                                            100, 127, 128, 1000, 1 << 20, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF};
        return Below(2) ? Below(4) : kNumbers[Below(std::size(kNumbers))];
    }
    D3D10DDI_HRESOURCE Resource() { return resources_[Below(resources_.size())]; }
    D3D10DDI_HQUERY Query() { return queries_[Below(queries_.size())]; }
    D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE Start() { return {Number(), Number(), Below(4), Below(4)}; }
    // The count of tiles and the box are drawn apart, so they often contradict each other. The
    // cast keeps the low 16 bits of a height: 1 << 20 becomes 0, and 0xFFFFFFFF becomes 65535.
    D3DWDDM1_3DDI_TILE_REGION_SIZE Size() {
        return {.NumTiles = Number(),
                .bUseBox = Below(2) != 0,
                .Width = Number(),
                .Height = static_cast<UINT16>(Number()),
                .Depth = static_cast<UINT16>(Below(3))};
    }

    void Call() {
        // Both may be the same resource, or empty, so copies onto themselves occur too.
        const auto resource = Resource(), other = Resource();
        const auto start = Start(), otherStart = Start();
        const auto size = Size();
        const UINT number = Number(), flags = Below(16), offset = Number(), count = Number();
        const DXGI_DDI_PRESENT_SURFACE surfaces[] = {{resource, number}, {other, 0}};
        const DXGI_DDI_PRESENT_MULTIPLANE_OVERLAY1 plane{
            .Enabled = TRUE, .hResource = resource, .SubResourceIndex = number};
        // Room for the eleven counters of pipeline statistics, the largest answer of a query: 88
        // bytes. The size passed below is 0 to 88 and so never exceeds it.
        uint64_t result[11];
        switch (Below(15)) {
            case 0:
                // Here the subresources are wild and the rectangle is sensible; Blt1 below does it
                // the other way round, and its left edge may lie beyond its right one.
                device.dxgi.Blt({.hDstResource = resource,
                                 .DstSubresource = Number(),
                                 .DstRight = 20,
                                 .DstBottom = 12,
                                 .hSrcResource = other,
                                 .SrcSubresource = number,
                                 .Flags = flags});
                break;
            case 1:
                device.dxgi.Blt1({.hDstResource = resource,
                                  .DstRight = Number(),
                                  .DstBottom = Number(),
                                  .hSrcResource = other,
                                  .SrcLeft = Number(),
                                  .SrcRight = Number(),
                                  .SrcBottom = Number(),
                                  .Flags = flags});
                break;
            case 2:
                device.dxgi.Present({.hSurfaceToPresent = resource, .hDstResource = other});
                break;
            case 3:
                device.dxgi.Present1({.phSurfacesToPresent = surfaces, .SurfacesToPresent = 1 + Below(2)});
                break;
            case 4:
                device.dxgi.PresentMultiplaneOverlay1({.PresentPlaneCount = 1, .pPresentPlanes = &plane});
                break;
            case 5:
                device.dxgi.ResolveSharedResource({.hResource = resource});
                break;
            case 6:
                // Reclaimed at once, so that later steps don't find the resource still on offer.
                device.dxgi.OfferResources1({.phResources = &resource, .Resources = 1, .Priority = 1, .Flags = flags});
                device.dxgi.ReclaimResources({.phResources = &resource, .Resources = 1});
                break;
            case 7:
            case 8:
                device.UpdateTileMappings(resource, 1, &start, &size, other, 1, Below(2) ? &flags : nullptr, &offset,
                                          &count, Below(2));
                break;
            case 9:
                device.CopyTileMappings(resource, &start, other, &otherStart, &size, Below(2));
                break;
            case 10:
                device.UpdateTiles(resource, &start, &size, tiles_.data(), Below(2));
                break;
            case 11:
                // Widened before the shift, so that offsets pass 32 bits: 0x80000000 shifted by 19
                // is 2 to the power of 50.
                device.CopyTiles(resource, &start, &size, other, uint64_t{number} << Below(20), flags);
                break;
            case 12:
                // Nothing pairs these calls, so a query may end without a beginning or begin
                // twice.
                Below(2) ? device.QueryBegin(Query()) : device.QueryEnd(Query());
                break;
            case 13:
                device.QueryGetData(Query(), result, Below(sizeof result + 1), flags);
                break;
            default:
                device.SetPredication(Query(), static_cast<BOOL>(number));
                break;
        }
    }

    // Stands before random_, because members are initialized in the order of their declaration and
    // the generator needs the seed.
    const uint32_t seed_ = RandomSeed();
    std::mt19937 random_{seed_};
    // Begins with an empty handle, so that calls also meet no resource at all: one draw in 14,
    // beside the 4 buffers and 9 textures.
    std::vector<D3D10DDI_HRESOURCE> resources_ = {{}};
    std::vector<D3D10DDI_HQUERY> queries_ = {{}};
    const std::vector<std::byte> tiles_ = std::vector<std::byte>(64 * kTile);
};
ON_BOTH_FAMILIES(CarelessCalls);

TEST_P(CarelessCalls, AreRefusedOrBorne) {
    device.bearsAllErrors = true;
    for (int step = 0; step < 400 && !HasFailure(); ++step) {
        SCOPED_TRACE(testing::Message() << "seed " << seed_ << ", step " << step);
        Call();
        // Arguments may be refused with other errors, but none may cost the application its
        // device.
        EXPECT_THAT(device.TakeErrors(), testing::Not(testing::Contains(D3DDDIERR_DEVICEREMOVED)));
        // Lets the work of up to 20 calls pile up before it is waited for.
        if (step % 20 == 0) device.Finish();
    }
}

}  // namespace
