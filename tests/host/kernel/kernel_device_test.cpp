/*
 * Plays a display driver against the host's kernel driver, through its callback tables. The usual
 * path is that Allocate gives memory a GPU address and a CPU pointer, MakeResident lets the GPU
 * use it, WaitForPaging makes the context wait for that, and SubmitStore queues a write. Signal
 * then marks a point behind the write, and WaitOnCpu or RunGpu lets late work run. With a pace of
 * Late the work stays queued, so that a test can look at memory and fence in between. Errors that
 * the kernel driver reports are caught by ExpectFaults and compared by their text.
 */
#include "host/kernel/kernel_device.h"

#include "companions/surface_layout.h"
#include "host/kernel/default_adapter.h"
#include "tests/faults.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <cstring>
#include <optional>
#include <vector>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The range in which Allocate and the tile test ask for GPU addresses. Both ends lie above 32
// bits, so an address that lost its upper half would fall outside.
constexpr uint64_t kLowest = 0x4'0000'0000;
constexpr uint64_t kHighest = 0x5'0000'0000;

// One allocation as the tests see it: the handle for the kernel driver, the address for batches,
// and the pointer for reading and writing on the CPU.
struct Buffer {
    D3DKMT_HANDLE handle = 0;
    uint64_t address = 0;
    uint32_t* words = nullptr;
};

// Calls the kernel driver as a display driver does: one paging queue, one context, one fence.
class KernelDevice : public testing::Test {
protected:
    // The paging queue brings a fence of its own, which tells when memory is resident. The fence
    // created last is the one that the tests signal themselves; its value can be read through
    // fenceValue without a call.
    void SetUp() override {
        D3DDDICB_CREATEPAGINGQUEUE queue{};
        ASSERT_EQ(callbacks.pfnCreatePagingQueueCb(device->Handle(), &queue), S_OK);
        pagingQueue = queue.hPagingQueue;
        pagingFence = queue.hSyncObject;
        ContextData data;
        D3DDDICB_CREATECONTEXTVIRTUAL created{.pPrivateDriverData = &data, .PrivateDriverDataSize = sizeof data};
        ASSERT_EQ(device->CreateContext(&created), S_OK);
        context = created.hContext;
        D3DDDICB_CREATESYNCHRONIZATIONOBJECT2 monitored{.Type = kMonitoredFence};
        ASSERT_EQ(callbacks.pfnCreateSynchronizationObject2Cb(device->Handle(), &monitored), S_OK);
        fence = monitored.hSyncObject;
        fenceValue = monitored.FenceValueCPUVirtualAddress;
    }

    void TearDown() override {
        // A test may have destroyed the device already, and then there is nothing left to give the
        // handles back to.
        if (!device) return;
        const D3DDDICB_DESTROYCONTEXT oldContext{context};
        const D3DDDICB_DESTROYSYNCHRONIZATIONOBJECT oldFence{fence};
        const D3DDDI_DESTROYPAGINGQUEUE oldQueue{pagingQueue};
        callbacks.pfnDestroyContextCb(device->Handle(), &oldContext);
        callbacks.pfnDestroySynchronizationObjectCb(device->Handle(), &oldFence);
        callbacks.pfnDestroyPagingQueueCb(device->Handle(), &oldQueue);
    }

