// An application's shaders may read each sample of a target, so that effects never leave it fewer than it asked for.
#include "host/runtime/control_panel.h"
#include "tests/device_test.h"
#include "tests/drawing.h"

namespace {

// Counts the samples that a target really has under various control panel settings. CountSamples
// covers a target of a single pixel with a rectangle inside an occlusion query, so that the
// query's result is the number of samples per pixel. A tiled target is only created, not drawn to.
class SamplesOfTargets : public testing::TestWithParam<Family> {};
ON_BOTH_FAMILIES(SamplesOfTargets);

uint64_t CountSamples(Family family, UINT asked) {
    host::Adapter adapter(family);
    host::Device device(adapter);
    Drawing drawing(device, 1, 1, {.bind = kTarget, .samples = asked});
    drawing.SetShaders(kPassPosition, kWhitePixels);
    drawing.SetRectangle(-1, 1, 1, -1);
    const D3D10DDI_HQUERY query = device.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_OCCLUSION});
    device.QueryBegin(query);
    // Two triangles cover the pixel, and a sample on their common edge belongs to just one of
    // them, so 4 samples count as 4.
    device.Draw(6, 0);
    device.QueryEnd(query);
    device.Finish();
    uint64_t samples = 0;
    device.QueryGetData(query, &samples, sizeof samples, 0);
    return samples;
}

TEST_P(SamplesOfTargets, AreThoseAskedForOrMore) {
    // A set number raises targets that have several samples already: 8 makes 8 of 4, but leaves 1
    // at 1. Lower numbers take nothing away, and with anti-aliasing at 2 even 8 leaves 4 alone.
    const struct {
        host::PictureSettings settings;
        UINT asked;
        uint64_t samples;
    } kCases[] = {
        {{.antiAliasing = 1}, 4, 4}, {{.samples = 8, .antiAliasing = 2}, 4, 4},
        {{.samples = 1}, 4, 4},      {{.samples = 2}, 4, 4},
        {{.samples = 8}, 4, 8},      {{.samples = 8}, 1, 1},
    };
    for (const auto& [settings, asked, samples] : kCases) {
        const host::ControlPanel panel(settings);
        EXPECT_EQ(CountSamples(GetParam(), asked), samples)
            << asked << " asked for, " << settings.samples << " set, anti-aliasing " << settings.antiAliasing;
    }
}

// Their tiles have another shape with each number.
TEST_P(SamplesOfTargets, StayAsTheyAreInTiles) {
    const host::ControlPanel panel({.samples = 8});
    host::Adapter adapter(GetParam());
    host::Device device(adapter);
    const host::Texture tiled{
        .width = 512, .height = 256, .bind = kTarget, .misc = D3DWDDM1_3DDI_RESOURCE_MISC_TILED, .samples = 4};
    EXPECT_TRUE(device.Create(tiled).pDrvPrivate);
}

}  // namespace
