// Pictures are sharpened as the same arithmetic does it here, by the strength from the control panel.
#include "tests/driver/postfx/picture.h"
#include "tests/driver/postfx/shown_pictures.h"
#include "tests/random_seed.h"

#include <random>

namespace {

// Sharpens a picture on the CPU and checks that the driver shows the same, within a small
// tolerance. The test draws noise and a flat area, shows them at several percentages, and compares
// them with Sharpened. For an sRGB format Converted wraps that step, to linear values before it
// and back after it.
Picture Converted(Picture picture, float (*convert)(float)) {
    for (Color& color : picture.colors) std::ranges::transform(color, color.begin(), convert);
    return picture;
}

// Beyond the border everything is black, which leaves the pixels there as they are.
Picture Sharpened(const Picture& picture, float strength) {
    Picture result = picture;
    // Border pixels keep the copied colors: a black neighbour would make least 0, hence the weight
    // 0, and the pixel its own value. Reading from picture, not result, keeps sharpened neighbours
    // out of the sum.
    for (int y = 1; y < picture.height - 1; ++y) {
        for (int x = 1; x < picture.width - 1; ++x) {
            for (size_t channel = 0; channel < 3; ++channel) {
                const auto at = [&](int right, int down) { return picture.At(x + right, y + down)[channel]; };
                const std::array neighbours = {at(-1, 0), at(1, 0), at(0, -1), at(0, 1)};
                const float least = std::min(at(0, 0), std::ranges::min(neighbours));
                const float most = std::max(at(0, 0), std::ranges::max(neighbours));
                // Lies between -0.2 and 0 for strengths up to 1, so the divisor 1 + 4 * weight
                // stays above 0.2; the 1/256 prevents 0 / 0 in black. With strength 1, a centre of
                // 0.5 and neighbours of 0.4, it is about -0.139, and the centre becomes about
                // 0.625.
                const float weight =
                    least / (most + 1.0f / 256) * (most * most * most - 1) * (0.125f + 0.075f * strength);
                const float sum = neighbours[0] + neighbours[1] + neighbours[2] + neighbours[3];
                result.colors[y * picture.width + x][channel] =
                    std::clamp((at(0, 0) + weight * sum) / (1 + 4 * weight), 0.0f, 1.0f);
            }
        }
    }
    return result;
}

struct Panel {
    uint32_t percent;
    float strength;
};

class Sharpening : public testing::TestWithParam<Family> {};
ON_BOTH_FAMILIES(Sharpening);

TEST_P(Sharpening, FollowsItsFormula) {
    constexpr int kWidth = 45, kHeight = 37;
    const uint32_t seed = RandomSeed();
    SCOPED_TRACE("seed " + std::to_string(seed));
    std::mt19937 random(seed);
    std::vector<uint32_t> drawn(kWidth * kHeight);
    for (size_t i = 0; i < drawn.size(); ++i) drawn[i] = i < drawn.size() / 2 ? random() : 0x100A0A0A;  // noise; flat
    const Picture before = PictureFrom(kWidth, kHeight, drawn);

    // Even 0 percent sharpens, with a factor of 0.125 against 0.2 at 100. Values above 100 count
    // as 100.
    for (const auto& [percent, strength] : {Panel{0, 0}, {50, 0.5f}, {100, 1}, {101, 1}}) {
        const host::ControlPanel panel({.sharpens = 1, .percent = percent});
        host::Adapter adapter(GetParam());
        host::Device device(adapter);
        for (const DXGI_FORMAT format : {DXGI_FORMAT_R8G8B8A8_UNORM, DXGI_FORMAT_R8G8B8A8_UNORM_SRGB}) {
            SCOPED_TRACE(testing::Message() << percent << " percent, format " << format);
            const bool isSrgb = format == DXGI_FORMAT_R8G8B8A8_UNORM_SRGB;
            host::SwapChain swapChain(device, kWidth, kHeight, format);
            const std::vector<uint32_t> shown = Show(device, swapChain, drawn, kWidth * 4);
            const Picture expected = isSrgb ? Converted(Sharpened(Converted(before, ToLinear), strength), ToSrgb)
                                            : Sharpened(before, strength);
            // Rounding to 8 bits alone can cost half a step.
            EXPECT_LE(FarthestChannel(PictureFrom(kWidth, kHeight, shown), expected), 1.5);
            // PictureFrom drops alpha, so this checks that it survives, in a flat corner that must
            // not change.
            EXPECT_EQ(shown.back(), 0x100A0A0A);
        }
    }
}

}  // namespace
