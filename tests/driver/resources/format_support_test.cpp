/*
 * Asks the driver what it can do with a format, with a number of samples and with a pair of
 * surfaces to flip between, and compares the answers with fixed expectations. The first answers
 * depend on the family, the others are the same on both. Each question writes its answer through a
 * pointer.
 */
#include "tests/device_test.h"

namespace {

class FormatSupport : public DeviceTest {};
ON_BOTH_FAMILIES(FormatSupport);

constexpr UINT kUnknown = 0x8000'0000;

TEST_P(FormatSupport, DiffersBetweenTheFamilies) {
    // The formats are plain integers, since 133 and 0xFFFFFFFF are asked for as well, and are cast
    // at the call.
    const struct {
        uint32_t format;
        UINT kin9, kin11;
    } cases[] = {
        {DXGI_FORMAT_R8G8B8A8_UNORM, 0x2021F, 0x2021F},
        {DXGI_FORMAT_R16_UNORM, 0x1F, 0x2001F},
        {DXGI_FORMAT_D24_UNORM_S8_UINT, 8, 8},
        {DXGI_FORMAT_Y210, kUnknown, 0x4201},
        {DXGI_FORMAT_V408, kUnknown, kUnknown},
        {133, kUnknown, kUnknown},
        {0xFFFF'FFFF, kUnknown, kUnknown},
    };
    for (const auto& [format, kin9, kin11] : cases) {
        UINT caps = 0;
        device.CheckFormatSupport(static_cast<DXGI_FORMAT>(format), &caps);
        EXPECT_EQ(caps, GetParam() == Family::Kin9 ? kin9 : kin11) << "format " << format;
    }
}

TEST_P(FormatSupport, KnowsTheSampleCountsOfAFormat) {
    const auto countsOf = [&](uint32_t format, UINT flags) {
        std::vector<UINT> counts;
        for (const UINT count : {0, 1, 2, 3, 4, 8, 16, 32, 33}) {
            // It starts at 7 so that a call that writes nothing counts as support, and shows up as
            // a wrong count such as 3 or 33.
            UINT levels = 7;
            device.CheckMultisampleQualityLevels(static_cast<DXGI_FORMAT>(format), count, flags, &levels);
            if (levels) counts.push_back(count);
        }
        return counts;
    };
    constexpr UINT kTiled = 1;
    EXPECT_THAT(countsOf(DXGI_FORMAT_R8G8B8A8_UNORM, 0), testing::ElementsAre(1, 2, 4, 8, 16));
    EXPECT_THAT(countsOf(DXGI_FORMAT_R8G8B8A8_UNORM, kTiled), testing::ElementsAre(1, 4));
    EXPECT_THAT(countsOf(DXGI_FORMAT_R32G32B32A32_FLOAT, kTiled), testing::ElementsAre(1));
    EXPECT_THAT(countsOf(DXGI_FORMAT_BC1_UNORM, 0), testing::ElementsAre(1));
    EXPECT_THAT(countsOf(133, 0), testing::IsEmpty());
}

TEST_P(FormatSupport, LetsTheDisplayFlipBetweenEqualSurfaces) {
    constexpr UINT kImmediate = 1;
    const auto surface = [&](host::Texture texture) {
        texture.width = texture.height = 256;
        texture.bind = D3D10_DDI_BIND_RENDER_TARGET;
        return device.Create(texture);
    };
    const auto canFlip = [&](D3D10DDI_HRESOURCE from, D3D10DDI_HRESOURCE to, UINT flags) {
        // Neither TRUE nor FALSE, so an answer that was not written fails either comparison.
        BOOL supported = 7;
        device.CheckDirectFlipSupport(from, to, flags, &supported);
        return supported;
    };
    const auto shown = surface({}), other = surface({}), blueFirst = surface({.format = DXGI_FORMAT_B8G8R8A8_UNORM});
    EXPECT_EQ(canFlip(shown, other, kImmediate), TRUE);
    // Red and blue may change places in an ordinary flip, but not in an immediate one. Another
    // texel size or several samples rule out even the ordinary flip.
    EXPECT_EQ(canFlip(shown, blueFirst, 0), TRUE);
    EXPECT_EQ(canFlip(shown, blueFirst, kImmediate), FALSE);
    EXPECT_EQ(canFlip(shown, surface({.format = DXGI_FORMAT_R16G16B16A16_FLOAT}), 0), FALSE);
    EXPECT_EQ(canFlip(shown, surface({.samples = 4}), 0), FALSE);
    EXPECT_EQ(canFlip(shown, {}, 0), FALSE);
}

}  // namespace
