// The surface state that a resource keeps of its whole self.
#include "driver/core/resources/surfaces/surface_state_template.h"
#include "tests/core/core_test.h"
#include "tests/resource_flags.h"

namespace CORE {
namespace {

using testing::ElementsAre;

// Checks the surface state that a resource is given at creation, by its raw dwords, and the
// rectangles into which a copy of a whole resource is split. The fixture creates resources for the
// former; the latter needs no device, just a description.
class SUITE(ResourceSurfaceState) : public CoreTest {
protected:
    const SurfaceState& Of(D3D10DDI_HRESOURCE resource) { return ResourceFrom(resource)->surfaceState; }
};

TEST_F(SUITE(ResourceSurfaceState), TellsCubesFromArraysOfCubes) {
    constexpr uint32_t kArray = 1 << 28, kFaces = 0x3F;
    host::Texture cube{.width = 8, .height = 8, .slices = 6, .dimension = kCube};
    // Six slices are one cube: the six face bits are set and the array bit isn't. Twelve slices
    // are two cubes and need both.
    EXPECT_EQ(Of(device.Create(cube)).dwords[0] & (kArray | kFaces), kFaces);
    cube.slices = 12;
    EXPECT_EQ(Of(device.Create(cube)).dwords[0] & (kArray | kFaces), kArray | kFaces);
}

TEST_F(SUITE(ResourceSurfaceState), IsReadyToBindForConstants) {
    const auto& state = Of(device.Create(host::Buffer{.size = 64, .bind = kConstants}));
    EXPECT_EQ(state.dwords[0], ByFamily(0x80014000, 0x87FD4000));
    // Sizes are stored less one: 64 bytes are four elements of 16, hence 3 and 15, or 64 single
    // bytes, hence 63 and 0.
    EXPECT_EQ(state.dwords[2], ByFamily(3, 63));
    EXPECT_EQ(state.dwords[3], ByFamily(15, 0));
    EXPECT_EQ(state.dwords[1] >> 31, ByFamily(0, 1));
}

TEST(SUITE(CopyRectangles), CoverEveryByte) {
    const auto rectanglesOf = [](D3D10DDIRESOURCE_TYPE dimension, uint32_t width, uint32_t height) {
        return CopyRectanglesOf({.mip0 = {.TexelWidth = width, .TexelHeight = height},
                                 .dimension = dimension,
                                 .format = DXGI_FORMAT_R32G32B32A32_FLOAT});
    };
    constexpr auto kBuffer = D3D10DDIRESOURCE_BUFFER;
    constexpr CopyRectangle kNone{};
    // Four rows of 8192 texels of 16 bytes cover 0x80000 bytes. The other 475,712 make four rows
    // of 7433.
    EXPECT_THAT(rectanglesOf(kBuffer, 1'000'000, 1),
                ElementsAre(CopyRectangle{8192, 4, 0x20000, 0}, CopyRectangle{7433, 4, 118928, 0x80000}, kNone));
    // 100 bytes round up to seven texels: four rows of one, then three in a row at byte 64.
    EXPECT_THAT(rectanglesOf(kBuffer, 100, 1),
                ElementsAre(kNone, CopyRectangle{1, 4, 16, 0}, CopyRectangle{3, 1, 48, 64}));
    EXPECT_THAT(rectanglesOf(k2D, 8192, 5), ElementsAre(CopyRectangle{8192, 5}, kNone, kNone));
    EXPECT_THAT(rectanglesOf(k2D, 40000, 5),
                ElementsAre(CopyRectangle{16384, 5}, CopyRectangle{23616, 5, 0, 5 * 0x40000}, kNone));
}

}  // namespace
}  // namespace CORE
