/*
 * Checks that a buffer's contents arrive in the right order when the CPU writes them while the GPU
 * lags behind. Most tests alternate between writing the buffer, by maps or by updates, and
 * ReadByGpu, which adds copies of the buffer to the batch; beside that they keep a list of what
 * each copy has to find. Seen then maps the collected copies, compares them as one long string of
 * bytes and starts the collection again at 0. Other tests look at the size of the ring behind a
 * dynamic buffer, at mapped addresses, or at what is left after a kernel call failed.
 */
#include "driver/common/round_up.h"
#include "tests/driver/access/access_fixture.h"

namespace {

using host::Buffer;
using testing::ElementsAre;
using testing::IsEmpty;

constexpr UINT kConstants = D3D10_DDI_BIND_CONSTANT_BUFFER;
constexpr UINT kVertices = D3D10_DDI_BIND_VERTEX_BUFFER;
constexpr UINT kIndices = D3D10_DDI_BIND_INDEX_BUFFER;
constexpr UINT kSampled = D3D10_DDI_BIND_SHADER_RESOURCE;
constexpr UINT kDynamic = D3D10_DDI_USAGE_DYNAMIC;
constexpr auto kDiscard = D3D10_DDI_MAP_WRITE_DISCARD;
constexpr auto kNoOverwrite = D3D10_DDI_MAP_WRITE_NOOVERWRITE;

class BufferAccess : public AccessTest {};
ON_BOTH_FAMILIES(BufferAccess);

// --- dynamic buffers -----------------------------------------------------------------------------------------------

TEST_P(BufferAccess, ADiscardLeavesAloneWhatTheGpuReads) {
    // Flushes follow draws 0, 25 and 50, so the batches hold 1, 25 and 25 draws, and the last 9
    // stay in an open batch until Seen. Discards thus have to respect reads in the same batch as
    // well as in submitted ones. The size must be a multiple of 4 for ReadByGpu.
    constexpr uint32_t kDraws = 60, kDrawsOfABatch = 25, kSize = 700;
    for (const UINT bind : {kConstants, kVertices, kIndices | kSampled, kSampled}) {
        SCOPED_TRACE(testing::Message() << "bound as " << bind);
        const auto buffer = device.Create(Buffer{.size = kSize, .bind = bind, .usage = kDynamic});
        Bytes expected;
        for (uint32_t draw = 0; draw < kDraws; ++draw) {
            const Bytes contents = Pattern(kSize, draw);
            Write(buffer, kDiscard, contents);
            ReadByGpu(buffer, kSize);
            expected = Joined(expected, contents);
            if (draw % kDrawsOfABatch == 0) device.Flush(0, 0);
        }
        EXPECT_EQ(Seen(), expected);
    }
}

TEST_P(BufferAccess, NoOverwriteAddsToTheNewestContents) {
    for (const UINT bind : {kConstants, kVertices, kSampled}) {
        SCOPED_TRACE(testing::Message() << "bound as " << bind);
        const auto buffer = device.Create(Buffer{.size = 256, .bind = bind, .usage = kDynamic});
        const Bytes first = Pattern(128, 1), second = Pattern(128, 2), third = Pattern(128, 3);
        // The first map of a new buffer is no discard, and has to work all the same.
        Write(buffer, kNoOverwrite, first);
        ReadByGpu(buffer, 128);
        Write(buffer, kNoOverwrite, second, 128);
        ReadByGpu(buffer, 256);
        Write(buffer, kDiscard, third);
        // This addition belongs behind the third pattern, in the storage of the latest discard.
        // The copies before must still find the first and second patterns in the old one.
        Write(buffer, kNoOverwrite, second, 128);
        ReadByGpu(buffer, 256);
        EXPECT_EQ(Seen(), Joined(first, first, second, third, second));
    }
}

// Some adapters read constants ahead, so that even additions would disturb them.
TEST_P(BufferAccess, BusyConstantsMoveWhereTheAdapterWantsIt) {
    // The fixture's adapter exists already, so the setting needs an adapter and a device of its
    // own, and the late GPU has to be asked for again.
    AdapterInfo info = host::DefaultAdapterInfo(GetParam());
    info.Set(adapter_info::kMoveBusyConstants);
    host::Adapter moving(info);
    moving.kernel.SetGpuPace(host::Pace::Late);
    host::Device other(moving);
    const auto buffer = other.Create(Buffer{.size = 64, .bind = kConstants, .usage = kDynamic});
    const auto map = [&] { return static_cast<uint32_t*>(other.Map(buffer, kNoOverwrite).pData); };
    uint32_t* const first = map();
    first[0] = 7;
    EXPECT_EQ(map(), first);
    auto& resource = *kin9::ResourceFrom(buffer);
    // Makes the batch use the buffer without any command that reads it. From here on its constants
    // count as busy.
    ReferenceAllocation(kin9::DeviceFrom(other.tables.hDevice), resource.main, false);
    uint32_t* const second = map();
    EXPECT_NE(second, first);
    // Who maps without overwriting relies on the old contents, so the move has to carry them
    // along.
    EXPECT_EQ(second[0], 7u);
    EXPECT_EQ(map(), second) << "once a batch";
}

// Each case puts counts of maps and wraps for this period and the one before into a ring, and lets
// a single discard decide on the capacity.
TEST_P(BufferAccess, RingsFollowTheTrafficOfABatch) {
    constexpr uint32_t k64KiB = 0x10000;
    struct Case {
        uint32_t slot, capacity, wraps, maps, wrapsBefore, mapsBefore;
        uint32_t batches;
        uint32_t wanted;
    };
    // In the first row 48 maps of 256 bytes make 12288 bytes, which becomes the capacity. In the
    // third, 128 maps follow a period of only 32, so 32 * 256 = 8192 is enough. Spread over 3
    // batches, 48 maps are 16 for each, which 4096 bytes hold. A ring of 256 slots is halved after
    // 126 maps in both periods, but not after 127 in one of them. In the last row 21 slots take
    // 1032192 bytes, and a 22nd would exceed 1 MiB.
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
        kin9::DiscardRing& ring = kin9::ResourceFrom(buffer)->ring;
        // The ring takes maps before wraps, the other way round than Case.
        ring = {test.slot, test.capacity, test.capacity, test.maps, test.wraps, test.mapsBefore, test.wrapsBefore};
        // Dates the start of the period back by that many batches, so that the discard below finds
        // it over.
        ring.periodStamp = static_cast<uint32_t>(core.commands.batchFence) - test.batches;
        device.Map(buffer, kDiscard);
        EXPECT_EQ(ring.capacity, test.wanted);
        device.Destroy(buffer);
    }
}

