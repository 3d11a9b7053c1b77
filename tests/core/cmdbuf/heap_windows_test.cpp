// Heaps that go on in another window of their memory, on every kind of adapter: what was written before stays, and
// there is room for whatever comes next.
#include "driver/core/cmdbuf/space.h"
#include "driver/core/hardware/commands/mi.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/core/core_test.h"
#include "tests/random_seed.h"

#include <random>

namespace CORE {
namespace {

using namespace adapter_info;

// Draws with random needs on adapters that differ in their binding-table features, and checks that
// heap records survive until the GPU reads them. Each Draw asks for its whole need at once, stores
// its number in the surface heap and has the GPU copy it to results_, where ExpectEveryRecord
// looks for the numbers in order. A second test varies the command room that is left when a window
// has to change.
const std::vector<AdapterBit> kAdapters[] = {
    {},
    {kHardwareBindingTables},
    {kHardwareBindingTables, kGatherPool},
    {kBindingTablePoolRequired},
};

// A device that draws: each draw leaves a record in the heaps, which the GPU copies to the results.
class Drawing : public OpenedDevice {
public:
    explicit Drawing(const std::vector<AdapterBit>& features, uint32_t draws)
        : OpenedDevice(InfoWith(kFamily, features)), results_(Allocate(uint64_t{draws} * sizeof(uint32_t))) {}

    void Draw(SpaceNeed need) {
        if (!core.traits.HasTablePool()) need.tables = 0;
        ASSERT_EQ(EnsureSpace(core, need), S_OK);
        const HeapSpace record = core.commands.surfaceHeap.Take(need.surfaces, 64);
        std::memcpy(record.cpu, &drawn_, sizeof drawn_);
        if (need.tables) core.commands.bindingTablePool.Take(need.tables, 64);
        if (need.dynamic) core.commands.dynamicHeap.Take(need.dynamic, 1);
        ReferenceAllocation(core, results_, true);
        // The copy goes to the place of the number just stored; drawn_ moves on only here, after
        // the memcpy has used it.
        stream.Write(MiCopyMemMem{AddressOf(results_, sizeof drawn_ * drawn_++),
                                  core.commands.surfaceHeap.Address(record.offset)});
        // Uses up the rest of the promised commands. The need must be a multiple of 4 and no less
        // than the copy, or the unsigned count would never reach zero.
        for (uint32_t left = need.commands - SizeOf<MiCopyMemMem>; left > 0; left -= 4) stream.Write(MiNoop{});
    }

    void ExpectEveryRecord() {
        const std::vector<uint32_t> found = ReadBack(results_, drawn_);
        for (uint32_t i = 0; i < drawn_; ++i) ASSERT_EQ(found[i], i);
    }

private:
    GpuAllocation results_;
    uint32_t drawn_ = 0;
};

TEST(SUITE(HeapWindows), KeepWhatEarlierDrawsNeed) {
    constexpr uint32_t kDraws = 20'000;
    const uint32_t seed = RandomSeed();
    for (const auto& features : kAdapters) {
        SCOPED_TRACE(testing::Message() << "adapter " << &features - kAdapters << ", seed " << seed);
        Drawing device(features, kDraws);
        std::minstd_rand random(seed);
        // Gives a multiple of step from 0 to most: upTo(320, 32) is one of 0, 32 and so on up to
        // 320.
        const auto upTo = [&](uint32_t most, uint32_t step) { return random() % (most / step + 1) * step; };
        // An ASSERT in Draw only leaves Draw, so the loop has to look for the failure itself.
        for (uint32_t i = 0; i < kDraws && !testing::Test::HasFatalFailure(); ++i)
            device.Draw({.commands = SizeOf<MiCopyMemMem> + upTo(400, 4),
                         .dynamic = upTo(320, 32),
                         .surfaces = 64 + upTo(512, 64),
                         .tables = 512 * (1 + random() % 5)});
        device.ExpectEveryRecord();
    }
}

// Its commands take room as well.
TEST(SUITE(HeapWindows), AreOpenedOnlyWithRoomForWhatFollows) {
    OpenedDevice opened;
    StateHeap& heap = opened.core.commands.surfaceHeap;
    heap.nextSize = heap.limits.maxWindow + heap.limits.leastWindow;
    // Tries 512 amounts of command room in steps of 4 bytes, so that the limit at which a window
    // change and the 64 bytes after it still fit is met exactly.
    for (uint32_t room = kKeptFreeCommands; room < kKeptFreeCommands + 2048; room += 4) {
        FlushDevice(opened.core, FlushFlags::EvenEmpty);
        opened.FillBatch(room);
        heap.Take(heap.Room() - 64, 64);
        ASSERT_EQ(EnsureSpace(opened.core, {.commands = 64, .surfaces = 64}), S_OK) << room;
    }
}

}  // namespace
}  // namespace CORE
