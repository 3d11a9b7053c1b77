// Batches and their heaps: nothing is lost and nothing overwritten, however they fill, flush and fail.
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/hardware_modes.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/memory/gpu_access.h"
#include "tests/core/core_test.h"
#include "tests/resource_flags.h"

#include <cstring>

namespace CORE {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Fills command batches and their heaps through EnsureSpace and FlushDevice, then checks results,
// errors and batch fences. Room is asked for first and taken afterwards, because EnsureSpace may
// begin another batch, while Take and Write must stay within what was promised. WriteRecords
// leaves a number in each of these three heaps together with a GPU copy to results_, so a record
// that is overwritten too early or lost with its batch shows up as a wrong number. Other tests
// compare batchFence before and after a request to see whether it ended the batch, or make kernel
// calls fail.
constexpr StateHeap CommandBuffer::* kRecordHeaps[] = {&CommandBuffer::dynamicHeap, &CommandBuffer::surfaceHeap,
                                                       &CommandBuffer::vertexRing};

class SUITE(Batches) : public CoreTest {
protected:
    // A value in each heap, which the GPU copies to the results when it runs the batch.
    void WriteRecords(uint32_t value, uint32_t recordBytes) {
        constexpr uint32_t kAlignment = 64;
        // Aligning may skip up to 63 bytes in front of a record, so a record of 64 bytes asks for
        // 128.
        const uint32_t need = recordBytes + kAlignment;
        // One request covers the three heaps and the three copies, so no new batch can begin
        // halfway and part a copy from its record.
        ASSERT_EQ(
            EnsureSpace(core,
                        {.commands = 3 * SizeOf<MiCopyMemMem>, .dynamic = need, .surfaces = need, .vertices = need}),
            S_OK);
        // Comes after EnsureSpace, as the reference has to belong to the batch that holds the
        // copies.
        ReferenceAllocation(core, results_, true);
        for (const auto heap : kRecordHeaps) {
            const HeapSpace space = (core.commands.*heap).Take(recordBytes, kAlignment);
            std::memcpy(space.cpu, &value, sizeof value);
            stream.Write(MiCopyMemMem{AddressOf(results_, written_), (core.commands.*heap).Address(space.offset)});
            written_ += sizeof value;
        }
    }

    void MakeResults(uint32_t records) {
        results_ = Allocate(uint64_t{records} * std::size(kRecordHeaps) * sizeof(uint32_t));
        written_ = 0;
    }

    std::vector<uint32_t> Results() { return ReadBack(results_, written_ / sizeof(uint32_t)); }

