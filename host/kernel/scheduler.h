// The order of things on one device: what its contexts still have to run, the fences that they wait for and signal, and
// the paging queues.
#pragma once

#include "ddi/kernel_callbacks.h"
#include "host/gpu/gpu.h"
#include "host/kernel/kernel_state.h"
#include "host/kernel/memory.h"
#include "kernel_driver/adapter_info.h"

#include <cstdint>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <variant>
#include <vector>

namespace host {

class Scheduler {
public:
    Scheduler(Family family, KernelState& state, AddressSpace& addresses)
        : family_(family), state_(state), addresses_(addresses) {}

    // --- callbacks of the driver -----------------------------------------------------------------------------------

    HRESULT CreatePagingQueue(D3DDDICB_CREATEPAGINGQUEUE& arguments);
    HRESULT DestroyPagingQueue(const D3DDDI_DESTROYPAGINGQUEUE& arguments);
    HRESULT CreateSynchronizationObject2(D3DDDICB_CREATESYNCHRONIZATIONOBJECT2& arguments);
    HRESULT DestroySynchronizationObject(const D3DDDICB_DESTROYSYNCHRONIZATIONOBJECT& arguments);
    HRESULT WaitForSynchronizationObjectFromCpu(const D3DDDICB_WAITFORSYNCHRONIZATIONOBJECTFROMCPU& arguments);
    HRESULT WaitForSynchronizationObjectFromGpu(const D3DDDICB_SYNCHRONIZATIONOBJECTFROMGPU& arguments);
    HRESULT SignalSynchronizationObjectFromGpu(const D3DDDICB_SYNCHRONIZATIONOBJECTFROMGPU& arguments);
    HRESULT CreateContextVirtual(D3DDDICB_CREATECONTEXTVIRTUAL& arguments);
    HRESULT DestroyContext(const D3DDDICB_DESTROYCONTEXT& arguments);
    HRESULT SubmitCommand(const D3DDDICB_SUBMITCOMMAND& arguments);

    // --- for the memory manager ------------------------------------------------------------------------------------

    // Starts a paging operation; nothing when the queue is unknown. It has not passed when it ends late.
    std::optional<PagingPoint> StartPaging(D3DKMT_HANDLE pagingQueue);
    // Changes addresses beside the contexts' batches, but not before the fence has its value; then it gets the next one.
    HRESULT Update(const D3DDDICB_UPDATEGPUVIRTUALADDRESS& arguments, std::function<void()> change);
    uint64_t LastBatch() const { return lastBatch_; }
    bool IsIdle() const;
    bool HasContext(D3DKMT_HANDLE context) const { return contexts_.contains(context); }

    // --- for tests -------------------------------------------------------------------------------------------------

    void Run();
    void RunAll();  // also what nobody waits for
    void Remove();
    bool IsRemoved() const { return removed_; }
    Gpu* FirstGpu() { return contexts_.empty() ? nullptr : contexts_.begin()->second.gpu.get(); }

    size_t FenceCount() const { return fences_.size(); }
    size_t PagingQueueCount() const { return pagingQueues_.size(); }
    size_t ContextCount() const { return contexts_.size(); }

private:
    struct PagingQueue {
        D3DKMT_HANDLE hFence;
        std::shared_ptr<Fence> fence;
        uint64_t lastRequest = 0;
    };
    struct FenceValue {
        D3DKMT_HANDLE hFence;
        std::shared_ptr<Fence> fence;
        uint64_t value;
    };
    struct Wait {
        std::vector<FenceValue> all;
    };
    struct Signal {
        std::vector<FenceValue> all;
    };
    struct Batch {
        uint64_t number;
        uint64_t address;
        uint32_t length;
        SubmitData data;
        std::vector<D3DKMT_HANDLE> writtenPrimaries;
    };
    struct Context {
        std::unique_ptr<Gpu> gpu;
        std::deque<std::variant<Wait, Signal, Batch>> steps;
    };
    struct AddressUpdate {
        FenceValue start;
        std::function<void()> change;
    };

    std::shared_ptr<Fence> NewFence(uint64_t value);
    std::shared_ptr<Fence> FindFence(D3DKMT_HANDLE handle) const;
    std::optional<std::vector<FenceValue>> FenceValues(uint32_t count, const D3DKMT_HANDLE* handles,
                                                       const UINT64* values) const;
    template <class Step>
    HRESULT Queue(D3DKMT_HANDLE context, Step step);

    // Does whatever is queued until the fence stands there; false when nothing will ever bring it there.
    bool Reach(const FenceValue& wanted);
    bool FinishPaging(const FenceValue& wanted);
    // Makes the next change that waits for this fence, if it has the value by now.
    bool ChangeAddresses(const Fence& fence);
    bool HasReached(const FenceValue& wanted);  // or can without a context's doing
    void Raise(const FenceValue& fence, uint64_t value);
    bool Advance();
    bool Advance(Context& context);
    bool Do(Context& context, const Wait& wait);
    bool Do(Context& context, const Signal& signal);
    bool Do(Context& context, const Batch& batch);
    std::vector<uint32_t> DwordsAt(uint64_t address, uint32_t length);

    const Family family_;
    KernelState& state_;
    AddressSpace& addresses_;
    std::map<D3DKMT_HANDLE, std::shared_ptr<Fence>> fences_;
    std::map<D3DKMT_HANDLE, PagingQueue> pagingQueues_;
    std::map<D3DKMT_HANDLE, Context> contexts_;
    std::deque<AddressUpdate> updates_;
    PaceMaker gpuPace_;
    PaceMaker pagingPace_;
    bool gpuIsLate_ = false;
    uint64_t lastBatch_ = 0;
    bool removed_ = false;
};

}  // namespace host
