// Compressed surfaces: only passes that know of their auxiliary surface see through them.
#include "driver/core/cmdbuf/space.h"
#include "driver/core/passes/settling.h"
#include "tests/colors.h"
#include "tests/core/core_test.h"
#include "tests/resource_flags.h"

namespace CORE {
namespace {

// Clears textures whose cleared colour or depth may at first be noted only beside the texels, and
// checks when the value really reaches memory. Cleared makes a texture and clears all of its mips;
// the tests then settle it, copy it or overwrite it, and read its memory through Contents, which
// settles nothing by itself. Green found too early, too late or in too many texels shows a note
// that was used wrongly. The last test drives the core by hand instead, and checks that notes of
// cleared blocks go away with a batch that the kernel refuses.
class SUITE(AuxiliarySurfaces) : public testing::Test {
protected:
    // Members are initialised in the order of their declaration, so the setting is there before
    // the device is opened, and outlives it.
    const SwitchedOn compression{"RenderCompression"};
    OpenedDevice opened;
    host::Device& device = opened.device;

    D3D10DDI_HRESOURCE Cleared(const host::Texture& texture, DXGI_FORMAT format = {}) {
        const auto target = device.Create(texture);
        // Larger than the textures of these tests, so one rectangle serves all mips; what lies
        // beyond an edge has to be cut off.
        const std::vector<D3D10_DDI_RECT> all = {{0, 0, 1000, 1000}};
        for (UINT mip = 0; mip < texture.mips; ++mip) {
            const auto view = device.Create(host::RenderTargetView{.resource = target, .format = format, .mip = mip});
            device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, kGreen.data(), all.data(), 1);
        }
        return target;
    }
};

TEST_F(SUITE(AuxiliarySurfaces), HoldTexelsBackUntilTheyAreSettled) {
    const host::Texture texture{.width = 150, .height = 70, .bind = kTarget | kSampled, .mips = 3, .slices = 2};
    const auto target = Cleared(texture);
    device.Finish();
    // Finishing alone must not bring the colour to memory, or the checks after SettleMemory would
    // prove nothing.
    EXPECT_NE(device.Contents(target)[0], kGreenTexel);

    SettleMemory(opened.core, *ResourceFrom(target));
    device.Finish();
    for (UINT mip = 0; mip < texture.mips; ++mip)
        for (UINT slice = 0; slice < texture.slices; ++slice)
            EXPECT_THAT(device.Contents(target, mip, slice), testing::Each(kGreenTexel)) << mip << ", " << slice;
}

TEST_F(SUITE(AuxiliarySurfaces), AreSettledBeforeTheirTexelsMove) {
    const auto source = Cleared({.width = 40, .height = 20, .bind = kTarget | kSampled});
    const auto target = device.Create(host::Texture{.width = 40, .height = 20, .bind = kSampled});
    // 9 - 1 = 8 columns and 6 - 2 = 4 rows, so 32 texels land at column 3, row 5. Nobody settles
    // the source here, so the copy has to do it before it reads.
    const D3D10_DDI_BOX box{1, 2, 0, 9, 6, 1};
    device.ResourceCopyRegion(target, 0, 3, 5, 0, source, 0, &box, 0);
    device.Finish();
    const auto texels = device.Contents(target);
    EXPECT_EQ(std::ranges::count(texels, kGreenTexel), 8 * 4);
    EXPECT_EQ(texels[5 * 40 + 3], kGreenTexel);
}

TEST_F(SUITE(AuxiliarySurfaces), AreSettledForFormatsThatNoTargetHas) {
    // Full green fills bits 10 to 19, 0x3FF << 10 = 0x000FFC00, and full alpha the top two bits,
    // 0xC0000000.
    constexpr uint32_t kGreenIn10Bits = 0xC00FFC00;
    const auto target =
        Cleared({.width = 40, .height = 20, .format = DXGI_FORMAT_R10G10B10A2_TYPELESS, .bind = kTarget | kSampled},
                DXGI_FORMAT_R10G10B10A2_UNORM);
    // The order matters: once the second format has had the texture settled, its memory stays
    // green, and the first check could no longer hold.
    for (const auto& [format, isSettled] :
         {std::pair{DXGI_FORMAT_R10G10B10A2_UNORM, false}, {DXGI_FORMAT_R10G10B10_XR_BIAS_A2_UNORM, true}}) {
        const auto view = device.Create(host::ShaderResourceView{.resource = target, .format = format});
        EXPECT_EQ(SettleForSampling(opened.core, *ResourceFrom(target), *ViewFrom<ShaderResourceView>(view)), S_OK);
        device.Finish();
        EXPECT_EQ(device.Contents(target)[0] == kGreenIn10Bits, isSettled);
    }
}

TEST_F(SUITE(AuxiliarySurfaces), CountNoMoreWhenAllTexelsAreOverwritten) {
    const host::Texture texture{.width = 90, .height = 50, .bind = kTarget | kSampled, .mips = 2};
    const auto target = Cleared(texture), source = device.Create(texture);
    device.ResourceCopy(target, source);
    device.Finish();
    EXPECT_THAT(device.Contents(target), testing::Each(0u));
    const auto view = device.Create(host::RenderTargetView{target});
    // 3 * 2 = 6 texels. If notes of the first clear had outlasted the copy, settling would turn
    // the other 4494 green as well.
    const D3D10_DDI_RECT part{0, 0, 3, 2};
    device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, kGreen.data(), &part, 1);
    SettleMemory(opened.core, *ResourceFrom(target));
    device.Finish();
    EXPECT_EQ(std::ranges::count(device.Contents(target), kGreenTexel), 6);
    EXPECT_EQ(std::ranges::count(device.Contents(target), 0u), 90 * 50 - 6);
}