    GpuAllocation results_;
    uint32_t written_ = 0;
};

TEST_F(SUITE(Batches), KeepWhatTheGpuHasYetToRead) {
    struct Case {
        uint32_t records, recordBytes, recordsPerFlush;
    };
    // The remainder of i by kNever is zero only for i = 0, so these cases flush after the first
    // record and then leave it to EnsureSpace to end batches.
    constexpr uint32_t kNever = ~0u;
    for (const Case& each :
         {Case{6000, 64, 2}, Case{20000, 64, kNever}, Case{3000, 4096, kNever}, Case{3000, 1280, 40}}) {
        SCOPED_TRACE(testing::Message() << each.records << " of " << each.recordBytes);
        for (const host::Pace pace : {host::Pace::Late, host::Pace::Mixed}) {
            adapter.kernel.SetGpuPace(pace);
            MakeResults(each.records);
            for (uint32_t i = 0; i < each.records; ++i) {
                WriteRecords(i, each.recordBytes);
                if (i % each.recordsPerFlush == 0) FlushDevice(core);
            }
            const std::vector<uint32_t> results = Results();
            // Each record fills three neighbouring results: 0 to 2 hold 0, 3 to 5 hold 1, and so
            // on.
            for (uint32_t i = 0; i < results.size(); ++i) ASSERT_EQ(results[i], i / std::size(kRecordHeaps));
        }
    }
    constexpr size_t kSets = 8, kHeapsOfSet = 4, kOthers = 10;
    // At most 8 * 4 + 10 = 42 allocations may be held after the eight runs, so heaps have to be
    // used again instead of being made anew for each batch.
    EXPECT_LE(device.kernel.Held().allocations, kSets * kHeapsOfSet + kOthers);
}

TEST_F(SUITE(Batches), MayBeManyWhileTheyAreSmall) {
    adapter.kernel.SetGpuPace(host::Pace::Late);
    for (int i = 0; i < 14; ++i) {
        PromiseAll();
        stream.Write(MiNoop{});
        FlushDevice(core);
    }
    EXPECT_EQ(core.memory.cpuWaits, 0u);
}

// What they use stays until the GPU has passed them, also for an application that once had many.
TEST_F(SUITE(Batches), AreFewerWhileTheyKeepMuchThatIsReleased) {
    constexpr UINT kSize = 16 << 20;
    const auto buffer = device.Create(host::Buffer{.size = kSize, .bind = kVertices, .usage = kDynamic});
    const auto copy = device.Create(host::Buffer{.size = 16, .bind = kVertices});
    const D3D10_DDI_BOX part{0, 0, 0, 16, 1, 1};
    adapter.kernel.SetGpuPace(host::Pace::Late);
    uint64_t most = 0;
    for (int i = 0; i < 64; ++i) {
        // The peak is counted afresh from round 32, when rounds 20 to 31 have already discarded
        // the buffer twelve times; what was in flight before doesn't count.
        if (i == 32) most = 0;
        // A discard gives up 16 MiB that unfinished batches may still copy from, so that memory
        // can't be freed yet.
        if (i >= 20) device.Map(buffer, D3D10_DDI_MAP_WRITE_DISCARD), device.Unmap(buffer);
        device.ResourceCopyRegion(copy, 0, 0, 0, 0, buffer, 0, &part, 0);
        device.Flush(0, 0);
        most = std::max(most, core.commands.lastSubmittedFence - CompletedFence(core.memory));
    }
    EXPECT_LE(most, 8u);
}

// Where a batch is nearly empty, too.
TEST_F(SUITE(Batches), HaveNoMoreRoomThanWasAskedForInDebugBuilds) {
    // The two MiNoop and the 64 bytes below use up this promise exactly, and surfaces were
    // promised nothing, so one more of each has to trip the check.
    ASSERT_EQ(EnsureSpace(core, {.commands = 2 * SizeOf<MiNoop>, .dynamic = 64}), S_OK);
    stream.Write(MiNoop{}, MiNoop{});
    core.commands.dynamicHeap.Take(64, 1);
    EXPECT_DEBUG_DEATH(stream.Write(MiNoop{}), "more written than room was asked for");
    EXPECT_DEBUG_DEATH(core.commands.dynamicHeap.Take(1, 1), "more taken than room was asked for");
    EXPECT_DEBUG_DEATH(core.commands.surfaceHeap.Take(1, 1), "more taken than room was asked for");
}

TEST_F(SUITE(Batches), GrowByHalfWhenLessThanAPageIsLeft) {
    for (const uint32_t size : {0x8000, 0xC000, 0x12000, 0x1B000}) {
        ASSERT_EQ(stream.size, size);
        // With 4096 bytes left the request still joins the batch. The MiNoop below takes four of
        // them, and the same request then begins a batch half as large again.
        FillBatch(4096);
        const uint64_t batch = core.commands.batchFence;
        EXPECT_EQ(EnsureSpace(core, {.commands = 4}), S_OK);
        EXPECT_EQ(core.commands.batchFence, batch);
        stream.Write(MiNoop{});
        EXPECT_EQ(EnsureSpace(core, {.commands = 4}), S_OK);
        EXPECT_EQ(core.commands.batchFence, batch + 1);
    }
    // Goes on until a full batch no longer brings a larger one, which happens at 1 MiB.
    for (uint32_t before = 0; stream.size > before;) {
        before = stream.size;
        FillBatch(0);
        EXPECT_EQ(EnsureSpace(core, {.commands = 4}), S_OK);
    }
    EXPECT_EQ(stream.size, 0x100000u);
}

TEST_F(SUITE(Batches), HaveRoomForAnyNeedThatABufferCanHold) {
    constexpr SpaceNeed kLarge[] = {{.commands = 0xFF000},
                                    {.dynamic = 0xFF000},
                                    {.surfaces = 0xF000},
                                    {.vertices = 0xFF000},
                                    {.kernels = 0x3FF000}};
    for (const SpaceNeed& need : kLarge) {
        EXPECT_EQ(EnsureSpace(core, need), S_OK);
        EXPECT_TRUE(HasRoom(core.commands, need));
    }
    EXPECT_THAT(device.TakeErrors(), IsEmpty());

    constexpr SpaceNeed kTooLarge[] = {{.commands = 0x100000}, {.dynamic = 0x100000}, {.surfaces = 0x400000},
                                       {.vertices = 0x100000}, {.kernels = 0x400000}, {.commands = ~0u},
                                       {.tables = 64}};
    const uint64_t batch = core.commands.batchFence;
    for (const SpaceNeed& need : kTooLarge) {
        EXPECT_EQ(EnsureSpace(core, need), E_OUTOFMEMORY);
        EXPECT_THAT(device.TakeErrors(), ElementsAre(E_OUTOFMEMORY));
    }
    // A refused need reports one error and leaves the open batch as it was.
    EXPECT_EQ(core.commands.batchFence, batch);
}

TEST_F(SUITE(Batches), OpenAnotherWindowWhereTheHeapHasRoom) {
    StateHeap& heap = core.commands.surfaceHeap;
    // Makes the next heap large enough for one window of the greatest size and one of the least
    // behind it; the flush lets the next batch begin with that heap.
    heap.nextSize = heap.limits.maxWindow + heap.limits.leastWindow;
    FlushDevice(core, FlushFlags::EvenEmpty);
    core.marks.stateDirty = 0;
    const uint64_t batch = core.commands.batchFence;
    PromiseAll();
    heap.Take(heap.Room() - 64, 64);
    // The batch goes on in another window: the base has moved off zero, and only state bound to
    // the surface heap has to be set again, less what is remembered.
    EXPECT_EQ(EnsureSpace(core, {.surfaces = 64}), S_OK);
    EXPECT_EQ(core.commands.batchFence, batch);
    EXPECT_NE(heap.base, 0u);
    EXPECT_EQ(core.marks.stateDirty, kSurfaceBoundState & ~kRememberedState);
    EXPECT_EQ(FlushDevice(core), S_OK);
}

TEST_F(SUITE(Batches), StartAfreshAfterAFailedSubmission) {
    MakeResults(3);
    WriteRecords(1, 64);
    core.marks.stateDirty = 0;
    adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_OUTOFMEMORY);
    EXPECT_EQ(FlushDevice(core), E_OUTOFMEMORY);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(E_OUTOFMEMORY));
    EXPECT_EQ(core.marks.stateDirty, kAllState & ~kRememberedState & ~MaskOf(StateGroup::StreamOutput));

    WriteRecords(2, 64);
    // The first three copies went with the refused batch, but written_ had already moved on by 12
    // bytes, so the second record lands in results 3 to 5.
    EXPECT_THAT(Results(), ElementsAre(0, 0, 0, 2, 2, 2));
}

