// What reaches shaders of vertex buffers, textures and typed buffers: every format, and the right rows.
#include "tests/driver/draw/pictures/drawing_test.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace {

using Texel = std::array<uint32_t, 4>;  // as shaders have it

// --- formats ---------------------------------------------------------------------------------------------------------

enum class Numbers { Float, Unorm, Snorm, Uint, Sint };

// Widths in `bits` are in memory order, from the lowest bit of the first byte, and their number is
// the number of channels. With isBlueFirst the first width belongs to blue and the third to red.
struct ElementFormat {
    DXGI_FORMAT format;
    Numbers numbers;
    std::vector<int> bits;
    bool isBlueFirst = false;

    bool IsInteger() const { return numbers == Numbers::Uint || numbers == Numbers::Sint; }
    // Widths are summed before dividing because one channel need not fill whole bytes: 11 + 11 +
    // 10 bits make 32, which is 4 bytes.
    uint32_t Bytes() const {
        uint32_t sum = 0;
        for (const int channel : bits) sum += channel;
        return sum / 8;
    }
};

const std::vector<ElementFormat>& Formats() {
    using enum Numbers;
    static const std::vector<ElementFormat> formats = [] {
        std::vector<ElementFormat> all = {
            {DXGI_FORMAT_R32G32B32A32_FLOAT, Float, {32, 32, 32, 32}},
            {DXGI_FORMAT_R32G32B32_FLOAT, Float, {32, 32, 32}},
            {DXGI_FORMAT_R32G32_FLOAT, Float, {32, 32}},
            {DXGI_FORMAT_R32_FLOAT, Float, {32}},
            {DXGI_FORMAT_R32G32B32A32_UINT, Uint, {32, 32, 32, 32}},
            {DXGI_FORMAT_R32G32B32_SINT, Sint, {32, 32, 32}},
            {DXGI_FORMAT_R32G32_UINT, Uint, {32, 32}},
            {DXGI_FORMAT_R32_SINT, Sint, {32}},
            {DXGI_FORMAT_R10G10B10A2_UNORM, Unorm, {10, 10, 10, 2}},
            {DXGI_FORMAT_R10G10B10A2_UINT, Uint, {10, 10, 10, 2}},
            {DXGI_FORMAT_R11G11B10_FLOAT, Float, {11, 11, 10}},
            {DXGI_FORMAT_B8G8R8A8_UNORM, Unorm, {8, 8, 8, 8}, true},
        };
        // These have all four kinds of numbers, and the wide ones floats.
        const auto add = [&all](std::array<DXGI_FORMAT, 4> row, const std::vector<int>& bits) {
            // Float is 0 in Numbers, so subtracting 1 turns the other four kinds into places 0 to
            // 3 of the row. Rows passed in must keep the order Unorm, Snorm, Uint, Sint, or
            // formats get paired with the wrong decoding.
            for (const Numbers numbers : {Unorm, Snorm, Uint, Sint})
                all.push_back({row[static_cast<int>(numbers) - 1], numbers, bits});
        };
        add({DXGI_FORMAT_R16G16B16A16_UNORM, DXGI_FORMAT_R16G16B16A16_SNORM, DXGI_FORMAT_R16G16B16A16_UINT,
             DXGI_FORMAT_R16G16B16A16_SINT},
            {16, 16, 16, 16});
        add({DXGI_FORMAT_R16G16_UNORM, DXGI_FORMAT_R16G16_SNORM, DXGI_FORMAT_R16G16_UINT, DXGI_FORMAT_R16G16_SINT},
            {16, 16});
        add({DXGI_FORMAT_R16_UNORM, DXGI_FORMAT_R16_SNORM, DXGI_FORMAT_R16_UINT, DXGI_FORMAT_R16_SINT}, {16});
        add({DXGI_FORMAT_R8G8B8A8_UNORM, DXGI_FORMAT_R8G8B8A8_SNORM, DXGI_FORMAT_R8G8B8A8_UINT,
             DXGI_FORMAT_R8G8B8A8_SINT},
            {8, 8, 8, 8});
        add({DXGI_FORMAT_R8G8_UNORM, DXGI_FORMAT_R8G8_SNORM, DXGI_FORMAT_R8G8_UINT, DXGI_FORMAT_R8G8_SINT}, {8, 8});
        add({DXGI_FORMAT_R8_UNORM, DXGI_FORMAT_R8_SNORM, DXGI_FORMAT_R8_UINT, DXGI_FORMAT_R8_SINT}, {8});
        all.push_back({DXGI_FORMAT_R16G16B16A16_FLOAT, Float, {16, 16, 16, 16}});
        all.push_back({DXGI_FORMAT_R16G16_FLOAT, Float, {16, 16}});
        all.push_back({DXGI_FORMAT_R16_FLOAT, Float, {16}});
        return all;
    }();
    return formats;
}

