// GPU memory of a device: where it lies, who may use it when, and what happens when there is too little.
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/batch_memory.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/memory/offers.h"
#include "driver/core/resources/resource.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/core/core_test.h"
#include "tests/resource_flags.h"

#include <array>
#include <chrono>
#include <functional>
#include <future>
#include <utility>

namespace CORE {
namespace {

// The tests allocate memory, let batches use it, and check where it lies, when the CPU waits for
// it and when it really goes. WriteByGpu only records a write in the open batch, Submit sends the
// batch off, and the simulated GPU lags behind until RunGpu, Finish or a wait lets it catch up.
// Shortage is made by FailCall, which lets a kernel call fail, counted from the next one of its
// kind. What the driver gave back is read from the holdings of the simulated kernel, and what it
// may evict from isResident.
class SUITE(GpuMemory) : public CoreTest {
protected:
    // With a GPU that lags, submitted work is still pending when the test goes on. Otherwise the
    // tests of waiting and reuse would find idle memory.
    SUITE(GpuMemory)() { adapter.kernel.SetGpuPace(host::Pace::Late); }

    // The value is in memory only after the batch has been submitted and has run, so a test that
    // reads it needs a lock that waits, or RunGpu.
    void WriteByGpu(GpuAllocation& allocation, uint32_t value) {
        PromiseAll();
        EmitImmediateWrite(core, allocation, 0, value);
    }
    // Empty batches are sent as well, since several tests submit just to let one more batch pass.
    void Submit() { EXPECT_EQ(FlushCommandBuffer(core, FlushFlags::EvenEmpty), S_OK); }
};

// --- creation ------------------------------------------------------------------------------------------------------

TEST_F(SUITE(GpuMemory), LiesWhereCommandsCanNameIt) {
    // One allocation: the size asked for, the size expected after rounding, and the range of
    // addresses it has to fall into.
    struct Case {
        AllocationKind kind;
        uint64_t size, allocated;
        uint64_t base, first, end;  // what commands count from, and where the memory may lie
    };
    constexpr uint64_t k4GiB = uint64_t{1} << 32;
    // Sizes round up to pages of 4 KiB, and the blob of 0x10001 bytes to 64 KiB units. The kernel
    // of 0xE01 bytes would fit into one page but gets two, so kernels are given room beyond their
    // own size.
    constexpr Case kCases[] = {
        {AllocationKind::DynamicHeap, 1, 0x1000, 0, k4GiB, 2 * k4GiB},
        {AllocationKind::ShaderKernel, 1, 0x1000, k4GiB, k4GiB + 0x800000, 2 * k4GiB},
        {AllocationKind::ShaderKernel, 0xE01, 0x2000, k4GiB, k4GiB + 0x800000, 2 * k4GiB},
        {AllocationKind::Scratch, 0x1000, 0x1000, 2 * k4GiB, 2 * k4GiB, 3 * k4GiB},
        {AllocationKind::DataBlob, 0x1001, 0x2000, 0, 4 * k4GiB, uint64_t{1} << 47},
        {AllocationKind::DataBlob, 0x10001, 0x20000, 0, 4 * k4GiB, uint64_t{1} << 47},
    };
    for (const Case& expected : kCases) {
        SCOPED_TRACE(testing::Message() << static_cast<int>(expected.kind) << " of " << expected.size);
        const GpuAllocation memory = Allocate(expected.size, nullptr, expected.kind);
        EXPECT_EQ(memory.allocationSize, expected.allocated);
        EXPECT_GE(memory.gpuAddress, expected.first);
        EXPECT_LE(memory.gpuAddress + memory.allocationSize, expected.end);
        // Commands hold the distance from a base. A kernel at 4 GiB + 0x800000 with its base at 4
        // GiB is named as 0x800000, and byte 8 of it as 0x800008.
        EXPECT_EQ(AddressOf(memory, 8), memory.gpuAddress - expected.base + 8);
    }
    // Nothing is allocated for a size of zero; the result is an empty allocation.
    EXPECT_FALSE(Allocate(0));
}

// Some adapters see memory where the CPU does.
TEST_F(SUITE(GpuMemory), MayLieAtItsCpuAddress) {
    // Needs a device of its own, opened on an adapter whose information differs from that of the
    // fixture.
    OpenedDevice sharing(InfoWith(kFamily, {adapter_info::kCpuAddressesForGpu}));
    for (const MemorySource source : {MemorySource::KernelDriver, MemorySource::SystemMemory}) {
        GpuAllocation memory;
        ASSERT_EQ(CreateInternalAllocation(sharing.core, AllocationKind::ShaderKernel, 4096, memory, nullptr, source),
                  S_OK);
        // Even a shader kernel, which counts from 4 GiB on other adapters, is named by its full
        // address here.
        EXPECT_EQ(AddressOf(memory), reinterpret_cast<uintptr_t>(memory.cpuAddress));
        sharing.PromiseAll();
        EmitImmediateWrite(sharing.core, memory, 8, 5);
        EXPECT_EQ(LockAllocationForCpu(sharing.core, LockFlags::Read, memory), S_OK);
        // The lock waits for the write. The lowest byte of a value comes first in memory, so it is
        // byte 8 that holds the 5.
        EXPECT_EQ(memory.cpuAddress[8], std::byte{5});
    }
}

TEST_F(SUITE(GpuMemory), LeavesNothingBehindWhenACallFails) {
    // Creation with contents has to fill the memory too, so there are more steps at which a call
    // can fail.
    const std::vector<char> data(10000, 'x');
    const host::Holdings before = device.kernel.Held();
    WithEachCallFailing(adapter.kernel, E_OUTOFMEMORY, [&] {
        GpuAllocation memory;
        const HRESULT hr = CreateInternalAllocation(core, AllocationKind::DataBlob, data.size(), memory, data.data());
        EXPECT_EQ(static_cast<bool>(memory), hr == S_OK);
        // When the failure did not hit this creation, the memory is rightly held and there is
        // nothing to compare.
        if (hr == S_OK) return;
        EXPECT_EQ(hr, E_OUTOFMEMORY);
        // The allocation is still in scope, so whatever was acquired before the failing call must
        // have been given back by the creation itself.
        EXPECT_EQ(device.kernel.Held(), before);
    });
}

// --- use -----------------------------------------------------------------------------------------------------------

TEST_F(SUITE(GpuMemory), LocksWaitForTheGpuOnlyWhereTheyMust) {
    enum class Use { None, Read, Write };
    // How the GPU uses the memory, how the CPU then locks it, and how often that may make the CPU
    // wait.
    struct Case {
        Use use;
        LockFlags flags;
        HRESULT result;
        uint32_t waits;
    };
    constexpr LockFlags kWriteWithoutWaiting{0x16};
    // Two readers never wait for each other; a reader and a writer do. A lock that must not wait
    // reports D3DDDIERR_WASSTILLDRAWING instead, and an unsynchronised one succeeds at once,
    // leaving the order to the caller.
    constexpr Case kCases[] = {
        {Use::None, LockFlags::Write, S_OK, 0},
        {Use::Read, LockFlags::Read, S_OK, 0},
        {Use::Read, LockFlags::Write, S_OK, 1},
        {Use::Read, kWriteWithoutWaiting, D3DDDIERR_WASSTILLDRAWING, 0},
        {Use::Write, LockFlags::Read, S_OK, 1},
        {Use::Write, LockFlags::ReadWithoutWaiting, D3DDDIERR_WASSTILLDRAWING, 0},
        {Use::Write, LockFlags::WriteUnsynchronised, S_OK, 0},
    };
    // Where the use is still in the open batch, the lock has to submit that batch before it can
    // wait, or it would wait for work the GPU never gets.
    for (const bool submitted : {false, true}) {
        for (const Case& expected : kCases) {
            SCOPED_TRACE(testing::Message() << (submitted ? "submitted use " : "use ") << static_cast<int>(expected.use)
                                            << ", lock 0x" << std::hex << static_cast<int>(expected.flags));
            GpuAllocation memory = Allocate(4096);
            if (expected.use == Use::Write) WriteByGpu(memory, 7);
            if (expected.use == Use::Read) {
                PromiseAll();
                ReferenceAllocation(core, memory, false);
                EmitBarrier(core, Barrier::CsStall);
            }
            if (submitted) Submit();
            // Taken after the submission, so that only waits of the lock itself are counted.
            const uint32_t before = core.memory.cpuWaits;
            EXPECT_EQ(LockAllocationForCpu(core, expected.flags, memory), expected.result);
            EXPECT_EQ(core.memory.cpuWaits - before, expected.waits);
            // Only a lock that waited can promise that the GPU's value has arrived.
            if (expected.use == Use::Write && expected.waits) {
                EXPECT_EQ(ValueIn(memory), 7u);
            }
        }
    }
}

TEST_F(SUITE(GpuMemory), IsNotReusedWhileTheGpuMayUseIt) {
    GpuAllocation memory = Allocate(4096);
    const D3DKMT_HANDLE first = memory.hAllocation;
    EXPECT_EQ(LockAllocationForCpu(core, LockFlags::Write, memory), S_OK);
    WriteByGpu(memory, 1);
    // The write of 1 is still in the open batch, so the allocation must get other memory.
    EXPECT_EQ(RenameAllocation(core, memory), S_OK);
    EXPECT_NE(memory.hAllocation, first);
    Submit();
    WriteByGpu(memory, 2);
    // By now the first memory is submitted but not finished, and the second is in the open batch.
    // Neither may be handed out.
    EXPECT_EQ(RenameAllocation(core, memory), S_OK);
    EXPECT_NE(memory.hAllocation, first);

    // This completes the batch that wrote the first memory. The second one is still in a batch
    // that was never submitted, so the first is the one to be reused.
    device.kernel.RunGpu();
    GpuAllocation old;
    const host::Holdings before = device.kernel.Held();
    EXPECT_EQ(RenameAllocation(core, memory, &old), S_OK);
    EXPECT_EQ(memory.hAllocation, first);
    // Renaming does not clear the memory: the 1 from its former use is still there.
    EXPECT_EQ(ValueIn(memory), 1u);
    // The caller asked for the replaced memory, so it is handed over instead of being kept for
    // reuse.
    EXPECT_TRUE(old);
    EXPECT_EQ(device.kernel.Held(), before) << "nothing was allocated or locked";
}

// What is only treated as a primary is none for the kernel driver.
TEST_F(SUITE(GpuMemory), IsNamedWhenItIsPrimaryAndABatchWritesIt) {
    adapter.kernel.KeepSubmissions();
    std::vector<D3DKMT_HANDLE> handles, named;
    // Number 0 is merely treated as a primary and must not be named. The other 19 have a primary
    // description and are expected in the order in which they are written.
    for (uint32_t i = 0; i < 20; ++i) {
        host::Texture kind{.bind = kTarget | kShown, .misc = kResourceMiscTreatedAsPrimary};
        if (i > 0) kind.primary = DXGI_DDI_PRIMARY_DESC{};
        GpuAllocation& memory = ResourceFrom(device.Create(kind))->main;
        if (i > 0) handles.push_back(memory.hAllocation);
        EXPECT_EQ(EnsureSpace(core, {}), S_OK);
        WriteByGpu(memory, 1);
    }
    device.Finish();
    for (const host::Submission& batch : adapter.kernel.TakeSubmissions())
        named.insert(named.end(), batch.writtenPrimaries.begin(), batch.writtenPrimaries.end());
    // Names are gathered over all batches, so this also fails when one is missing, named twice or
    // out of order.
    EXPECT_EQ(named, handles);
}

// --- release -------------------------------------------------------------------------------------------------------

TEST_F(SUITE(GpuMemory), OutlivesTheBatchThatWritesIt) {
    for (const MemorySource source : {MemorySource::KernelDriver, MemorySource::SystemMemory}) {
        for (const bool submitted : {false, true}) {
            GpuAllocation memory;
            ASSERT_EQ(CreateInternalAllocation(core, AllocationKind::DataBlob, 4096, memory, nullptr, source), S_OK);
            WriteByGpu(memory, 1);
            if (submitted) Submit();
            // The batch still refers to the memory, submitted or not. It runs in Finish at the
            // latest, and its write must find the memory in place.
            DestroyAllocation(memory);
            device.Finish();
        }
    }
}

TEST_F(SUITE(GpuMemory), WaitsToBeReleasedWithinABudget) {
    // 60 MiB: one such release fits into the budget, two together do not.
    constexpr uint64_t kMuch = 60 << 20;
    const size_t before = device.kernel.Held().allocations;
    // Returns how many allocations more than at the start are still held after this release.
    const auto release = [&](bool inBatch) {
        GpuAllocation memory = Allocate(kMuch);
        if (inBatch) ReferenceAllocation(core, memory, false);
        DestroyAllocation(memory);
        return device.kernel.Held().allocations - before;
    };
    // The first release waits. The second would bring 120 MiB to wait, so one of them goes. The
    // third is used by the open batch and waits regardless of the budget, which makes two.
    EXPECT_EQ(release(false), 1u);
    EXPECT_EQ(release(false), 1u) << "beyond the budget";
    EXPECT_EQ(release(true), 2u) << "what the batch uses always waits";
}

// Batches end when that much is released in them, which is of no use unless it goes after them.
TEST_F(SUITE(GpuMemory), GoesAtOnceBeyondTheBudget) {
    // Twice as many allocations of 1 MiB as the budget has room for.
    constexpr uint64_t kSize = 1 << 20, kCount = 2 * DeferredReleases::kBudget / kSize;
    constexpr size_t kOfBatches = 16;  // what two more batches may need themselves
    const size_t before = device.kernel.Held().allocations;
    // The allocation dies at the end of the statement, so each is released while the open batch
    // still refers to it.
    for (uint64_t i = 0; i < kCount; ++i)
        ReferenceAllocation(core, *std::make_unique<GpuAllocation>(Allocate(kSize)), false);
    Submit();
    device.kernel.RunGpu();
    // The first batch is finished by now, so what it used may go. This second submission gives the
    // driver the occasion, and at most the budget may be left over.
    Submit();
    EXPECT_LE(device.kernel.Held().allocations, before + DeferredReleases::kBudget / kSize + kOfBatches);
}

// No submission takes long because a level's shaders went at once.
TEST_F(SUITE(GpuMemory), GoesLittleByLittle) {
    constexpr size_t kReleased = 1000, kMostAtOnce = 50, kMostBatches = 200;
    // One step of the measurement: a batch is sent, the GPU finishes it, and what is still held is
    // counted.
    const auto heldAfterBatch = [&] {
        Submit();
        device.kernel.RunGpu();
        return device.kernel.Held().allocations;
    };
    const size_t before = heldAfterBatch();
    {
        // The vector releases all 1000 allocations at once when the block ends.
        std::vector<GpuAllocation> released;
        while (released.size() < kReleased) released.push_back(Allocate(4096));
    }
    size_t held = device.kernel.Held().allocations;
    // Together they are about 4 MiB, which is within the budget, so none has gone yet.
    EXPECT_EQ(held, before + kReleased);
    // At 50 per batch, 1000 releases need at least 20 batches. The limit of 200 ends the loop if
    // nothing moves, and the last check then fails.
    for (size_t batches = 0; held > before && batches < kMostBatches; ++batches) {
        const size_t left = heldAfterBatch();
        // Written as a sum, since the difference of unsigned numbers would wrap if more were held
        // than before.
        EXPECT_LE(held, left + kMostAtOnce);
        held = left;
    }
    EXPECT_EQ(held, before);
}

// What is kept for later belongs to whoever needs memory now.
TEST_F(SUITE(GpuMemory), GoesWhenTheSystemTrims) {
    const size_t before = device.kernel.Held().allocations;
    for (const UINT kind : {kTrimPeriodic, kTrimToBudget}) {
        // The allocation is released at the end of this statement and would wait for later
        // batches; the trim below has to let it go now.
        EXPECT_TRUE(Allocate(4096));
        EXPECT_EQ(device.dxgi.TrimResidencySet({.TrimFlags = kind, .NumBytesToTrim = 1}), S_OK);
        EXPECT_EQ(device.kernel.Held().allocations, before);
    }
}

// --- too little ----------------------------------------------------------------------------------------------------

TEST_F(SUITE(GpuMemory), ComesFromWhatWaitsToBeReleased) {
    // Leaves behind a released allocation that the open batch still writes.
    const auto release = [&] {
        GpuAllocation released = Allocate(4096);
        WriteByGpu(released, 1);
    };
    // The batch that uses the released memory either never reaches the GPU or is on its way there.
    // In both cases the memory has to become available.
    for (const HRESULT submission : {E_OUTOFMEMORY, S_OK}) {
        release();
        if (Failed(submission)) adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, submission);
        EXPECT_EQ(FlushCommandBuffer(core), submission);
        const host::Holdings before = device.kernel.Held();
        // The first attempt fails, so the driver must let go of what waits and try again.
        adapter.kernel.FailCall(host::KernelCall::Allocate, 1, D3DERR_OUTOFVIDEOMEMORY);
        EXPECT_TRUE(Allocate(4096));
        // One allocation went and one came, so no more are held than before.
        EXPECT_LE(device.kernel.Held().allocations, before.allocations);
    }
    // So do the CPU's addresses for it.
    GpuAllocation memory = Allocate(4096);
    release();
    Submit();
    // Here the shortage is one of CPU addresses: the lock, too, has to free what waits and repeat
    // its call.
    adapter.kernel.FailCall(host::KernelCall::Lock2, 1, E_OUTOFMEMORY);
    EXPECT_EQ(LockAllocationForCpu(core, LockFlags::Write, memory), S_OK);

