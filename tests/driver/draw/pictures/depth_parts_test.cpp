// Mips and slices of depth textures: cleared, drawn to with and without a pixel shader, and read, in any order.
#include "tests/driver/draw/pictures/drawing_test.h"

#include <bit>
#include <optional>

namespace {

class DepthParts : public DrawingTest {};
ON_EVERY_ADAPTER(DepthParts);

// One typeless format for the memory and typed ones for the views of it: `target` to draw to both
// planes, the other two to read one plane each.
struct DepthKind {
    DXGI_FORMAT texture, target, depth, stencil;  // the last is unknown where there is none
};
constexpr DepthKind kKinds[] = {
    {DXGI_FORMAT_R24G8_TYPELESS, DXGI_FORMAT_D24_UNORM_S8_UINT, DXGI_FORMAT_R24_UNORM_X8_TYPELESS,
     DXGI_FORMAT_X24_TYPELESS_G8_UINT},
    {DXGI_FORMAT_R32G8X24_TYPELESS, DXGI_FORMAT_D32_FLOAT_S8X24_UINT, DXGI_FORMAT_R32_FLOAT_X8X24_TYPELESS,
     DXGI_FORMAT_X32_TYPELESS_G8X24_UINT},
    {DXGI_FORMAT_R32_TYPELESS, DXGI_FORMAT_D32_FLOAT, DXGI_FORMAT_R32_FLOAT, DXGI_FORMAT_UNKNOWN},
    {DXGI_FORMAT_R16_TYPELESS, DXGI_FORMAT_D16_UNORM, DXGI_FORMAT_R16_UNORM, DXGI_FORMAT_UNKNOWN},
};

// Depth in red, stencil in green.
constexpr std::string_view kShowBoth = R"(
    ps_5_0
    dcl_constantbuffer cb0[1], immediateIndexed
    dcl_resource_texture2darray (float,float,float,float) t0
    dcl_resource_texture2darray (uint,uint,uint,uint) t1
    dcl_input_ps_siv linear noperspective v0.xy, position
    dcl_output o0.xyzw
    ftou r0.xy, v0.xyxx
    mov r0.zw, cb0[0].xxxy
    ld r1, r0, t0
    ld r2, r0, t1
    utof r1.y, r2.y
    mov o0, r1
    ret
)";

// A depth texture together with what each texel of it should hold. Clearing and drawing do the
// same to the device and to `texels`, and `Expect` compares the two, so a change on one side needs
// its match on the other.
class DepthTexture {
public:
    DepthTexture(host::Device& owner, const DepthKind& kind) : device(owner) {
        const auto texture = device.Create(host::Texture{.width = kWidth,
                                                         .height = kHeight,
                                                         .format = kind.texture,
                                                         .bind = kDepth | kSampled,
                                                         .mips = kMips,
                                                         .slices = kSlices});
        // These views cover all mips and slices, and the shader picks the part by the slice and
        // mip in its constants.
        planes[0] = device.Create(host::ShaderResourceView{.resource = texture, .format = kind.depth});
        // The unknown format is 0, so kinds without stencil leave the second handle empty.
        if (kind.stencil)
            planes[1] = device.Create(host::ShaderResourceView{.resource = texture, .format = kind.stencil});
        for (UINT i = 0; i < kParts; ++i) {
            Part& part = parts[i];
            // Mips run fastest: part 5 is mip 2 of slice 1.
            part = {.mip = i % kMips, .slice = i / kMips};
            host::DepthStencilView view{
                .resource = texture, .format = kind.target, .mip = part.mip, .first = part.slice, .count = 1};
            part.view = device.Create(view);
            view.flags = D3D11_DDI_CREATE_DSV_READ_ONLY_DEPTH;
            // The flag for stencil is set only where the format has stencil, since the view would
            // not be valid otherwise.
            if (kind.stencil) view.flags |= D3D11_DDI_CREATE_DSV_READ_ONLY_STENCIL;
            part.readOnly = device.Create(view);
            part.texels.resize(part.Width() * part.Height());
            // Gives the texture known contents, so that it agrees with `texels` before the first
            // step.
            Clear(part, D3D10_DDI_CLEAR_DEPTH | D3D10_DDI_CLEAR_STENCIL, 1, 0);
        }
    }

    // The three mips measure 24 by 12, 12 by 6 and 6 by 3. All widths are even, so the left half
    // ends between two texels in each.
    static constexpr UINT kWidth = 24, kHeight = 12, kMips = 3, kSlices = 3, kParts = kMips * kSlices;

    struct Texel {
        float depth;
        uint32_t stencil;
    };
    struct Part {
        UINT mip, slice;
        D3D10DDI_HDEPTHSTENCILVIEW view, readOnly;
        std::vector<Texel> texels;

        UINT Width() const { return kWidth >> mip; }
        UINT Height() const { return kHeight >> mip; }
    };

