// What an application has drawn stays its own: shown again and again it looks the same, and it reads what it drew.
#include "tests/driver/heap_failures.h"
#include "tests/driver/postfx/shown_pictures.h"
#include "tests/resource_contents.h"

#include <random>

namespace {

// Draws pictures of random texels, shows them with effects switched on, and compares both the
// shown texels and those read back from the buffers with what was drawn. Application holds an
// adapter, a device, a swap chain and the picture last drawn, and each Way names one of its
// methods of showing, so that tests can loop over them. The control panel is set up before the
// adapter in each test. Later tests repeat a scene with another call failing each time, until a
// failure goes unused or the effect is off.
constexpr UINT kWidth = 24, kHeight = 16;
using Texels = std::vector<uint32_t>;

struct Effects {
    const char* name;
    host::PictureSettings settings;
    bool filters = false;  // by a pass that has another surface shown
};
// Those with a single effect come first, since the test of memory takes just the first three.
constexpr Effects kEffects[] = {
    {"anti-aliasing", {.antiAliasing = 1}},
    {"sharpening", {.sharpens = 1, .percent = 50}},
    {"filter", {}, true},
    {"all", {.antiAliasing = 1, .sharpens = 1, .percent = 50}, true},
};

// An application that draws a picture once.
class Application {
public:
    Application(const AdapterInfo& info, UINT buffers)
        : adapter_(info), chain_(device_, kWidth, kHeight, DXGI_FORMAT_R8G8B8A8_UNORM, buffers) {
        // Each buffer gets the same picture, so that drawn_ alone can stand for them all in
        // ExpectDrawn.
        for (UINT i = 0; i < buffers; ++i) {
            Draw(1);
            if (buffers > 1) device_.Rotate(chain_.Buffers());
        }
    }

    // Overwrites the back buffer only. Other buffers would keep the older picture and no longer
    // match drawn_, so tests that draw again use a single one.
    void Draw(uint32_t picture) {
        drawn_ = PictureOf(picture);
        device_.Update(chain_.BackBuffer(), drawn_.data(), kWidth * 4);
    }
    static Texels PictureOf(uint32_t number) {
        std::mt19937 random(number);
        Texels texels(kWidth * kHeight);
        // The number is the seed, so the same number gives the same picture. The top byte, alpha,
        // becomes 255: 0x12345678 turns into 0xFF345678.
        std::ranges::generate(texels, [&] { return random() | 0xFF000000; });
        return texels;
    }

    Texels Blit() { return Present(0); }
    Texels Flip() { return Present(kPresentFlip); }
    // As of a covered window, whose buffers never change places.
    Texels FlipInPlace() {
        // Goes past the swap chain to the DXGI function, so that the same back buffer is presented
        // each time.
        EXPECT_EQ(device_.dxgi.Present({.hSurfaceToPresent = chain_.BackBuffer(), .Flags = kPresentFlip}), S_OK);
        return TakeShown();
    }
    void FailToRotate() {
        const D3D10DDI_HRESOURCE buffers[] = {chain_.BackBuffer(), {}};
        EXPECT_EQ(device_.dxgi.RotateResourceIdentities({.phResources = buffers, .Resources = 2}), E_INVALIDARG);
    }
    Texels CopyInParts() {
        const auto [halfWidth, halfHeight] = std::pair(INT{kWidth / 2}, INT{kHeight / 2});
        // Quarters of 12 by 8 texels, beginning at (0, 0), (0, 8), (12, 0) and (12, 8), cover all
        // 24 by 16. Nothing is presented, so the result is read from window_ itself.
        for (const INT x : {0, halfWidth})
            for (const INT y : {0, halfHeight}) {
                const D3D10_DDI_BOX box{x, y, 0, x + halfWidth, y + halfHeight, 1};
                device_.ResourceCopyRegion(window_, 0, x, y, 0, chain_.BackBuffer(), 0, &box, 0);
            }
        device_.Finish();
        return device_.Contents(window_);
    }

