// Textures as any sampler reads them, against the rules written down once more.
#include "tests/driver/draw/pictures/drawing_test.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <cstring>
#include <optional>

namespace {

using Color = std::array<float, 4>;
using Size = std::array<int, 3>;

// Checks what textures give through samplers against a model of the rules in plain C++. Samplers
// makes random textures and sampler descriptions, the first test draws small pictures with them,
// and a Lookup says what the pixels should hold. In it At settles the level of detail and picks
// mips, Filtered finds the texels around a place, TexelAt applies address modes, border and
// comparison, and Mixed joins texels and then mips. The other two tests do without the model:
// their textures hold one number throughout a mip, so the result tells which mips were read.
constexpr UINT kReducedToLeast = 2, kReducedToMost = 3;
// Each of these is one bit of the sampler's Filter. The reductions above are values of a two-bit
// field that begins at bit 7, so 2 becomes 256 there and 3 becomes 384.
constexpr UINT kLinearMip = 1, kLinearMagnify = 4, kLinearMinify = 16, kAnisotropic = 64;

struct Texture {
    Size size{1, 1, 1};
    UINT mips = 1, slices = 1;
    std::vector<std::vector<Color>> subresources;  // the mips of the first slice, then the next

    Size SizeOf(UINT mip) const {
        Size smaller;
        std::ranges::transform(size, smaller.begin(), [mip](int texels) { return std::max(texels >> mip, 1); });
        return smaller;
    }
};

// Nothing where the border begins.
std::optional<int> Address(D3D10_DDI_TEXTURE_ADDRESS_MODE mode, int texel, int size) {
    // A remainder in C++ has the sign of texel, hence the second one: for texel -1 and size 5 the
    // first gives -1, and adding 5 leads to 4.
    const auto modulo = [texel](int by) { return (texel % by + by) % by; };
    switch (mode) {
        case D3D10_DDI_TEXTURE_ADDRESS_WRAP:
            return modulo(size);
        case D3D10_DDI_TEXTURE_ADDRESS_MIRROR:
            // One period is the texture forwards and then backwards. With size 4, texel 5 has the
            // mirror image 8 - 1 - 5 = 2, which is the smaller; texel -1 becomes 7 and then 0.
            return std::min(modulo(2 * size), 2 * size - 1 - modulo(2 * size));
        case D3D10_DDI_TEXTURE_ADDRESS_CLAMP:
            return std::clamp(texel, 0, size - 1);
        case D3D10_DDI_TEXTURE_ADDRESS_BORDER:
            return texel < 0 || texel >= size ? std::optional<int>() : texel;
        default:
            // Mirrored once about zero and then clamped: -1 reads 0, -3 reads 2 if there are that
            // many texels, and places farther out read the last.
            return std::min(texel < 0 ? -1 - texel : texel, size - 1);
    }
}

// Weights have 8 bits.
float Rounded(float value) {
    return std::round(value * 256) / 256;
}

// Refers to the sampler and the texture, so both must outlive it. At counts levels from the view's
// first mip, Filtered and TexelAt count mips from the texture's first.
struct Lookup {
    const D3D10_DDI_SAMPLER_DESC& sampler;
    const Texture& texture;
    int dimensions;
    UINT firstMip, mips, slice;  // of the view
    std::optional<float> reference;
    float shift = 0;  // of places, in texels

    Color TexelAt(UINT mip, const Size& texel) const {
        const std::array modes = {sampler.AddressU, sampler.AddressV, sampler.AddressW};
        const Size size = texture.SizeOf(mip);
        Color color;
        std::ranges::copy(sampler.BorderColor, color.begin());
        Size at{};
        bool isInside = true;
        for (int i = 0; i < dimensions; ++i) {
            const std::optional<int> place = Address(modes[i], texel[i], size[i]);
            isInside &= place.has_value();
            at[i] = place.value_or(0);
        }
        if (isInside)
            color = texture.subresources[slice * texture.mips + mip][(at[2] * size[1] + at[1]) * size[0] + at[0]];
        // Comparing comes before filtering, so a linear filter averages outcomes and not texels.
        // The border colour is compared too, and only the first channel counts.
        if (reference) color.fill(Passes(sampler.ComparisonFunc, *reference, color[0]));
        return color;
    }

    Color Mixed(const Color& one, const Color& other, float part) const {
        const UINT reduction = sampler.Filter >> 7 & 3;
        Color mixed;
        // A texel of weight zero has no say. Without the first case, a reduction to the least or
        // the most would count a neighbour that the place does not touch.
        for (int i = 0; i < 4; ++i)
            mixed[i] = part == 0                      ? one[i]
                       : reduction == kReducedToLeast ? std::min(one[i], other[i])
                       : reduction == kReducedToMost  ? std::max(one[i], other[i])
                                                      : one[i] + (other[i] - one[i]) * part;
        return mixed;
    }

