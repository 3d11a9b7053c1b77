// The surface state that a resource keeps of its whole self.
#define CORE kin9
#define CORE_FAMILY 9
#include "driver/core/resources/surface_state_template.h"
#include "tests/device_test.h"

namespace {

using kin9::CopyRectangle;
using testing::ElementsAre;

class ResourceSurfaceState : public DeviceTest {
protected:
    // The resources of both families hold the same fields.
    const kin9::SurfaceState& Of(D3D10DDI_HRESOURCE resource) { return kin9::ResourceFrom(resource)->surfaceState; }
};
ON_BOTH_FAMILIES(ResourceSurfaceState);

// Six slices make one cube, with its six face bits set but not the array bit. Twelve slices are
// two cubes, and there the array bit joins them.
TEST_P(ResourceSurfaceState, TellsCubesFromArraysOfCubes) {
    constexpr uint32_t kArray = 1 << 28, kFaces = 0x3F;
    host::Texture cube{.width = 8, .height = 8, .slices = 6, .dimension = D3D10DDIRESOURCE_TEXTURECUBE};
    EXPECT_EQ(Of(device.Create(cube)).dwords[0] & (kArray | kFaces), kFaces);
    cube.slices = 12;
    EXPECT_EQ(Of(device.Create(cube)).dwords[0] & (kArray | kFaces), kArray | kFaces);
}

TEST_P(ResourceSurfaceState, IsReadyToBindForConstants) {
    const auto& state = Of(device.Create(host::Buffer{.size = 64, .bind = D3D10_DDI_BIND_CONSTANT_BUFFER}));
    const bool isKin9 = GetParam() == Family::Kin9;
    EXPECT_EQ(state.dwords[0], isKin9 ? 0x80014000 : 0x87FD4000);
    // For kin9 the 64 bytes are four elements of 16, each number stored less one: 3 here and 15
    // below. The other family counts single bytes, hence 63 and 0.
    EXPECT_EQ(state.dwords[2], isKin9 ? 3 : 63);
    EXPECT_EQ(state.dwords[3], isKin9 ? 15 : 0);
    EXPECT_EQ(state.dwords[1] >> 31, !isKin9);
}

TEST(CopyRectangles, CoverEveryByteOfABuffer) {
    const auto rectanglesOf = [](uint32_t bytes) {
        return kin9::CopyRectanglesOf({.mip0 = {.TexelWidth = bytes}, .dimension = D3D10DDIRESOURCE_BUFFER});
    };
    constexpr CopyRectangle kNone{};
    // Texels take 16 bytes. 8192 by 4 of them cover 0x80000 bytes, and the 475712 bytes left are
    // 7433 by 4, with a pitch of 7433 * 16 = 118928.
    EXPECT_THAT(rectanglesOf(1'000'000),
                ElementsAre(CopyRectangle{8192, 4, 0x20000, 0}, CopyRectangle{7433, 4, 118928, 0x80000}, kNone));
    // One texel by four rows covers 64 bytes, and the other 36 round up to three texels.
    EXPECT_THAT(rectanglesOf(100), ElementsAre(kNone, CopyRectangle{1, 4, 16, 0}, CopyRectangle{3, 1, 48, 64}));
}

}  // namespace
