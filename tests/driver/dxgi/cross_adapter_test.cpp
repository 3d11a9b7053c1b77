// A laptop has one GPU for drawing and another one for the display. What the first has drawn goes into a texture that
// both know, and the second shows it.
#include "host/runtime/swap_chain.h"
#include "tests/colors.h"
#include "tests/drawing.h"
#include "tests/resource_contents.h"

#include <functional>

namespace {

using host::Texture;

// Draws on a device of one family and shows the result on a device of the other, through a texture
// that both have open. The fixture builds an adapter, a device and a swap chain for either side,
// and Shown carries the shared texture to the display and returns what was presented. One test
// writes the texture in several ways, the other compares its bytes in several formats and sizes.
// The drawing side has to finish before the display reads, and Shown sees to that.
constexpr UINT kWidth = 20, kHeight = 12;  // rows that end early
constexpr UINT kCrossAdapter = kResourceMiscCrossAdapter | kShared;

class CrossAdapter : public AdapterTest {
protected:
    // Members are constructed in the order of their declaration, so this stands before the
    // adapters and outlives them and their devices.
    const SwitchedOn compression{"RenderCompression"};
    host::Adapter drawing{GetParam()};
    host::Device device{drawing};
    host::SwapChain chain{device, kWidth, kHeight};

    // Whichever family the parameter names draws, and the other one shows, so both directions are
    // tested.
    host::Adapter showing{GetParam() == Family::Kin9 ? Family::Kin11 : Family::Kin9};
    host::Device display{showing};
    host::SwapChain screen{display, kWidth, kHeight};

    // The window has to be a handle of the display's device. Finish comes first because nothing
    // else here makes the display wait for the drawing GPU. The last present is the one made here,
    // and its surface is read instead of the window.
    Pixels Shown(D3D10DDI_HRESOURCE window) {
        device.Finish();
        display.ResourceCopy(screen.BackBuffer(), window);
        EXPECT_EQ(screen.Present(), S_OK);
        display.kernel.RunGpu();
        return display.Contents(display.kernel.TakePresents().back());
    }
};
ON_BOTH_FAMILIES(CrossAdapter);

TEST_P(CrossAdapter, TexturesShowWhatTheOtherGpuHasDrawn) {
    const auto window =
        device.Create(Texture{.width = kWidth, .height = kHeight, .bind = kTarget | kSampled, .misc = kCrossAdapter});
    // The same memory under two handles: window belongs to the drawing device, seen to the
    // display. A call has to get the one of its own device.
    const auto seen = display.Open(device, window);
    const auto drawn = device.Create(host::RenderTargetView{chain.BackBuffer()});
    const auto view = device.Create(host::RenderTargetView{window});
    const D3D10_DDI_BOX all{0, 0, 0, kWidth, kHeight, 1};
    const D3D10_DDI_RECT whole{0, 0, kWidth, kHeight};
    const struct {
        const char* name;
        std::function<void()> show;
    } kWays[] = {
        {"region copy", [&] { device.ResourceCopyRegion(window, 0, 0, 0, 0, chain.BackBuffer(), 0, &all, 0); }},
        {"copy", [&] { device.ResourceCopy(window, chain.BackBuffer()); }},
        {"blit",
         [&] {
             device.dxgi.Blt({.hDstResource = window,
                              .DstRight = kWidth,
                              .DstBottom = kHeight,
                              .hSrcResource = chain.BackBuffer(),
                              .Flags = kBltPresent});
         }},
        {"clear of rectangles",
         [&] { device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, kGreen.data(), &whole, 1); }},
        {"clear", [&] { device.ClearRenderTargetView(view, kGreen.data()); }},
    };
    for (const auto& [name, show] : kWays) {
        SCOPED_TRACE(name);
        // Red is shown first, so the green afterwards can only come from the way under test. It
        // also means that the display has read the texture once before it changes again.
        device.ClearRenderTargetView(view, kRed.data());
        EXPECT_THAT(Shown(seen), testing::Each(kRedTexel));
        // The copies and the blit fetch their green from the back buffer, while the two clears
        // write it into the window directly.
        device.ClearRenderTargetView(drawn, kGreen.data());
        show();
        EXPECT_THAT(Shown(seen), testing::Each(kGreenTexel));
    }
}

// Whatever the format and the size, rows begin where another GPU looks for them: the runtime here checks that.
TEST_P(CrossAdapter, TexturesHoldTheirRowsPlainly) {
    // The last number is the bytes of a texel. The rows have 50, 132, 136 and 80 bytes, none of
    // them a multiple of 64.
    const TextureCase kKinds[] = {
        {"bytes", {.width = 50, .height = 9, .format = DXGI_FORMAT_R8_UNORM, .bind = kSampled}, 1},
        {"target", {.width = 33, .height = 9, .bind = kTarget | kSampled | kAccessed}, 4},
        {"floats", {.width = 17, .height = 9, .format = DXGI_FORMAT_R16G16B16A16_FLOAT, .bind = kTarget}, 8},
        {"video", {.width = 20, .height = 8, .bind = kShown | D3D11_DDI_BIND_DECODER, .slices = 3}, 4},
    };
    // A copy, since the flag is added to it below.
    for (TextureCase kind : kKinds) {
        SCOPED_TRACE(kind.name);
        kind.texture.misc = kCrossAdapter;
        const auto texture = device.Create(kind.texture);
        const Rows rows = kind.RowsOf(0u);
        const ByteVector contents = Pattern(rows.Size(), 1);
        device.Update(texture, contents.data(), rows.bytes);
        device.Finish();
        // The bytes are read through the handle of the other device and through a mapping on the
        // own one, and both have to agree with what was written.
        EXPECT_EQ(display.Contents<uint8_t>(display.Open(device, texture)), contents);
        EXPECT_EQ(ReadMapped(device, texture, rows), contents);
    }
    for (const Texture& impossible : {Texture{.bind = kTarget, .misc = kCrossAdapter, .samples = 4},
                                      {.format = DXGI_FORMAT_D32_FLOAT, .bind = kDepth, .misc = kCrossAdapter}}) {
        // Multisampled and depth textures can't be shared this way. Creation then leaves a null
        // handle and reports exactly one error.
        EXPECT_FALSE(device.Create(impossible).pDrvPrivate);
        EXPECT_THAT(device.TakeErrors(), testing::ElementsAre(DXGI_DDI_ERR_UNSUPPORTED));
    }
}

}  // namespace