// Half floats have a sign, the smaller ones none.
float SmallFloat(uint32_t value, int bits) {
    constexpr int kExponentBits = 5, kBias = 15;
    // The exponent has 5 bits at every size, so 16 bits leave 10 for the mantissa after the sign,
    // 11 leave 6 and 10 leave 5.
    const int mantissaBits = bits == 16 ? 10 : bits - kExponentBits;
    const int exponent = value >> mantissaBits & 31, mantissa = value & ((1 << mantissaBits) - 1);
    // Values of 10 or 11 bits never reach bit 15, so they come out positive without a case of
    // their own.
    const float sign = value >> 15 ? -1 : 1;
    if (exponent == 31) return mantissa ? NAN : sign * INFINITY;
    // An exponent of 0 means a denormal: it gets no leading 1 and is scaled like exponent 1. The
    // half 0x3C00 has exponent 15 and mantissa 0, so whole is 1024 and the result is 1024 * 2^(15
    // - 15 - 10) = 1.
    const int whole = exponent ? mantissa | 1 << mantissaBits : mantissa;
    return sign * std::ldexp(static_cast<float>(whole), std::max(exponent, 1) - kBias - mantissaBits);
}

// Gives the 32 bits a shader register should hold for one channel, floats as their bit pattern.
// `value` must have nothing above its lowest `bits` bits, because the Unorm and Uint cases use it
// unmasked.
uint32_t Decode(Numbers numbers, uint32_t value, int bits) {
    const double most = std::ldexp(1.0, bits) - 1, half = std::ldexp(1.0, bits - 1) - 1;
    // Moving the channel's top bit to bit 31 and back spreads the sign: 0xFF with 8 bits becomes
    // 0xFF000000 and then -1.
    const int32_t integer = static_cast<int32_t>(value << (32 - bits)) >> (32 - bits);
    switch (numbers) {
        case Numbers::Float:
            return bits == 32 ? value : std::bit_cast<uint32_t>(SmallFloat(value, bits));
        case Numbers::Unorm:
            return std::bit_cast<uint32_t>(static_cast<float>(value / most));
        case Numbers::Snorm:
            // Two codes mean -1: with 8 bits, -127 / 127 is exactly -1, and -128 / 127 is a little
            // less and gets raised to it.
            return std::bit_cast<uint32_t>(static_cast<float>(std::max(integer / half, -1.0)));
        case Numbers::Uint:
            return value;
        default:
            return static_cast<uint32_t>(integer);
    }
}

// What a format leaves out is 0, and alpha is 1.
Texel Decode(const ElementFormat& format, const uint8_t* bytes) {
    Texel texel = {0, 0, 0, format.IsInteger() ? 1 : std::bit_cast<uint32_t>(1.0f)};
    // Counts bits over the whole element and is not reset between channels, so that they may
    // straddle bytes: green of {10, 10, 10, 2} starts at bit 10, which is bit 2 of byte 1.
    uint32_t at = 0;
    for (size_t channel = 0; channel < format.bits.size(); ++channel) {
        uint32_t value = 0;
        for (int bit = 0; bit < format.bits[channel]; ++bit, ++at)
            value |= static_cast<uint32_t>(bytes[at / 8] >> at % 8 & 1) << bit;
        // Blue and red change places (2 - 0 = 2 and 2 - 2 = 0), while green and alpha stay.
        texel[format.isBlueFirst && channel < 3 ? 2 - channel : channel] =
            Decode(format.numbers, value, format.bits[channel]);
    }
    return texel;
}

bool IsSame(const ElementFormat& format, const Texel& one, const Texel& other) {
    // Equal bits are tried first because infinity minus infinity is NaN and would fail the last
    // comparison. NaNs match whatever their payload. Integers must not come here: small ones seen
    // as floats are tiny denormals, so 1 and 5 would pass as the same.
    const auto isClose = [](uint32_t a, uint32_t b) {
        const float x = std::bit_cast<float>(a), y = std::bit_cast<float>(b);
        return a == b || (std::isnan(x) && std::isnan(y)) || std::fabs(x - y) < 1e-6f;
    };
    return format.IsInteger() ? one == other : std::ranges::equal(one, other, isClose);
}