// Compute work may be the first to need them, when its batch is nearly full.
TEST(SUITE(ClearedBlocks), AreForgottenWithTheBatchThatClearsThem) {
    const SwitchedOn hierarchy("HierarchicalDepth");
    OpenedDevice opened;
    host::Device& device = opened.device;
    Device& core = opened.core;
    const auto target = device.Create(host::Texture{.width = 40, .height = 20, .bind = kTarget | kSampled});
    const auto depth = device.Create(
        host::Texture{.width = 40, .height = 20, .format = DXGI_FORMAT_D24_UNORM_S8_UINT, .bind = kDepth});
    device.ClearRenderTargetView(device.Create(host::RenderTargetView{target}), kGreen.data());
    device.ClearDepthStencilView(device.Create(host::DepthStencilView{depth}), D3D10_DDI_CLEAR_DEPTH, 0.5f, 0);
    for (const D3D10DDI_HRESOURCE texture : {target, depth}) {
        Resource& resource = *ResourceFrom(texture);
        const auto hasAny = [&] {
            return resource.depth ? resource.depth->marks->cleared.Any() : resource.HasClearedBlocks();
        };
        ASSERT_EQ(EnsureSpace(core, {.commands = kPipelineSwitchBytes}), S_OK);
        SwitchPipeline(core);
        opened.FillBatch(kKeptFreeCommands + 64);
        // Has to succeed in the little room that is left, and the notes stay while the batch is
        // open. In the second round this also shows that the clear of the depth texture wasn't
        // lost with the batch refused in the first.
        EXPECT_EQ(PrepareResourceForUse(core, resource), S_OK);
        EXPECT_TRUE(hasAny());
        // After a refusal the GPU never clears the blocks, so notes that stayed would pass off
        // unwritten blocks as cleared ones.
        opened.adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_FAIL);
        EXPECT_EQ(FlushDevice(core), E_FAIL);
        device.TakeErrors();
        EXPECT_FALSE(hasAny());
    }
}

}  // namespace
}  // namespace CORE