// Modes are written only when they change, so the next batch has to know that the GPU never got them.
TEST_F(SUITE(Batches), SetModesAgainThatARefusedOneHad) {
    const auto bytesForMode = [&] {
        EXPECT_EQ(EnsureSpace(core, {.commands = kModeBytes}), S_OK);
        const uint32_t before = stream.Offset();
        SetSliceHashing(core, TileMode::TileY);
        return stream.Offset() - before;
    };
    EXPECT_NE(bytesForMode(), 0u);
    adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_OUTOFMEMORY);
    EXPECT_EQ(FlushDevice(core), E_OUTOFMEMORY);
    device.TakeErrors();
    EXPECT_NE(bytesForMode(), 0u);
    EXPECT_EQ(FlushDevice(core), S_OK);
    // The accepted batch left the GPU in this mode, so the next one has nothing to write.
    EXPECT_EQ(bytesForMode(), 0u);
}

// Every call fails once while heaps grow, windows move, batches wait for memory and are submitted.
TEST_F(SUITE(Batches), SurviveEachFailingCall) {
    adapter.kernel.SetGpuPace(host::Pace::Late);
    WithEachCallFailing(adapter.kernel, E_OUTOFMEMORY, [&] {
        size_t failures = 0;
        for (uint32_t i = 1; i <= 12; ++i) {
            // Vertices grow from 32 to 384 KiB and kernels from 1 to 12 KiB. A refused request
            // promises nothing, so its round must neither take nor write.
            if (Failed(EnsureSpace(core, {.commands = SizeOf<MiNoop>, .vertices = i << 15, .kernels = i << 10}))) {
                ++failures;
                continue;
            }
            core.commands.vertexRing.Take(i << 15, 64);
            core.commands.instructionHeap.Take(i << 10, 64);
            stream.Write(MiNoop{});
        }
        failures += Failed(FlushDevice(core, FlushFlags::EvenEmpty));
        // Each failure is reported exactly once, and running out of memory doesn't count as losing
        // the device.
        EXPECT_EQ(device.TakeErrors().size(), failures);
        EXPECT_FALSE(core.removed);
    });
}