    // An allocation with an address that the CPU can write through; the GPU can't use it yet.
    Buffer Allocate(void* systemMemory = nullptr, uint32_t size = host::kPageSize, MemoryUsage usage = {}) {
        // The kernel driver learns the size of the allocation from this private data, as the
        // allocation info has no field filled in for it.
        SurfaceLayout layout;
        layout.request.usage = usage;
        layout.pageSize = host::kPageSize;
        layout.mainSize = size;
        D3DDDI_ALLOCATIONINFO info{
            .pSystemMem = systemMemory, .pPrivateDriverData = &layout, .PrivateDriverDataSize = sizeof layout};
        D3DDDICB_ALLOCATE allocate{.NumAllocations = 1, .pAllocationInfo = &info};
        EXPECT_EQ(callbacks.pfnAllocateCb(device->Handle(), &allocate), S_OK);
        D3DDDI_MAPGPUVIRTUALADDRESS map{.hPagingQueue = pagingQueue,
                                        .MinimumAddress = kLowest,
                                        .MaximumAddress = kHighest,
                                        .hAllocation = info.hAllocation,
                                        .SizeInPages = size / host::kPageSize};
        // The mapping may still be pending when paging is late. The address in map.VirtualAddress
        // is used in either case.
        EXPECT_THAT(callbacks.pfnMapGpuVirtualAddressCb(device->Handle(), &map), testing::AnyOf(S_OK, E_PENDING));
        // The lock is kept for as long as the buffer lives, since the tests read and write through
        // its pointer at any time. Deallocate gives the allocation back without an unlock.
        D3DDDICB_LOCK2 lock{.hAllocation = info.hAllocation};
        EXPECT_EQ(callbacks.pfnLock2Cb(device->Handle(), &lock), S_OK);
        return {info.hAllocation, map.VirtualAddress, static_cast<uint32_t*>(lock.pData)};
    }

    // The fence value to wait for, or 0.
    uint64_t MakeResident(const Buffer& buffer) {
        // Residency that is reached at once returns S_OK, and the 0 made from it can still go to
        // WaitForPaging, because a fence is never below 0.
        D3DDDI_MAKERESIDENT resident{
            .hPagingQueue = pagingQueue, .NumAllocations = 1, .AllocationList = &buffer.handle};
        const HRESULT hr = callbacks.pfnMakeResidentCb(device->Handle(), &resident);
        return hr == E_PENDING ? resident.PagingFenceValue : 0;
    }

    void Deallocate(const Buffer& buffer) {
        const D3DDDICB_DEALLOCATE2 deallocate{.NumAllocations = 1, .HandleList = &buffer.handle};
        EXPECT_EQ(callbacks.pfnDeallocate2Cb(device->Handle(), &deallocate), S_OK);
    }

    // A batch that writes a value to memory.
    HRESULT SubmitStore(const Buffer& batch, uint64_t target, uint32_t value) {
        // The 64-bit target goes into the batch as two words, the lower half first: 0x4'0000'1000
        // becomes 0x1000 and 4.
        const std::array<uint32_t, 5> commands = {0x10000002, static_cast<uint32_t>(target),
                                                  static_cast<uint32_t>(target >> 32), value, 0x05000000};
        // This writes straight into the memory that the GPU will read. A batch that is still
        // queued must not be used for a second store, or both submissions would find the later
        // commands; that is why the tests take one buffer for each store.
        std::memcpy(batch.words, commands.data(), sizeof commands);
        SubmitData data;
        D3DDDICB_SUBMITCOMMAND submit{.Commands = batch.address,
                                      .CommandLength = sizeof commands,
                                      .BroadcastContextCount = 1,
                                      .pPrivateDriverData = &data,
                                      .PrivateDriverDataSize = sizeof data};
        submit.BroadcastContext[0] = context;
        return callbacks.pfnSubmitCommandCb(device->Handle(), &submit);
    }

    // The result holds the addresses of both arguments, not their values. They have to be
    // variables that live until the callback has returned; a literal would be gone before that.
    D3DDDICB_SYNCHRONIZATIONOBJECTFROMGPU Point(const D3DKMT_HANDLE& object, const UINT64& value) const {
        return {
            .hContext = context, .ObjectCount = 1, .ObjectHandleArray = &object, .MonitoredFenceValueArray = &value};
    }
    // The signal is queued on the context behind the batches submitted so far, so the fence
    // reaches the value only when those have run.
    void Signal(uint64_t value) {
        const auto point = Point(fence, value);
        callbacks.pfnSignalSynchronizationObjectFromGpuCb(device->Handle(), &point);
    }
    // The GPU waits here, not the CPU: the call returns, and what is submitted to the context
    // afterwards stays behind the paging work.
    void WaitForPaging(uint64_t value) {
        const auto point = Point(pagingFence, value);
        callbacks.pfnWaitForSynchronizationObjectFromGpuCb(device->Handle(), &point);
    }
    // Blocks the caller until the fence has the value, which makes late batches run. A value that
    // no signal was queued for is an error, not an endless wait.
    HRESULT WaitOnCpu(UINT64 value) {
        const D3DDDICB_WAITFORSYNCHRONIZATIONOBJECTFROMCPU wait{
            .ObjectCount = 1, .ObjectHandleArray = &fence, .FenceValueArray = &value};
        return callbacks.pfnWaitForSynchronizationObjectFromCpuCb(device->Handle(), &wait);
    }