    void Clear(Part& part, UINT planesToClear, float depth, uint32_t stencil) {
        device.ClearDepthStencilView(part.view, planesToClear, depth, static_cast<UINT8>(stencil));
        for (Texel& texel : part.texels) {
            // A plane that is not named in the mask keeps its values. Stencil is tracked even for
            // kinds that have none, and is then not compared.
            if (planesToClear & D3D10_DDI_CLEAR_DEPTH) texel.depth = depth;
            if (planesToClear & D3D10_DDI_CLEAR_STENCIL) texel.stencil = stencil;
        }
    }

    // What passes leaves its depth and the reference, what fails counts.
    void Draw(Drawing& drawing, Part& part, bool isWhole, float depth, D3D10_DDI_COMPARISON_FUNC function,
              uint32_t reference) {
        D3D10_DDI_DEPTH_STENCIL_DESC tests = host::kDefaultDepthStencil;
        tests.StencilEnable = tests.FrontEnable = tests.BackEnable = TRUE;
        tests.DepthFunc = function;
        // The stencil test always passes, so only the depth test decides: failing adds one to the
        // stencil, passing writes the reference.
        tests.FrontFace = {D3D10_DDI_STENCIL_OP_KEEP, D3D10_DDI_STENCIL_OP_INCR, D3D10_DDI_STENCIL_OP_REPLACE,
                           D3D10_DDI_COMPARISON_ALWAYS};
        // The texture may still be bound for reading from the last `Expect`, and it can't be read
        // while it is drawn to, so both slots are emptied before the target is set.
        constexpr D3D10DDI_HSHADERRESOURCEVIEW kNoPlanes[2] = {};
        device.PsSetShaderResources(0, 2, kNoPlanes);
        device.SetRenderTargets(nullptr, 0, 8, part.view, nullptr, nullptr, 0, 0, 0, 0);
        device.SetDepthStencilState(device.Create(tests), reference);
        SetViewport(part.Width(), part.Height());
        drawing.SetRectangle(-1, 1, isWhole ? 1.0f : 0.0f, -1, depth);
        device.Draw(6, 0);
        for (UINT i = 0; i < part.texels.size(); ++i) {
            Texel& texel = part.texels[i];
            // The narrower rectangle ends in the middle. In a part 12 texels wide, texel 18 is in
            // column 6 and stays as it was.
            if (!isWhole && i % part.Width() >= part.Width() / 2) continue;
            // With LESS, depth 0.25 and reference 7, a texel at 0.5 becomes 0.25 with stencil 7.
            // One at 0.1 with stencil 255 keeps its depth and wraps to 0, as this increment does
            // not saturate.
            texel = Passes(function, depth, texel.depth) ? Texel{depth, reference}
                                                         : Texel{texel.depth, (texel.stencil + 1) & 0xFF};
        }
    }

    // Bound for reading alone, the part may be tested at the same time, and no state can change it.
    void Expect(Drawing& drawing, const Part& part, bool hasStencil, bool isBound) {
        D3D10_DDI_DEPTH_STENCIL_DESC tests = host::kDefaultDepthStencil;
        tests.DepthFunc = D3D10_DDI_COMPARISON_ALWAYS;
        tests.StencilEnable = tests.FrontEnable = tests.BackEnable = TRUE;
        // Inverting would change the stencil of every texel drawn over if the read-only view let
        // it through. `texels` is left alone here, so a later comparison would notice.
        tests.FrontFace.StencilPassOp = D3D10_DDI_STENCIL_OP_INVERT;
        // A depth view must be as large as the color target, so only parts of mip 0 may be bound
        // here. The caller sees to that.
        drawing.SetTarget(isBound ? part.readOnly : D3D10DDI_HDEPTHSTENCILVIEW{});
        device.PsSetShaderResources(0, 2, planes.data());
        // Without a depth view, the zeroed description turns both tests off.
        device.SetDepthStencilState(device.Create(isBound ? tests : D3D10_DDI_DEPTH_STENCIL_DESC{}), 0);
        const auto constants = CreateBuffer(device, std::vector<uint32_t>{part.slice, part.mip, 0, 0}, kConstants);
        device.PsSetConstantBuffers(0, 1, &constants, nullptr, nullptr);
        SetViewport(kWidth, kHeight);
        drawing.SetRectangle(-1, 1, 1, -1);
        device.Draw(6, 0);
        const Pixels picture = drawing.Picture();
        for (UINT i = 0; i < part.texels.size(); ++i) {
            // The picture is as wide as mip 0 and has two values per pixel. In a part 12 wide,
            // texel 13 is row 1, column 1, which is pixel 25, so its depth is at 50 and its
            // stencil at 51.
            const size_t at = 2 * (i / part.Width() * kWidth + i % part.Width());
            // The tolerance allows for 16-bit depth, whose steps are about 0.000015. Stencil
            // values are small whole numbers and must match exactly.
            ASSERT_NEAR(std::bit_cast<float>(picture[at]), part.texels[i].depth, 1e-4) << "texel " << i;
            if (!hasStencil) continue;
            ASSERT_EQ(std::bit_cast<float>(picture[at + 1]), static_cast<float>(part.texels[i].stencil))
                << "texel " << i;
        }
    }

