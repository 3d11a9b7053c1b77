#include "driver/core/resources/cpu_access/upload_buffer.h"
#include "tests/core/core_test.h"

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

}  // namespace
}  // namespace CORE