    const D3DDDI_DEVICECALLBACKS& callbacks = host::KernelDevice::kCallbacks;
    // The device is built from the kernel and has to go first, so the kernel is declared before
    // it.
    host::Kernel kernel{host::DefaultAdapterInfo(Family::Kin9)};
    // Optional, so that a test can destroy the device itself and see what it reports.
    std::optional<host::KernelDevice> device{kernel};
    D3DKMT_HANDLE pagingQueue = 0, pagingFence = 0, context = 0, fence = 0;
    // Volatile because the value changes behind the compiler's back: a test reads it before and
    // after a wait and must get two real reads.
    const volatile UINT64* fenceValue = nullptr;
};

TEST_F(KernelDevice, RunsLateBatchesWhenSomebodyWaits) {
    kernel.SetGpuPace(host::Pace::Late);
    const Buffer batch = Allocate(), target = Allocate();
    EXPECT_GE(batch.address, kLowest);
    EXPECT_LT(batch.address, kHighest);
    MakeResident(batch);
    // The value for the target is enough for both buffers: they share a paging queue, whose fence
    // only rises.
    WaitForPaging(MakeResident(target));
    EXPECT_EQ(SubmitStore(batch, target.address, 42), S_OK);
    Signal(1);
    // Batch and signal are both queued but have not run, so neither the fence nor the target has
    // changed. The wait below is what runs them.
    EXPECT_EQ(*fenceValue, 0u);
    EXPECT_EQ(target.words[0], 0u);

    EXPECT_EQ(WaitOnCpu(1), S_OK);
    EXPECT_EQ(*fenceValue, 1u);
    EXPECT_EQ(target.words[0], 42u);
    Deallocate(batch);
    Deallocate(target);
}

// Value 7 was never signalled, so waiting for it would hang. The kernel driver answers with an
// error and a fault that names the value.
TEST_F(KernelDevice, FailsAWaitThatWouldNeverEnd) {
    const host::ExpectFaults faults;
    EXPECT_EQ(WaitOnCpu(7), E_INVALIDARG);
    EXPECT_THAT(faults.texts, ElementsAre(HasSubstr("nobody submitted value 7")));
}

TEST_F(KernelDevice, RemovesTheDeviceWhoseBatchUsesMemoryThatIsNotThereYet) {
    kernel.SetPagingPace(host::Pace::Late);
    const Buffer batch = Allocate();
    // With late paging there must be a value to wait for. The test leaves the wait out on purpose,
    // so the batch is submitted while its own memory is not resident.
    ASSERT_NE(MakeResident(batch), 0u);
    const host::ExpectFaults faults;
    EXPECT_EQ(SubmitStore(batch, batch.address, 1), D3DDDIERR_DEVICEREMOVED);
    EXPECT_THAT(faults.texts, ElementsAre(HasSubstr("refuses a batch")));
    // A removed device sets its fences to the highest value. Whoever waits is let go, which is why
    // the wait for 1 succeeds though nobody signalled it.
    EXPECT_EQ(*fenceValue, UINT64_MAX);
    EXPECT_EQ(WaitOnCpu(1), S_OK);
    Deallocate(batch);
}