    // Eight corners are read even for point filters and fewer dimensions. The parts are zero
    // there, so Mixed keeps the first of a pair and the other has no effect.
    Color Filtered(UINT mip, const Color& place, bool isLinear) const {
        const Size size = texture.SizeOf(mip);
        Size first{};
        std::array<float, 3> parts{};
        for (int i = 0; i < dimensions; ++i) {
            // Texel centres lie at halves, so a linear filter goes back by half a texel. With 4
            // texels, place 0.5 is 2.0: a point filter reads texel 2, a linear one gets 1.5 and
            // mixes texels 1 and 2 equally. Rounding before the floor makes 1.999 count as 2.
            const float texel = Rounded(place[i] * static_cast<float>(size[i]) + shift - (isLinear ? 0.5f : 0));
            first[i] = static_cast<int>(std::floor(texel));
            parts[i] = isLinear ? texel - std::floor(texel) : 0;
        }
        std::array<Color, 8> corners;
        for (int i = 0; i < 8; ++i)
            corners[i] = TexelAt(mip, {first[0] + (i & 1), first[1] + (i >> 1 & 1), first[2] + (i >> 2)});
        // Eight corners become four along the width, two along the height and one along the depth.
        // This works in place, since a result lands at or before the pair it comes from and
        // overwrites no corner still to be read.
        for (int i = 0; i < 3; ++i)
            for (int corner = 0; corner < 4 >> i; ++corner)
                corners[corner] = Mixed(corners[2 * corner], corners[2 * corner + 1], parts[i]);
        return corners[0];
    }

    // The level of detail has all its biases.
    Color At(const Color& place, float lod) const {
        // Chosen before the limits below apply: a level of -1 takes the magnifying filter even if
        // MinLOD then raises it to 2.
        const bool isLinear = sampler.Filter & (lod <= 0 ? kLinearMagnify : kLinearMinify);
        lod = std::min(std::max(lod, sampler.MinLOD), sampler.MaxLOD);
        lod = Rounded(std::clamp(lod, 0.0f, static_cast<float>(mips - 1)));
        // The minimum is for the neighbour behind the last mip: with 3 mips and a level of 2.0,
        // level 3 is asked for too and reads the last mip again.
        const auto level = [&](float of) {
            return Filtered(firstMip + std::min(static_cast<UINT>(of), mips - 1), place, isLinear);
        };
        // The nearest mip is read, and halves go to the smaller one: 1.5 reads mip 2.
        if (!(sampler.Filter & kLinearMip)) return level(std::floor(lod + 0.5f));
        return Mixed(level(std::floor(lod)), level(std::floor(lod) + 1), lod - std::floor(lod));
    }
};

class Samplers : public DrawingTest {
protected:
    Texture RandomTexture(int dimensions, bool isArray) {
        Texture texture;
        for (int i = 0; i < dimensions; ++i) texture.size[i] = 1 + static_cast<int>(UpTo(9));
        // The longest side's width in bits is the length of the full chain: 9 has 4 bits, and its
        // mips are 9, 4, 2 and 1.
        texture.mips = 1 + UpTo(std::bit_width(static_cast<uint32_t>(std::ranges::max(texture.size))));
        texture.slices = isArray ? 1 + UpTo(3) : 1;
        for (UINT i = 0; i < texture.slices * texture.mips; ++i) {
            const auto [width, height, depth] = texture.SizeOf(i % texture.mips);
            std::vector<Color>& texels = texture.subresources.emplace_back(width * height * depth);
            for (Color& texel : texels) std::ranges::generate(texel, [&] { return Fraction(); });
        }
        return texture;
    }

    D3D10DDI_HRESOURCE Create(const Texture& texture, D3D10DDIRESOURCE_TYPE dimension) {
        std::vector<D3D10_DDIARG_SUBRESOURCE_UP> contents;
        for (UINT i = 0; i < texture.subresources.size(); ++i) {
            const Size size = texture.SizeOf(i % texture.mips);
            const UINT row = size[0] * sizeof(Color);
            contents.push_back({texture.subresources[i].data(), row, row * size[1]});
        }
        return device.Create(host::Texture{.width = static_cast<UINT>(texture.size[0]),
                                           .height = static_cast<UINT>(texture.size[1]),
                                           .depth = static_cast<UINT>(texture.size[2]),
                                           .format = DXGI_FORMAT_R32G32B32A32_FLOAT,
                                           .bind = kSampled,
                                           .mips = texture.mips,
                                           .slices = texture.slices,
                                           .dimension = dimension},
                             contents);
    }

