// Commands that the surface-layout library adds to a device's batches.
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/memory/gpu_access.h"
#include "tests/core/core_test.h"

#include <numeric>

namespace CORE {
namespace {

using testing::ElementsAre;

// Calls the callbacks that the layout library uses to store, copy, load registers and flush, and
// checks the memory, registers and batch fences that result. Addresses arrive as two halves from
// Low and High, and Low also refers the current batch to the memory.
class SUITE(LayoutCommands) : public CoreTest {
protected:
    uint32_t Low(uint32_t offset) {
        ReferenceAllocation(core, memory_, true);
        return static_cast<uint32_t>(AddressOf(memory_, offset));
    }
    // The library gives addresses with their sign extended.
    uint32_t High() const { return static_cast<uint32_t>(memory_.gpuAddress >> 32) | 0xFFFF0000; }

    GpuAllocation memory_ = Allocate(8192);
    const LayoutCommandCallbacks& library_ = core.commands.layoutDevice->callbacks;
    void* const device_ = core.commands.layoutDevice->device;
};

TEST_F(SUITE(LayoutCommands), StoreAndCopy) {
    const uint32_t values[] = {1, 2, 3};
    // One value takes as much room as two, 20 bytes, and three take 24. The 3 added to the address
    // must be ignored, since the values are found at offset 0.
    for (const auto [count, dwords] : {std::array{1u, 5u}, {2u, 5u}, {3u, 6u}}) {
        const uint32_t before = stream.Offset();
        EXPECT_EQ(library_.storeDwords(device_, count, Low(0) + 3, High(), values), 1u);
        EXPECT_EQ(stream.Offset() - before, dwords * 4);
    }
    EXPECT_EQ(library_.storeQword(device_, Low(16) + 7, High(), 4, 5), 1u);
    // The destination comes first: the 5 at offset 20 is copied to offset 12, which gives 1, 2, 3,
    // 5, 4, 5.
    EXPECT_EQ(library_.copyMemory(device_, Low(12), High(), Low(20), High()), 1u);
    EXPECT_THAT(ReadBack(memory_, 6), ElementsAre(1, 2, 3, 5, 4, 5));
}

TEST_F(SUITE(LayoutCommands), StoreMoreThanOneCommandCan) {
    // 6000 bytes of the 8192 in memory_, numbered from 7 so that a piece stored at the wrong place
    // shows.
    std::vector<uint32_t> values(1500);
    std::iota(values.begin(), values.end(), 7);
    EXPECT_EQ(library_.storeDwords(device_, values.size(), Low(0), High(), values.data()), 1u);
    EXPECT_EQ(ReadBack(memory_, values.size()), values);
}

TEST_F(SUITE(LayoutCommands), LoadRegisters) {
    // The values come before their registers, and the low bits set in the first register must be
    // dropped.
    library_.loadRegisters(device_, 0x11, 0x22, static_cast<uint32_t>(Register::PredicateSource0) | 3,
                           static_cast<uint32_t>(Register::PredicateSource1));
    FlushDevice(core);
    device.kernel.RunGpu();
    const auto valueOf = [&](Register which) {
        return device.kernel.FirstGpu()->Register(static_cast<uint32_t>(which)) & ~0u;
    };
    EXPECT_EQ(valueOf(Register::PredicateSource0), 0x11u);
    EXPECT_EQ(valueOf(Register::PredicateSource1), 0x22u);
}

TEST_F(SUITE(LayoutCommands), FlushWhenTheyMustAndNotBefore) {
    const uint64_t batch = core.commands.batchFence;
    FillBatch(1024);
    library_.storeQword(device_, Low(0), High(), 1, 2);
    EXPECT_EQ(core.commands.batchFence, batch);
    // The first store still fitted into the 1024 bytes; this one has to begin another batch.
    // Asking for space then changes nothing, while flushTlb ends the batch even though there is
    // room.
    library_.storeQword(device_, Low(8), High(), 3, 4);
    EXPECT_EQ(core.commands.batchFence, batch + 1);
    library_.ensureSpace(device_);
    EXPECT_EQ(core.commands.batchFence, batch + 1);
    library_.flushTlb(device_, 0);
    EXPECT_EQ(core.commands.batchFence, batch + 2);
    EXPECT_THAT(ReadBack(memory_, 4), ElementsAre(1, 2, 3, 4));
}

}  // namespace
}  // namespace CORE