// The target is freed between two queued stores. The first was submitted before and may still
// write to it; the second came after and is refused.
TEST_F(KernelDevice, LeavesFreedMemoryToTheBatchesBefore) {
    kernel.SetGpuPace(host::Pace::Late);
    kernel.SetPagingPace(host::Pace::AtOnce);
    // The target lies in memory of the test, so its content can be read after the allocation is
    // gone. It is aligned to a page and static to outlive the queued batches.
    alignas(host::kPageSize) static std::array<uint32_t, host::kPageSize / sizeof(uint32_t)> memory{};
    const Buffer first = Allocate(), second = Allocate(), target = Allocate(memory.data());
    for (const Buffer& buffer : {first, second, target}) MakeResident(buffer);
    SubmitStore(first, target.address, 1);
    Deallocate(target);
    SubmitStore(second, target.address, 2);

    // Nothing has run up to here. The refusal comes out of RunGpu, so it is enough to catch faults
    // from this point on.
    const host::ExpectFaults faults;
    device->RunGpu();
    EXPECT_EQ(memory[0], 1u);
    EXPECT_THAT(faults.texts, ElementsAre(HasSubstr("refuses a batch")));
    Deallocate(first);
    Deallocate(second);
}

// Only a fence brings them into an order with the batches.
TEST_F(KernelDevice, MapsTilesBesideTheBatches) {
    // A tile has 0x10000 bytes, which are 0x4000 words. The second tile of the pool therefore
    // starts at words[kWords].
    constexpr uint32_t kTile = 0x10000, kWords = kTile / sizeof(uint32_t);
    kernel.SetPagingPace(host::Pace::AtOnce);
    kernel.SetGpuPace(host::Pace::Late);
    const Buffer pool = Allocate(nullptr, 2 * kTile, MemoryUsage::TilePool);
    D3DDDI_RESERVEGPUVIRTUALADDRESS range{.MinimumAddress = kLowest, .MaximumAddress = kHighest, .Size = 2 * kTile};
    ASSERT_EQ(callbacks.pfnReserveGpuVirtualAddressCb(device->Handle(), &range), S_OK);
    MakeResident(pool);

    std::vector<Buffer> batches;
    // Every store goes to the same address, the start of the reserved range. Which tile it reaches
    // depends on the mapping at the time it runs.
    const auto store = [&](uint32_t value) {
        batches.push_back(Allocate());
        MakeResident(batches.back());
        EXPECT_EQ(SubmitStore(batches.back(), range.VirtualAddress, value), S_OK);
    };
    UINT64 value = 0;
    // Takes two fence values: the first call signals 1 and hands it to the update, whose change is
    // then reached at 2. The next calls use 3 and 4, then 5 and 6.
    const auto map = [&](uint32_t tile, bool isWaitedFor) {
        D3DDDI_UPDATEGPUVIRTUALADDRESS_OPERATION operation{.BaseAddress = range.VirtualAddress, .SizeInBytes = kTile};
        operation.Map = {pool.handle, tile * uint64_t{kTile}, kTile, 0, 0};
        Signal(++value);
        const D3DDDICB_UPDATEGPUVIRTUALADDRESS update{.hContext = context,
                                                      .hFenceObject = fence,
                                                      .NumOperations = 1,
                                                      .Operations = &operation,
                                                      .FenceValue = value++};
        EXPECT_EQ(callbacks.pfnUpdateGpuVirtualAddressCb(device->Handle(), &update), S_OK);
        const auto change = Point(fence, value);
        // Without this wait nothing holds the next batch back until the change is made.
        if (isWaitedFor) callbacks.pfnWaitForSynchronizationObjectFromGpuCb(device->Handle(), &change);
    };
    // The range is reserved but has no memory yet, so the 1 must turn up in neither tile. Then 2
    // goes to tile 1 and 3 to tile 0. The last change is not waited for, so 4 still goes to tile 0
    // and replaces the 3.
    store(1);  // nowhere
    map(1, true);
    store(2);
    map(0, true);
    store(3);
    map(1, false);
    store(4);  // to where the last one went
    EXPECT_EQ(pool.words[0], 0u);
    device->RunGpu();
    EXPECT_EQ(pool.words[0], 4u);
    EXPECT_EQ(pool.words[kWords], 2u);

    const D3DDDICB_FREEGPUVIRTUALADDRESS free{range.VirtualAddress, range.Size};
    EXPECT_EQ(callbacks.pfnFreeGpuVirtualAddressCb(device->Handle(), &free), S_OK);
    for (const Buffer& batch : batches) Deallocate(batch);
    Deallocate(pool);
}