// --- the tests -------------------------------------------------------------------------------------------------------

class VertexInput : public DrawingTest {
protected:
    static constexpr UINT kElements = 16;

    std::vector<uint8_t> RandomBytes(size_t size, const ElementFormat& format) {
        std::vector<uint8_t> bytes(size);
        // std::ref lets the fixture's own generator advance. A copy would leave it where it was,
        // and the next call would repeat the same bytes.
        std::ranges::generate(bytes, std::ref(random));
        // Byte 3 is the top one of a little-endian channel, so 0x40 there keeps floats from 2 to
        // just below 8, away from NaNs, infinities and denormals. It works only while channels
        // start at multiples of 4 within the bytes.
        if (format.bits[0] == 32)  // plain numbers
            for (size_t i = 3; i < size; i += 4) bytes[i] = 0x40;
        return bytes;
    }
    // Pixel i is compared with the element at bytes + i * stride, so callers pass the address of
    // the first element, with their offsets added. A failed ASSERT leaves only this function, and
    // the calling test goes on.
    void ExpectElements(Drawing& drawing, const ElementFormat& format, const uint8_t* bytes, size_t stride) {
        const Pixels found = drawing.Picture();
        for (UINT i = 0; i < kElements; ++i) {
            Texel texel;
            std::copy_n(&found[4 * i], 4, texel.begin());
            const Texel expected = Decode(format, bytes + i * stride);
            ASSERT_TRUE(IsSame(format, texel, expected))
                << "format " << format.format << ", element " << i << ": " << testing::PrintToString(texel) << ", not "
                << testing::PrintToString(expected);
        }
    }
};
ON_EVERY_ADAPTER(VertexInput);

// An integer target keeps the bits the shader puts out, so floats arrive as patterns that can be
// set against those from Decode.
constexpr host::Texture kFourNumbers{.format = DXGI_FORMAT_R32G32B32A32_UINT, .bind = kTarget};
// v1 is taken without interpolation, since arithmetic on integers seen as floats would change
// them.
constexpr std::string_view kShowBits = R"(
    ps_5_0
    dcl_input_ps constant v1.xyzw
    dcl_output o0.xyzw
    mov o0, v1
    ret
)";

TEST_P(VertexInput, HasEveryFormat) {
    Drawing drawing(device, kElements, 1, kFourNumbers);
    // Vertex i becomes a point in the middle of pixel i: across 16 pixels, i * 0.125 - 0.9375 puts
    // vertex 0 at -0.9375 and vertex 15 at 0.9375.
    drawing.SetShaders(R"(
        vs_5_0
        dcl_input v5.xyzw
        dcl_input_sgv v7.x, vertex_id
        dcl_output_siv o0.xyzw, position
        dcl_output o1.xyzw
        utof r0.x, v7.x
        mad o0.x, r0.x, l(0.125), l(-0.9375)
        mov o0.yzw, l(0, 0, 0, 1.0)
        mov o1, v5
        ret
    )",
                       kShowBits);
    device.IaSetTopology(D3D10_DDI_PRIMITIVE_TOPOLOGY_POINTLIST);
    // None of these is 0 and no two are equal, so leaving one out reads other bytes. Element i
    // starts at 4 + 8 + 24 * i. All are multiples of 4, which RandomBytes relies on for 32-bit
    // channels.
    constexpr UINT kStride = 24, kOffset = 4, kPlace = 8;
    for (const ElementFormat& format : Formats()) {
        const auto bytes = RandomBytes(kOffset + kPlace + kElements * kStride, format);
        const auto buffer = CreateBuffer(device, bytes, kVertices);
        // The same slot goes into the buffer binding and the layout. The shader knows only
        // register 5, and the layout joins the two.
        const UINT slot = UpTo(32);
        device.IaSetVertexBuffers(slot, 1, &buffer, &kStride, &kOffset);
        device.IaSetInputLayout(device.Create(
            {{.InputSlot = slot, .AlignedByteOffset = kPlace, .Format = format.format, .InputRegister = 5}}));
        device.Draw(kElements, 0);
        ExpectElements(drawing, format, &bytes[kOffset + kPlace], kStride);
    }
}

