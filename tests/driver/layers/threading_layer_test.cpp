// Calls that the driver queues for a thread of its own do what they would have done at once. All other tests run once
// more with such a queue; here is what only a long one shows.
#include "kernel_driver/adapter_fields.h"
#include "tests/device_test.h"
#include "tests/drawing.h"
#include "tests/requests.h"

#include <algorithm>

namespace {

using testing::Each;

constexpr uint32_t kWhite = 0xFFFFFFFF;

struct White : Drawing {
    explicit White(host::Device& owner) : Drawing(owner, 4, 4) {
        SetShaders(kPassPosition, kWhitePixels);
        SetRectangle(-1, 1, 1, -1);
    }
};

class QueuedCalls : public testing::TestWithParam<Family> {
protected:
    host::Adapter adapter{InfoWith(GetParam(), {adapter_info::kThreadingLayer})};
};
ON_BOTH_FAMILIES(QueuedCalls);

// The last ones are still queued when the device goes.
TEST_P(QueuedCalls, EndWithTheirDevice) {
    adapter.kernel.SkipBatches();
    for (const bool isLost : {false, true}) {
        host::Device device(adapter);
        White drawing(device);
        if (isLost) device.kernel.Remove();
        for (int i = 0; i < 60'000; ++i) device.Draw(6, 0);
        device.Flush(0, 0);
        EXPECT_EQ(device.TakeErrors(), isLost ? std::vector{D3DDDIERR_DEVICEREMOVED} : std::vector<HRESULT>());
        for (int i = 0; i < 10'000; ++i) device.Draw(6, 0);
    }
}

TEST_P(QueuedCalls, NeedNoThread) {
    host::Device device(adapter, {.flags = D3D11DDI_CREATEDEVICE_FLAG_DISABLE_EXTRA_THREAD_CREATION});
    White drawing(device);
    device.Draw(6, 0);
    EXPECT_THAT(drawing.Picture(), Each(kWhite));
}

// An application asks by creating a resource, which doesn't wait otherwise.
TEST(QueuedRequests, HoldForTheCallsBehindThem) {
    host::Adapter adapter(InfoWith(Family::Kin11, {adapter_info::kThreadingLayer}));
    host::Device device(adapter);
    White drawing(device);
    Introduce(device);
    device.Draw(6, 0);
    device.Finish();
    adapter.kernel.KeepSubmissions();
    for (int i = 0; i < 200; ++i) device.Draw(6, 0);
    constexpr uint32_t kShadeCoarsely = 0xF0000001, kOne = 0x3F800000, kTwo = 0x40000000, kFour = 0x40800000;
    Words request = RecordOf(kStateTag, {kRequestInterface, kShadeCoarsely, 1, kOne, kTwo, kOne, kFour});
    device.Create(host::Buffer{.size = 88}, request.data());
    device.Draw(6, 0);
    device.Finish();

    Words words;
    for (const host::Submission& batch : adapter.kernel.TakeSubmissions())
        words.insert(words.end(), batch.dwords.begin(), batch.dwords.end());
    constexpr uint32_t kCoarseShading = 0x78220007;
    const Words draw = {0x7B000008, 0, 6};
    const auto asked = std::ranges::find(words, kCoarseShading);
    ASSERT_NE(asked, words.end());
    int before = 0;
    for (auto at = words.begin(); (at = std::search(at, asked, draw.begin(), draw.end())) != asked; ++at) ++before;
    EXPECT_EQ(before, 200);
}

}  // namespace
