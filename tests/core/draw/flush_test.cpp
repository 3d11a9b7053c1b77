#include "driver/core/resources/cpu_access/upload_buffer.h"
#include "tests/core/core_test.h"
#include "tests/drawing.h"

namespace CORE {
namespace {

class SUITE(RuntimeFlush) : public CoreTest {};

TEST_F(SUITE(RuntimeFlush), ReleasesTemporaryMemoryWhenAsked) {
    const size_t before = device.kernel.Held().allocations;
    core.uploads = std::make_unique<UploadBuffer>();
    uint32_t offset = 0;
    ASSERT_EQ(TakeUploadSpace(core, 64, 64, offset), S_OK);
    EXPECT_GT(device.kernel.Held().allocations, before);
    device.Flush(0, 0);
    EXPECT_GT(device.kernel.Held().allocations, before);
    device.Flush(0, kFlushReleaseTemporaryMemory);
    EXPECT_EQ(device.kernel.Held().allocations, before);
}

// A new batch costs as much as many draws, so a frame comes in few. Only a GPU that has nothing else to do gets its
// first draws before the others.
TEST_F(SUITE(RuntimeFlush), EndsAFrameOfFewBatches) {
    constexpr int kFramesUntilHeapsHaveGrown = 12, kDraws = 9000;
    adapter.kernel.SkipBatches();
    Drawing drawing(device, 8, 8);
    drawing.SetShaders(kPassPosition, kWhitePixels);
    drawing.SetVertices({{-1, 1}, {3, 1}, {-1, -3}});
    for (const auto& [pace, expected] : {std::pair{host::Pace::AtOnce, 3u}, {host::Pace::Late, 1u}}) {
        adapter.kernel.SetGpuPace(pace);
        uint64_t begin = 0;
        for (int frame = 0; frame < kFramesUntilHeapsHaveGrown; ++frame) {
            begin = core.commands.batchFence;
            for (int i = 0; i < kDraws; ++i) device.Draw(3, 0);
            device.Flush(0, 0);
        }
        EXPECT_EQ(core.commands.batchFence - begin, expected);
    }
}

}  // namespace
}  // namespace CORE
