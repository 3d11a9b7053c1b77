// A colour in each format, as clears of all kinds have to leave it.
#pragma once

#include "tests/colors.h"
#include "tests/device_test.h"

#include <algorithm>
#include <limits>

using Dwords = std::vector<uint32_t>;

// Pairs colours with the texel that a clear has to leave in each listed format, and runs a
// caller's way of clearing through the whole table. ExpectEveryFormat makes a texture for each
// format, hands it to the callback with the row's colour, finishes the device and compares the
// texture's memory with the row's texel. The colours sit at the edges of conversion: fractions,
// infinities, NaN and values out of range.
inline constexpr float kInfinity = std::numeric_limits<float>::infinity(),
                       kNan = std::numeric_limits<float>::quiet_NaN();

// Formats with fewer channels hold the first ones.
struct FormatCase {
    std::vector<DXGI_FORMAT> formats;
    Color color;
    // Bytes in memory order, of which a narrower format uses the first ones: of 0x00FF0080, R8G8
    // holds 0x80 and 0x00.
    Dwords texel;
};
// Normalized formats round to the nearest step, so 0.5 in R16_UNORM is 32767.5 and becomes 0x8000.
// R16_FLOAT drops the excess instead: 65520 gives 0x7BFF, the largest finite half, and not
// infinity. The sRGB curve applies to the colour channels alone: 0.5 becomes 0xBC in green but
// 0x80 in alpha.
inline const FormatCase kFormatCases[] = {
    {{DXGI_FORMAT_R32G32B32A32_FLOAT, DXGI_FORMAT_R32G32_FLOAT, DXGI_FORMAT_R32_FLOAT},
     {1, -0.5f, kInfinity, 0},
     {0x3F800000, 0xBF000000, 0x7F800000, 0}},
    {{DXGI_FORMAT_R32G32B32A32_UINT, DXGI_FORMAT_R32G32_UINT, DXGI_FORMAT_R32_UINT},
     {1.9f, kInfinity, -3, 4294967296.0f},
     {1, ~0u, 0, 0}},
    {{DXGI_FORMAT_R32G32B32A32_SINT, DXGI_FORMAT_R32G32_SINT, DXGI_FORMAT_R32_SINT},
     {-1.9f, kInfinity, 3e9f, kNan},
     {~0u, 0x7FFFFFFF, 0x80000000, 0}},
    {{DXGI_FORMAT_R16G16B16A16_FLOAT, DXGI_FORMAT_R16G16_FLOAT, DXGI_FORMAT_R16_FLOAT},
     {1, 65520, -0.1f, 1e-8f},
     {0x7BFF3C00, 0x0000AE66}},
    {{DXGI_FORMAT_R16G16B16A16_UNORM, DXGI_FORMAT_R16G16_UNORM, DXGI_FORMAT_R16_UNORM},
     {0.5f, 2, kNan, 1},
     {0xFFFF8000, 0xFFFF0000}},
    {{DXGI_FORMAT_R16G16B16A16_UINT, DXGI_FORMAT_R16G16_UINT, DXGI_FORMAT_R16_UINT},
     {1.9f, 70000, -1, 65535},
     {0xFFFF0001, 0xFFFF0000}},
    {{DXGI_FORMAT_R16G16B16A16_SNORM, DXGI_FORMAT_R16G16_SNORM, DXGI_FORMAT_R16_SNORM},
     {-0.5f, 1, -2, 0.5f},
     {0x7FFFC000, 0x40008001}},
    {{DXGI_FORMAT_R16G16B16A16_SINT, DXGI_FORMAT_R16G16_SINT, DXGI_FORMAT_R16_SINT},
     {-1.9f, 40000, -40000, 5},
     {0x7FFFFFFF, 0x00058000}},
    {{DXGI_FORMAT_R10G10B10A2_UNORM}, {1, 0.5f, 0, 0.5f}, {0x800803FF}},
    {{DXGI_FORMAT_R10G10B10A2_UINT}, {5, 2000, 1, 9}, {0xC01FFC05}},
    {{DXGI_FORMAT_R11G11B10_FLOAT}, {1, -1, kInfinity, 0}, {0xF80003C0}},
    {{DXGI_FORMAT_R8G8B8A8_UNORM, DXGI_FORMAT_R8G8_UNORM, DXGI_FORMAT_R8_UNORM}, {0.5f, kNan, 2, -1}, {0x00FF0080}},
    {{DXGI_FORMAT_R8G8B8A8_UNORM_SRGB}, {1, 0.5f, 0.002f, 0.5f}, {0x8007BCFF}},
    {{DXGI_FORMAT_R8G8B8A8_UINT, DXGI_FORMAT_R8G8_UINT, DXGI_FORMAT_R8_UINT},
     {1.9f, 4294967296.0f, 255, -1},
     {0x00FFFF01}},
    {{DXGI_FORMAT_R8G8B8A8_SNORM, DXGI_FORMAT_R8G8_SNORM, DXGI_FORMAT_R8_SNORM}, {-0.5f, 1, 0.5f, -2}, {0x81407FC0}},
    {{DXGI_FORMAT_R8G8B8A8_SINT, DXGI_FORMAT_R8G8_SINT, DXGI_FORMAT_R8_SINT}, {-1.9f, 3e9f, -200, 5}, {0x05807FFF}},
    {{DXGI_FORMAT_A8_UNORM}, {0, 0, 0, 1}, {0xFF}},
    {{DXGI_FORMAT_B8G8R8A8_UNORM, DXGI_FORMAT_B8G8R8X8_UNORM}, {1, 0.5f, 0, 1}, {0xFFFF8000}},
    {{DXGI_FORMAT_B8G8R8A8_UNORM_SRGB, DXGI_FORMAT_B8G8R8X8_UNORM_SRGB}, {1, 0.5f, 0.002f, 1}, {0xFFFFBC07}},
    {{DXGI_FORMAT_B5G6R5_UNORM}, {1, 0.5f, 0, 1}, {0xFC00}},
    {{DXGI_FORMAT_B5G5R5A1_UNORM}, {0, 0, 1, 0.5f}, {0x801F}},
    {{DXGI_FORMAT_B4G4R4A4_UNORM}, {1, 0, 0.5f, 0.5f}, {0x8F08}},
};

// Textures of this shape in all formats, each filled by clear(texture, color).
template <class Clear>
void ExpectEveryFormat(host::Device& device, const host::Texture& shape, UINT bind, Clear clear) {
    for (const FormatCase& row : kFormatCases) {
        for (const DXGI_FORMAT format : row.formats) {
            SCOPED_TRACE(testing::Message() << "format " << format);
            host::Texture texture = shape;
            texture.format = format;
            texture.bind = bind;
            const auto target = device.Create(texture);
            // The callback has to see to it that the clear is carried out, because one that is
            // still owed after Finish would leave the old texels in memory.
            clear(target, row.color);
            device.Finish();

            const auto bytes = device.Contents<std::byte>(target);
            // The contents are taken as packed, without padding after a row, so the texel size
            // follows from the length: 21 by 5 texels of R16_FLOAT are 210 bytes, two for each.
            const size_t texelBytes = bytes.size() / (texture.width * texture.height);
            const auto* expected = reinterpret_cast<const std::byte*>(row.texel.data());
            for (size_t at = 0; at < bytes.size(); at += texelBytes)
                ASSERT_TRUE(std::equal(expected, expected + texelBytes, &bytes[at])) << "texel " << at / texelBytes;
            device.Destroy(target);
        }
    }
}
