/*
 * Builds the table of formats while compiling and answers the questions that need more than a look
 * at one field. Small functions, one for each kind of format, fill in the rows, and a lambda then
 * puts each row at the index of its format number, so that FormatOf is a plain array access. What
 * has no row keeps the defaults of FormatInfo, which say that it is not supported. The functions
 * after the table choose surface formats, describe elements to the layout library and check the
 * descriptions that come from elsewhere. Depth-stencil resources are treated apart there, because
 * their stencil lies in another surface.
 */
#include "driver/core/resources/formats/format_table.h"

#include <numeric>

namespace CORE {
namespace {

using enum ChannelType;
using S = SurfaceFormat;
using ChannelBits = std::array<uint8_t, 4>;

// For formats whose texels stand alone. Widths left out of the list are 0, which ChannelCount
// takes as channels that don't exist. Several samples a texel are allowed unless Single takes them
// away again.
constexpr FormatInfo Color(ChannelType type, ChannelBits bits, SurfaceFormat surfaceFormat, uint32_t support) {
    // The widths must add up to whole bytes, so unused bits have to be listed too: {10, 10, 10, 2}
    // makes 32 bits or 4 bytes, and {32, 8, 24} makes 8 bytes with its 24 idle bits.
    const int sum = std::accumulate(bits.begin(), bits.end(), 0);
    return {.surfaceFormat = surfaceFormat,
            .type = type,
            .channelBits = bits,
            .elementBytes = static_cast<uint8_t>(sum / 8),
            .multisampled = true,
            .support = support};
}

// Also for the typeless formats of depth resources and for views of one plane. They all carry
// hasDepth, which keeps HasPlainChannels false for them.
constexpr FormatInfo Depth(ChannelType type, ChannelBits bits, SurfaceFormat surfaceFormat, uint32_t support) {
    FormatInfo info = Color(type, bits, surfaceFormat, support);
    info.hasDepth = true;
    // Relies on the stencil being the second channel, with 8 bits: {24, 8} and {32, 8, 24} have
    // one, while {32} and {16} leave a 0 there.
    info.hasStencil = bits[1] == 8;
    return info;
}

// One sample a texel only.
constexpr FormatInfo Single(FormatInfo info) {
    // Changes its own copy, so it can wrap Color or Depth inside a row. HasSampleCount then
    // accepts a count of 1 and no other.
    info.multisampled = false;
    return info;
}

// One element holds 4 by 4 texels, so 8 bytes are 4 bits a texel and 16 bytes are 8. The channel
// widths stay 0, because texels can't be picked out of a block: Pack would produce an empty texel.
// The height of 4 is what IsBlockCompressed looks for.
constexpr FormatInfo Blocks(ChannelType type, uint8_t bytes, SurfaceFormat surfaceFormat, uint32_t support) {
    return {.surfaceFormat = surfaceFormat,
            .type = type,
            .elementBytes = bytes,
            .blockWidth = 4,
            .blockHeight = 4,
            .support = support};
}

// Texels side by side share an element. Video has its brightness in green. Views of another format see the elements,
// and so half the width.
constexpr FormatInfo Packed(uint8_t bytes, uint8_t texels, SurfaceFormat surfaceFormat, uint32_t support) {
    // The type stays None and there are no channel widths, so the search in ValueOf skips these
    // rows. The height stays 1, so they don't count as block-compressed. In YUY2 two texels share
    // 4 bytes: a row of 1920 texels has 960 elements, or 3840 bytes.
    return {.surfaceFormat = surfaceFormat, .elementBytes = bytes, .blockWidth = texels, .support = support};
}

// Eight texels share a byte, so 16 texels take 2 bytes.
constexpr FormatInfo Bitmap(uint32_t support) {
    FormatInfo info = Packed(1, 8, S::R8_UNORM, support);
    // Packed sets neither type nor widths, so both follow here. The width is that of one texel, 1
    // bit, while the element stays a whole byte.
    info.type = Unorm;
    info.channelBits = {1};
    return info;
}

// Brightness, then a plane of half the size with both colour differences.
constexpr FormatInfo Planar(uint8_t bytes, SurfaceFormat surfaceFormat, uint32_t support) {
    // The size is that of an element in the first plane: 1 byte for NV12, 2 for P010 and P016. The
    // second plane shows only in planeCount, which DescribeElements passes on. Like Packed it
    // leaves the type None and a single sample a texel.
    return {.surfaceFormat = surfaceFormat, .elementBytes = bytes, .planeCount = 2, .support = support};
}

// The stencil is kept elsewhere, so no depth element needs more than 32 bits. It has the type of
// elementBytes because std::min wants two arguments of one type.
constexpr uint8_t kMaxDepthBytes = 4;

// Shaders of the Kin11 family read more formats through unordered-access views.
constexpr uint32_t kUavReads = ByFamily(0u, 0x20000u);
// The rows that use this keep their element size in both families; only the support differs. Where
// it is kNotSupported, CheckFormatSupport says so unless the layout library reports video for the
// format.
constexpr uint32_t kOnlyKin11 = ByFamily(FormatInfo::kNotSupported, 0x4201u);

// Each row names its own format, so the rows may stand in any order and leave gaps between the
// numbers.
struct Row {
    DXGI_FORMAT format;
    FormatInfo info;
};

// clang-format off
constexpr Row kRows[] = {
    {DXGI_FORMAT_UNKNOWN,                    {.support = 0}},
    {DXGI_FORMAT_R32G32B32A32_TYPELESS,      Color(Typeless, {32, 32, 32, 32}, S::R32G32B32A32_FLOAT, 0x00000)},
    {DXGI_FORMAT_R32G32B32A32_FLOAT,         Color(Float, {32, 32, 32, 32}, S::R32G32B32A32_FLOAT, 0x2021F)},
    {DXGI_FORMAT_R32G32B32A32_UINT,          Color(Uint, {32, 32, 32, 32}, S::R32G32B32A32_UINT, 0x2021A)},
    {DXGI_FORMAT_R32G32B32A32_SINT,          Color(Sint, {32, 32, 32, 32}, S::R32G32B32A32_SINT, 0x2021A)},
    {DXGI_FORMAT_R32G32B32_TYPELESS,         Single(Color(Typeless, {32, 32, 32}, S::R32G32B32_FLOAT, 0x00000))},
    {DXGI_FORMAT_R32G32B32_FLOAT,            Single(Color(Float, {32, 32, 32}, S::R32G32B32_FLOAT, 0x00001))},
    {DXGI_FORMAT_R32G32B32_UINT,             Single(Color(Uint, {32, 32, 32}, S::R32G32B32_UINT, 0x00000))},
    {DXGI_FORMAT_R32G32B32_SINT,             Single(Color(Sint, {32, 32, 32}, S::R32G32B32_SINT, 0x00000))},
    {DXGI_FORMAT_R16G16B16A16_TYPELESS,      Color(Typeless, {16, 16, 16, 16}, S::R16G16B16A16_UNORM, 0x00000)},
    {DXGI_FORMAT_R16G16B16A16_FLOAT,         Color(Float, {16, 16, 16, 16}, S::R16G16B16A16_FLOAT, 0x2021F)},
    {DXGI_FORMAT_R16G16B16A16_UNORM,         Color(Unorm, {16, 16, 16, 16}, S::R16G16B16A16_UNORM, 0x0021F | kUavReads)},
    {DXGI_FORMAT_R16G16B16A16_UINT,          Color(Uint, {16, 16, 16, 16}, S::R16G16B16A16_UINT, 0x2021A)},
    {DXGI_FORMAT_R16G16B16A16_SNORM,         Color(Snorm, {16, 16, 16, 16}, S::R16G16B16A16_SNORM, 0x0021B | kUavReads)},
    {DXGI_FORMAT_R16G16B16A16_SINT,          Color(Sint, {16, 16, 16, 16}, S::R16G16B16A16_SINT, 0x2021A)},
    {DXGI_FORMAT_R32G32_TYPELESS,            Color(Typeless, {32, 32}, S::R32G32_FLOAT, 0x00000)},
    {DXGI_FORMAT_R32G32_FLOAT,               Color(Float, {32, 32}, S::R32G32_FLOAT, 0x2021F)},
    {DXGI_FORMAT_R32G32_UINT,                Color(Uint, {32, 32}, S::R32G32_UINT, 0x2021A)},
    {DXGI_FORMAT_R32G32_SINT,                Color(Sint, {32, 32}, S::R32G32_SINT, 0x2021A)},
    {DXGI_FORMAT_R32G8X24_TYPELESS,          Depth(Typeless, {32, 8, 24}, S::R32_FLOAT_X8X24, 0x00000)},
    {DXGI_FORMAT_D32_FLOAT_S8X24_UINT,       Depth(Float, {32, 8, 24}, S::R32_FLOAT_X8X24, 0x00008)},
    {DXGI_FORMAT_R32_FLOAT_X8X24_TYPELESS,   Single(Depth(Float, {32, 8, 24}, S::R32_FLOAT_X8X24, 0x00001))},
    {DXGI_FORMAT_X32_TYPELESS_G8X24_UINT,    Single(Depth(Uint, {32, 8, 24}, S::X32_G8X24_UINT, 0x00000))},
    {DXGI_FORMAT_R10G10B10A2_TYPELESS,       Color(Typeless, {10, 10, 10, 2}, S::R10G10B10A2_UNORM, 0x00000)},
    {DXGI_FORMAT_R10G10B10A2_UNORM,          Color(Unorm, {10, 10, 10, 2}, S::R10G10B10A2_UNORM, 0x0821F)},
    {DXGI_FORMAT_R10G10B10A2_UINT,           Color(Uint, {10, 10, 10, 2}, S::R10G10B10A2_UINT, 0x0021A)},
    {DXGI_FORMAT_R11G11B10_FLOAT,            Color(Float, {11, 11, 10}, S::R11G11B10_FLOAT, 0x0021F)},
    {DXGI_FORMAT_R8G8B8A8_TYPELESS,          Color(Typeless, {8, 8, 8, 8}, S::R8G8B8A8_UNORM, 0x00000)},
    {DXGI_FORMAT_R8G8B8A8_UNORM,             Color(Unorm, {8, 8, 8, 8}, S::R8G8B8A8_UNORM, 0x2021F)},
    {DXGI_FORMAT_R8G8B8A8_UNORM_SRGB,        Color(Srgb, {8, 8, 8, 8}, S::R8G8B8A8_SRGB, 0x0021F)},
    {DXGI_FORMAT_R8G8B8A8_UINT,              Color(Uint, {8, 8, 8, 8}, S::R8G8B8A8_UINT, 0x2021A)},
    {DXGI_FORMAT_R8G8B8A8_SNORM,             Color(Snorm, {8, 8, 8, 8}, S::R8G8B8A8_SNORM, 0x0021B | kUavReads)},
    {DXGI_FORMAT_R8G8B8A8_SINT,              Color(Sint, {8, 8, 8, 8}, S::R8G8B8A8_SINT, 0x2021A)},
    {DXGI_FORMAT_R16G16_TYPELESS,            Color(Typeless, {16, 16}, S::R16G16_UNORM, 0x00000)},
    {DXGI_FORMAT_R16G16_FLOAT,               Color(Float, {16, 16}, S::R16G16_FLOAT, 0x0001F)},
    {DXGI_FORMAT_R16G16_UNORM,               Color(Unorm, {16, 16}, S::R16G16_UNORM, 0x0021F | kUavReads)},
    {DXGI_FORMAT_R16G16_UINT,                Color(Uint, {16, 16}, S::R16G16_UINT, 0x2021A)},
    {DXGI_FORMAT_R16G16_SNORM,               Color(Snorm, {16, 16}, S::R16G16_SNORM, 0x0021B | kUavReads)},
    {DXGI_FORMAT_R16G16_SINT,                Color(Sint, {16, 16}, S::R16G16_SINT, 0x2021A)},
    {DXGI_FORMAT_R32_TYPELESS,               Color(Typeless, {32}, S::R32_FLOAT, 0x00000)},
    {DXGI_FORMAT_D32_FLOAT,                  Depth(Float, {32}, S::R32_FLOAT, 0x00008)},
    {DXGI_FORMAT_R32_FLOAT,                  Color(Float, {32}, S::R32_FLOAT, 0x2021F)},
    {DXGI_FORMAT_R32_UINT,                   Color(Uint, {32}, S::R32_UINT, 0x2021A)},
    {DXGI_FORMAT_R32_SINT,                   Color(Sint, {32}, S::R32_SINT, 0x2021A)},
    {DXGI_FORMAT_R24G8_TYPELESS,             Depth(Typeless, {24, 8}, S::R24_UNORM_X8, 0x00000)},
    {DXGI_FORMAT_D24_UNORM_S8_UINT,          Depth(Unorm, {24, 8}, S::R24_UNORM_X8, 0x00008)},
    {DXGI_FORMAT_R24_UNORM_X8_TYPELESS,      Single(Depth(Unorm, {24, 8}, S::R24_UNORM_X8, 0x00001))},
    {DXGI_FORMAT_X24_TYPELESS_G8_UINT,       Single(Depth(Uint, {24, 8}, S::X24_G8_UINT, 0x00000))},
    {DXGI_FORMAT_R8G8_TYPELESS,              Color(Typeless, {8, 8}, S::R8G8_UNORM, 0x00000)},
    {DXGI_FORMAT_R8G8_UNORM,                 Color(Unorm, {8, 8}, S::R8G8_UNORM, 0x0021F | kUavReads)},
    {DXGI_FORMAT_R8G8_UINT,                  Color(Uint, {8, 8}, S::R8G8_UINT, 0x2021A)},
    {DXGI_FORMAT_R8G8_SNORM,                 Color(Snorm, {8, 8}, S::R8G8_SNORM, 0x0021B | kUavReads)},
    {DXGI_FORMAT_R8G8_SINT,                  Color(Sint, {8, 8}, S::R8G8_SINT, 0x2021A)},
    {DXGI_FORMAT_R16_TYPELESS,               Color(Typeless, {16}, S::R16_UNORM, 0x00000)},
    {DXGI_FORMAT_R16_FLOAT,                  Color(Float, {16}, S::R16_FLOAT, 0x2021F)},
    {DXGI_FORMAT_D16_UNORM,                  Depth(Unorm, {16}, S::R16_UNORM, 0x00008)},
    {DXGI_FORMAT_R16_UNORM,                  Color(Unorm, {16}, S::R16_UNORM, 0x0001F | kUavReads)},
    {DXGI_FORMAT_R16_UINT,                   Color(Uint, {16}, S::R16_UINT, 0x2021A)},
    {DXGI_FORMAT_R16_SNORM,                  Color(Snorm, {16}, S::R16_SNORM, 0x0021B | kUavReads)},
    {DXGI_FORMAT_R16_SINT,                   Color(Sint, {16}, S::R16_SINT, 0x2021A)},
    {DXGI_FORMAT_R8_TYPELESS,                Color(Typeless, {8}, S::R8_UNORM, 0x00000)},
    {DXGI_FORMAT_R8_UNORM,                   Color(Unorm, {8}, S::R8_UNORM, 0x2021F)},
    {DXGI_FORMAT_R8_UINT,                    Color(Uint, {8}, S::R8_UINT, 0x2021A)},
    {DXGI_FORMAT_R8_SNORM,                   Color(Snorm, {8}, S::R8_SNORM, 0x0021B | kUavReads)},
    {DXGI_FORMAT_R8_SINT,                    Color(Sint, {8}, S::R8_SINT, 0x2021A)},
    {DXGI_FORMAT_A8_UNORM,                   Color(Unorm, {8}, S::A8_UNORM, 0x0021F | kUavReads)},
    {DXGI_FORMAT_R1_UNORM,                   Bitmap(0x00000)},
    {DXGI_FORMAT_R9G9B9E5_SHAREDEXP,         Single(Color(Float, {9, 9, 9, 5}, S::R9G9B9E5, 0x00001))},
    {DXGI_FORMAT_R8G8_B8G8_UNORM,            Packed(4, 2, S::R8G8_B8G8_UNORM, 0x00001)},
    {DXGI_FORMAT_G8R8_G8B8_UNORM,            Packed(4, 2, S::G8R8_G8B8_UNORM, 0x00001)},
    {DXGI_FORMAT_BC1_TYPELESS,               Blocks(Typeless, 8, S::BC1_UNORM, 0x00000)},
    {DXGI_FORMAT_BC1_UNORM,                  Blocks(Unorm, 8, S::BC1_UNORM, 0x00001)},
    {DXGI_FORMAT_BC1_UNORM_SRGB,             Blocks(Srgb, 8, S::BC1_SRGB, 0x00001)},
    {DXGI_FORMAT_BC2_TYPELESS,               Blocks(Typeless, 16, S::BC2_UNORM, 0x00000)},
    {DXGI_FORMAT_BC2_UNORM,                  Blocks(Unorm, 16, S::BC2_UNORM, 0x00001)},
    {DXGI_FORMAT_BC2_UNORM_SRGB,             Blocks(Srgb, 16, S::BC2_SRGB, 0x00001)},
    {DXGI_FORMAT_BC3_TYPELESS,               Blocks(Typeless, 16, S::BC3_UNORM, 0x00000)},
    {DXGI_FORMAT_BC3_UNORM,                  Blocks(Unorm, 16, S::BC3_UNORM, 0x00001)},
    {DXGI_FORMAT_BC3_UNORM_SRGB,             Blocks(Srgb, 16, S::BC3_SRGB, 0x00001)},
    {DXGI_FORMAT_BC4_TYPELESS,               Blocks(Typeless, 8, S::BC4_UNORM, 0x00000)},
    {DXGI_FORMAT_BC4_UNORM,                  Blocks(Unorm, 8, S::BC4_UNORM, 0x00001)},
    {DXGI_FORMAT_BC4_SNORM,                  Blocks(Snorm, 8, S::BC4_SNORM, 0x00001)},
    {DXGI_FORMAT_BC5_TYPELESS,               Blocks(Typeless, 16, S::BC5_UNORM, 0x00000)},
    {DXGI_FORMAT_BC5_UNORM,                  Blocks(Unorm, 16, S::BC5_UNORM, 0x00001)},
    {DXGI_FORMAT_BC5_SNORM,                  Blocks(Snorm, 16, S::BC5_SNORM, 0x00001)},
    {DXGI_FORMAT_B5G6R5_UNORM,               Color(Unorm, {5, 6, 5}, S::B5G6R5_UNORM, 0x0041F)},
    {DXGI_FORMAT_B5G5R5A1_UNORM,             Color(Unorm, {5, 5, 5, 1}, S::B5G5R5A1_UNORM, 0x0041F)},
    {DXGI_FORMAT_B8G8R8A8_UNORM,             Color(Unorm, {8, 8, 8, 8}, S::B8G8R8A8_UNORM, 0x2021F)},
    {DXGI_FORMAT_B8G8R8X8_UNORM,             Color(Unorm, {8, 8, 8, 8}, S::B8G8R8X8_UNORM, 0x0001F)},
    {DXGI_FORMAT_R10G10B10_XR_BIAS_A2_UNORM, Single(Color(Unorm, {10, 10, 10, 2}, S::R10G10B10A2_UNORM, 0x00001))},
    {DXGI_FORMAT_B8G8R8A8_TYPELESS,          Color(Typeless, {8, 8, 8, 8}, S::B8G8R8A8_UNORM, 0x00001)},
    {DXGI_FORMAT_B8G8R8A8_UNORM_SRGB,        Color(Srgb, {8, 8, 8, 8}, S::B8G8R8A8_SRGB, 0x0001F)},
    {DXGI_FORMAT_B8G8R8X8_TYPELESS,          Color(Typeless, {8, 8, 8, 8}, S::B8G8R8X8_UNORM, 0x00007)},
    {DXGI_FORMAT_B8G8R8X8_UNORM_SRGB,        Color(Srgb, {8, 8, 8, 8}, S::B8G8R8X8_SRGB, 0x0001F)},
    {DXGI_FORMAT_BC6H_TYPELESS,              Blocks(Typeless, 16, S::BC6H_UF16, 0x00000)},
    {DXGI_FORMAT_BC6H_UF16,                  Blocks(Float, 16, S::BC6H_UF16, 0x00000)},
    {DXGI_FORMAT_BC6H_SF16,                  Blocks(Float, 16, S::BC6H_SF16, 0x00000)},
    {DXGI_FORMAT_BC7_TYPELESS,               Blocks(Typeless, 16, S::BC7_UNORM, 0x00000)},
    {DXGI_FORMAT_BC7_UNORM,                  Blocks(Unorm, 16, S::BC7_UNORM, 0x00001)},
    {DXGI_FORMAT_BC7_UNORM_SRGB,             Blocks(Srgb, 16, S::BC7_SRGB, 0x00001)},
    {DXGI_FORMAT_AYUV,                       Packed(4, 1, S::R8G8B8A8_UNORM, 0x04207)},
    {DXGI_FORMAT_NV12,                       Planar(1, S::R8_UNORM, 0x04207)},
    {DXGI_FORMAT_P010,                       Planar(2, S::R16_UNORM, 0x04007)},
    {DXGI_FORMAT_P016,                       Planar(2, S::R16_UNORM, 0x04007)},
    {DXGI_FORMAT_YUY2,                       Packed(4, 2, S::G8R8_G8B8_UNORM, 0x04201)},
    {DXGI_FORMAT_Y210,                       Packed(8, 2, S::G16R16_G16B16_UNORM, kOnlyKin11)},
    {DXGI_FORMAT_Y216,                       Packed(8, 2, S::G16R16_G16B16_UNORM, kOnlyKin11)},
    {DXGI_FORMAT_B4G4R4A4_UNORM,             Color(Unorm, {4, 4, 4, 4}, S::B4G4R4A4_UNORM, 0x0041F)},
};
// clang-format on

}  // namespace

// Worked out by the compiler, so no code that runs at startup can see it half filled. A constexpr
// variable would be private to its file, but the extern declaration in the header comes first and
// lets the other files link to this one.
constexpr std::array<FormatInfo, kFormatCount> kFormats = [] {
    // Formats without a row stay at kNotSupported with an element size of 0. FormatOf depends on
    // the last entry being one of these, since it sends every number beyond the table there.
    std::array<FormatInfo, kFormatCount> formats{};
    // If a format had two rows, the later would silently replace the earlier. A number beyond the
    // array would not compile, as constant evaluation refuses to write there.
    for (const Row& row : kRows) formats[row.format] = row.info;
    return formats;
}();
// 5 + 5 + 5 + 1 bits make 2 bytes; without the single bit of alpha the division would give 1.
static_assert(kFormats[DXGI_FORMAT_B5G5R5A1_UNORM].elementBytes == 2);
// The size of the whole texel, depth, stencil and idle bits together. DescribeElements lowers it
// to 4 for a depth-stencil resource.
static_assert(kFormats[DXGI_FORMAT_D32_FLOAT_S8X24_UINT].elementBytes == 8);
// Guards the test for a second channel of 8 bits in Depth, with one format that has a stencil and
// one that doesn't.
static_assert(kFormats[DXGI_FORMAT_R24G8_TYPELESS].hasStencil && !kFormats[DXGI_FORMAT_D32_FLOAT].hasStencil);
// A format that announces any ability must have a size, because 0 means that no resource of it can
// be created. DXGI_FORMAT_UNKNOWN passes, as its support is 0.
static_assert(std::ranges::none_of(kFormats, [](const FormatInfo& info) {
    return info.support != FormatInfo::kNotSupported && info.support != 0 && info.elementBytes == 0;
}));

// Only the format with 32 bits of depth changes, since its element shrinks from 8 bytes to 4 once
// the stencil is gone. R24_UNORM_X8 remains as it is: 24 bits of depth need an element of 4 bytes
// anyway. Without the depth-stencil flag the table's answer stands.
SurfaceFormat SurfaceFormatOf(uint32_t format, bool isDepthStencil) {
    const SurfaceFormat surfaceFormat = FormatOf(format).surfaceFormat;
    return isDepthStencil && surfaceFormat == S::R32_FLOAT_X8X24 ? S::R32_FLOAT : surfaceFormat;
}

// Fills in the format, the element's size and shape and the number of planes, and leaves the rest
// of the request to the caller. The flag changes the result: D32_FLOAT_S8X24_UINT has elements of
// 4 bytes with it and 8 without.
void DescribeElements(uint32_t format, bool isDepthStencil, LayoutRequest& request) {
    // Whoever opens the surface later finds the format that it was used with.
    if (isDepthStencil && format == DXGI_FORMAT_R32G8X24_TYPELESS) format = DXGI_FORMAT_D32_FLOAT_S8X24_UINT;
    // Both replacements have to come before request.format is set, or the request would name the
    // typeless format. The sizes would be the same, as both rows list the same widths.
    if (isDepthStencil && format == DXGI_FORMAT_R24G8_TYPELESS) format = DXGI_FORMAT_D24_UNORM_S8_UINT;

    const FormatInfo& info = FormatOf(format);
    request.format = LayoutFormatOf(format);
    // The 8 bytes of D32_FLOAT_S8X24_UINT become 4, while the 2 bytes of D16_UNORM stay.
    request.elementBytes = isDepthStencil ? std::min(info.elementBytes, kMaxDepthBytes) : info.elementBytes;
    // Dividing by these turns texels into elements: 256 texels of BC1 in a row are 64 elements of
    // 8 bytes, or 512 bytes.
    request.blockWidth = info.blockWidth;
    request.blockHeight = info.blockHeight;
    request.planeCount = info.planeCount;
}

// Describes the request's format afresh and compares the sizes, so that a request whose numbers
// contradict its format is turned down. The format itself is not compared, since DescribeElements
// may have replaced a typeless one.
bool HasKnownElements(const LayoutRequest& request) {
    LayoutRequest known;
    // The flag must come from the request, because it decides the size: 4 bytes for
    // D32_FLOAT_S8X24_UINT match only with it.
    DescribeElements(DxgiFormatOf(request.format), request.flags.Has(LayoutFlag::DepthStencil), known);
    // The test for 0 comes first, because an unsupported format has that size and would otherwise
    // match a request that says 0 as well.
    return known.elementBytes != 0 && known.elementBytes == request.elementBytes &&
           known.blockWidth == request.blockWidth && known.blockHeight == request.blockHeight &&
           known.planeCount == request.planeCount;
}

// Goes by the surface format, so that typeless and sRGB variants need no cases of their own:
// B8G8R8A8_TYPELESS shares the surface format of B8G8R8A8_UNORM. InMemoryOrder swaps red and blue
// by this answer, so a blue-first format missing here would be cleared with the two exchanged.
bool IsBlueFirst(uint32_t format) {
    switch (FormatOf(format).surfaceFormat) {
        case S::B8G8R8A8_UNORM:
        case S::B8G8R8A8_SRGB:
        case S::B8G8R8X8_UNORM:
        case S::B8G8R8X8_SRGB:
        case S::B5G6R5_UNORM:
        case S::B5G5R5A1_UNORM:
        case S::B4G4R4A4_UNORM:
            return true;
        // Video and block-compressed formats end up here too, as do formats without a row.
        default:
            return false;
    }
}

// Decided by the element's size, after the exceptions that the size alone would let through.
bool IsCompressible(uint32_t format) {
    const uint8_t bytes = FormatOf(format).elementBytes;
    // Its element of two texels has 4 bytes, so the last test would accept it.
    if (format == DXGI_FORMAT_YUY2) return false;
    // These have elements of 8 bytes and would pass as well. In the other family they are not
    // listed as supported.
    if (kFamily == Family::Kin11 && (format == DXGI_FORMAT_Y210 || format == DXGI_FORMAT_Y216)) return false;
    // Leaves out elements of 1 and 2 bytes, the 12 bytes of the R32G32B32 formats, and the 0 of
    // formats without a row.
    return bytes == 4 || bytes == 8 || bytes == 16;
}

}  // namespace CORE
