#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/drawing.h"

namespace {

class Triangles : public DeviceTest {};
ON_BOTH_FAMILIES(Triangles);

constexpr UINT kSize = 16;
constexpr uint32_t kWhiteTexel = 0xFFFFFFFF;

// The left edge and the horizontal top belong to a triangle, the others don't.
TEST_P(Triangles, CoverWhatLiesInside) {
    Drawing drawing(device, kSize, kSize);
    drawing.SetShaders(kPassPosition, kWhitePixels);
    drawing.SetVertices({{-1, 1}, {1, 1}, {-1, -1}});
    device.ClearRenderTargetView(drawing.view, kRed.data());
    device.Draw(3, 0);

    Pixels expected;
    for (UINT y = 0; y < kSize; ++y)
        for (UINT x = 0; x < kSize; ++x) expected.push_back(x + y + 1 < kSize ? kWhiteTexel : kRedTexel);
    EXPECT_EQ(drawing.Picture(), expected);
}

}  // namespace
