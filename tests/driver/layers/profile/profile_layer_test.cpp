// The profile layer in front of a core: what applications see of it.
#include "driver/layers/profile/profile_device.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/driver/postfx/shown_pictures.h"
#include "tests/running_as.h"

namespace {

using testing::Each;

// All titles are known on it.
AdapterInfo OfProduct18(Family family) {
    AdapterInfo info = host::DefaultAdapterInfo(family);
    info.Set(adapter_info::kProductFamily, 18);
    return info;
}

class ProfiledApplications : public testing::TestWithParam<Family> {
protected:
    // The members are built in this order and destroyed in reverse: the process has its file name
    // before the adapter is made, and the device goes before the adapter it was made from. Moving
    // process behind the others would let them be made under another name.
    struct Application {
        Application(Family family, std::string_view file) : process(file), adapter(OfProduct18(family)) {}
        const RunningAs process;
        host::Adapter adapter;
        host::Device device{adapter};
    };
};
ON_BOTH_FAMILIES(ProfiledApplications);

// Each adapter keeps its own profile, also of another family.
TEST_P(ProfiledApplications, RunSideBySide) {
    // The tool runs on the other family and is made last, under its own file name. The game must
    // go on with the profile it got when it was made.
    const Family other = GetParam() == Family::Kin9 ? Family::Kin11 : Family::Kin9;
    Application game(GetParam(), "farcry3_d3d11.exe"), tool(other, "editor.exe");
    // Two rounds, so that each device also clears after the other one has.
    for (int i = 0; i < 2; ++i) {
        // A clear to 0.5 is 127.5 of 255 and rounds to 128. The game's layer lowers 0.5 to the
        // next smaller float, which rounds to 127. The pairs hold references, as both devices have
        // to stay the same ones over the rounds.
        for (auto& [application, gray] : {std::pair<Application&, uint32_t>{game, 127}, {tool, 128}}) {
            Drawing drawing(application.device, 4, 4);
            application.device.ClearRenderTargetView(drawing.view, std::array{0.5f, 0.5f, 0.5f, 0.5f}.data());
            // The factor repeats the gray in all four bytes of a texel: 127 becomes 0x7F7F7F7F.
            EXPECT_THAT(drawing.Picture(), Each(gray * 0x01010101));
        }
    }
    // No description is given here, so the size has to be found without reading one.
    EXPECT_EQ(game.device.CalcPrivateResourceSize(nullptr), 40);
}

// Whatever steps an application has: this one's look at textures, and effects at all surfaces.
TEST_P(ProfiledApplications, AreToldWhatACreationLacks) {
    AdapterInfo info = OfProduct18(GetParam());
    // The effects are set up with the adapter info before the adapter is made from it, so this
    // order has to stay.
    const PostProcessed effects(info);
    const RunningAs process("xcom2.exe");
    host::Adapter adapter(info);
    host::Device device(adapter);
    // The creation below is meant to raise an error, which the device has to bear until TakeErrors
    // hands it over.
    device.bearsAllErrors = true;
    // One pointer-sized word for each byte asked for: more than enough, and aligned for pointers.
    std::vector<uintptr_t> memory(device.CalcPrivateResourceSize(nullptr));
    device.CreateResource(nullptr, {memory.data()}, nullptr);
    // Exactly one error is expected. A step that reads the null description would crash, and one
    // that reports it as well would add a second entry.
    EXPECT_THAT(device.TakeErrors(), testing::ElementsAre(kErrNullArgument));
}

// The runtime calls the core's own function, so it needs the one that is there after the loss.
TEST_P(ProfiledApplications, DrawNothingOnALostDevice) {
    Application game(GetParam(), "game.exe");
    Drawing drawing(game.device, 4, 4);
    const ProfileDevice& layer = ProfileDeviceOf(game.device.tables.hDevice);
    // No step is wanted for Draw here, so the layer offers the next function itself instead of one
    // of its own. That saves a call, but leaves a copy of the pointer in the offered table.
    EXPECT_EQ(layer.offered->pfnDraw, layer.next.pfnDraw);
    game.device.kernel.Remove();
    game.device.Finish();
    EXPECT_THAT(game.device.TakeErrors(), testing::Contains(D3DDDIERR_DEVICEREMOVED));
    // If the core changes its function on the loss, the copy in the offered table has to follow.
    // Otherwise the two differ here, and the draw below would still enter the old function.
    EXPECT_EQ(layer.offered->pfnDraw, layer.next.pfnDraw);
    game.device.Draw(3, 0);
}

// Mutant Year Zero: what it has cleared has a value of its own, and is drawn on without a test.
TEST_P(ProfiledApplications, AreDrawnWithoutStencilTestsWhereItWasCleared) {
    // Clears a 4x4 target to red and the stencil to 0, then draws a white rectangle over all of it
    // with the given reference. Red pixels in the result were rejected by the stencil test, white
    // ones passed.
    const auto pixelsOf = [&](std::string_view file, UINT reference) {
        Application game(GetParam(), file);
        host::Device& device = game.device;
        const host::Texture depth{.width = 4, .height = 4, .format = DXGI_FORMAT_D24_UNORM_S8_UINT, .bind = kDepth};
        const D3D10DDI_HDEPTHSTENCILVIEW view = device.Create(host::DepthStencilView{device.Create(depth)});
        Drawing drawing(device, 4, 4);
        drawing.SetTarget(view);
        drawing.SetShaders(kPassPosition, kWhitePixels);
        drawing.SetRectangle(-1, 1, 1, -1);
        D3D10_DDI_DEPTH_STENCIL_DESC tests = host::kDefaultDepthStencil;
        // Without a depth test the stencil alone decides about a pixel.
        tests.DepthEnable = FALSE;
        tests.StencilEnable = tests.FrontEnable = tests.BackEnable = TRUE;
        // A pixel passes where the reference differs from the stored stencil. Both faces get the
        // same test, so the winding of the rectangle does not matter.
        tests.FrontFace.StencilFunc = tests.BackFace.StencilFunc = D3D10_DDI_COMPARISON_NOT_EQUAL;
        const D3D10DDI_HDEPTHSTENCILSTATE state = device.Create(tests);
        device.ClearRenderTargetView(drawing.view, kRed.data());
        // Only the stencil is cleared, and to 0. This is the very clear that the layer changes to
        // 128 for this title.
        device.ClearDepthStencilView(view, D3D10_DDI_CLEAR_STENCIL, 0, 0);
        device.SetDepthStencilState(state, reference);
        device.Draw(6, 0);
        return drawing.Picture();
    };
    // The stencil holds 128 instead of 0, so reference 0 differs from it and all pixels pass.
    EXPECT_THAT(pixelsOf("ZoneUE4-Win64-Test.exe", 0), Each(0xFFFFFFFF)) << "it was cleared to 128";
    // Reference 128 equals what is stored and would reject everything, if the layer did not bind a
    // state without the stencil test.
    EXPECT_THAT(pixelsOf("ZoneUE4-Win64-Test.exe", 128), Each(0xFFFFFFFF)) << "nothing is tested";
    // An application without such steps keeps the 0: reference 0 is equal and leaves the red, 128
    // differs and draws white.
    EXPECT_THAT(pixelsOf("game.exe", 0), Each(kRedTexel));
    EXPECT_THAT(pixelsOf("game.exe", 128), Each(0xFFFFFFFF));
}

// WWE 2K16 gets zeros in whatever it may draw to.
TEST_P(ProfiledApplications, GetZerosInTargetsOfAllKinds) {
    Application game(GetParam(), "WWE2K16.exe");
    // The kinds differ in what zeroing has to get right: a row of 5 single bytes, several mips and
    // slices of 16-byte texels, and a format with two planes.
    for (const host::Texture& kind : {
             host::Texture{.width = 5, .height = 3, .format = DXGI_FORMAT_R8_UNORM},
             {.width = 9, .height = 7, .format = DXGI_FORMAT_R32G32B32A32_FLOAT, .mips = 3, .slices = 2},
             {.width = 16, .height = 8, .format = DXGI_FORMAT_NV12},
         }) {
        host::Texture target = kind;
        target.bind = kTarget;
        // Nothing has drawn to the target yet, so its contents are what the creation left there.
        EXPECT_THAT(game.device.Contents(game.device.Create(target)), Each(0)) << kind.format;
        EXPECT_THAT(game.device.TakeErrors(), testing::IsEmpty());
    }
}

// XCom 2: each pass reads what the one before has drawn, and a copy between them is left out.
TEST_P(ProfiledApplications, SeeNothingOfCopiesThatAreLeftOut) {
    constexpr uint64_t kPass = 0x670791CD56D235CA;
    // Reads the texel under the pixel, halves it and adds an offset for each channel. A red of 1
    // becomes 0.75 after one pass and 0.625 after two, so a pass that reads an outdated texture
    // changes the final picture.
    constexpr std::string_view kInvertedTexel = R"(
        ps_5_0
        dcl_resource_texture2d (float,float,float,float) t0
        dcl_input_ps_siv linear noperspective v0.xy, position
        dcl_output o0.xyzw
        dcl_temps 1
        ftou r0.xy, v0.xyxx
        mov r0.zw, l(0)
        ld r0, r0, t0
        mad o0, r0, l(0.5, 0.5, 0.5, 0.5), l(0.25, 0.125, 0.5, 0.0)
        ret
    )";
    // Runs the same passes under the given file name and returns the target and the texture after
    // each frame.
    const auto run = [&](std::string_view file) {
        Application game(GetParam(), file);
        host::Device& device = game.device;
        Drawing drawing(device, 8, 8);
        // Made from the same description as the target, so that the whole of one can be copied to
        // the other.
        const D3D10DDI_HRESOURCE texture = device.Create(drawing.kind);
        const D3D10DDI_HSHADERRESOURCEVIEW view = device.Create(host::ShaderResourceView{texture});
        const std::vector<uint16_t> indices{0, 1, 2, 3, 4, 5};
        // The indices only count up. They are needed because the pass is drawn with DrawIndexed,
        // where the layer looks for it.
        device.IaSetIndexBuffer(CreateBuffer(device, indices, D3D10_DDI_BIND_INDEX_BUFFER), DXGI_FORMAT_R16_UINT, 0);
        drawing.SetRectangle(-1, 1, 1, -1);
        drawing.SetShaders(kPassPosition, kInvertedTexel);
        device.PsSetShaderResources(0, 1, &view);
        std::vector<Pixels> pictures;
        // The frames have 4, 5 and 6 passes, so they end after even as well as odd numbers of
        // copies.
        for (int frame = 0; frame < 3; ++frame) {
            const D3D10DDI_HRENDERTARGETVIEW first = device.Create(host::RenderTargetView{texture});
            device.ClearRenderTargetView(first, kRed.data());
            for (int pass = 0; pass < 4 + frame; ++pass) {
                // The layer knows the pass by this value, which the test's own shader does not
                // have. It is therefore put in by hand before each draw.
                ProfileDeviceOf(device.tables.hDevice).copies.pixelShader = kPass;
                device.DrawIndexed(6, 0, 0);
                device.ResourceCopyRegion(texture, 0, 0, 0, 0, drawing.target, 0, nullptr, 0);
            }
            // Both are read, since the texture too has to look as if the last copy had been made.
            pictures.push_back(drawing.Picture());
            pictures.push_back(ReadPicture(device, texture, drawing.kind));
        }
        return pictures;
    };
    // The second name gets no such treatment, so its copies are really made and its pictures show
    // what is right.
    EXPECT_EQ(run("XCom2.exe"), run("game.exe"));
}

}  // namespace