// The count refers to calls of the named function: Allocate makes the first Lock2, so the one
// below is the second and fails. The third works again and returns the same pointer as the first.
TEST_F(KernelDevice, FailsTheCallThatATestNames) {
    kernel.FailCall(host::KernelCall::Lock2, 2, E_OUTOFMEMORY);
    const Buffer buffer = Allocate();
    D3DDDICB_LOCK2 lock{.hAllocation = buffer.handle};
    EXPECT_EQ(callbacks.pfnLock2Cb(device->Handle(), &lock), E_OUTOFMEMORY);
    EXPECT_EQ(callbacks.pfnLock2Cb(device->Handle(), &lock), S_OK);
    EXPECT_EQ(lock.pData, buffer.words);
    Deallocate(buffer);
    // No call follows that could use this failure up, so cancelling finds one still outstanding.
    kernel.FailAnyCall(1, E_FAIL);
    EXPECT_EQ(kernel.CancelFailures(), 1u);
}

TEST_F(KernelDevice, ShowsWhatIsPresentedAfterTheBatchesBefore) {
    const Buffer batch = Allocate(), shown = Allocate();
    MakeResident(batch);
    WaitForPaging(MakeResident(shown));
    SubmitStore(batch, shown.address, 1);
    // The result set here is what the present returns. The present is recorded nevertheless, as
    // TakePresents shows.
    device->SetPresentResult(DXGI_DDI_ERR_UNSUPPORTED);
    // The fixture's own address serves as a DXGI context that is easy to recognise in the record.
    DXGIDDICB_PRESENT present{.hSrcAllocation = shown.handle, .pDXGIContext = this, .hContext = context};
    EXPECT_EQ(host::KernelDevice::kDxgiCallbacks.pfnPresentCb(device->Handle(), &present), DXGI_DDI_ERR_UNSUPPORTED);
    EXPECT_THAT(device->TakePresents(), ElementsAre(host::Present{{shown.handle}, 0, this, 1}));
    Deallocate(batch);
    Deallocate(shown);
}

TEST_F(KernelDevice, RefusesWhatNoRecordMayHold) {
    const Buffer buffer = Allocate();
    // Makes one call and expects an error with exactly one fault. The faults are collected anew
    // for each call, so that one refusal can't be taken for another.
    const auto refuses = [](const char* why, auto call) {
        const host::ExpectFaults faults;
        EXPECT_EQ(call(), E_INVALIDARG);
        EXPECT_THAT(faults.texts, ElementsAre(HasSubstr(why)));
    };
    refuses("Flags", [&] {
        D3DDDI_MAKERESIDENT resident{
            .hPagingQueue = pagingQueue, .NumAllocations = 1, .AllocationList = &buffer.handle, .Flags = 4};
        return callbacks.pfnMakeResidentCb(device->Handle(), &resident);
    });
    refuses("Reserved", [&] {
        const UINT64 value = 1;
        auto point = Point(fence, value);
        // One reserved byte that isn't zero is enough, although the rest of the record is valid
        // and the same call works elsewhere.
        point.Reserved[59] = std::byte{1};
        return callbacks.pfnSignalSynchronizationObjectFromGpuCb(device->Handle(), &point);
    });
    refuses("written primary", [&] {
        D3DDDICB_SUBMITCOMMAND submit{.NumPrimaries = 1};
        submit.WrittenPrimaries[0] = buffer.handle;
        return callbacks.pfnSubmitCommandCb(device->Handle(), &submit);
    });
    Deallocate(buffer);
}

// Nothing is given back: the allocation, its address and its lock come from Allocate, the fence
// from SetUp. They are counted when the device is destroyed, and TearDown then finds no device.
TEST_F(KernelDevice, SaysWhatTheDriverLeftBehind) {
    Allocate();
    const host::ExpectFaults faults;
    device.reset();
    EXPECT_THAT(faults.texts, ElementsAre(HasSubstr("1 allocations, 1 GPU addresses, 1 locks, 1 fences")));
}

}  // namespace
