// Presents of pictures that don't change: how long they sleep.
#include "host/runtime/swap_chain.h"
#include "kernel_driver/adapter_fields.h"
#include "kernel_driver/escapes.h"
#include "platform/played/clock.h"
#include "tests/colors.h"
#include "tests/device_test.h"
#include "tests/running_as.h"

#include <algorithm>
#include <cstring>

namespace {

using namespace std::chrono_literals;
using std::chrono::milliseconds;
using testing::Each;
using testing::ElementsAre;

// Measures how long presents sleep when the picture stays the same, on a clock that stands still
// unless a test or a sleep moves it. PacedDevice sets up process name, adapter, device and swap
// chain, and its Show methods draw one color, let the frame time pass and return the milliseconds
// spent in Present. The tests use these numbers to follow the level of pacing up and down, through
// changes of size, answers of the kernel driver and failing calls. What the GPU finds out about a
// picture counts from the next present on, so expectations lag one present behind.
constexpr uint32_t kNever = 1000;
constexpr char kPlayer[] = "CorvaplayQor.exe";

// Time passes only between frames and while somebody sleeps.
class PacedDevice {
public:
    explicit PacedDevice(Family family, std::vector<AdapterBit> features = {}, UINT width = 40, UINT height = 30,
                         UINT samples = 1)
        : adapter(InfoWith(family, With(std::move(features)))),
          chain(device, width, height, DXGI_FORMAT_R8G8B8A8_UNORM, 2, samples) {
        platform::FreezeClock();
    }
    // The body of a destructor runs before the members go, so the clock is released while the
    // device still exists.
    ~PacedDevice() { platform::ReleaseClock(); }

    // Presents a picture and returns how many milliseconds that took.
    int Show(const Color& color, milliseconds frameTime = 20ms) { return Show(chain, color, frameTime); }
    // The frame time passes before the measurement begins: the driver sees it as time since the
    // last present, but it isn't part of the result. With the clock frozen, the difference is just
    // what Present slept.
    int Show(host::SwapChain& shown, const Color& color, milliseconds frameTime = 20ms) {
        device.ClearRenderTargetView(device.Create(host::RenderTargetView{shown.BackBuffer()}), color.data());
        platform::AdvanceClock(frameTime);
        const auto begin = platform::SteadyClock::now();
        EXPECT_EQ(shown.Present(), S_OK);
        return static_cast<int>(std::chrono::duration_cast<milliseconds>(platform::SteadyClock::now() - begin).count());
    }
    std::vector<int> ShowStill(int count, milliseconds frameTime = 20ms) {
        std::vector<int> slept;
        for (int i = 0; i < count; ++i) slept.push_back(Show(kGreen, frameTime));
        return slept;
    }
    // How many presents of a still picture don't sleep.
    uint32_t PresentsUntilSleep() {
        for (uint32_t presents = 0; presents < 400; ++presents)
            if (Show(kGreen) > 0) return presents;
        // The counts end at 399, so this value can't be mistaken for one.
        return kNever;
    }
    // Starts with green and alternates. After an even count the last picture is red, so a green
    // one that follows is a change again.
    void ShowMoving(int count) {
        for (int i = 0; i < count; ++i) EXPECT_EQ(Show(i % 2 ? kRed : kGreen), 0) << "picture " << i;
    }

