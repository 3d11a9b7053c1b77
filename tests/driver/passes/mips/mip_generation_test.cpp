// Mips against the mean of what lies above them.
#include "tests/resource_contents.h"

namespace {

using host::Texture;

// Checks the generated mips of a flat texture array and of a volume. Each expected mip is computed
// with HalfOf from the expected one above it, never from what the device wrote, and then compared
// with what Read finds in that subresource.
class MipGeneration : public DeviceTest {
protected:
    using Floats = std::vector<float>;

    // Averages blocks of 2 x 2 texels, or of 2 x 2 x 2 where there are two layers or more. In a
    // block, i % 2 steps along x, i / 2 % 2 along y and i / 4 along z. Width and height have to be
    // at least 2, since only the depth is kept from reaching 0.
    static Floats HalfOf(const Floats& above, uint32_t width, uint32_t height, uint32_t depth) {
        const uint32_t z2 = std::min(depth, 2u);
        Floats half;
        for (uint32_t z = 0; z < std::max(depth / 2, 1u); ++z)
            for (uint32_t y = 0; y < height / 2; ++y)
                for (uint32_t x = 0; x < width / 2; ++x) {
                    float sum = 0;
                    for (uint32_t i = 0; i < 4 * z2; ++i)
                        sum += above[((z * z2 + i / 4) * height + y * 2 + i / 2 % 2) * width + x * 2 + i % 2];
                    half.push_back(sum / static_cast<float>(4 * z2));
                }
        return half;
    }

    Floats Read(D3D10DDI_HRESOURCE texture, UINT subresource, uint32_t width, uint32_t height, uint32_t depth) {
        const ByteVector bytes = ReadMapped(device, texture, Rows{width * 4, height, depth}, subresource);
        Floats texels(bytes.size() / sizeof(float));
        std::memcpy(texels.data(), bytes.data(), bytes.size());
        return texels;
    }
};
ON_BOTH_FAMILIES(MipGeneration);

TEST_P(MipGeneration, TakesTheMeanOfFourOrEightTexels) {
    for (const uint32_t depth : {1, 8}) {
        const bool isVolume = depth > 1;
        const Texture description{.width = 16,
                                  .height = 8,
                                  .depth = depth,
                                  .format = DXGI_FORMAT_R32_FLOAT,
                                  .bind = kTarget | kSampled,
                                  .mips = 4,
                                  .slices = isVolume ? 1u : 3u,
                                  .dimension = isVolume ? k3D : k2D};
        const auto texture = device.Create(description);
        Floats above(16 * 8 * depth);
        // Squares grow unevenly, so no single texel passes for the mean: the first block of the
        // flat texture holds 0, 1, 256 and 289, which makes 136.5.
        for (size_t i = 0; i < above.size(); ++i) above[i] = static_cast<float>(i * i % 1000);
        const UINT slice = isVolume ? 0 : 1;
        // A slice has four mips, so mip 0 of slice 1 is subresource 4.
        device.Update(texture, above.data(), 16 * 4, 16 * 8 * 4, slice * 4);
        device.GenMips(device.Create(
            host::ShaderResourceView{.resource = texture, .mips = 3, .first = slice, .count = isVolume ? 0u : 1u}));

        uint32_t width = 16, height = 8, depthAbove = depth;
        for (UINT mip = 1; mip < 3; ++mip) {
            above = HalfOf(above, width, height, depthAbove);
            width /= 2, height /= 2, depthAbove = std::max(depthAbove / 2, 1u);
            const Floats texels = Read(texture, slice * 4 + mip, width, height, depthAbove);
            ASSERT_EQ(texels.size(), above.size());
            for (size_t i = 0; i < texels.size(); ++i) ASSERT_NEAR(texels[i], above[i], 0.01) << mip << ", " << i;
        }
        EXPECT_THAT(Read(texture, slice * 4 + 3, 2, 1, 1), testing::Each(0.0f));  // not of the view
    }
}

}  // namespace