    // What it finds in all of its buffers, the shown ones too.
    void ExpectDrawn() {
        for (const D3D10DDI_HRESOURCE buffer : chain_.Buffers()) EXPECT_EQ(Find(buffer), drawn_);
    }
    // Reads by a copy to a staging texture that is then mapped. Its 16 rows of 96 bytes have to
    // fill the 384 texels exactly, as memcpy goes by the size of the bytes.
    Texels Find(D3D10DDI_HRESOURCE buffer) {
        device_.ResourceCopy(copy_, buffer);
        const ByteVector bytes = ReadMapped(device_, copy_, {kWidth * 4, kHeight});
        Texels texels(kWidth * kHeight);
        std::memcpy(texels.data(), bytes.data(), bytes.size());
        return texels;
    }
    Texels FindBackBuffer() { return Find(chain_.BackBuffer()); }
    const Texels& Drawn() const { return drawn_; }

    std::vector<HRESULT> TakeErrors() { return device_.TakeErrors(); }
    host::Kernel& Kernel() { return adapter_.kernel; }

private:
    Texels Present(UINT flags) {
        EXPECT_EQ(chain_.Present(flags), S_OK);
        return TakeShown();
    }
    Texels TakeShown() {
        // The GPU has to catch up before contents are read. There must be at least one present, of
        // which the last counts.
        device_.kernel.RunGpu();
        return device_.Contents(device_.kernel.TakePresents().back());
    }