    // Declared before the adapter and the device, so they are created while the process already
    // has this name.
    const RunningAs player{kPlayer};
    host::Adapter adapter;
    host::Device device{adapter};
    host::SwapChain chain;

private:
    // Static, because it runs in the initializer of the adapter, before the device and the chain
    // exist.
    static std::vector<AdapterBit> With(std::vector<AdapterBit> features) {
        features.push_back(adapter_info::kPacesPresents);
        return features;
    }
};

class Pacing : public testing::TestWithParam<Family> {};
ON_BOTH_FAMILIES(Pacing);

// Three still pictures raise the level, up to three; a present sleeps up to 13 ms for each level, until 50 ms have
// passed. The first three presents have nothing to compare yet.
TEST_P(Pacing, SlowsStillPicturesDown) {
    using namespace adapter_info;
    const std::vector<AdapterBit> adapters[] = {
        {}, {kHardwareBindingTables}, {kHardwareBindingTables, kGatherPool}, {kBindingTablePoolRequired}};
    for (const auto& features : adapters) {
        SCOPED_TRACE(testing::Message() << "adapter " << &features - adapters);
        PacedDevice paced(GetParam(), features);
        // The sixth to eighth present sleep 13 ms at level one, the next three 26 ms at level two.
        // Level three would allow 39 ms, but 20 ms of frame time leave only 30 until 50 have
        // passed.
        EXPECT_THAT(paced.ShowStill(13), ElementsAre(0, 0, 0, 0, 0, 13, 13, 13, 26, 26, 26, 30, 30));
        // The frame time alone now takes 45 of the 50 ms, and 60 ms leave nothing to sleep.
        EXPECT_THAT(paced.ShowStill(3, 45ms), Each(5));
        EXPECT_THAT(paced.ShowStill(3, 60ms), Each(0));

        // What the GPU finds is known at the next present.
        paced.Show(kRed);
        EXPECT_EQ(paced.Show(kRed), 0);
        // The first green differs from red and the next three are still. The fifth present knows
        // of all three and sleeps.
        EXPECT_EQ(paced.PresentsUntilSleep(), 4u);
        paced.device.Finish();
        EXPECT_THAT(paced.device.Contents(paced.chain.FrontBuffer()), Each(kGreenTexel));
    }
}

TEST_P(Pacing, SeesPicturesOfEverySize) {
    constexpr UINT kSizes[][3] = {{1, 1, 1}, {3, 70, 1}, {33, 33, 4}, {300, 40, 1}, {640, 360, 1}};
    for (const auto& [width, height, samples] : kSizes) {
        SCOPED_TRACE(testing::Message() << width << " by " << height << ", samples " << samples);
        PacedDevice paced(GetParam(), {}, width, height, samples);
        // Both directions matter at every size: movement must not be taken for a still picture,
        // nor a still one for movement.
        paced.ShowMoving(4);
        EXPECT_EQ(paced.PresentsUntilSleep(), 4u);
    }
}

// An eighth of the width and height.
TEST_P(Pacing, SeesAPartOfThePictureMove) {
    PacedDevice paced(GetParam(), {}, 128, 128);
    const D3D10_DDI_RECT part{96, 64, 112, 80};
    EXPECT_GT(paced.ShowStill(6).back(), 0);
    const auto view = paced.device.Create(host::RenderTargetView{paced.chain.BackBuffer()});
    paced.device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, kRed.data(), &part, 1);
    // Both buffers were green, so only the small rectangle differs. This present can't know of it
    // yet, therefore the next one is measured.
    EXPECT_EQ(paced.chain.Present(), S_OK);
    EXPECT_EQ(paced.Show(kGreen), 0);
}

// When the seventh of them moves, nobody looks for 28 presents. The next one only sees what was found before.
TEST_P(Pacing, PausesWhilePicturesMove) {
    PacedDevice paced(GetParam());
    paced.ShowMoving(8);
    // After four moving pictures it takes only 4 presents, as in SeesPicturesOfEverySize. The
    // pause accounts for the rest of the 30.
    EXPECT_EQ(paced.PresentsUntilSleep(), 27u + 1 + 2);
}

TEST_P(Pacing, EndsWithTheSizeOfThePicture) {
    PacedDevice paced(GetParam());
    EXPECT_GT(paced.ShowStill(6).back(), 0);
    host::SwapChain other(paced.device, 64, 64);
    // The other size starts from nothing, like a new device: five presents without sleep, and the
    // sixth sleeps.
    for (int i = 0; i < 5; ++i) EXPECT_EQ(paced.Show(other, kGreen), 0);
    EXPECT_GT(paced.Show(other, kGreen), 0);
}

TEST_P(Pacing, AsksTheKernelDriverOnceASecond) {
    PacedDevice paced(GetParam());
    PresentPacingEscape answer;
    HRESULT result = S_OK;
    uint32_t questions = 0;
    // The callback refers to answer, result and questions, so the test steers the kernel driver by
    // changing them between presents.
    paced.adapter.kernel.OnEscape([&](std::span<std::byte> data) {
        EXPECT_EQ(data.size(), sizeof answer);
        ++questions;
        std::memcpy(data.data(), &answer, sizeof answer);
        return result;
    });

    answer.allowed = 1;
    answer.frameMicroseconds = 1000;
    EXPECT_EQ(paced.PresentsUntilSleep(), 5u);
    EXPECT_EQ(questions, 1u);

    result = E_FAIL;
    EXPECT_THAT(paced.ShowStill(1, 1s), Each(0));
    // Twenty presents of 20 ms take 400 ms, less than the second after which the question may be
    // repeated. So the count stays at 2.
    EXPECT_THAT(paced.ShowStill(20), Each(0));
    EXPECT_EQ(questions, 2u) << "failed, and not repeated at once";
    result = S_OK;
    paced.ShowStill(1, 1s);
    EXPECT_NE(paced.PresentsUntilSleep(), kNever);

    // Until the size changes.
    answer.allowed = 0;
    // This fourth question gets a refusal, and a refusal is final: although the answer changes and
    // more than a second passes, no fifth question follows.
    paced.ShowStill(1, 1s);
    answer.allowed = 1;
    paced.ShowStill(1, 1s);
    EXPECT_EQ(paced.PresentsUntilSleep(), kNever);
    EXPECT_EQ(questions, 4u);
}

