// Every sample moves. Applications can't read them one by one, so the memory has to do.
#include "driver/core/resources/resource.h"
#include "tests/core/core_test.h"
#include "tests/resource_flags.h"

namespace CORE {
namespace {

class SUITE(MultisampledCopies) : public CoreTest {};

TEST_F(SUITE(MultisampledCopies), MoveEverySample) {
    for (const UINT samples : {2, 4, 8, 16}) {
        const host::Texture texture{.width = 20, .height = 10, .bind = kTarget, .samples = samples};
        const auto from = device.Create(texture), to = device.Create(texture);
        GpuAllocation &source = ResourceFrom(from)->main, &copy = ResourceFrom(to)->main;
        const size_t dwords = static_cast<size_t>(source.surfaceSize / sizeof(uint32_t));
        ASSERT_EQ(LockAllocationForCpu(core, LockFlags::Write, source), S_OK);
        for (uint32_t i = 0; i < dwords; ++i) std::memcpy(source.cpuAddress + i * sizeof i, &i, sizeof i);
        device.ResourceCopy(to, from);

        const auto moved = ReadBack(copy, dwords);
        const auto used = static_cast<size_t>(std::ranges::count_if(moved, [](uint32_t value) { return value != 0; }));
        EXPECT_GE(used + 1, 20u * 10 * samples) << samples << " samples";
        for (uint32_t i = 0; i < dwords; ++i) ASSERT_TRUE(moved[i] == 0 || moved[i] == i) << "dword " << i;
    }
}

}  // namespace
}  // namespace CORE
