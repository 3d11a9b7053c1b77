// Textures of any format, dimension, size and use, for random tests.
#pragma once

#include "tests/resource_contents.h"

#include <bit>
#include <random>
#include <span>

// Draws random textures from a table of formats, for tests that copy, clear and compare them. Each
// group of the table holds formats with one element size, so that the bytes of one pick can move
// to another pick of the same group. AnyTextures chooses a group, has AnyTexture settle dimension,
// size, mips, samples, bind flags and usage for one of its rows, and adds a plainer twin to each
// result. The choices come from the caller's generator, so a seed repeats them only while the
// order of the draws stays the same.
struct AnyFormat {
    DXGI_FORMAT format;
    // Counts a whole block where blocks span several texels, and an element of the first plane in
    // planar formats: 8 for BC1, 1 for NV12.
    uint32_t elementBytes;
    std::vector<DXGI_FORMAT> targets;  // in which it can be cleared; of planar formats one for each plane
    uint32_t blockWidth = 1, blockHeight = 1;
    // Makes AnyTexture keep to even sizes and leave dimension, mips and samples at their defaults.
    bool isVideo = false;
};

// Elements of equal size may move from any format to any other.
inline const std::vector<AnyFormat> kAnyFormats[] = {
    // clang-format off
    {
        {DXGI_FORMAT_R8_TYPELESS, 1, {DXGI_FORMAT_R8_UINT, DXGI_FORMAT_R8_SNORM, DXGI_FORMAT_R8_UNORM}},
        {DXGI_FORMAT_R8_SINT, 1, {DXGI_FORMAT_R8_SINT}},
        {DXGI_FORMAT_A8_UNORM, 1, {DXGI_FORMAT_A8_UNORM}},
    },
    {
        {DXGI_FORMAT_R8G8_TYPELESS, 2, {DXGI_FORMAT_R8G8_UINT, DXGI_FORMAT_R8G8_SNORM}},
        {DXGI_FORMAT_R16_TYPELESS, 2, {DXGI_FORMAT_R16_UINT, DXGI_FORMAT_R16_FLOAT, DXGI_FORMAT_R16_SNORM}},
        {DXGI_FORMAT_B5G6R5_UNORM, 2, {DXGI_FORMAT_B5G6R5_UNORM}},
        {DXGI_FORMAT_B5G5R5A1_UNORM, 2, {DXGI_FORMAT_B5G5R5A1_UNORM}},
        {DXGI_FORMAT_B4G4R4A4_UNORM, 2, {DXGI_FORMAT_B4G4R4A4_UNORM}},
    },
    {
        {DXGI_FORMAT_R8G8B8A8_TYPELESS, 4, {DXGI_FORMAT_R8G8B8A8_UNORM, DXGI_FORMAT_R8G8B8A8_UNORM_SRGB, DXGI_FORMAT_R8G8B8A8_SINT}},
        {DXGI_FORMAT_R32_TYPELESS, 4, {DXGI_FORMAT_R32_UINT, DXGI_FORMAT_R32_FLOAT, DXGI_FORMAT_R32_SINT}},
        {DXGI_FORMAT_R10G10B10A2_TYPELESS, 4, {DXGI_FORMAT_R10G10B10A2_UNORM, DXGI_FORMAT_R10G10B10A2_UINT}},
        {DXGI_FORMAT_R16G16_TYPELESS, 4, {DXGI_FORMAT_R16G16_UNORM, DXGI_FORMAT_R16G16_SINT, DXGI_FORMAT_R16G16_FLOAT}},
        {DXGI_FORMAT_B8G8R8A8_TYPELESS, 4, {DXGI_FORMAT_B8G8R8A8_UNORM, DXGI_FORMAT_B8G8R8A8_UNORM_SRGB}},
        {DXGI_FORMAT_R11G11B10_FLOAT, 4, {DXGI_FORMAT_R11G11B10_FLOAT}},
        {DXGI_FORMAT_R9G9B9E5_SHAREDEXP, 4, {}},
        {DXGI_FORMAT_G8R8_G8B8_UNORM, 4, {}, 2},
        {DXGI_FORMAT_AYUV, 4, {DXGI_FORMAT_R8G8B8A8_UNORM}, 1, 1, true},
        {DXGI_FORMAT_YUY2, 4, {}, 2, 1, true},
    },
    {
        {DXGI_FORMAT_R16G16B16A16_TYPELESS, 8, {DXGI_FORMAT_R16G16B16A16_UINT, DXGI_FORMAT_R16G16B16A16_FLOAT, DXGI_FORMAT_R16G16B16A16_SNORM}},
        {DXGI_FORMAT_R32G32_TYPELESS, 8, {DXGI_FORMAT_R32G32_UINT, DXGI_FORMAT_R32G32_FLOAT}},
        {DXGI_FORMAT_BC1_TYPELESS, 8, {}, 4, 4},
        {DXGI_FORMAT_BC4_SNORM, 8, {}, 4, 4},
    },
    {
        {DXGI_FORMAT_R32G32B32_TYPELESS, 12, {}},
        {DXGI_FORMAT_R32G32B32_FLOAT, 12, {}},
    },
    {
        {DXGI_FORMAT_R32G32B32A32_TYPELESS, 16, {DXGI_FORMAT_R32G32B32A32_UINT, DXGI_FORMAT_R32G32B32A32_FLOAT, DXGI_FORMAT_R32G32B32A32_SINT}},
        {DXGI_FORMAT_BC3_UNORM_SRGB, 16, {}, 4, 4},
        {DXGI_FORMAT_BC6H_UF16, 16, {}, 4, 4},
    },
    {
        {DXGI_FORMAT_NV12, 1, {DXGI_FORMAT_R8_UNORM, DXGI_FORMAT_R8G8_UNORM}, 1, 1, true},
    },
    {
        {DXGI_FORMAT_P010, 2, {DXGI_FORMAT_R16_UNORM, DXGI_FORMAT_R16G16_UNORM}, 1, 1, true},
        {DXGI_FORMAT_P016, 2, {DXGI_FORMAT_R16_UNORM, DXGI_FORMAT_R16G16_UNORM}, 1, 1, true},
    },
    // clang-format on
};

