// What any depth-stencil state lets through and leaves behind, and the depth that the rasterizer state makes.
#include "tests/driver/draw/pictures/drawing_test.h"

#include <algorithm>
#include <bit>
#include <cmath>

namespace {

// Side of the colour target and of the depth textures, in pixels. The expected slopes and columns
// below are divided by it.
constexpr UINT kSide = 8;

// Draws into a colour target and a depth texture of the same size, and reads the depth back as raw
// words. SetDepth has to come before Depth, which reads the texture and the description that
// SetDepth left in the members.
class DepthPictures : public DrawingTest {
protected:
    // Makes a new texture on each call, so no depth or stencil of an earlier case is left in it.
    // The description is kept because reading the texture back needs it.
    void SetDepth(DXGI_FORMAT format, float depth, UINT8 stencil = 0) {
        kind = {.width = kSide, .height = kSide, .format = format, .bind = kDepth};
        texture = device.Create(kind);
        const auto view = device.Create(host::DepthStencilView{texture});
        drawing.SetTarget(view);
        device.ClearDepthStencilView(view, D3D10_DDI_CLEAR_DEPTH | D3D10_DDI_CLEAR_STENCIL, depth, stencil);
    }
    Pixels Depth() { return ReadPicture(device, texture, kind); }

    // Its depth goes from the left edge to the right one.
    void Fill(float left, float right) {
        // Depth depends on x alone, so each column has one depth and the first row tells
        // everything. Samples lie at pixel centres: from 0.25 to 0.375 over 8 pixels, column 0
        // gets 0.25 + 0.015625 / 2 = 0.2578125.
        drawing.SetVertices(
            {{-1, 1, left}, {1, 1, right}, {-1, -1, left}, {1, 1, right}, {1, -1, right}, {-1, -1, left}});
        device.Draw(6, 0);
    }