// A result that can't be read is none: nobody sleeps for it.
TEST_P(Pacing, NeedsToReadWhatTheGpuFound) {
    PacedDevice paced(GetParam(), {adapter_info::kNeverKeepMapped});
    EXPECT_GT(paced.ShowStill(9).back(), 0);
    for (int i = 0; i < 3; ++i) {
        paced.adapter.kernel.FailCall(host::KernelCall::Lock2, 1, E_FAIL);
        EXPECT_EQ(paced.Show(kGreen), 0);
        // No failure is left over, which proves that the present did try to lock the result and
        // failed.
        EXPECT_EQ(paced.adapter.kernel.CancelFailures(), 0u);
    }
    // A failed reading only costs its own present some sleep. Two presents later the pacing is
    // back.
    EXPECT_GT(paced.ShowStill(2).back(), 0);
}

TEST_P(Pacing, NeedsMemory) {
    for (uint32_t nth = 1; nth <= 6; ++nth) {
        // A new device in each round, since a failed allocation ends the pacing for good.
        PacedDevice paced(GetParam());
        paced.adapter.kernel.FailCall(host::KernelCall::Allocate, nth, E_OUTOFMEMORY);
        EXPECT_EQ(paced.PresentsUntilSleep(), kNever) << "allocation " << nth << " failed";
    }
}

// Each failure is reported once at most, and the next picture is shown as if nothing had happened.
TEST_P(Pacing, SurvivesEachFailingCall) {
    // Lets the first call fail, then the second, and so on. Once a failure is left unused, the
    // frames make fewer calls than nth, and all of them have been tried.
    for (uint32_t nth = 1, unused = 0; unused == 0; ++nth) {
        SCOPED_TRACE(testing::Message() << "call " << nth << " fails");
        // Four samples and a copy of another width, so that resolving and stretching are among the
        // calls that fail.
        PacedDevice paced(GetParam(), {}, 21, 9, 4);
        host::Device& device = paced.device;
        const auto copy = device.Create(host::Texture{.width = 40, .height = 9, .bind = D3D10_DDI_BIND_RENDER_TARGET});
        const auto view = device.Create(host::RenderTargetView{paced.chain.BackBuffer()});
        paced.adapter.kernel.FailAnyCall(nth, E_OUTOFMEMORY);
        for (int i = 0; i < 3; ++i) {
            device.ClearRenderTargetView(view, kGreen.data());
            platform::AdvanceClock(20ms);
            device.dxgi.Blt({.hDstResource = copy,
                             .DstRight = 40,
                             .DstBottom = 9,
                             .hSrcResource = paced.chain.BackBuffer(),
                             .Flags = kBltStretch});
            paced.chain.Present();
        }
        unused = paced.adapter.kernel.CancelFailures();
        const std::vector<HRESULT> errors = device.TakeErrors();
        // One error at most if the failure was met, and none in the last round, where unused is 1.
        EXPECT_LE(errors.size(), 1 - unused);
        // A removed device shows nothing more, so the picture afterwards is checked only where the
        // device survived.
        if (std::ranges::count(errors, D3DDDIERR_DEVICEREMOVED)) continue;
        // Drops the presents made so far, so that the first one taken below is the red picture.
        device.kernel.TakePresents();
        paced.Show(kRed);
        device.kernel.RunGpu();
        EXPECT_THAT(device.Contents(device.kernel.TakePresents().at(0)), Each(kRedTexel));
    }
}

TEST_P(Pacing, IsForWhoAsksForIt) {
    // Each pair lacks one of the two conditions: the first has the adapter's feature but another
    // process name, the second the name without the feature. Neither may send an escape to the
    // kernel driver.
    for (const auto& [application, features] :
         {std::pair{"game.exe", std::vector{adapter_info::kPacesPresents}}, {kPlayer, {}}}) {
        const RunningAs process(application);
        host::Adapter adapter(InfoWith(GetParam(), features));
        host::Device device(adapter);
        host::SwapChain chain(device, 8, 8);
        adapter.kernel.OnEscape([&](std::span<std::byte>) {
            ADD_FAILURE() << application;
            return S_OK;
        });
        for (int i = 0; i < 3; ++i) EXPECT_EQ(chain.Present(kPresentFlip), S_OK);
    }
}

}  // namespace
