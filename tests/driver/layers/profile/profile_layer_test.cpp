// The profile layer in front of a core: what applications see of it.
#include "driver/layers/profile/profile_device.h"
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/running_as.h"

namespace {

using testing::Each;

class ProfiledApplications : public testing::TestWithParam<Family> {
protected:
    struct Application {
        Application(Family family, std::string_view file) : process(file), adapter(family) {}
        const RunningAs process;
        host::Adapter adapter;
        host::Device device{adapter};
    };
};
ON_BOTH_FAMILIES(ProfiledApplications);

// Each adapter keeps its own profile, also of another family.
TEST_P(ProfiledApplications, RunSideBySide) {
    const Family other = GetParam() == Family::Kin9 ? Family::Kin11 : Family::Kin9;
    Application game(GetParam(), "farcry3_d3d11.exe"), tool(other, "editor.exe");
    for (int i = 0; i < 2; ++i) {
        for (auto& [application, gray] : {std::pair<Application&, uint32_t>{game, 127}, {tool, 128}}) {
            Drawing drawing(application.device, 4, 4);
            application.device.ClearRenderTargetView(drawing.view, std::array{0.5f, 0.5f, 0.5f, 0.5f}.data());
            EXPECT_THAT(drawing.Picture(), Each(gray * 0x01010101));
        }
    }
    EXPECT_EQ(game.device.CalcPrivateResourceSize(nullptr), 40);
}

// The runtime calls the core's own function, so it needs the one that is there after the loss.
TEST_P(ProfiledApplications, DrawNothingOnALostDevice) {
    Application game(GetParam(), "game.exe");
    Drawing drawing(game.device, 4, 4);
    const D3D11DDI_DEVICEFUNCS& given = *game.device.tables.functions;
    const D3D11DDI_DEVICEFUNCS& next = ProfileDeviceOf(game.device.tables.hDevice).next;
    EXPECT_EQ(given.pfnDraw, next.pfnDraw);
    game.device.kernel.Remove();
    game.device.Finish();
    EXPECT_THAT(game.device.TakeErrors(), testing::Contains(D3DDDIERR_DEVICEREMOVED));
    EXPECT_EQ(given.pfnDraw, next.pfnDraw);
    game.device.Draw(3, 0);
}

// XCom 2: each pass reads what the one before has drawn, and a copy between them is left out.
TEST_P(ProfiledApplications, SeeNothingOfCopiesThatAreLeftOut) {
    constexpr uint64_t kPass = 0x670791CD56D235CA;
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
    const auto run = [&](std::string_view file) {
        Application game(GetParam(), file);
        host::Device& device = game.device;
        Drawing drawing(device, 8, 8);
        const D3D10DDI_HRESOURCE texture = device.Create(drawing.kind);
        const D3D10DDI_HSHADERRESOURCEVIEW view = device.Create(host::ShaderResourceView{texture});
        const std::vector<uint16_t> indices{0, 1, 2, 3, 4, 5};
        device.IaSetIndexBuffer(CreateBuffer(device, indices, D3D10_DDI_BIND_INDEX_BUFFER), DXGI_FORMAT_R16_UINT, 0);
        drawing.SetRectangle(-1, 1, 1, -1);
        drawing.SetShaders(kPassPosition, kInvertedTexel);
        device.PsSetShaderResources(0, 1, &view);
        std::vector<Pixels> pictures;
        for (int frame = 0; frame < 3; ++frame) {
            const D3D10DDI_HRENDERTARGETVIEW first = device.Create(host::RenderTargetView{texture});
            device.ClearRenderTargetView(first, kRed.data());
            for (int pass = 0; pass < 4 + frame; ++pass) {
                ProfileDeviceOf(device.tables.hDevice).copies.pixelShader = kPass;
                device.DrawIndexed(6, 0, 0);
                device.ResourceCopyRegion(texture, 0, 0, 0, 0, drawing.target, 0, nullptr, 0);
            }
            pictures.push_back(drawing.Picture());
            pictures.push_back(ReadPicture(device, texture, drawing.kind));
        }
        return pictures;
    };
    EXPECT_EQ(run("XCom2.exe"), run("game.exe"));
}

}  // namespace