    host::Adapter adapter_;
    host::Device device_{adapter_};
    host::SwapChain chain_;
    const D3D10DDI_HRESOURCE window_ = device_.Create(
        host::Texture{.width = kWidth, .height = kHeight, .bind = kSampled, .misc = kResourceMiscCrossAdapter});
    const D3D10DDI_HRESOURCE copy_ =
        device_.Create(host::Texture{.width = kWidth, .height = kHeight, .usage = kStaging});
    Texels drawn_;
};

struct Way {
    const char* name;
    Texels (Application::*show)();
    UINT buffers = 1;
};
constexpr Way kWays[] = {
    {"blits", &Application::Blit},
    {"flips", &Application::Flip, 2},
    {"flips of three", &Application::Flip, 3},
    {"flips in place", &Application::FlipInPlace},
    {"copies in parts", &Application::CopyInParts},
};

class DrawnPictures : public testing::TestWithParam<Family> {};
ON_BOTH_FAMILIES(DrawnPictures);

TEST_P(DrawnPictures, StayAsTheyAreHoweverOftenTheyAreShown) {
    for (const Effects& effects : kEffects) {
        const host::ControlPanel panel(effects.settings);
        AdapterInfo info = host::DefaultAdapterInfo(GetParam());
        if (effects.filters) FilterPictures(panel, info);
        for (const Way& way : kWays) {
            SCOPED_TRACE(std::string(effects.name) + ", by " + way.name);
            Application application(info, way.buffers);
            const Texels first = (application.*way.show)();
            const bool isChanged = effects.settings.antiAliasing + effects.settings.sharpens != 0;
            const bool isFlip = way.show == &Application::Flip || way.show == &Application::FlipInPlace;
            // Anti-aliasing and sharpening change the picture in each of the ways, copies in parts
            // included, but the filter alone changes only flips. So "filter" by "blits" has 0 + 0
            // and no flip, and must show just what was drawn, while "filter" by "flips" must
            // differ.
            EXPECT_EQ(first != application.Drawn(), isChanged || isFlip);
            // Nothing is drawn between these 19 further shows, so an effect that took its own
            // output as input would drift away from the first one.
            for (int times = 1; times < 20; ++times) ASSERT_EQ((application.*way.show)(), first) << times;
            application.ExpectDrawn();
        }
    }
}

TEST_P(DrawnPictures, StayWithBuffersThatDoNotChangePlaces) {
    const host::ControlPanel panel({.sharpens = 1, .percent = 50});
    Application application(host::DefaultAdapterInfo(GetParam()), 1);
    const Texels sharpened = application.FlipInPlace();
    // By now the flip has shown a sharpened picture. With the rotation refused, the application
    // must still read its own texels from the same buffer, and the next flip must not sharpen
    // twice.
    application.FailToRotate();
    EXPECT_EQ(application.FindBackBuffer(), application.Drawn());
    EXPECT_EQ(application.FlipInPlace(), sharpened);
    application.FailToRotate();
    application.Draw(2);
    EXPECT_EQ(application.FindBackBuffer(), application.Drawn());
}

// Others look at a shared window whenever the application has flushed, and compressed blocks are settled for them.
TEST_P(DrawnPictures, LeaveSharedWindowsAsTheyWereShown) {
    const host::ControlPanel panel({.sharpens = 1, .percent = 50});
    const SwitchedOn compression("RenderCompression");
    host::Adapter adapter(GetParam());
    host::Device device(adapter);
    const D3D10DDI_HRESOURCE window = device.Create(host::Texture{
        .width = kWidth, .height = kHeight, .bind = kTarget | kShown, .misc = D3D10_DDI_RESOURCE_MISC_SHARED});
    constexpr std::array<float, 4> kBlack{};
    device.ClearRenderTargetView(device.Create(host::RenderTargetView{window}), kBlack.data());
    device.Update(window, Application::PictureOf(1).data(), kWidth * 4);
    EXPECT_EQ(device.dxgi.Present({.hSurfaceToPresent = window, .Flags = kPresentFlip}), S_OK);
    device.kernel.RunGpu();
    const host::Present shown = device.kernel.TakePresents().back();
    const Texels sharpened = device.Contents(shown);
    EXPECT_NE(sharpened, Application::PictureOf(1));
    // Flushes what is left after the present. The same present is read before and after, so this
    // work must not bring back the texels without sharpening.
    device.Finish();
    EXPECT_EQ(device.Contents(shown), sharpened);
}

// Whatever fails on the way to the display: the application hears of it where it has lost something.
TEST_P(DrawnPictures, AreNeverLostInSilence) {
    constexpr host::PictureSettings kSettings[] = {{.antiAliasing = 1}, {.sharpens = 1, .percent = 50}};
    constexpr uint64_t kMemory[] = {512 << 20, 1 << 16};  // batches end early where there is little
    for (const host::PictureSettings& settings : kSettings) {
        const host::ControlPanel panel(settings);
        for (const uint64_t memory : kMemory) {
            AdapterInfo info = host::DefaultAdapterInfo(GetParam());
            info.Set(adapter_info::kLocalMemorySize, memory);
            for (const Way& way : kWays) {
                if (way.buffers > 1) continue;
                const bool isWhole = way.show != &Application::CopyInParts;  // parts may come from several pictures
                Texels second;
                // Round 0 has no failure and records how the second picture should look. Each
                // later round fails the nth kernel call, until there are fewer calls than that:
                // with 5 calls, rounds 1 to 5 fail and round 6 leaves its failure unused, which
                // ends the loop.
                for (uint32_t nth = 0, unused = 0; unused == 0 && !HasFailure(); ++nth) {
                    SCOPED_TRACE(testing::Message() << "anti-aliasing " << settings.antiAliasing << ", memory "
                                                    << memory << ", " << way.name << ", call " << nth << " fails");
                    Application application(info, 1);
                    const Texels before = application.Drawn(), beforeShown = (application.*way.show)();
                    application.Draw(2);
                    // Set only after the first picture has been shown and the second drawn, so
                    // that calls are counted from the second showing on.
                    if (nth != 0) application.Kernel().FailAnyCall(nth, E_OUTOFMEMORY);
                    const Texels shown = (application.*way.show)();
                    unused = application.Kernel().CancelFailures();
                    // Taken before the back buffer is read, so that errors from reading it don't
                    // excuse a loss.
                    const bool isLost = !application.TakeErrors().empty();
                    if (nth == 0) second = shown;
                    const Texels found = application.FindBackBuffer();
                    EXPECT_TRUE(found == application.Drawn() || (isLost && found == before));
                    // A picture without its effect is no loss and needs no error. The first
                    // picture, with or without effect, or a mixture of parts passes only if an
                    // error was reported.
                    EXPECT_TRUE(shown == second || shown == application.Drawn() ||
                                (isLost && (shown == before || shown == beforeShown || !isWhole)));
                }
            }
        }
    }
}

// Whatever a window lacked when it opened: its pictures don't flicker.
TEST_P(DrawnPictures, HaveTheirEffectInAllBuffersOrInNone) {
    constexpr UINT kBuffers = 3;
    const host::ControlPanel panel({.sharpens = 1, .percent = 50});
    const Texels drawn = Application::PictureOf(1);
    const AdapterInfo info = host::DefaultAdapterInfo(GetParam());
    for (uint32_t nth = 1, unused = 0; unused == 0; ++nth) {
        SCOPED_TRACE(testing::Message() << "call " << nth << " fails");
        host::Adapter adapter(info);
        host::Device device(adapter);
        // Adapter and device exist already, so the failure strikes while the swap chain is made.
        adapter.kernel.FailAnyCall(nth, E_OUTOFMEMORY);
        host::SwapChain window(device, kWidth, kHeight, DXGI_FORMAT_R8G8B8A8_UNORM, kBuffers);
        unused = adapter.kernel.CancelFailures();
        const auto show = [&] {
            device.Update(window.BackBuffer(), drawn.data(), kWidth * 4);
            EXPECT_EQ(window.Present(), S_OK);
            device.kernel.RunGpu();
            return device.Contents(device.kernel.TakePresents().back());
        };
        if (!device.TakeErrors().empty()) continue;  // there is no window
        // Three shows go unchecked, the fourth is the reference, and three more, one for each
        // buffer, must equal it. A buffer that alone lacked the effect would stand out.
        for (UINT i = 0; i < kBuffers; ++i) show();
        const Texels shown = show();
        for (UINT i = 0; i < kBuffers; ++i) ASSERT_EQ(show(), shown);
    }
}

// An effect that has failed for lack of memory gives back what it has beside windows, and new ones get nothing of it.
TEST_P(DrawnPictures, NeedNoMemoryOnceTheirEffectIsOff) {
    constexpr UINT kBuffers = 16;
    const Texels drawn = Application::PictureOf(1);
    for (const Effects& effects : std::span(kEffects).first<3>()) {  // of several, others go on
        SCOPED_TRACE(effects.name);
        const host::ControlPanel panel(effects.settings);
        AdapterInfo info = host::DefaultAdapterInfo(GetParam());
        if (effects.filters) FilterPictures(panel, info);
        for (uint32_t nth = 1, isOff = 0; !isOff; ++nth) {
            host::Adapter adapter(info);
            host::Device device(adapter);
            host::SwapChain window(device, kWidth, kHeight, DXGI_FORMAT_R8G8B8A8_UNORM, kBuffers);
            const auto show = [&] {
                device.Update(window.BackBuffer(), drawn.data(), kWidth * 4);
                EXPECT_EQ(window.Present(), S_OK);
                device.kernel.RunGpu();
                return device.Contents(device.kernel.TakePresents().back());
            };
            const size_t before = device.kernel.Held().allocations;
            {
                // Lasts for one show only. The next has its memory again, so if that one still
                // equals the drawn picture, the effect has been given up for good.
                const DriverAllocationFails failure(nth);
                show();
                // The loop's increment makes this 1, so the search starts over instead of running
                // past the last allocation.
                if (!failure.HasStruck()) nth = 0;  // another thread has its own say in how many there are
            }
            isOff = show() == drawn;
            if (!isOff) continue;
            // These 48 frames are three for each of the 16 buffers: the effect must not return,
            // and what it held is counted only afterwards.
            for (UINT frame = 0; frame < 3 * kBuffers; ++frame) EXPECT_EQ(show(), drawn);
            const size_t after = device.kernel.Held().allocations;
            EXPECT_LT(after, before);
            const host::SwapChain other(device, kWidth, kHeight, DXGI_FORMAT_R8G8B8A8_UNORM, kBuffers);
            // A new window of 16 buffers must add fewer than 32 allocations, which leaves no room
            // for a second one beside each buffer.
            EXPECT_LT(device.kernel.Held().allocations - after, 2 * kBuffers);
        }
    }
}

}  // namespace
