// Buffers that the CPU writes again and again while the GPU still reads what they held.
#include "driver/core/cmdbuf/call_recorder.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/core/resources/cpu_access/busy_resources.h"

namespace CORE {
namespace {

using host::Buffer;

// Checks that writing a dynamic buffer again leaves alone what queued GPU work still has to read.
// The GPU of the base class runs late: a typical test writes through Map, queues copies into seen,
// writes again, and at the end compares what the copies found with what the buffer held when they
// were queued. The later tests look into the DiscardRing behind a buffer, which gives slots to
// successive discards, and at how its capacity follows the traffic.
constexpr auto kDiscard = D3D10_DDI_MAP_WRITE_DISCARD;
constexpr auto kNoOverwrite = D3D10_DDI_MAP_WRITE_NOOVERWRITE;

class SUITE(DynamicBuffers) : public BusyResourceTest {
protected:
    // A failed map ends just this helper, not the test that called it. After a discard, the bytes
    // that are not written here are undefined.
    void Write(D3D10DDI_HRESOURCE buffer, D3D10_DDI_MAP type, const ByteVector& bytes, uint32_t at = 0) {
        const auto mapped = device.Map(buffer, type);
        ASSERT_TRUE(mapped.pData);
        std::ranges::copy(bytes, static_cast<uint8_t*>(mapped.pData) + at);
        device.Unmap(buffer);
    }
};

TEST_F(SUITE(DynamicBuffers), KeepWhatTheGpuReadsWhenTheyAreDiscarded) {
    constexpr uint32_t kDraws = 60, kDrawsOfABatch = 25, kSize = 700;
    for (const UINT bind : {kConstants, kVertices, kIndices | kSampled, kSampled}) {
        SCOPED_TRACE(testing::Message() << "bound as " << bind);
        const auto buffer = device.Create(Buffer{.size = kSize, .bind = bind, .usage = kDynamic});
        ByteVector expected;
        for (uint32_t draw = 0; draw < kDraws; ++draw) {
            const ByteVector contents = Pattern(kSize, draw);
            Write(buffer, kDiscard, contents);
            ReadByGpu(buffer, kSize);
            expected = Joined(expected, contents);
            // Draws 0, 25 and 50 end a batch, and the last nine are still not submitted when Seen
            // reads the result.
            if (draw % kDrawsOfABatch == 0) device.Flush(0, 0);
        }
        EXPECT_EQ(Seen(), expected);
    }
}

TEST_F(SUITE(DynamicBuffers), TakeAdditionsToTheirNewestContents) {
    for (const UINT bind : {kConstants, kVertices, kSampled}) {
        SCOPED_TRACE(testing::Message() << "bound as " << bind);
        const auto buffer = device.Create(Buffer{.size = 256, .bind = bind, .usage = kDynamic});
        const ByteVector first = Pattern(128, 1), second = Pattern(128, 2), third = Pattern(128, 3);
        Write(buffer, kNoOverwrite, first);
        ReadByGpu(buffer, 128);
        Write(buffer, kNoOverwrite, second, 128);
        ReadByGpu(buffer, 256);
        Write(buffer, kDiscard, third);
        // Has to land behind third, in the memory that the discard has just chosen, and not in the
        // older contents that the GPU still reads.
        Write(buffer, kNoOverwrite, second, 128);
        ReadByGpu(buffer, 256);
        EXPECT_EQ(Seen(), Joined(first, first, second, third, second));
    }
}

// Some adapters read constants ahead, so that even additions would disturb them.
TEST_F(SUITE(DynamicBuffers), MoveBusyConstantsWhereTheAdapterWantsIt) {
    OpenedDevice moving(InfoWith(kFamily, {adapter_info::kMoveBusyConstants}));
    const auto buffer = moving.device.Create(Buffer{.size = 64, .bind = kConstants, .usage = kDynamic});
    const auto map = [&] { return static_cast<uint32_t*>(moving.device.Map(buffer, kNoOverwrite).pData); };
    uint32_t* const first = map();
    first[0] = 7;
    EXPECT_EQ(map(), first);
    // Puts the buffer into the current batch as a reader would, which makes it busy.
    ReferenceAllocation(moving.core, ResourceFrom(buffer)->main, false);
    uint32_t* const second = map();
    EXPECT_NE(second, first);
    // An addition promises to keep the rest of the contents, so they have to move along.
    EXPECT_EQ(second[0], 7u);
    EXPECT_EQ(map(), second) << "once a batch";
}

// Stands for a dispatch that reads the buffer.
void RecordedRead(Device& core, D3D10DDI_HRESOURCE to, uint32_t toByte, D3D10DDI_HRESOURCE from) {
    CopyDwordByGpu(core, to, toByte, from, 0);
}

TEST_F(SUITE(DynamicBuffers), ShowRecordedDispatchesTheContentsOfTheirTime) {
    constexpr uint32_t kDispatches = 200;  // more than the ring has slots
    const auto buffer = device.Create(Buffer{.size = 64, .bind = kConstants, .usage = kDynamic});
    // From here on calls can be kept and run later. RecordedRead looks up currentOffset when it
    // runs, so it must then find the offset from the time of the call, or it would read the
    // contents of a later discard.
    core.recorder = std::make_unique<CallRecorder>();
    ByteVector expected;
    for (uint32_t i = 0; i < kDispatches; ++i) {
        const ByteVector contents = Pattern(4, i);
        Write(buffer, kDiscard, contents);
        if (i % 10 == 0) core.recorder->BeginGroup();
        RecordOrRun<RecordedRead>(core, seen, i * 4, buffer);
        expected = Joined(expected, contents);
    }
    // The copies above bypass ReadByGpu, so the count that Seen relies on is set by hand: 200
    // dwords are 800 bytes.
    seenBytes = kDispatches * 4;
    EXPECT_EQ(Seen(), expected);
}

TEST_F(SUITE(DynamicBuffers), KeepTheirContentsWhenAMapFails) {
    const ByteVector contents = Pattern(3000, 1);
    for (const UINT bind : {kConstants, kSampled}) {
        const auto buffer = device.Create(Buffer{.size = 3000, .bind = bind, .usage = kDynamic});
        Write(buffer, kDiscard, contents);
        // Lets the first kernel call of the map fail, then the second, and so on. If left is 0,
        // the failure has struck; otherwise the map got by with fewer than nth calls, and the loop
        // ends.
        for (uint32_t nth = 1, left = 0; left == 0; ++nth) {
            SCOPED_TRACE(testing::Message() << "call " << nth << " fails");
            // Keeps the current contents in use, so that the discard cannot simply write over
            // them.
            ReadByGpu(buffer, 4);
            adapter.kernel.FailAnyCall(nth, E_FAIL);
            const auto mapped = device.Map(buffer, kDiscard);
            left = adapter.kernel.CancelFailures();
            EXPECT_EQ(mapped.pData == nullptr, left == 0);
            EXPECT_EQ(device.TakeErrors(), std::vector<HRESULT>(left ? 0 : 1, E_FAIL));
            if (left == 0) {
                EXPECT_EQ(ReadMapped(device, buffer, {3000}), contents);
            }
        }
        // Belongs to the map of the last round, the one that succeeded.
        device.Unmap(buffer);
        // The reads were never compared, so seen is filled from its start again.
        seenBytes = 0;
    }
}

// --- the ring behind them -------------------------------------------------------------------------------------------

TEST_F(SUITE(DynamicBuffers), HaveRingsThatFollowTheTrafficOfABatch) {
    constexpr uint32_t k64KiB = 0x10000;
    struct Case {
        uint32_t slot, capacity, wraps, maps, wrapsBefore, mapsBefore;
        uint32_t batches;
        uint32_t wanted;
    };
    // In the first row, 48 maps of 256 bytes take 12288 bytes. In the burst row, 8192 bytes hold
    // the 32 maps of the period before, not the 128 of this one. Over 3 batches, 48 maps are 16 a
    // batch, which fit into 4096 bytes. In the last row, 32 slots would exceed 1 MiB, and 21 are
    // the most that fit.
    constexpr Case kCases[] = {
        {256, 4096, 3, 48, 2, 32, 1, 12288},
        {256, 4096, 2, 32, 1, 16, 1, 8192},
        {256, 4096, 8, 128, 2, 32, 1, 8192},  // a burst
        {256, 4096, 3, 48, 0, 0, 1, 4096},
        {256, 4096, 4, 64, 1, 16, 1, 4096},
        {256, 4096, 1, 16, 1, 16, 1, 4096},
        {256, 4096, 3, 48, 2, 32, 3, 4096},
        {256, k64KiB, 0, 126, 0, 126, 1, k64KiB / 2},
        {256, k64KiB, 0, 126, 0, 127, 1, k64KiB},
        {256, k64KiB, 1, 256, 0, 10, 20, k64KiB / 2},
        {16384, k64KiB, 0, 1, 0, 1, 1, k64KiB},        // few slots
        {49152, 786432, 2, 32, 2, 32, 1, 21 * 49152},  // no more than 1 MiB
    };
    for (const Case& test : kCases) {
        SCOPED_TRACE(testing::Message() << "case " << &test - kCases);
        const auto buffer = device.Create(Buffer{.size = test.slot, .bind = kConstants, .usage = kDynamic});
        DiscardRing& ring = ResourceFrom(buffer)->ring;
        // Gives the ring an invented history, so that a single discard has to decide on its size.
        ring = {test.slot, test.capacity, test.capacity, test.maps, test.wraps, test.mapsBefore, test.wrapsBefore};
        // Lets the period begin the given number of batches ago.
        ring.periodStamp = static_cast<uint32_t>(core.commands.batchFence) - test.batches;
        device.Map(buffer, kDiscard);
        EXPECT_EQ(ring.capacity, test.wanted);
        device.Destroy(buffer);
    }
}

TEST_F(SUITE(DynamicBuffers), HaveRingsThatGrowForABusyTimeAndShrinkAfterIt) {
    constexpr uint32_t kSize = 1024;
    const auto buffer = device.Create(Buffer{.size = kSize, .bind = kSampled, .usage = kDynamic});
    const DiscardRing& ring = ResourceFrom(buffer)->ring;
    // Discards batches * draws times and flushes once in every draws turns. One dword of each
    // contents is read, since 3000 whole ones of 1 KiB would not fit into the 1 MiB of seen.
    const auto run = [&](uint32_t batches, uint32_t draws) {
        ByteVector expected;
        for (uint32_t draw = 0; draw < batches * draws; ++draw) {
            const ByteVector contents = Pattern(kSize, draw);
            Write(buffer, kDiscard, contents);
            ReadByGpu(buffer, 4);
            expected.insert(expected.end(), contents.begin(), contents.begin() + 4);
            if (draw % draws == 0) device.Flush(0, 0);
        }
        EXPECT_EQ(Seen(), expected);
        return ring.capacity;
    };
    const uint32_t first = ring.capacity;
    const uint32_t busy = run(10, 300);
    EXPECT_GE(busy, 150 * kSize);
    EXPECT_LT(run(3000, 1), busy / 2);
    EXPECT_GE(ring.capacity, first);
}

// Some adapters want nothing else to stay mapped.
TEST_F(SUITE(DynamicBuffers), TakeNoFreshMemoryWhileTheyHaveSlots) {
    OpenedDevice strict(InfoWith(kFamily, {adapter_info::kNeverKeepMapped}));
    const auto buffer = strict.device.Create(Buffer{.size = 64, .bind = kSampled, .usage = kDynamic});
    const DiscardRing& ring = ResourceFrom(buffer)->ring;
    // Nothing is queued here, so the flush has to be told to end an empty batch as well.
    for (uint32_t batch = 0; batch < 4; ++batch, FlushDevice(strict.core, FlushFlags::EvenEmpty)) {
        for (uint32_t discard = 0; discard < 3; ++discard) {
            strict.device.Map(buffer, kDiscard);
            strict.device.Unmap(buffer);
        }
    }
    // Four batches of 3 discards took 12 slots in a row: none was used twice, although the ring
    // did not grow.
    EXPECT_EQ(ring.nextOffset, 12 * ring.slotSize);
    EXPECT_EQ(ring.capacity, kPage);
}

// Others than this driver know a buffer by its memory alone.
TEST_F(SUITE(DynamicBuffers), BeginWithTheirMemoryWhereVideoIsDecoded) {
    const auto buffer = device.Create(Buffer{.size = 64, .bind = D3D11_DDI_BIND_DECODER, .usage = kDynamic});
    for (uint32_t picture = 0; picture < 3; ++picture) Write(buffer, kDiscard, Pattern(64, picture));
    // Whoever starts at the beginning of the memory would miss contents that lie in a later slot.
    EXPECT_EQ(ResourceFrom(buffer)->currentOffset, 0u);
}

}  // namespace
}  // namespace CORE