TEST_P(BufferAccess, ARingGrowsForABusyTimeAndShrinksAfterIt) {
    constexpr uint32_t kSize = 1024;
    const auto buffer = device.Create(Buffer{.size = kSize, .bind = kVertices, .usage = kDynamic});
    const kin9::DiscardRing& ring = kin9::ResourceFrom(buffer)->ring;
    const auto run = [&](uint32_t batches, uint32_t draws) {
        Bytes expected;
        for (uint32_t draw = 0; draw < batches * draws; ++draw) {
            const Bytes contents = Pattern(kSize, draw);
            Write(buffer, kDiscard, contents);
            // Four bytes of each draw have to do: 3000 draws of 1024 bytes would not fit into the
            // 1 MiB of seen.
            ReadByGpu(buffer, 4);
            expected.insert(expected.end(), contents.begin(), contents.begin() + 4);
            if (draw % draws == 0) device.Flush(0, 0);
        }
        EXPECT_EQ(Seen(), expected);
        return ring.capacity;
    };
    const uint32_t first = ring.capacity;
    // 3000 discards, up to 300 in a batch. The ring must come to hold at least half of such a
    // batch, 150 slots.
    const uint32_t busy = run(10, 300);
    EXPECT_GE(busy, 150 * kSize);
    // Now every discard has a batch to itself, and the ring must lose more than half of its size,
    // though it may not fall below the one it was created with.
    EXPECT_LT(run(3000, 1), busy / 2);
    EXPECT_GE(ring.capacity, first);
}

// Stands for a dispatch that reads the buffer.
void RecordedRead(kin9::Device& core, D3D10DDI_HRESOURCE to, uint32_t toByte, D3D10DDI_HRESOURCE from) {
    CopyDwordByGpu(core, *kin9::ResourceFrom(to), toByte, *kin9::ResourceFrom(from), 0);
}