    D3D10_DDI_SAMPLER_DESC RandomSampler(bool compares) {
        const auto anyMode = [&] { return D3D10_DDI_TEXTURE_ADDRESS_MODE(1 + UpTo(5)); };
        D3D10_DDI_SAMPLER_DESC sampler = host::kDefaultSampler;
        // A comparison is the value 1 of the same field, so it excludes the least and the most.
        // Other samplers ask for one of these about one time in four.
        const UINT reduction = compares ? 1 : UpTo(4) ? 0 : kReducedToLeast + UpTo(2);
        sampler.Filter = UpTo(2) * kLinearMip | UpTo(2) * kLinearMagnify | UpTo(2) * kLinearMinify | reduction << 7;
        sampler.AddressU = anyMode();
        sampler.AddressV = anyMode();
        sampler.AddressW = anyMode();
        sampler.MipLODBias = UpTo(2) ? 0 : Fraction() * 4 - 2;
        sampler.MinLOD = UpTo(3) ? 0 : Fraction(8) * 2;
        sampler.MaxLOD = UpTo(3) ? 1e30f : sampler.MinLOD + Fraction(8) * 2;
        sampler.ComparisonFunc = D3D10_DDI_COMPARISON_FUNC(1 + UpTo(8));
        std::ranges::generate(sampler.BorderColor, [&] { return Fraction(1); });
        return sampler;
    }
};
ON_EVERY_ADAPTER(Samplers);

struct Shape {
    const char* name;
    D3D10DDIRESOURCE_TYPE dimension;
    int dimensions;
    bool isArray;
};
struct Instruction {
    const char* text;
    bool hasLevel, hasBias, compares;
};

TEST_P(Samplers, ReadAsTheirDescriptionSays) {
    constexpr Shape kShapes[] = {{"texture1d", k1D, 1, false},
                                 {"texture1darray", k1D, 1, true},
                                 {"texture2d", k2D, 2, false},
                                 {"texture2darray", k2D, 2, true},
                                 {"texture3d", k3D, 3, false}};
    // Behind the places: a level or bias, and a reference.
    constexpr Instruction kInstructions[] = {{"sample r1, r0, t2, s3", false, false, false},
                                             {"sample_l r1, r0, t2, s3, cb0[3].x", true, false, false},
                                             {"sample_b r1, r0, t2, s3, cb0[3].x", false, true, false},
                                             {"sample_d r1, r0, t2, s3, cb0[1], cb0[2]", false, false, false},
                                             {"sample_c r1.x, r0, t2, s3, cb0[3].y", false, false, true}};
    constexpr UINT kSide = 8;
    constexpr int kRounds = 60;
    Drawing drawing(device, kSide, kSide, {.format = DXGI_FORMAT_R32G32B32A32_FLOAT, .bind = kTarget});
    drawing.SetRectangle(-1, 1, 1, -1);
    for (int round = 0; round < kRounds; ++round) {
        const Shape& shape = OneOf(kShapes);
        const Instruction& instruction = OneOf(kInstructions);
        if (shape.dimensions == 3 && instruction.compares) continue;
        // r0 becomes cb0[0] + x * cb0[1] + y * cb0[2]. Neighbouring pixels thus differ by cb0[1]
        // and cb0[2], which sample_d is given outright, so one formula for the level serves both.
        drawing.SetShaders(kPassPosition, std::string("ps_5_0\n dcl_sampler s3, mode_") +
                                              (instruction.compares ? "comparison" : "default") + "\n dcl_resource_" +
                                              shape.name + R"( (float,float,float,float) t2
            dcl_constantbuffer cb0[4], immediateIndexed
            dcl_input_ps_siv linear noperspective v0.xy, position
            dcl_output o0.xyzw
            mad r0, v0.xxxx, cb0[1], cb0[0]
            mad r0, v0.yyyy, cb0[2], r0
            )" + instruction.text + "\n mov o0, r1\n ret");

        const Texture texture = RandomTexture(shape.dimensions, shape.isArray);
        const UINT firstMip = UpTo(texture.mips), mips = 1 + UpTo(texture.mips - firstMip);
        const auto view = device.Create(
            host::ShaderResourceView{.resource = Create(texture, shape.dimension), .mip = firstMip, .mips = mips});
        const D3D10_DDI_SAMPLER_DESC description = RandomSampler(instruction.compares);
        const auto sampler = device.Create(description);
        device.PsSetShaderResources(2, 1, &view);
        device.PsSetSamplers(3, 1, &sampler);

        // The place of the first pixel, and how it changes to the right and down.
        std::vector<Color> places(4);
        // Texels of the view's first mip that the place moves by per pixel, right and down. hypot
        // adds one dimension at a time: 3 and then 4 make 5.
        std::array<float, 2> reach{};
        for (int i = 0; i < shape.dimensions; ++i) {
            places[0][i] = Fraction(64) * 4 - 2 + 0.013f;
            for (int axis = 0; axis < 2; ++axis) {
                places[1 + axis][i] = Fraction(64) - 0.5f + 0.0031f;
                const float texels = places[1 + axis][i] * static_cast<float>(texture.SizeOf(firstMip)[i]);
                reach[axis] = std::hypot(reach[axis], texels);
            }
        }
        // This can lie past the last slice, as a texture has at most 3. The last one is then
        // expected: slice 3 of 2 reads slice 1.
        const UINT slice = UpTo(4);
        // The same component of cb0[1] and cb0[2] stays zero, so the slice does not change from
        // pixel to pixel.
        if (shape.isArray) places[0][shape.dimensions] = static_cast<float>(slice);
        places[3] = {Fraction() * 6 - 1.1f, Fraction(), 0, 0};
        SetPixelConstants(places);
        device.Draw(6, 0);
        const Pixels picture = drawing.Picture();

        Lookup lookup{description,
                      texture,
                      shape.dimensions,
                      firstMip,
                      mips,
                      shape.isArray ? std::min(slice, texture.slices - 1) : 0,
                      instruction.compares ? std::optional(places[3][1]) : std::nullopt};
        // sample_l has no derivatives, so it starts from 0, but the sampler's bias is added to it
        // as well. Otherwise the longer reach counts: 4 texels right and 1 down give log2(4) = 2.
        const float lod = (instruction.hasLevel ? 0 : std::log2(std::ranges::max(reach))) + description.MipLODBias +
                          (instruction.hasLevel || instruction.hasBias ? places[3][0] : 0);
        // Close to a choice either side is right.
        const auto isRight = [&](UINT x, UINT y) {
            Color found, place{};
            std::memcpy(found.data(), &picture[(y * kSide + x) * 4], sizeof found);
            for (int i = 0; i < shape.dimensions; ++i)
                place[i] = places[0][i] + (static_cast<float>(x) + 0.5f) * places[1][i] +
                           (static_cast<float>(y) + 0.5f) * places[2][i];
            // 0.003 is more than half a step of 1 / 256, enough to take a value close to a
            // rounding limit, a texel's edge or a change of filter across it.
            for (const float shift : {0.0f, 0.003f, -0.003f}) {
                lookup.shift = shift;
                for (const float otherLod : {lod, lod + 0.003f, lod - 0.003f}) {
                    const Color expected = lookup.At(place, otherLod);
                    const size_t channels = instruction.compares ? 1 : 4;
                    if (std::equal(found.begin(), found.begin() + channels, expected.begin(),
                                   [](float a, float b) { return std::fabs(a - b) < 0.02f; }))
                        return true;
                }
            }
            return false;
        };
        int wrong = 0;
        for (UINT i = 0; i < kSide * kSide; ++i) wrong += !isRight(i % kSide, i / kSide);
        // Two of the 64 pixels may miss all nine tries before the round fails.
        ASSERT_LE(wrong, 2) << "round " << round << ", " << instruction.text << " of a " << shape.name
                            << " with filter " << description.Filter << ", addresses " << description.AddressU
                            << description.AddressV << description.AddressW << ", level " << lod;
    }
}

// Whatever part of the texture a view shows, its finest mip is counted from the texture's first.
TEST_P(Samplers, KeepToTheMipsThatAreThere) {
    // The mips of a 4 by 4 texture in a row: 16 texels of 1, 4 of 2 and one of 3, so a texel is
    // its mip's number plus one.
    const std::array<float, 21> numbers = [] {
        std::array<float, 21> texels;
        std::fill_n(texels.begin(), 16, 1.0f);
        std::fill_n(texels.begin() + 16, 4, 2.0f);
        texels.back() = 3;
        return texels;
    }();
    const std::array<D3D10_DDIARG_SUBRESOURCE_UP, 3> contents = {
        {{&numbers[0], 16, 0}, {&numbers[16], 8, 0}, {&numbers[20], 4, 0}}};
    const auto texture = device.Create(
        host::Texture{.width = 4, .height = 4, .format = DXGI_FORMAT_R32_FLOAT, .bind = kSampled, .mips = 3}, contents);
    const auto view = device.Create(host::ShaderResourceView{.resource = texture, .mip = 1, .mips = 2});
    const auto sampler = device.Create(host::kDefaultSampler);
    device.PsSetShaderResources(0, 1, &view);
    device.PsSetSamplers(0, 1, &sampler);
    Drawing drawing(device, 1, 1, {.format = DXGI_FORMAT_R32G32_FLOAT, .bind = kTarget});
    drawing.SetRectangle(-1, 1, 1, -1);
    // Red takes what sample_l reads and green what ld reads, both from the view's level 0. The
    // swizzle yxzw moves the texture's only channel to green.
    drawing.SetShaders(kPassPosition, R"(
        ps_5_0
        dcl_sampler s0, mode_default
        dcl_resource_texture2d (float,float,float,float) t0
        dcl_output o0.xyzw
        sample_l o0.x, l(0, 0, 0, 0), t0, s0, l(0)
        ld o0.y, l(0, 0, 0, 0), t0.yxzw
        ret)");
    // A limit of 1.5 lies halfway between the mips that hold 2 and 3, so the sample is 2.5, while
    // ld still reaches mip 1. A limit of 2 shuts that mip out: the sample is 3 and ld gets 0.
    // Limits up to 1 change nothing, as the view begins there.
    const struct {
        float finest, sampled, loaded;
    } cases[] = {{0, 2, 2}, {1, 2, 2}, {1.5f, 2.5f, 2}, {2, 3, 0}, {0.5f, 2, 2}};
    for (const auto& [finest, sampled, loaded] : cases) {
        device.SetResourceMinLOD(texture, finest);
        device.Draw(6, 0);
        const Pixels picture = drawing.Picture();
        EXPECT_EQ(std::bit_cast<float>(picture[0]), sampled) << finest;
        EXPECT_EQ(std::bit_cast<float>(picture[1]), loaded) << finest;
    }
}

// Mips that show their number: samples beside each other allow for a finer one.
TEST_P(Samplers, SeeFurtherByAnisotropy) {
    constexpr UINT kMips = 7;
    Texture texture{.size = {1 << (kMips - 1), 1 << (kMips - 1), 1}, .mips = kMips};
    for (UINT mip = 0; mip < kMips; ++mip) {
        Color number;
        number.fill(static_cast<float>(mip));
        texture.subresources.emplace_back(texture.SizeOf(mip)[0] * texture.SizeOf(mip)[1], number);
    }
    const auto view = device.Create(host::ShaderResourceView{.resource = Create(texture, k2D), .mips = kMips});
    device.PsSetShaderResources(0, 1, &view);
    Drawing drawing(device, 1, 1, {.format = DXGI_FORMAT_R32_FLOAT, .bind = kTarget});
    drawing.SetRectangle(-1, 1, 1, -1);
    drawing.SetShaders(kPassPosition, R"(
        ps_5_0
        dcl_constantbuffer cb0[2], immediateIndexed
        dcl_sampler s0, mode_default
        dcl_resource_texture2d (float,float,float,float) t0
        dcl_output o0.xyzw
        sample_d o0, l(0.5, 0.5, 0, 0), t0, s0, cb0[0], cb0[1]
        ret)");
    for (const UINT most : {1, 2, 4, 6, 16}) {
        D3D10_DDI_SAMPLER_DESC description = host::kDefaultSampler;
        description.Filter = kLinearMip | kLinearMagnify | kLinearMinify | kAnisotropic;
        description.MaxAnisotropy = most;
        const auto sampler = device.Create(description);
        device.PsSetSamplers(0, 1, &sampler);
        for (const float right : {1.0f, 4.0f, 16.0f, 64.0f}) {
            for (const float down : {1.0f, 8.0f, 32.0f}) {
                const auto size = static_cast<float>(texture.size[0]);
                // Divided by the size, the steps are right texels along the width and down texels
                // along the height.
                SetPixelConstants(std::vector<Color>{{right / size}, {0, down / size}});
                device.Draw(6, 0);
                // The samples share the longer way among them, but none needs a finer mip than the
                // shorter way asks for. 16 right, 1 down and 4 samples give max(1, 16 / 4) = 4 and
                // so level 2; 16 samples give level 0, a single one level 4.
                const float finest = std::max(std::min(right, down), std::max(right, down) / static_cast<float>(most));
                EXPECT_NEAR(std::bit_cast<float>(drawing.Picture()[0]), std::log2(finest), 0.02)
                    << right << " to the right, " << down << " down, " << most << " samples";
            }
        }
    }
}

}  // namespace
