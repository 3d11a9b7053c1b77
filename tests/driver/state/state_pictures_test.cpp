// What state objects make of an application's pixels.
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/random_seed.h"

#include <algorithm>
#include <cmath>
#include <random>

namespace {

// Even, so that the middle of the target falls between two pixels and halves have sharp edges.
constexpr UINT kSide = 8;

// Tests set one state object, draw plain rectangles through Fill and compare texels. Fill replaces
// the shaders and vertices but leaves blend, depth and rasterizer states as the test has set them.
class StatePictures : public DeviceTest {
protected:
    Drawing drawing{device, kSide, kSide};

    // A rectangle in clip space at one depth, clockwise, in one colour.
    void Fill(float left, float right, float depth, const Color& color) {
        // The colour travels as the vertex's extra value, which the pixel shader puts out
        // unchanged.
        const auto corner = [&](float x, float y) { return Vertex{x, y, depth, 1, color}; };
        drawing.SetShaders(kPassExtra, kExtraIsColor);
        drawing.SetVertices({corner(left, 1), corner(right, 1), corner(left, -1), corner(right, 1), corner(right, -1),
                             corner(left, -1)});
        device.Draw(6, 0);
    }
    void FillAll(const Color& color) { Fill(-1, 1, 0.5f, color); }

    // Pixels are stored row by row, so i % kSide is the column: 0 to 3 must be left, 4 to 7 right.
    // A failed assertion leaves only this helper, not the test that called it.
    void ExpectHalves(uint32_t left, uint32_t right) {
        const Pixels pixels = drawing.Picture();
        for (size_t i = 0; i < pixels.size(); ++i)
            ASSERT_EQ(pixels[i], i % kSide < kSide / 2 ? left : right) << i % kSide << ", " << i / kSide;
    }
};
ON_BOTH_FAMILIES(StatePictures);

// --- blending ------------------------------------------------------------------------------------------------------

float FactorOf(D3D10_DDI_BLEND factor, const Color& source, const Color& second, const Color& target,
               const Color& blendFactor, int channel) {
    // Colour factors read the channel being blended and alpha factors read channel 3. For the
    // alpha channel both are therefore the same, which is why the test may pick colour factors
    // there too.
    switch (factor) {
        case D3D10_DDI_BLEND_ZERO:
            return 0;
        case D3D10_DDI_BLEND_ONE:
            return 1;
        case D3D10_DDI_BLEND_SRC_COLOR:
            return source[channel];
        case D3D10_DDI_BLEND_INV_SRC_COLOR:
            return 1 - source[channel];
        case D3D10_DDI_BLEND_SRC_ALPHA:
            return source[3];
        case D3D10_DDI_BLEND_INV_SRC_ALPHA:
            return 1 - source[3];
        case D3D10_DDI_BLEND_DEST_ALPHA:
            return target[3];
        case D3D10_DDI_BLEND_INV_DEST_ALPHA:
            return 1 - target[3];
        case D3D10_DDI_BLEND_DEST_COLOR:
            return target[channel];
        case D3D10_DDI_BLEND_INV_DEST_COLOR:
            return 1 - target[channel];
        case D3D10_DDI_BLEND_SRC_ALPHA_SAT:
            // For colours this is the lesser of the source's alpha and the room left in the
            // target: alphas of 0.8 and 0.6 give 0.4.
            return channel == 3 ? 1 : std::min(source[3], 1 - target[3]);
        case D3D10_DDI_BLEND_BLEND_FACTOR:
            return blendFactor[channel];
        case D3D10_DDI_BLEND_INV_BLEND_FACTOR:
            return 1 - blendFactor[channel];
        case D3D10_DDI_BLEND_SRC1_COLOR:
            return second[channel];
        case D3D10_DDI_BLEND_INV_SRC1_COLOR:
            return 1 - second[channel];
        case D3D10_DDI_BLEND_SRC1_ALPHA:
            return second[3];
        default:
            return 1 - second[3];
    }
}

// The minimum and the maximum ignore the factors. Nothing is clamped here: a sum may reach 2 and a
// difference -1, and the caller brings them into range.
float Blend(D3D10_DDI_BLEND_OP operation, float source, float target, float sourceFactor, float targetFactor) {
    switch (operation) {
        case D3D10_DDI_BLEND_OP_ADD:
            return source * sourceFactor + target * targetFactor;
        case D3D10_DDI_BLEND_OP_SUBTRACT:
            return source * sourceFactor - target * targetFactor;
        case D3D10_DDI_BLEND_OP_REV_SUBTRACT:
            return target * targetFactor - source * sourceFactor;
        case D3D10_DDI_BLEND_OP_MIN:
            return std::min(source, target);
        default:
            return std::max(source, target);
    }
}

// Two colours from the pixel shader, and a factor that may lie beyond what the target holds.
TEST_P(StatePictures, BlendByAnyEquation) {
    // Each round picks a random equation, colours and write mask, draws over a cleared target and
    // works out the same blend on the CPU, channel by channel.
    constexpr int kEquations = 150;
    const uint32_t seed = RandomSeed();
    // A failure prints the seed, without which its equation could not be told from the random
    // sequence.
    SCOPED_TRACE(testing::Message() << "SEED=" << seed);
    std::mt19937 random(seed);
    // Both ends are included. The result is cast back to the type of the first argument, so the
    // same lambda serves enumerations and plain numbers.
    const auto any = [&](auto first, auto last) {
        return decltype(first)(std::uniform_int_distribution<uint32_t>(first, last)(random));
    };
    const auto anyFactor = [&] {
        // The values 12 and 13 are gaps in the enumeration. Drawing again, rather than moving them
        // to a neighbour, keeps the other factors equally likely.
        while (true) {
            const auto factor = any(D3D10_DDI_BLEND_ZERO, D3D10_DDI_BLEND_INV_SRC1_ALPHA);
            if (factor != 12 && factor != 13) return factor;  // these two are none
        }
    };
    // Multiples of 1 / 255 are what eight bits hold, so the cleared target adds no rounding of its
    // own. With 500 as the most, a channel may reach about 1.96.
    const auto anyColor = [&](uint32_t most = 255) {
        Color color;
        for (float& channel : color) channel = static_cast<float>(any(0u, most)) / 255;
        return color;
    };
    // The second output is the second source colour that the SRC1 factors read. Both come from
    // constants, so every pixel has the same inputs and one texel is enough to check.
    drawing.SetShaders(kPassPosition, R"(
        ps_5_0
        dcl_constantbuffer cb0[2], immediateIndexed
        dcl_output o0.xyzw
        dcl_output o1.xyzw
        mov o0, cb0[0]
        mov o1, cb0[1]
        ret
    )");
    drawing.SetRectangle(-1, 1, 1, -1);
    for (int i = 0; i < kEquations; ++i) {
        D3D11_1_DDI_BLEND_DESC description = host::kDefaultBlend;
        auto& blend = description.RenderTarget[0];
        // Colour and alpha get their own factors and operations, so that a mix-up of the two
        // shows.
        blend = {.BlendEnable = TRUE,
                 .SrcBlend = anyFactor(),
                 .DestBlend = anyFactor(),
                 .BlendOp = any(D3D10_DDI_BLEND_OP_ADD, D3D10_DDI_BLEND_OP_MAX),
                 .SrcBlendAlpha = anyFactor(),
                 .DestBlendAlpha = anyFactor(),
                 .BlendOpAlpha = any(D3D10_DDI_BLEND_OP_ADD, D3D10_DDI_BLEND_OP_MAX),
                 .RenderTargetWriteMask = static_cast<UINT8>(any(0u, 15u))};
        const Color source = anyColor(), second = anyColor(), target = anyColor(), given = anyColor(500);
        // The order matters: source becomes cb0[0] and second becomes cb0[1].
        const auto constants = CreateBuffer(device, std::vector{source, second}, kConstants);
        device.PsSetConstantBuffers(0, 1, &constants, nullptr, nullptr);
        // Blending reads the target, so each round must begin from its own known colour.
        device.ClearRenderTargetView(drawing.view, target.data());
        device.SetBlendState(device.Create(description), given.data(), ~0u);
        device.Draw(6, 0);

        Color blendFactor;
        // The expectation caps the factor at 1, as the target holds nothing greater: 500 / 255
        // counts as 1. No lower limit is needed, since the colours are never negative.
        std::ranges::transform(given, blendFactor.begin(), [](float channel) { return std::min(channel, 1.0f); });
        const uint32_t found = drawing.Picture()[0];
        for (int channel = 0; channel < 4; ++channel) {
            const bool isAlpha = channel == 3;
            const auto factor = [&](D3D10_DDI_BLEND color, D3D10_DDI_BLEND alpha) {
                return FactorOf(isAlpha ? alpha : color, source, second, target, blendFactor, channel);
            };
            const float blended =
                Blend(isAlpha ? blend.BlendOpAlpha : blend.BlendOp, source[channel], target[channel],
                      factor(blend.SrcBlend, blend.SrcBlendAlpha), factor(blend.DestBlend, blend.DestBlendAlpha));
            // Bit 0 of the mask is red and bit 3 alpha. A mask of 5 writes red and blue, while
            // green and alpha keep the target's value.
            const float expected = blend.RenderTargetWriteMask >> channel & 1 ? blended : target[channel];
            // The clamp comes before the scaling, since a blend of -0.3 is stored as 0 and one of
            // 1.4 as 255. One step of difference is left for rounding.
            ASSERT_NEAR(found >> 8 * channel & 0xFF, std::clamp(expected, 0.0f, 1.0f) * 255, 1)
                << "channel " << channel << ", colour " << blend.SrcBlend << ", " << blend.DestBlend << ", "
                << blend.BlendOp << ", alpha " << blend.SrcBlendAlpha << ", " << blend.DestBlendAlpha << ", "
                << blend.BlendOpAlpha;
        }
    }
}

TEST_P(StatePictures, CombineByAnyLogicOperation) {
    // Channels are packed with red in the lowest byte: 12, 10, 255, 1 become 0x01FF0A0C, and 5, 3,
    // 0x55, 0xF0 become 0xF0550305. They have to agree with the shader and the clear colour below.
    constexpr uint32_t s = 0x01FF0A0C, d = 0xF0550305;  // what is drawn, and what was there
    // The index is the number of the operation, so the order must follow the enumeration. Entry
    // 10, for example, is s ^ d = 0xF1AA0909.
    constexpr std::array<uint32_t, 16> kResults = {0,     ~0u,      s,     ~s,       d,      ~d,     s & d,  ~(s & d),
                                                   s | d, ~(s | d), s ^ d, ~(s ^ d), s & ~d, ~s & d, s | ~d, ~s | d};
    // Logic operations work on unsigned integer targets, hence a target of its own instead of the
    // fixture's.
    Drawing integers(device, 1, 1, {.format = DXGI_FORMAT_R8G8B8A8_UINT, .bind = kTarget});
    integers.SetShaders(kPassPosition, "ps_5_0\n dcl_output o0.xyzw\n mov o0, l(12, 10, 255, 1)\n ret");
    integers.SetRectangle(-1, 1, 1, -1);
    D3D11_1_DDI_BLEND_DESC description = host::kDefaultBlend;
    description.RenderTarget[0].LogicOpEnable = TRUE;
    for (uint32_t operation = 0; operation < kResults.size(); ++operation) {
        constexpr Color kBefore = {5, 3, 0x55, 0xF0};
        // Each operation overwrites the target, which most of them also read, so it is set anew
        // every time.
        device.ClearRenderTargetView(integers.view, kBefore.data());
        description.RenderTarget[0].LogicOp = D3D11_1_DDI_LOGIC_OP(operation);
        device.SetBlendState(device.Create(description), kBefore.data(), ~0u);
        device.Draw(6, 0);
        EXPECT_EQ(integers.Picture()[0], kResults[operation]) << operation;
    }
}

// --- depth and stencil ---------------------------------------------------------------------------------------------

TEST_P(StatePictures, ShowTheNearest) {
    // The new depth texture is not cleared. The first draw gives it its contents.
    drawing.SetTarget(device.Create(host::DepthStencilView{device.Create(host::Texture{
        .width = kSide, .height = kSide, .format = DXGI_FORMAT_D32_FLOAT, .bind = D3D10_DDI_BIND_DEPTH_STENCIL})}));
    D3D10_DDI_DEPTH_STENCIL_DESC always = host::kDefaultDepthStencil;
    always.DepthFunc = D3D10_DDI_COMPARISON_ALWAYS;
    device.SetDepthStencilState(device.Create(always), 0);
    // Leaves a depth of 1 everywhere. Without that write the later draws would be compared with
    // unknown depths.
    Fill(-1, 1, 1, kRed);  // what passes without a test is written all the same
    device.SetDepthStencilState(device.Create(host::kDefaultDepthStencil), 0);
    Fill(-1, 0, 0.25f, kRed);
    // Green at 0.5 loses to 0.25 on the left and wins against 1 on the right.
    Fill(-1, 1, 0.5f, kGreen);
    ExpectHalves(kRedTexel, kGreenTexel);
}

// Shadows begin like this: the first draw of a device has neither a target nor a pixel shader.
TEST_P(StatePictures, WriteDepthWithoutPixelShader) {
    constexpr host::Texture kKind{.width = kSide, .height = kSide, .format = DXGI_FORMAT_D32_FLOAT, .bind = kDepth};
    const auto texture = device.Create(kKind);
    const auto depth = device.Create(host::DepthStencilView{texture});
    // No views are set and all eight slots are emptied, which leaves the depth view alone.
    device.SetRenderTargets(nullptr, 0, 8, depth, nullptr, nullptr, 0, 0, 0, 0);
    device.VsSetShader(device.Create(ShaderFromText(kPassPosition)));
    // Fill would not do here, because it sets a pixel shader.
    drawing.SetRectangle(-1, 1, 1, -1, 0.25f);
    device.ClearDepthStencilView(depth, D3D10_DDI_CLEAR_DEPTH, 1, 0);
    device.Draw(6, 0);
    // The format stores floats, so the texels are compared with the bit pattern of 0.25.
    EXPECT_THAT(ReadPicture(device, texture, kKind), testing::Each(std::bit_cast<uint32_t>(0.25f)));
}

// Three draws: the first sets the stencil to 0 everywhere, the second to 7 on the right, and the
// third passes only where it finds 7.
TEST_P(StatePictures, DrawWhereTheStencilSaysSo) {
    drawing.SetTarget(
        device.Create(host::DepthStencilView{device.Create(host::Texture{.width = kSide,
                                                                         .height = kSide,
                                                                         .format = DXGI_FORMAT_D24_UNORM_S8_UINT,
                                                                         .bind = D3D10_DDI_BIND_DEPTH_STENCIL})}));
    D3D10_DDI_DEPTH_STENCIL_DESC stencil = host::kDefaultDepthStencil;
    // With the depth test off, the depth that Fill is given has no effect and the stencil alone
    // decides.
    stencil.DepthEnable = FALSE;
    stencil.StencilEnable = stencil.FrontEnable = stencil.BackEnable = TRUE;
    stencil.FrontFace.StencilPassOp = stencil.BackFace.StencilPassOp = D3D10_DDI_STENCIL_OP_REPLACE;
    device.SetDepthStencilState(device.Create(stencil), 0);
    Fill(-1, 1, 0, kRed);
    device.SetDepthStencilState(device.Create(stencil), 7);
    Fill(0, 1, 0, kRed);
    // Only the front face is changed, as Fill draws clockwise rectangles, which are front faces
    // here.
    stencil.FrontFace.StencilFunc = D3D10_DDI_COMPARISON_EQUAL;
    device.SetDepthStencilState(device.Create(stencil), 7);
    Fill(-1, 1, 0, kGreen);
    ExpectHalves(kRedTexel, kGreenTexel);
}

// --- rasterizer ----------------------------------------------------------------------------------------------------

TEST_P(StatePictures, CullAndCut) {
    // Reaches far beyond the target on three sides, so only its left edge, at column 4, matters.
    const D3D10_DDI_RECT rightHalf{kSide / 2, -100, 1000, 1000};
    device.ClearRenderTargetView(drawing.view, kRed.data());
    device.SetScissorRects(1, 0, &rightHalf);
    // The first draw is a front face cut to the right half. The second has no scissor, so it would
    // turn the left half green if it were not culled.
    for (const bool isFront : {true, false}) {
        D3DWDDM2_0DDI_RASTERIZER_DESC state = host::kDefaultRasterizer;
        state.ScissorEnable = isFront;
        state.FrontCounterClockwise = !isFront;  // then all is behind
        device.SetRasterizerState(device.Create(state));
        FillAll(kGreen);
    }
    ExpectHalves(kRedTexel, kGreenTexel);
}

TEST_P(StatePictures, KeepToTheViewport) {
    device.ClearRenderTargetView(drawing.view, kRed.data());
    const D3D10_DDI_VIEWPORT rightHalf{kSide / 2.0f, 0, kSide / 2.0f, kSide, 0, 1};
    device.SetViewports(1, 0, &rightHalf);
    // In this viewport -3 lands on column 0 and 5 on column 16. The rectangle would therefore
    // cover the left half too if the viewport did not cut it.
    Fill(-3, 5, 0.5f, kGreen);
    ExpectHalves(kRedTexel, kGreenTexel);
}

// Rounded down, whichever part of a pixel their edges leave.
TEST_P(StatePictures, EndViewportsAtWholePixels) {
    // Both ends are rounded down and then cut to the target: -0.4 + 4 = 3.6 gives pixels 0 to 2,
    // and 2.9 + 3.2 = 6.1 gives 2 to 5. In the last case 3 and 3.9 both become 3, so nothing is
    // drawn.
    const struct {
        float from, size;
        size_t first, end;
    } cases[] = {{-0.4f, 4, 0, 3}, {1.6f, 4, 1, 5}, {2.9f, 3.2f, 2, 6}, {3, 0.9f, 3, 3}};
    drawing.SetShaders(kPassPosition, kWhitePixels);
    // Large enough to cover the target even when the viewport is 0.9 pixels wide, so the edges
    // seen are the viewport's and not the rectangle's.
    drawing.SetRectangle(-20, 20, 20, -20);
    for (const auto& [from, size, first, end] : cases) {
        device.ClearRenderTargetView(drawing.view, kRed.data());
        const D3D10_DDI_VIEWPORT viewport{from, from, size, size, 0, 1};
        device.SetViewports(1, 0, &viewport);
        device.Draw(6, 0);
        // The end is exclusive, so equal bounds contain no pixel. The same range serves columns
        // and rows, as the viewport is square and starts at the same offset on both axes.
        const auto isIn = [&](size_t pixel) { return pixel >= first && pixel < end; };
        const Pixels pixels = drawing.Picture();
        for (size_t i = 0; i < pixels.size(); ++i)
            ASSERT_EQ(pixels[i] != kRedTexel, isIn(i % kSide) && isIn(i / kSide))
                << from << " + " << size << ": " << i % kSide << ", " << i / kSide;
    }
}

}  // namespace