// CopyDwordByGpu looks up the buffer's current offset when it runs. A recorded call that runs
// after later discards must therefore still get the offset of the time when it was recorded.
TEST_P(BufferAccess, RecordedDispatchesReadTheContentsOfTheirTime) {
    constexpr uint32_t kDispatches = 200;  // more than the ring has slots
    const auto buffer = device.Create(Buffer{.size = 64, .bind = kConstants, .usage = kDynamic});
    core.recorder = std::make_unique<kin9::CallRecorder>();
    Bytes expected;
    for (uint32_t i = 0; i < kDispatches; ++i) {
        const Bytes contents = Pattern(4, i);
        Write(buffer, kDiscard, contents);
        if (i % 10 == 0) core.recorder->BeginGroup();
        kin9::RecordOrRun<RecordedRead>(core, seen, i * 4, buffer);
        expected = Joined(expected, contents);
    }
    // The recorded calls write to seen directly, past ReadByGpu, so the count that Seen goes by
    // has to be set by hand.
    seenBytes = kDispatches * 4;
    EXPECT_EQ(Seen(), expected);
}

// --- updates -------------------------------------------------------------------------------------------------------

TEST_P(BufferAccess, UpdatesReachOnlyWhatTheGpuReadsLater) {
    constexpr uint32_t kSize = 3000;
    struct Case {
        const char* name;
        UINT bind;
        UINT misc = 0;
    };
    constexpr Case kCases[] = {
        {"constants", kConstants},
        {"vertices", kVertices},
        {"indices that shaders read", kIndices | kSampled},
        {"raw", D3D11_DDI_BIND_UNORDERED_ACCESS, D3D11_DDI_RESOURCE_MISC_BUFFER_ALLOW_RAW_VIEWS},
        {"shared", kVertices, D3D10_DDI_RESOURCE_MISC_SHARED},
    };
    for (const Case& test : kCases) {
        SCOPED_TRACE(test.name);
        Bytes contents = Pattern(kSize, 1), expected;
        const auto buffer = device.Create(Buffer{.size = kSize, .bind = test.bind, .misc = test.misc}, contents.data());
        // Notes the contents at the time of the call, as the lambda refers to the model that the
        // updates below keep up to date.
        const auto read = [&] {
            ReadByGpu(buffer, kSize);
            expected = Joined(expected, contents);
        };
        read();
        for (int i = 0; i < 20; ++i) {
            const Bytes part = Pattern(500, i), whole = Pattern(kSize, i + 50);
            // For buffers a box counts bytes from left to right. The last one ends at 2400, within
            // the 3000. Seeds from 50 on keep the whole updates apart from the parts.
            const D3D10_DDI_BOX box{i * 100, 0, 0, i * 100 + 500, 1, 1};
            device.Update(buffer, part.data(), 0, 0, 0, &box);
            std::ranges::copy(part, contents.begin() + box.left);
            read();
            if (i % 3 == 0) device.Flush(0, 0);
            device.Update(buffer, whole.data());
            contents = whole;
            read();
        }
        EXPECT_EQ(Seen(), expected);
    }
}

TEST_P(BufferAccess, LargeUpdatesArriveWhole) {
    // The buffer has 2.5 MiB and the update 2421440 bytes, more than seen can take, so the result
    // is read by mapping the buffer itself.
    constexpr uint32_t kSize = 5 << 19, kAt = 100'000;
    for (const UINT bind : {kVertices, kSampled}) {
        Bytes contents = Pattern(kSize, 1);
        const Bytes part = Pattern(kSize - 2 * kAt, 2);
        const auto buffer = device.Create(Buffer{.size = kSize, .bind = bind}, contents.data());
        const D3D10_DDI_BOX box{kAt, 0, 0, kSize - kAt, 1, 1};
        // Leaves a read in the open batch, so that the update meets a buffer in use.
        ReadByGpu(buffer, 4);
        device.Update(buffer, part.data(), 0, 0, 0, &box);
        std::ranges::copy(part, contents.begin() + kAt);
        EXPECT_EQ(Mapped(buffer, kSize), contents);
    }
}

TEST_P(BufferAccess, UpdatesComeAfterAClearThatWasPutOff) {
    constexpr std::array<FLOAT, 4> kOne = {1, 1, 1, 1};
    const Bytes contents = Pattern(64, 1);
    const auto buffer = device.Create(Buffer{.size = 64, .bind = kVertices | D3D10_DDI_BIND_RENDER_TARGET});
    const auto view =
        device.Create(host::RenderTargetView{.resource = buffer, .format = DXGI_FORMAT_R32_FLOAT, .count = 16});
    device.ClearRenderTargetView(view, kOne.data());
    // If the clear ran after this, the buffer would hold sixteen times 1.0 instead of the pattern.
    device.Update(buffer, contents.data());
    EXPECT_EQ(Mapped(buffer, 64), contents);
}