    // What is released already, the kernel driver keeps for batches on their way.
    EXPECT_TRUE(core.memory.releases.IsEmpty());
    WriteByGpu(memory, 1);
    Submit();
    adapter.kernel.FailCall(host::KernelCall::Allocate, 1, E_OUTOFMEMORY);
    EXPECT_TRUE(Allocate(4096));
}

// The kernel driver has two codes for having none left.
TEST_F(SUITE(GpuMemory), TakesMemoryFromWhatTheBatchDoesNotUse) {
    for (const HRESULT noneLeft : {E_OUTOFMEMORY, D3DERR_OUTOFVIDEOMEMORY}) {
        std::array<GpuAllocation, 3> memory = {Allocate(4096), Allocate(4096), Allocate(4096)};
        // Each gets a batch of its own, which gives them an order of last use: memory[0] is the
        // oldest.
        for (GpuAllocation& one : memory) {
            WriteByGpu(one, 1);
            Submit();
        }
        // The oldest would be the first to go, but the open batch needs it now, so it must stay.
        ReferenceAllocation(core, memory[0], false);

        GpuAllocation more = Allocate(8 << 20);  // more than all the rest together
        // The failure comes when the batch first uses the new memory, not when it is allocated.
        adapter.kernel.FailCall(host::KernelCall::MakeResident, 1, noneLeft);
        WriteByGpu(more, 2);
        EXPECT_TRUE(memory[0].isResident);
        EXPECT_FALSE(memory[1].isResident);
        EXPECT_FALSE(memory[2].isResident);
        EXPECT_TRUE(more.isResident);
        // Memory that was evicted comes back when a batch uses it again, and can then be written
        // and read as before.
        WriteByGpu(memory[1], 3);
        EXPECT_EQ(LockAllocationForCpu(core, LockFlags::Read, memory[1]), S_OK);
        EXPECT_EQ(ValueIn(memory[1]), 3u);
        Submit();
    }
}

// The kernel driver may give the memory that one made room with to somebody else.
TEST_F(SUITE(GpuMemory), IsAskedForAgainWhileThereIsSomeToTake) {
    std::array<GpuAllocation, 3> memory = {Allocate(4096), Allocate(4096), Allocate(4096)};
    for (GpuAllocation& one : memory) {
        WriteByGpu(one, 1);
        Submit();
    }
    GpuAllocation more = Allocate(4096);
    // Requests 1 and 2 fail, so the driver evicts memory[0], asks, evicts memory[1] and asks a
    // third time. That succeeds, and memory[2] is left alone.
    for (const uint32_t request : {1, 2})
        adapter.kernel.FailCall(host::KernelCall::MakeResident, request, E_OUTOFMEMORY);
    WriteByGpu(more, 2);
    EXPECT_THAT(device.TakeErrors(), testing::IsEmpty());
    EXPECT_FALSE(memory[1].isResident);
    EXPECT_TRUE(memory[2].isResident);
    EXPECT_TRUE(more.isResident);
}

// Whoever frees some may have to wait for the GPU: the system on a thread of its own, or a draw that lacks memory.
// Meanwhile others draw, create and release.
TEST_F(SUITE(GpuMemory), KeepsOneThreadWaitingAlone) {
    // These are static because the callback is a plain function pointer, so its lambda cannot
    // capture anything.
    static std::function<void()> meanwhile;
    static std::future<void> others;
    static decltype(D3DDDI_DEVICECALLBACKS::pfnWaitForSynchronizationObjectFromCpuCb) wait;
    wait = std::exchange(
        core.runtime.kernel.pfnWaitForSynchronizationObjectFromCpuCb,
        [](RuntimeHandle hDevice, const D3DDDICB_WAITFORSYNCHRONIZATIONOBJECTFROMCPU* arguments) DDI_CALL {
            // Runs the other work on a second thread at the very moment when this one is about to
            // wait. If a lock were held across the wait, that work could not finish; the time
            // limit turns the deadlock into a failure.
            others = std::async(std::launch::async, meanwhile);
            EXPECT_EQ(others.wait_for(std::chrono::minutes(1)), std::future_status::ready) << "they are locked out";
            return wait(hDevice, arguments);
        });
    GpuAllocation memory = Allocate(4096), more = Allocate(4096), drawnMeanwhile = Allocate(4096);
    // Puts memory into an older batch than more, so memory is the first candidate for eviction,
    // and the GPU has not finished with it.
    const auto useLongAgo = [&] {
        for (uint32_t batch = 0; batch < 2; ++batch) {
            WriteByGpu(batch ? more : memory, 1);
            Submit();
        }
    };

    useLongAgo();
    // First case: the system trims, and another thread draws.
    meanwhile = [&] { WriteByGpu(drawnMeanwhile, 7); };
    EXPECT_EQ(device.dxgi.TrimResidencySet({.TrimFlags = kTrimToBudget, .NumBytesToTrim = 1}), S_OK);
    EXPECT_FALSE(memory.isResident);
    EXPECT_TRUE(IsInBatch(core, drawnMeanwhile));

    // Second case: a draw lacks memory and has to evict, and another thread allocates and
    // releases.
    useLongAgo();
    meanwhile = [&] { EXPECT_TRUE(Allocate(4096)); };
    GpuAllocation another = Allocate(4096);
    adapter.kernel.FailCall(host::KernelCall::MakeResident, 1, E_OUTOFMEMORY);
    WriteByGpu(another, 1);
    EXPECT_TRUE(another.isResident);

    // Third case: a creation lacks memory and has to wait for released memory that the GPU still
    // uses, and another thread creates a query as well.
    useLongAgo();
    memory = {};
    const D3D10DDIARG_CREATEQUERY query{D3D10DDI_QUERY_OCCLUSION};
    meanwhile = [&] { EXPECT_TRUE(device.Create(query).pDrvPrivate); };
    adapter.kernel.FailCall(host::KernelCall::Allocate, 1, E_OUTOFMEMORY);
    EXPECT_TRUE(device.Create(query).pDrvPrivate);
    // The work refers to locals of this test, so the callback must be back in place before they
    // are gone; closing the device may wait again.
    core.runtime.kernel.pfnWaitForSynchronizationObjectFromCpuCb = wait;
}

// Then what was used after it goes, for the system and for a draw that lacks memory.
TEST_F(SUITE(GpuMemory), MayBeKeptByTheKernelDriver) {
    static D3DKMT_HANDLE kept;
    // Refuses to evict the one allocation in kept and accepts any other, without asking the
    // simulated kernel.
    core.runtime.kernel.pfnEvictCb = [](RuntimeHandle, D3DDDICB_EVICT* arguments)
                                         DDI_CALL { return *arguments->AllocationList == kept ? E_INVALIDARG : S_OK; };
    for (const bool isForDraw : {false, true}) {
        std::array<GpuAllocation, 2> memory = {Allocate(4096), Allocate(4096)};
        for (GpuAllocation& one : memory) WriteByGpu(one, 1);
        // The first submission sends both writes, the second an empty batch, so that neither
        // allocation belongs to the latest one.
        for (int batch = 0; batch < 2; ++batch) Submit();
        kept = memory[0].hAllocation;
        if (isForDraw) {
            GpuAllocation more = Allocate(4096);
            adapter.kernel.FailCall(host::KernelCall::MakeResident, 1, E_OUTOFMEMORY);
            WriteByGpu(more, 1);
        } else {
            EXPECT_EQ(device.dxgi.TrimResidencySet({.TrimFlags = kTrimToBudget, .NumBytesToTrim = 4096}), S_OK);
        }
        // The refused allocation must go on counting as resident, since it still is, and the next
        // candidate is taken in its place.
        EXPECT_TRUE(memory[0].isResident);
        EXPECT_FALSE(memory[1].isResident);
    }

    GpuAllocation memory = Allocate(4096);
    WriteByGpu(memory, 1);
    Submit();
    device.kernel.RunGpu();
    // Now the command memory of a batch is what cannot be evicted.
    kept = core.commands.batches->sets.front()->commands.hAllocation;
    // The first trim starts a period and the second evicts what was not used during it. One
    // refusal must not end that search before it gets to memory.
    for (const UINT kind : {kTrimRestartPeriodic, kTrimPeriodic})
        EXPECT_EQ(device.dxgi.TrimResidencySet({.TrimFlags = kind}), S_OK);
    EXPECT_FALSE(memory.isResident);
}

// While one thread sets the priority of a buffer, another one discards its contents.
TEST_F(SUITE(GpuMemory), MayBeReplacedWhileItGetsAPriority) {
    static std::function<void()> meanwhile;
    const auto buffer = device.Create(
        host::Buffer{.size = 4096, .bind = D3D10_DDI_BIND_VERTEX_BUFFER, .usage = D3D10_DDI_USAGE_DYNAMIC});
    GpuAllocation& memory = ResourceFrom(buffer)->main;
    // With the GPU still using it, a discard has to replace the memory instead of handing out the
    // same again.
    WriteByGpu(memory, 1);
    meanwhile = [&] { EXPECT_EQ(RenameAllocation(core, memory), S_OK); };
    // Plays the other thread: the contents are discarded during the call, and the kernel driver
    // then rejects the handle, which is no longer the buffer's.
    core.runtime.kernel.pfnSetPriorityCb = [](RuntimeHandle, const D3DDDICB_SETPRIORITY*) DDI_CALL {
        meanwhile();
        return E_INVALIDARG;
    };
    // The priority was meant for memory that has been replaced meanwhile, so the application gets
    // no error.
    EXPECT_EQ(device.dxgi.SetResourcePriority({.hResource = buffer}), S_OK);
}

TEST_F(SUITE(GpuMemory), LosesTheDeviceWhenThereIsNoneLeft) {
    GpuAllocation memory = Allocate(4096);
    adapter.kernel.FailCall(host::KernelCall::MakeResident, 1, E_OUTOFMEMORY);
    // No other allocation of the test can make room, so the second attempt is the last. The
    // recording call cannot return an error, hence the loss of the device is reported.
    adapter.kernel.FailCall(host::KernelCall::MakeResident, 2, E_OUTOFMEMORY);
    WriteByGpu(memory, 1);
    EXPECT_THAT(device.TakeErrors(), testing::ElementsAre(D3DDDIERR_DEVICEREMOVED));
}

TEST_F(SUITE(GpuMemory), IsOfferedOnceItsBatchIsSubmitted) {
    constexpr uint8_t kLow = 1;
    GpuAllocation offered = Allocate(4096), kept = Allocate(4096);
    for (GpuAllocation* memory : {&offered, &kept}) {
        WriteByGpu(*memory, 1);
        // The open batch still writes the memory, so the offer is accepted but put off, and the
        // memory stays resident.
        EXPECT_EQ(OfferAllocation(core, *memory, kLow, 0), S_OK);
        EXPECT_TRUE(memory->isResident);
    }
    // Cancelling succeeds while the offer waits. The second time there is none left to cancel.
    EXPECT_TRUE(CancelWaitingOffer(kept));
    EXPECT_FALSE(CancelWaitingOffer(kept));
    Submit();
    // The submission carries out the offer that was still waiting; the cancelled one leaves no
    // trace.
    EXPECT_TRUE(offered.IsAlone()) << "nobody may evict it";
    EXPECT_FALSE(kept.IsAlone());
}

}  // namespace
}  // namespace CORE