// The same as texels, and of those formats that only textures have. Targets take them back as they were.
TEST_P(VertexInput, IsLikeTexels) {
    Drawing drawing(device, kElements, 1, kFourNumbers);
    drawing.SetRectangle(-1, 1, 1, -1);
    std::vector<ElementFormat> formats = Formats();
    formats.push_back({DXGI_FORMAT_B5G6R5_UNORM, Numbers::Unorm, {5, 6, 5}, true});
    formats.push_back({DXGI_FORMAT_B5G5R5A1_UNORM, Numbers::Unorm, {5, 5, 5, 1}, true});
    for (const ElementFormat& format : formats) {
        const UINT size = format.Bytes();
        const auto bytes = RandomBytes(kElements * size, format);
        const D3D10_DDIARG_SUBRESOURCE_UP contents{bytes.data(), kElements * size, 0};
        const auto texture =
            device.Create(host::Texture{.width = kElements, .format = format.format, .bind = kSampled}, {&contents, 1});
        const auto view = device.Create(host::ShaderResourceView{texture});
        device.PsSetShaderResources(9, 1, &view);
        // The type declared in the shader has to agree with the format, so the shader is built
        // anew for each one. Normalized formats are read as floats.
        const std::string type = format.numbers == Numbers::Uint   ? "(uint,uint,uint,uint)"
                                 : format.numbers == Numbers::Sint ? "(sint,sint,sint,sint)"
                                                                   : "(float,float,float,float)";
        // Positions are pixel centres, so ftou turns 3.5 into texel 3. The zeros in r0.yzw choose
        // row 0 and level 0.
        drawing.SetShaders(kPassPosition, "ps_5_0\n dcl_resource_texture2d " + type + R"( t9
            dcl_input_ps_siv linear noperspective v0.xy, position
            dcl_output o0.xyzw
            ftou r0.x, v0.x
            mov r0.yzw, l(0)
            ld o0, r0, t9
            ret
        )");
        device.Draw(6, 0);
        ExpectElements(drawing, format, bytes.data(), size);

        if (size == 12) continue;  // no target
        // The same texels are drawn once more, now into their own format. Both sides are decoded
        // before comparing because different bits can mean the same number, such as -128 and -127
        // in an 8-bit Snorm.
        Drawing copy(device, kElements, 1, {.format = format.format, .bind = kTarget});
        device.Draw(6, 0);
        const Pixels copied = copy.Picture();
        const auto* const copiedBytes = reinterpret_cast<const uint8_t*>(copied.data());
        for (UINT i = 0; i < kElements; ++i)
            EXPECT_TRUE(IsSame(format, Decode(format, copiedBytes + i * size), Decode(format, &bytes[i * size])))
                << "format " << format.format << ", drawn texel " << i;
        // Puts the first target back, as the next format is drawn to it again and `copy` ends with
        // this round.
        drawing.SetTarget({});
    }

    // Bits in place of alpha hold anything.
    constexpr uint32_t kHidden = 0x12FF0000;
    const D3D10_DDIARG_SUBRESOURCE_UP contents{&kHidden, 4, 0};
    const auto texture =
        device.Create(host::Texture{.format = DXGI_FORMAT_B8G8R8X8_UNORM, .bind = kSampled}, {&contents, 1});
    const auto view = device.Create(host::ShaderResourceView{texture});
    Drawing shown(device, 1, 1);
    shown.SetShaders(kPassPosition, kTexelsOfTexture);
    device.PsSetShaderResources(0, 1, &view);
    device.Draw(6, 0);
    // In memory the texel is 00 00 FF 12: no blue, no green, full red and 0x12 in the unused byte.
    // The picture has red lowest and alpha highest, so alpha must read as 1 and not as 0x12.
    EXPECT_EQ(shown.Picture()[0], 0xFF0000FF);
}

