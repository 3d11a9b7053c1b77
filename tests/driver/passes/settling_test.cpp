// Textures whose memory is behind their blocks, while somebody uses them.
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/drawing.h"

namespace {

// Draws with textures that are at the same time read, cleared or stored to through other views,
// and looks at the colour that arrives in the target. Compression and the depth hierarchy are
// switched on first, as members are made in the order of their declaration.
class SettledTextures : public AdapterTest {
protected:
    const SwitchedOn compression{"RenderCompression"}, hierarchy{"HierarchicalDepth"};
    host::Adapter withBlocks{GetParam()};
    host::Device device{withBlocks};
};
ON_BOTH_FAMILIES(SettledTextures);

// Clears of nothing settle what lies there, and change no texel.
TEST_P(SettledTextures, StayBoundForReading) {
    // Lies outside the 16 x 16 texels, so a clear of it covers none of them.
    constexpr D3D10_DDI_RECT kBeside = {100, 100, 101, 101};
    constexpr UINT kSide = 16;
    Drawing drawing(device, kSide, kSide);
    drawing.SetShaders(kPassPosition, kTexelsOfTexture);
    drawing.SetRectangle(-1, 1, 1, -1);

    const auto color = device.Create(
        host::Texture{.width = kSide, .height = kSide, .bind = kTarget | kAccessed | kSampled, .slices = 2});
    const auto target = device.Create(host::RenderTargetView{.resource = color, .count = 1});
    device.ClearRenderTargetView(target, kRed.data());
    const auto depth = device.Create(host::Texture{
        .width = kSide, .height = kSide, .format = DXGI_FORMAT_R32_TYPELESS, .bind = kDepth | kSampled, .slices = 2});
    const auto depthView =
        device.Create(host::DepthStencilView{.resource = depth, .format = DXGI_FORMAT_D32_FLOAT, .count = 1});
    // A depth of 1 read as R32_FLOAT gives 1, 0, 0, 1, which is red like the other texture, so
    // both cases expect the same picture.
    device.ClearDepthStencilView(depthView, D3D10_DDI_CLEAR_DEPTH, 1, 0);
    const auto access = device.Create(host::UnorderedAccessView{color});

    struct Case {
        const char* name;
        host::ShaderResourceView read;
        UINT viewType;
        void* view;
    };
    const Case cases[] = {
        {"color", {color}, D3D11DDI_HT_UNORDEREDACCESSVIEW, access.pDrvPrivate},
        {"depth", {depth, DXGI_FORMAT_R32_FLOAT}, D3D10DDI_HT_DEPTHSTENCILVIEW, depthView.pDrvPrivate},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.name);
        const auto view = device.Create(test.read);
        // Bound once for both draws. The clear in between goes through another view of the same
        // texture, and the second draw has to read the right texels without a new binding.
        device.PsSetShaderResources(0, 1, &view);
        device.Draw(6, 0);
        device.ClearView(test.viewType, test.view, Color{}.data(), &kBeside, 1);
        device.Draw(6, 0);
        EXPECT_THAT(drawing.Picture(), testing::Each(kRedTexel));
    }
}

// Kernels store past the blocks of a texture, all of which are settled for them, though it is about to be drawn to.
TEST_P(SettledTextures, TakeStoresBesideTheirTarget) {
    constexpr std::string_view kStoresAndDraws = R"(
        ps_5_0
        dcl_uav_typed_texture2d (float,float,float,float) u1
        dcl_output o0.xyzw
        store_uav_typed u1.xyzw, l(0, 0, 0, 0), l(1.0, 0, 0, 1.0)
        mov o0, l(0, 1.0, 0, 1.0)
        ret
    )";
    // The target is mip 0 and the stores go to mip 1, so both uses meet in one texture without
    // sharing a texel.
    Drawing drawing(device, 16, 16, {.bind = kTarget | kAccessed, .mips = 2});
    const auto smaller = device.Create(host::UnorderedAccessView{.resource = drawing.target, .mip = 1});
    // One target is set and the seven other slots are emptied. The view for stores takes slot 1,
    // behind the target in slot 0, which is the u1 of the shader.
    device.SetRenderTargets(&drawing.view, 1, 7, {}, &smaller, nullptr, 1, 1, 1, 1);
    drawing.SetShaders(kPassPosition, kStoresAndDraws);
    drawing.SetRectangle(-1, 1, 1, -1);
    device.Draw(6, 0);
    EXPECT_THAT(drawing.Picture(), testing::Each(kGreenTexel));
}

}  // namespace