    host::Texture kind;
    D3D10DDI_HRESOURCE texture{};
    Drawing drawing{device, kSide, kSide};
};
ON_EVERY_ADAPTER(DepthPictures);

// The result may have more than eight bits: 255 + 1 gives 256, and 0 - 1 sets all 32. The caller's
// 8-bit write mask cuts that down, which is what makes INCR and DECR wrap.
uint32_t Apply(D3D10_DDI_STENCIL_OP operation, uint32_t stencil, uint32_t reference) {
    switch (operation) {
        case D3D10_DDI_STENCIL_OP_KEEP:
            return stencil;
        case D3D10_DDI_STENCIL_OP_ZERO:
            return 0;
        case D3D10_DDI_STENCIL_OP_REPLACE:
            return reference;
        case D3D10_DDI_STENCIL_OP_INCR_SAT:
            return std::min(stencil + 1, 255u);
        case D3D10_DDI_STENCIL_OP_DECR_SAT:
            return stencil - (stencil > 0);
        case D3D10_DDI_STENCIL_OP_INVERT:
            return ~stencil;
        case D3D10_DDI_STENCIL_OP_INCR:
            return stencil + 1;
        default:
            return stencil - 1;
    }
}

// Keeps its own colour, depth and stencil of the picture and updates them by the rules after each
// draw. Nothing is cleared in between, so a wrong result of one draw also carries into later ones.
TEST_P(DepthPictures, FollowAnyDepthStencilState) {
    constexpr int kDraws = 100;
    // Full masks are listed three times, so that partial ones do not dominate. A read mask of 0
    // makes both sides of the comparison equal, and a write mask of 0 keeps the stencil as it was.
    constexpr UINT8 kMasks[] = {0xFF, 0xFF, 0xFF, 0xF, 0xF0, 0};
    drawing.SetShaders(kPassExtra, kExtraIsColor);
    D3DWDDM2_0DDI_RASTERIZER_DESC bothSides = host::kDefaultRasterizer;
    // Mirrored rectangles are seen from behind and must not be culled, or BackFace would go
    // untested.
    bothSides.CullMode = D3D10_DDI_CULL_NONE;
    device.SetRasterizerState(device.Create(bothSides));
    device.ClearRenderTargetView(drawing.view, std::array<float, 4>{}.data());
    uint32_t stencil = 3, color = 0;
    float depth = 0.5f;
    // The cleared values have to match the starting values of the model above.
    SetDepth(DXGI_FORMAT_D32_FLOAT_S8X24_UINT, depth, 3);
    // Both enumerations begin at 1, hence the offset.
    const auto anyOperation = [&] { return D3D10_DDI_STENCIL_OP(1 + UpTo(8)); };
    const auto anyComparison = [&] { return D3D10_DDI_COMPARISON_FUNC(1 + UpTo(8)); };
    const auto anySide = [&] {
        return D3D10_DDI_DEPTH_STENCILOP_DESC{anyOperation(), anyOperation(), anyOperation(), anyComparison()};
    };
    for (int i = 0; i < kDraws; ++i) {
        D3D10_DDI_DEPTH_STENCIL_DESC state{};
        state.DepthEnable = UpTo(4) != 0;
        state.DepthWriteMask = UpTo(2);
        state.DepthFunc = anyComparison();
        state.StencilEnable = state.FrontEnable = state.BackEnable = UpTo(5) != 0;
        state.StencilReadMask = OneOf(kMasks);
        state.StencilWriteMask = OneOf(kMasks);
        state.FrontFace = anySide();
        state.BackFace = anySide();
        // Half of the references equal the stored stencil. A random one would match it once in 256
        // draws, and comparisons for equality would hardly ever pass.
        const uint32_t reference = UpTo(2) ? stencil : UpTo(256), shade = UpTo(256);
        const bool isFront = UpTo(2);
        // Swapping left and right covers the same pixels but reverses the winding, which selects
        // the other face's operations.
        const float drawn = Fraction(4), left = isFront ? -1.0f : 1.0f;
        device.SetDepthStencilState(device.Create(state), reference);
        // Only red is set, so the texel read back is the shade itself: 200 / 255 comes back as
        // 200.
        drawing.SetRectangle(left, 1, -left, -1, drawn, {static_cast<float>(shade) / 255});
        device.Draw(6, 0);

        const D3D10_DDI_DEPTH_STENCILOP_DESC& side = isFront ? state.FrontFace : state.BackFace;
        // The read mask applies to both sides. With 0xF, a reference of 0x23 and a stencil of 0x13
        // both become 3 and count as equal.
        const bool passesStencil = !state.StencilEnable || Passes(side.StencilFunc, reference & state.StencilReadMask,
                                                                  stencil & state.StencilReadMask);
        const bool passesDepth = !state.DepthEnable || Passes(state.DepthFunc, drawn, depth);
        if (state.StencilEnable) {
            // The stencil test comes first: where it fails, its own operation applies whatever the
            // depth test says.
            const auto operation = !passesStencil ? side.StencilFailOp
                                   : passesDepth  ? side.StencilPassOp
                                                  : side.StencilDepthFailOp;
            // Bits outside the write mask survive. Inverting 0x5A under the mask 0x0F gives 0x05
            // from the operation and 0x50 from before, together 0x55.
            stencil = (Apply(operation, stencil, reference) & state.StencilWriteMask) |
                      (stencil & ~state.StencilWriteMask & 0xFF);
        }
        // Switching the depth test off also stops depth writes, whatever the write mask says.
        if (passesStencil && passesDepth) {
            color = shade;
            if (state.DepthEnable && state.DepthWriteMask) depth = drawn;
        }
        // Most draws go unread, so that several states follow each other without a readback
        // between them.
        if (UpTo(4)) continue;
        ASSERT_EQ(drawing.Picture()[0], color) << "draw " << i;
        const Pixels kept = Depth();
        // Each texel has two words, the depth and then the stencil in the low byte. The depth is
        // constant over the rectangle and stored as a float, so it can be compared exactly.
        ASSERT_EQ(std::bit_cast<float>(kept[0]), depth) << "draw " << i;
        ASSERT_EQ(kept[1] & 0xFF, stencil) << "draw " << i;
    }
}

TEST_P(DepthPictures, AreBiased) {
    struct Bias {
        INT steps;
        float bySlope, clamp;
    };
    // Steps alone, slope alone, slopes that reach their clamp, and a bias that leaves the range:
    // 100'000'000 steps of 2^-25 are about 2.98, and the stored depth ends at 1.
    constexpr Bias kBiases[] = {{100, 0, 0},   {-5000, 0, 0},   {0, 2, 0},          {0, -3, 0},
                                {0, 4, 0.01f}, {0, -4, -0.01f}, {100'000'000, 0, 0}};
    // Depth per pixel, 0.125 / 8 = 0.015625. All depths of the ramp lie between 0.25 and 0.5 and
    // share one float exponent.
    constexpr float kLeft = 0.25f, kRight = 0.375f, kSlope = (kRight - kLeft) / kSide;
    D3D10_DDI_DEPTH_STENCIL_DESC always = host::kDefaultDepthStencil;
    always.DepthFunc = D3D10_DDI_COMPARISON_ALWAYS;
    device.SetDepthStencilState(device.Create(always), 0);
    drawing.SetShaders(kPassPosition, kWhitePixels);
    for (const DXGI_FORMAT format : {DXGI_FORMAT_D16_UNORM, DXGI_FORMAT_D24_UNORM_S8_UINT, DXGI_FORMAT_D32_FLOAT}) {
        for (const Bias& bias : kBiases) {
            SetDepth(format, 1);
            D3DWDDM2_0DDI_RASTERIZER_DESC state = host::kDefaultRasterizer;
            state.DepthBias = bias.steps;
            state.SlopeScaledDepthBias = bias.bySlope;
            state.DepthBiasClamp = bias.clamp;
            device.SetRasterizerState(device.Create(state));
            Fill(kLeft, kRight);

            const uint32_t kept = Depth()[0];
            // Unorm depths are divided by their greatest value. The 24-bit mask also drops the
            // stencil in the top byte.
            const double found = format == DXGI_FORMAT_D32_FLOAT   ? std::bit_cast<float>(kept)
                                 : format == DXGI_FORMAT_D16_UNORM ? (kept & 0xFFFF) / 65535.0
                                                                   : (kept & 0xFF'FFFF) / 16777215.0;
            // Floats count in steps of the greatest depth's exponent, here that of 0.25.
            const int bits = format == DXGI_FORMAT_D32_FLOAT ? 25 : format == DXGI_FORMAT_D16_UNORM ? 16 : 24;
            // The exponent of 0.25 is -2 and a float has 23 fraction bits, so a step is 2^-25. 100
            // steps are about 0.000003 there, but 0.0015 with 16 bits.
            double all = std::ldexp(bias.steps, -bits) + bias.bySlope * kSlope;
            // The sign of the clamp tells which way it limits, and zero means no limit. A slope
            // factor of 4 gives 0.0625, which a clamp of 0.01 cuts to 0.01.
            if (bias.clamp > 0) all = std::min<double>(all, bias.clamp);
            if (bias.clamp < 0) all = std::max<double>(all, bias.clamp);
            EXPECT_NEAR(found, std::clamp(kLeft + kSlope / 2 + all, 0.0, 1.0), 2.0 / 65536 + std::abs(all) / 1000)
                << "format " << format << ", " << bias.steps << " steps, slope " << bias.bySlope;
        }
    }
}

TEST_P(DepthPictures, AreCutOrClampedBeyondTheirRange) {
    // What was there before lies outside the viewport's depths, so an untouched column cannot be
    // taken for a clamped one.
    constexpr float kNearest = 0.25f, kFarthest = 0.75f, kBefore = 0.875f;
    const D3D10_DDI_VIEWPORT viewport{0, 0, kSide, kSide, kNearest, kFarthest};
    device.SetViewports(1, 0, &viewport);
    drawing.SetShaders(kPassPosition, kWhitePixels);
    for (const bool isCut : {true, false}) {
        SetDepth(DXGI_FORMAT_D32_FLOAT, kBefore);
        D3DWDDM2_0DDI_RASTERIZER_DESC state = host::kDefaultRasterizer;
        state.DepthClipEnable = isCut;
        device.SetRasterizerState(device.Create(state));
        // Column centres run from -0.8125 to 1.8125, and only columns 3 and 4, at 0.3125 and
        // 0.6875, are within 0 to 1. Cut, the other six keep 0.875; otherwise columns 0 to 2
        // become 0.25 and 5 to 7 become 0.75.
        Fill(-1, 2);
        const Pixels kept = Depth();
        for (UINT x = 0; x < kSide; ++x) {
            const float depth = -1 + 3 * (static_cast<float>(x) + 0.5f) / kSide;
            const bool isShown = !isCut || (depth >= 0 && depth <= 1);
            EXPECT_NEAR(std::bit_cast<float>(kept[x]),
                        isShown ? std::lerp(kNearest, kFarthest, std::clamp(depth, 0.0f, 1.0f)) : kBefore, 2e-4)
                << "column " << x << (isCut ? ", cut" : "");
        }
    }
}

}  // namespace