// The application promises that nobody reads what it adds, or that it needs nothing of the old contents.
TEST_P(BufferAccess, UpdatesObeyTheirCopyFlags) {
    for (const UINT bind : {kConstants, kVertices}) {
        const Bytes first = Pattern(64, 1), second = Pattern(64, 2);
        const auto buffer = device.Create(Buffer{.size = 128, .bind = bind}, Joined(first, first).data());
        const D3D10_DDI_BOX upper{64, 0, 0, 128, 1, 1};
        ReadByGpu(buffer, 64);
        device.Update(buffer, second.data(), 0, 0, 0, &upper, D3D11_1DDI_COPY_NO_OVERWRITE);
        ReadByGpu(buffer, 128);
        device.Update(buffer, first.data(), 0, 0, 0, &upper, D3D11_1DDI_COPY_DISCARD);
        // Only the updated half is read, because a discard gives up the contents of the other.
        ReadByGpu(buffer, 64, 64);
        // Has to come before Seen, whose map waits for the GPU. For the same reason the count is
        // reset for the next round.
        EXPECT_EQ(core.memory.cpuWaits, 0u);
        EXPECT_EQ(Seen(), Joined(first, first, second, first));
        core.memory.cpuWaits = 0;
    }
}

TEST_P(BufferAccess, UpdatesOfNothingOrFromNowhereChangeNothing) {
    // An empty box is fine and does nothing. The other two overlap the 64 bytes partly, and are
    // refused as a whole rather than cut to fit.
    constexpr D3D10_DDI_BOX kEmpty{8, 0, 0, 8, 1, 1}, kOutside{60, 0, 0, 68, 1, 1}, kBefore{-4, 0, 0, 8, 1, 1};
    const Bytes contents = Pattern(64, 1), other = Pattern(64, 2);
    for (const UINT bind : {kConstants, kVertices, kSampled}) {
        const auto buffer = device.Create(Buffer{.size = 64, .bind = bind}, contents.data());
        device.Update(buffer, other.data(), 0, 0, 0, &kEmpty);
        EXPECT_THAT(device.TakeErrors(), IsEmpty());
        device.Update(buffer, nullptr);
        device.Update(buffer, other.data(), 0, 0, 0, &kOutside);
        device.Update(buffer, other.data(), 0, 0, 0, &kBefore);
        EXPECT_THAT(device.TakeErrors(), ElementsAre(kErrNullArgument, E_INVALIDARG, E_INVALIDARG));
        EXPECT_EQ(Mapped(buffer, 64), contents);
    }
}

// --- failures ------------------------------------------------------------------------------------------------------

TEST_P(BufferAccess, FailedMapsSayWhyAndLeaveTheContents) {
    const Bytes contents = Pattern(3000, 1);
    for (const UINT bind : {kConstants, kSampled}) {
        const auto buffer = device.Create(Buffer{.size = 3000, .bind = bind, .usage = kDynamic});
        Write(buffer, kDiscard, contents);
        // Lets the first kernel call fail, then the second, and so on. CancelFailures returns how
        // many failures are still outstanding: 0 means that the map got as far as the nth call,
        // anything else that it needs fewer calls and all have had their turn.
        for (uint32_t nth = 1, left = 0; left == 0; ++nth) {
            SCOPED_TRACE(testing::Message() << "call " << nth << " fails");
            ReadByGpu(buffer, 4);
            adapter.kernel.FailAnyCall(nth, E_FAIL);
            const auto mapped = device.Map(buffer, kDiscard);
            left = adapter.kernel.CancelFailures();
            EXPECT_EQ(mapped.pData == nullptr, left == 0);
            EXPECT_EQ(device.TakeErrors(), std::vector<HRESULT>(left ? 0 : 1, E_FAIL));
            if (left == 0) {
                // Only after a failure, since a discard that succeeds leaves the contents
                // undefined.
                EXPECT_EQ(Mapped(buffer, 3000), contents);
            }
        }
        // The last map of the loop succeeded and is still open.
        device.Unmap(buffer);
        seenBytes = 0;
    }
}

}  // namespace