// Which rows a draw takes, with indices, first ones and steps: each vertex shows those of four elements.
TEST_P(VertexInput, ComesFromTheRightRows) {
    constexpr UINT kWidth = 32, kHeight = 8, kStride = 4, kStart = 0;
    Drawing drawing(device, kWidth, kHeight, kFourNumbers);
    // Row r lands at r * 0.0625 - 0.96875, the middle of pixel r of 32, and instance n at 0.875 -
    // n * 0.25, the middle of line n of 8. instance_id counts from 0 whatever the first instance
    // is, so firstInstance shows only in the per-instance elements.
    drawing.SetShaders(R"(
        vs_5_0
        dcl_input v0.x
        dcl_input v1.x
        dcl_input v2.x
        dcl_input v3.x
        dcl_input v4.x
        dcl_input_sgv v5.x, instance_id
        dcl_output_siv o0.xyzw, position
        dcl_output o1.xyzw
        utof r0.x, v4.x
        utof r0.y, v5.x
        mad o0.xy, r0.xyxx, l(0.0625, -0.25, 0.0, 0.0), l(-0.96875, 0.875, 0.0, 0.0)
        mov o0.zw, l(0, 0, 0, 1.0)
        mov o1.x, v0.x
        mov o1.y, v1.x
        mov o1.z, v2.x
        mov o1.w, v3.x
        ret
    )",
                       kShowBits);
    device.IaSetTopology(D3D10_DDI_PRIMITIVE_TOPOLOGY_POINTLIST);
    // Entry n holds n, so each value in the picture names the row it was read from.
    std::vector<uint32_t> numbers(64);
    std::ranges::generate(numbers, [next = 0]() mutable { return next++; });
    const auto buffer = CreateBuffer(device, numbers, kVertices);
    for (UINT slot = 0; slot < 5; ++slot) device.IaSetVertexBuffers(slot, 1, &buffer, &kStride, &kStart);

    for (int round = 0; round < 30; ++round) {
        std::vector<D3D10DDIARG_INPUT_ELEMENT_DESC> elements;
        for (UINT i = 0; i < 5; ++i) {
            // Element 4 stays per vertex because it places the point. Per instance, all vertices
            // of an instance would fall on one pixel.
            const bool isPerInstance = i < 4 && UpTo(3);
            elements.push_back(
                {.InputSlot = i,
                 .Format = DXGI_FORMAT_R32_UINT,
                 .InputSlotClass = isPerInstance ? D3D10_DDI_INPUT_PER_INSTANCE_DATA : D3D10_DDI_INPUT_PER_VERTEX_DATA,
                 .InstanceDataStepRate = isPerInstance ? UpTo(5) : 0,
                 .InputRegister = i});
        }
        device.IaSetInputLayout(device.Create(elements));
        constexpr std::array<float, 4> kNothing{};
        device.ClearRenderTargetView(drawing.view, kNothing.data());
        const UINT count = 1 + UpTo(12), instances = 1 + UpTo(kHeight), start = UpTo(8), firstInstance = UpTo(9);
        const UINT base = UpTo(8);
        // Entries before `start` are filled too, so a draw that ignores `start` takes other rows.
        // An index may repeat, which only draws the same point again with the same values.
        std::vector<uint16_t> indices(start + count);
        std::ranges::generate(indices, [&] { return static_cast<uint16_t>(UpTo(20)); });
        const bool isIndexed = UpTo(2);
        if (isIndexed) {
            device.IaSetIndexBuffer(CreateBuffer(device, indices, kIndices), DXGI_FORMAT_R16_UINT, 0);
            device.DrawIndexedInstanced(count, instances, start, static_cast<INT>(base), firstInstance);
        } else {
            device.DrawInstanced(count, instances, start, firstInstance);
        }

        Pixels expected(kWidth * kHeight * 4);
        for (UINT instance = 0; instance < instances; ++instance) {
            for (UINT vertex = start; vertex < start + count; ++vertex) {
                // `base` is added to the index that was read: index 5 with base 3 is row 8.
                // Without indices, rows simply count up from start.
                const UINT row = isIndexed ? indices[vertex] + base : vertex;
                for (UINT i = 0; i < 4; ++i) {
                    const UINT step = elements[i].InstanceDataStepRate;
                    // Per-instance data moves on one row after every `step` instances: with step 2
                    // and firstInstance 3, instance 5 reads row 3 + 5 / 2 = 5. A step of 0 stays
                    // at firstInstance throughout.
                    expected[(instance * kWidth + row) * 4 + i] =
                        elements[i].InputSlotClass == D3D10_DDI_INPUT_PER_VERTEX_DATA
                            ? row
                            : firstInstance + (step ? instance / step : 0);
                }
            }
        }
        ASSERT_EQ(drawing.Picture(), expected) << "round " << round;
    }
}

}  // namespace
