/*
 * Checks how many submissions a flush with given arguments hands to the kernel driver, and that a
 * flush or a present ends the life of a buffer whose destruction was put off.
 */
#include "host/runtime/swap_chain.h"
#include "tests/device_test.h"

namespace {

class RuntimeFlush : public DeviceTest {};
ON_BOTH_FAMILIES(RuntimeFlush);

TEST_P(RuntimeFlush, SubmitsWhatItsArgumentsAskFor) {
    device.Flush(0, 0);
    // The flush above sends what is already recorded, so that each case counts its own
    // submissions. The case with the flag expects none because nothing was recorded in between.
    adapter.kernel.KeepSubmissions();
    struct Case {
        UINT contextType, flags;
        size_t submissions;
    };
    for (const Case& each : {Case{0, 0, 1},
                             {0, D3D11_1DDI_FLUSH_UNLESS_NO_COMMANDS, 0},
                             {1, 0, 1},
                             {3, 0, 1},
                             {kFlushContextVideo, 0, 0}}) {
        EXPECT_TRUE(device.Flush(each.contextType, each.flags));
        EXPECT_EQ(adapter.kernel.TakeSubmissions().size(), each.submissions)
            << "context " << each.contextType << ", flags " << each.flags;
    }
}

// Without this, what an application releases would stay until it destroys the device.
TEST_P(RuntimeFlush, LetsTheRuntimeDestroyWhatItHasPutOff) {
    host::SwapChain chain(device, 8, 8);
    const std::function<void()> occasions[] = {[&] { device.Flush(0, 0); }, [&] { chain.Present(); }};
    for (const auto& submit : occasions) {
        const auto buffer = device.Create(host::Buffer{.size = 64, .bind = D3D10_DDI_BIND_VERTEX_BUFFER});
        device.DestroyLater(buffer);
        submit();
        // Destroying throws once the handle is gone, which shows that the submission has already
        // destroyed the buffer.
        EXPECT_THROW(device.Destroy(buffer), std::invalid_argument);
    }
}

}  // namespace
