// While a predicate is in force, copies obey it like everything else, whichever way they take.
#include "driver/core/resources/views/views.h"
#include "tests/bytes.h"
#include "tests/core/core_test.h"
#include "tests/resource_flags.h"

namespace CORE {
namespace {

// Issues copies while predication is switched on in the core, and checks that their destinations
// keep what they held. Sources are filled beforehand, as work under the predicate would be dropped
// too. Each test wraps just the copies in question between Set and Drop, and reads the results
// after that.
class SUITE(PredicatedCopies) : public CoreTest {};

// The predicate of the GPU is false.
TEST_F(SUITE(PredicatedCopies), LeaveEverythingAlone) {
    const ByteVector contents = Pattern(64, 1);
    const auto buffer = device.Create(host::Buffer{.size = 64, .bind = kSampled}, contents.data());
    const auto staging = device.Create(host::Buffer{.size = 64, .usage = kStaging});
    const host::Texture texture{.width = 8, .height = 2, .bind = kSampled};
    const auto from = device.Create(texture), to = device.Create(texture);
    // Gives from values other than zero, so that a copy that ran after all would show in to.
    device.Update(from, contents.data(), 32);

    core.predicationEnabled.Set(core.commands.journal);
    // Bytes 0 to 39 would go to 20 to 59 of the same buffer, so source and destination overlap in
    // 20 to 39.
    const D3D10_DDI_BOX part{0, 0, 0, 40, 1, 1};
    device.ResourceCopy(staging, buffer);
    device.ResourceCopyRegion(buffer, 0, 20, 0, 0, buffer, 0, &part, 0);
    device.ResourceCopy(to, from);
    core.predicationEnabled.Drop();
    device.Finish();
    EXPECT_THAT(device.Contents<uint8_t>(staging), testing::Each(0));
    EXPECT_EQ(device.Contents<uint8_t>(buffer), contents);
    EXPECT_THAT(device.Contents(to), testing::Each(0u));
}

// The counter is hidden in the view.
TEST_F(SUITE(PredicatedCopies), StructureCountsAmongThem) {
    const auto structures = device.Create(
        host::Buffer{.size = 64, .bind = kAccessed, .misc = D3D11_DDI_RESOURCE_MISC_BUFFER_STRUCTURED, .stride = 16});
    const auto handle = device.Create(
        host::UnorderedAccessView{.resource = structures, .count = 4, .flags = D3D11_DDI_BUFFER_UAV_FLAG_COUNTER});
    GpuAllocation& counter = ViewFrom<UnorderedAccessView>(handle)->counter.memory;
    ASSERT_EQ(LockAllocationForCpu(core, LockFlags::Write, counter), S_OK);
    constexpr uint32_t kCount = 3;
    std::memcpy(counter.cpuAddress, &kCount, sizeof kCount);

    const auto buffer = device.Create(host::Buffer{.size = 32, .bind = kVertices});
    // Without the predicate the count arrives at byte 8, which is dword 2, and so proves that it
    // can be copied at all. The next copy would show in dword 4.
    device.CopyStructureCount(buffer, 8, handle);
    core.predicationEnabled.Set(core.commands.journal);
    device.CopyStructureCount(buffer, 16, handle);
    core.predicationEnabled.Drop();
    EXPECT_THAT(ReadBack(ResourceFrom(buffer)->main, 8), testing::ElementsAre(0, 0, kCount, 0, 0, 0, 0, 0));
}

}  // namespace
}  // namespace CORE