TEST_F(SUITE(Batches), EndEarlyWhenTheyReferToTooMuchMemory) {
    EXPECT_EQ(EnsureSpace(core, {.commands = 4}), S_OK);
    stream.Write(MiNoop{});
    const uint64_t batch = core.commands.batchFence;
    // From here on the batch counts as referring to too much. The next request must still stay in
    // it, and only the one after ForgetBarriers may begin another.
    core.commands.ReferToNoMore();
    EXPECT_EQ(EnsureSpace(core, {.commands = 4}), S_OK);
    EXPECT_EQ(core.commands.batchFence, batch) << "the first primitive needs it all";
    ForgetBarriers(core);  // as behind the primitive
    EXPECT_EQ(EnsureSpace(core, {.commands = 4}), S_OK);
    EXPECT_EQ(core.commands.batchFence, batch + 1);
}

// The GPU may still run what it was given before.
TEST_F(SUITE(Batches), TakeNothingOnceTheDeviceIsLost) {
    adapter.kernel.SetGpuPace(host::Pace::Late);
    EXPECT_EQ(EnsureSpace(core, {.commands = 1024}), S_OK);
    stream.Write(MiNoop{});
    for (const uint32_t nth : {1, 2})
        adapter.kernel.FailCall(host::KernelCall::SignalSynchronizationObjectFromGpu, nth, E_FAIL);
    EXPECT_EQ(FlushDevice(core), D3DDDIERR_DEVICEREMOVED);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(D3DDDIERR_DEVICEREMOVED));

    // The flush has already reported the loss, so later requests return it without adding an
    // error, and a flush of nothing succeeds.
    for (const SpaceNeed& need : {SpaceNeed{.commands = 4}, SpaceNeed{.surfaces = 64}})
        EXPECT_EQ(EnsureSpace(core, need), D3DDDIERR_DEVICEREMOVED);
    EXPECT_EQ(FlushDevice(core, FlushFlags::EvenEmpty), S_OK);
    EXPECT_THAT(device.TakeErrors(), IsEmpty());
}

TEST_F(SUITE(Batches), AreSubmittedOnlyWithContents) {
    adapter.kernel.KeepSubmissions();
    FlushDevice(core);  // the first one always
    FlushDevice(core);
    // TakeSubmissions empties the list, so each count covers only the flushes since the last one.
    EXPECT_EQ(adapter.kernel.TakeSubmissions().size(), 1u);
    FlushDevice(core, FlushFlags::EvenEmpty);
    EXPECT_EQ(adapter.kernel.TakeSubmissions().size(), 1u);
    PromiseAll();
    stream.Write(MiNoop{});
    FlushDevice(core);
    EXPECT_EQ(adapter.kernel.TakeSubmissions().size(), 1u);
}

}  // namespace
}  // namespace CORE