    void SetViewport(UINT width, UINT height) {
        const D3D10_DDI_VIEWPORT viewport{0, 0, static_cast<float>(width), static_cast<float>(height), 0, 1};
        device.SetViewports(1, 0, &viewport);
    }

    host::Device& device;
    std::array<D3D10DDI_HSHADERRESOURCEVIEW, 2> planes{};
    std::array<Part, kParts> parts;
};

TEST_P(DepthParts, HoldWhatWasDrawn) {
    for (const bool isHierarchical : {false, true}) {
        std::optional<SwitchedOn> hierarchy;
        // The switch is set before the adapter is opened and, declared first, is still held when
        // the device and adapter go.
        if (isHierarchical) hierarchy.emplace("HierarchicalDepth");
        host::Adapter opened(InfoWith(GetParam().family, GetParam().features));
        host::Device own(opened);
        Drawing drawing(own, DepthTexture::kWidth, DepthTexture::kHeight,
                        {.format = DXGI_FORMAT_R32G32_FLOAT, .bind = kTarget});
        own.VsSetShader(own.Create(ShaderFromText(kPassPosition)));
        const auto white = own.Create(ShaderFromText(kWhitePixels)), showBoth = own.Create(ShaderFromText(kShowBoth));
        for (const DepthKind& kind : kKinds) {
            DepthTexture texture(own, kind);
            // A failed assertion in `Expect` only leaves that method, so the loop itself has to
            // stop at the first failure.
            for (int step = 0; step < 30 && !HasFailure(); ++step) {
                SCOPED_TRACE(testing::Message() << "format " << kind.target << ", step " << step);
                DepthTexture::Part& part = texture.parts[UpTo(DepthTexture::kParts)];
                // One step in ten clears, one flushes, five draw and three compare, so several
                // draws often meet in a part before it is read.
                const uint32_t what = UpTo(10);
                if (what == 0) {
                    texture.Clear(part, 1 + UpTo(3), Fraction(), UpTo(256));
                } else if (what == 1) {
                    own.Flush(0, 0);
                } else if (what < 7) {
                    // Without a pixel shader, only depth and stencil are written, and the result
                    // must be the same as with one.
                    own.PsSetShader(UpTo(2) ? white : D3D10DDI_HSHADER{});
                    // The comparisons are numbered 1 to 8, from never to always.
                    texture.Draw(drawing, part, UpTo(2), Fraction(), D3D10_DDI_COMPARISON_FUNC(1 + UpTo(8)), UpTo(256));
                } else {
                    own.PsSetShader(showBoth);
                    texture.Expect(drawing, part, kind.stencil != DXGI_FORMAT_UNKNOWN, part.mip == 0 && UpTo(2));
                }
            }
        }
    }
}

// Stencil has memory of its own, which slices share: each is drawn to while the one before is read.
TEST_P(DepthParts, ShowStencilWhileOthersAreDrawnTo) {
    constexpr UINT kSide = 8, kSlices = 4;
    const DepthKind& kind = kKinds[0];
    Drawing drawing(device, kSide, kSide, {.format = DXGI_FORMAT_R32G32_FLOAT, .bind = kTarget});
    drawing.SetShaders(kPassPosition, kShowBoth);
    drawing.SetRectangle(-1, 1, 1, -1);
    // Four zeros choose slice 0 and mip 0, counted from the start of the view, which itself moves
    // on with each round.
    SetPixelConstants(std::vector<uint32_t>(4));
    D3D10_DDI_DEPTH_STENCIL_DESC tests = host::kDefaultDepthStencil;
    tests.DepthFunc = D3D10_DDI_COMPARISON_ALWAYS;
    tests.StencilEnable = tests.FrontEnable = tests.BackEnable = TRUE;
    tests.FrontFace.StencilPassOp = D3D10_DDI_STENCIL_OP_REPLACE;
    const auto state = device.Create(tests);
    const auto texture = device.Create(host::Texture{
        .width = kSide, .height = kSide, .format = kind.texture, .bind = kDepth | kSampled, .slices = kSlices});
    // Round n writes n into the stencil of slice n while it shows slice n - 1. The fourth round
    // has no slice left to draw to and only shows slice 3.
    for (UINT slice = 1; slice <= kSlices; ++slice) {
        const auto before = device.Create(
            host::ShaderResourceView{.resource = texture, .format = kind.stencil, .first = slice - 1, .count = 1});
        D3D10DDI_HDEPTHSTENCILVIEW drawn{};
        if (slice < kSlices)
            drawn = device.Create(
                host::DepthStencilView{.resource = texture, .format = kind.target, .first = slice, .count = 1});
        drawing.SetTarget(drawn);
        // Only the slot for stencil is set. Depth is not bound, so red means nothing here.
        device.PsSetShaderResources(1, 1, &before);
        device.SetDepthStencilState(state, slice);
        device.Draw(6, 0);
    }
    // Slice 3 was drawn to with reference 3 one round before, so green must be 3. Only this last
    // picture is read, so nothing between the rounds waits for the GPU.
    EXPECT_EQ(std::bit_cast<float>(drawing.Picture()[1]), kSlices - 1);
}

}  // namespace
