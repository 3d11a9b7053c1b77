// One device's allocations: their memory, locks, residency and GPU addresses.
#pragma once

#include "ddi/kernel_callbacks.h"
#include "host/kernel/kernel_state.h"
#include "host/kernel/memory.h"
#include "host/kernel/scheduler.h"

#include <cstddef>
#include <functional>
#include <map>
#include <memory>
#include <span>
#include <utility>
#include <vector>

namespace host {

// While it lives, its thread creates a resource. Most memory has no name, and tests find it by this.
class ResourceInCreation {
public:
    explicit ResourceInCreation(RuntimeHandle resource) : before_(std::exchange(current_, resource)) {}
    ~ResourceInCreation() { current_ = before_; }
    ResourceInCreation(const ResourceInCreation&) = delete;

    // For what is allocated first, which holds the contents.
    static RuntimeHandle Take() { return std::exchange(current_, nullptr); }

private:
    static thread_local RuntimeHandle current_;
    const RuntimeHandle before_;
};

class MemoryManager {
public:
    MemoryManager(KernelState& state, AddressSpace& addresses, Scheduler& scheduler)
        : state_(state), addresses_(addresses), scheduler_(scheduler) {}

    // --- callbacks of the driver -----------------------------------------------------------------------------------

    HRESULT Allocate(D3DDDICB_ALLOCATE& arguments);
    HRESULT Deallocate(const D3DDDICB_DEALLOCATE& arguments);
    HRESULT Deallocate2(const D3DDDICB_DEALLOCATE2& arguments);
    HRESULT Lock2(D3DDDICB_LOCK2& arguments);
    HRESULT Unlock2(const D3DDDICB_UNLOCK2& arguments);
    HRESULT SetPriority(const D3DDDICB_SETPRIORITY& arguments);
    HRESULT QueryResidency(const D3DDDICB_QUERYRESIDENCY& arguments);
    HRESULT SetDisplayMode(const D3DDDICB_SETDISPLAYMODE& arguments);
    HRESULT AcquireResource(const D3DDDICB_SHAREDRESOURCEUSE&) { return S_OK; }
    HRESULT ReleaseResource(const D3DDDICB_SHAREDRESOURCEUSE&) { return S_OK; }

    HRESULT MakeResident(D3DDDI_MAKERESIDENT& arguments);
    HRESULT Evict(D3DDDICB_EVICT& arguments);
    HRESULT OfferAllocations(const D3DDDICB_OFFERALLOCATIONS& arguments);
    HRESULT OfferAllocations2(const D3DDDICB_OFFERALLOCATIONS& arguments);
    HRESULT ReclaimAllocations(D3DDDICB_RECLAIMALLOCATIONS& arguments);
    HRESULT ReclaimAllocations2(D3DDDICB_RECLAIMALLOCATIONS2& arguments) { return Reclaim(arguments, false); }
    HRESULT ReclaimAllocations3(D3DDDICB_RECLAIMALLOCATIONS2& arguments) { return Reclaim(arguments, true); }
    HRESULT MapGpuVirtualAddress(D3DDDI_MAPGPUVIRTUALADDRESS& arguments);
    HRESULT ReserveGpuVirtualAddress(D3DDDI_RESERVEGPUVIRTUALADDRESS& arguments);
    HRESULT FreeGpuVirtualAddress(const D3DDDICB_FREEGPUVIRTUALADDRESS& arguments);
    HRESULT UpdateGpuVirtualAddress(const D3DDDICB_UPDATEGPUVIRTUALADDRESS& arguments);

    // --- for the runtime -------------------------------------------------------------------------------------------

    // Null when this device has no such allocation.
    std::shared_ptr<Allocation> Find(D3DKMT_HANDLE handle) const;
    // A device's handles to what another one shares.
    struct SharedMemory {
        std::vector<std::byte> resourceData;
        std::vector<std::shared_ptr<Storage>> allocations;
    };
    SharedMemory Share(RuntimeHandle name) const;
    std::vector<D3DKMT_HANDLE> Open(const SharedMemory& memory, RuntimeHandle name);

    // Null when nobody allocated any.
    std::shared_ptr<Storage> ContentsOf(RuntimeHandle resource) const;
    void Rotate(std::span<const RuntimeHandle> resources);
    void NoteDestroyed(RuntimeHandle resource);

    size_t ResourceCount() const { return resources_.size(); }
    size_t AllocationCount() const { return allocations_.size(); }
    size_t AddressCount() const;
    size_t LockCount() const;

private:
    struct KernelResource {
        std::vector<std::byte> data;
        bool isDestroyed = false;  // for the runtime
    };

    // Runs the step for each allocation of a list, unless one of them is unknown.
    template <class Step>
    HRESULT ForEach(uint32_t count, const D3DKMT_HANDLE* handles, Step step);
    D3DKMT_HANDLE Add(std::shared_ptr<Storage> storage, RuntimeHandle name, RuntimeHandle resource, UINT flags = 0);
    std::vector<D3DKMT_HANDLE> AllocationsOf(RuntimeHandle name) const;
    bool MayGoByHandle(const Allocation& allocation) const;
    void MapAtCpuAddress(D3DKMT_HANDLE handle);
    // Empty when an operation makes no sense, which is reported.
    std::function<void()> UpdateOf(const D3DDDI_UPDATEGPUVIRTUALADDRESS_OPERATION& operation);
    HRESULT Reclaim(D3DDDICB_RECLAIMALLOCATIONS2& arguments, bool tellsDecommitted);
    HRESULT Reclaim(uint32_t count, const D3DKMT_HANDLE* handles, BOOL* results, bool tellsDecommitted);
    HRESULT Page(D3DKMT_HANDLE pagingQueue, PagingPoint& point, UINT64& fenceValue);

    KernelState& state_;
    AddressSpace& addresses_;
    Scheduler& scheduler_;
    std::map<D3DKMT_HANDLE, std::shared_ptr<Allocation>> allocations_;
    std::map<RuntimeHandle, KernelResource> resources_;        // by name
    std::map<uint64_t, std::shared_ptr<TileRange>> reserved_;  // by address
};

}  // namespace host