// Compares the rows' own formats, not their targets: R8G8B8A8_UNORM finds nothing, although the
// typeless row lists it. The span points into the table, so it stays valid. It is empty for a
// format without a row and for a row without targets.
inline std::span<const DXGI_FORMAT> TargetFormatsOf(DXGI_FORMAT format) {
    for (const auto& group : kAnyFormats) {
        const auto row = std::ranges::find(group, format, &AnyFormat::format);
        if (row != group.end()) return row->targets;
    }
    return {};
}

inline TextureCase AnyTexture(const AnyFormat& format, std::mt19937& random) {
    // Gives 0 to end - 1. The end must not be 0, because end - 1 would wrap around.
    const auto below = [&](uint32_t end) { return std::uniform_int_distribution<uint32_t>(0, end - 1)(random); };
    // Half of the places are 2D. 1D has to stay last: formats with blocks several rows high draw
    // from the first five only.
    constexpr D3D10DDIRESOURCE_TYPE kDimensions[] = {k2D, k2D, k2D, k3D, kCube, k1D};
    host::Texture texture{.format = format.format};
    if (!format.isVideo) texture.dimension = kDimensions[below(format.blockHeight > 1 ? 5 : 6)];

    const uint32_t step = format.isVideo ? 2 : format.blockWidth;
    // Three times in four at most 40, otherwise at most 200, and a multiple of step each time.
    // With step 4, a drawn 39 gives (1 + 9) * 4 = 40 and a drawn 0 gives 4.
    const auto size = [&] { return (1 + below(below(4) ? 40 : 200) / step) * step; };
    texture.width = size();
    // The faces of a cube are square, so the height repeats the width instead of being drawn.
    if (texture.dimension != k1D) texture.height = texture.dimension == kCube ? texture.width : size();
    if (texture.dimension == k3D)
        texture.depth = 1 + below(9);
    else
        texture.slices = texture.dimension == kCube ? 6 * (1 + below(2)) : below(2) ? 1 : 1 + below(4);
    // As many levels as lead down to a single texel: 40 has a bit width of 6, for 40, 20, 10, 5, 2
    // and 1.
    const uint32_t mostMips = std::bit_width(std::max({texture.width, texture.height, texture.depth}));
    if (!format.isVideo && below(2)) texture.mips = 1 + below(mostMips);

    texture.bind = kSampled;
    if (!format.targets.empty()) texture.bind |= (below(3) ? kTarget : 0) | (below(3) ? 0 : kAccessed);
    if (texture.dimension == k2D && texture.mips == 1 && texture.bind & kTarget && !format.isVideo && !below(3)) {
        // 2, 4, 8 or 16 samples. The bind flags are set anew to take away unordered access, which
        // may have been drawn above.
        texture.samples = 2u << below(4);
        texture.bind = kTarget | kSampled;
        return {"any", texture, format.elementBytes};
    }
    const uint32_t use = below(6);
    // One in six becomes a staging texture. Another one in six becomes dynamic, but only with a
    // single subresource; with more it keeps the default usage.
    if (use == 0 || (use == 1 && texture.mips * texture.slices == 1)) {
        texture.usage = use ? kDynamic : kStaging;
        texture.bind = kSampled;
    }
    return {"any", texture, format.elementBytes, format.blockWidth, format.blockHeight};
}

// Some whose elements have one size, and for each of them another that it can be copied to as a whole.
inline std::vector<TextureCase> AnyTextures(std::mt19937& random) {
    const auto& formats = kAnyFormats[random() % std::size(kAnyFormats)];
    std::vector<TextureCase> textures;
    for (int i = 0; i < 4; ++i) {
        const AnyFormat& format = formats[random() % formats.size()];
        textures.push_back(AnyTexture(format, random));
        TextureCase like = textures.back();
        // A staging or dynamic texture gets a twin of default usage, and so does one with several
        // samples. Only the others may get a staging twin.
        const bool isStaging = like.texture.usage == kDefault && like.texture.samples == 1 && random() % 2;
        like.texture.usage = isStaging ? kStaging : kDefault;
        like.texture.bind = kSampled;
        // A resolve needs a target to write to, so the twin is one wherever its format can be
        // cleared.
        if (like.texture.usage == kDefault && !format.targets.empty()) like.texture.bind |= kTarget;
        if (random() % 2) like.texture.samples = 1;  // for resolves
        textures.push_back(like);
    }
    return textures;
}
