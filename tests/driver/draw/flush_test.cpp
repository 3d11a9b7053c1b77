#include "tests/device_test.h"

#include <vector>

namespace {

class RuntimeFlush : public DeviceTest {};
ON_BOTH_FAMILIES(RuntimeFlush);

TEST_P(RuntimeFlush, SubmitsWhatItsArgumentsAskFor) {
    device.Flush(0, 0);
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

TEST_P(RuntimeFlush, ReleasesTemporaryMemoryWhenAsked) {
    const auto buffer = device.Create(host::Buffer{.size = 4096, .bind = D3D10_DDI_BIND_VERTEX_BUFFER});
    device.Finish();
    const size_t before = device.kernel.Held().allocations;
    const std::vector<uint32_t> part(16);
    const D3D10_DDI_BOX box{.left = 64, .top = 0, .front = 0, .right = 128, .bottom = 1, .back = 1};
    device.Update(buffer, part.data(), 0, 0, 0, &box);
    device.Finish();
    EXPECT_GT(device.kernel.Held().allocations, before);
    device.Flush(0, kFlushReleaseTemporaryMemory);
    EXPECT_LE(device.kernel.Held().allocations, before);
}

}  // namespace
