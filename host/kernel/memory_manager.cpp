/*
 * Answers the driver's memory callbacks from three tables: allocations by handle, kernel resources
 * by runtime name, and reserved tile ranges by start address. Callbacks that take handles mostly
 * go through ForEach, which checks the whole list before it changes anything. Whether a batch may
 * use an allocation is decided by its lastBatch and its paging point, which residency, offers and
 * deallocation move, and which the address space consults on each lookup. The scheduler supplies
 * paging fences and batch numbers, and carries out tile updates.
 */
#include "host/kernel/memory_manager.h"

#include "companions/surface_layout.h"
#include "host/gpu/commands/print.h"
#include "host/kernel/faults.h"
#include "host/kernel/record_rules.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <numeric>
#include <optional>

namespace host {
namespace {

// One GiB. It limits a single allocation, where the answer is D3DERR_OUTOFVIDEOMEMORY, and a
// reserved range, where it is E_OUTOFMEMORY.
constexpr uint64_t kLargestAllocation = uint64_t{1} << 30;

enum ResidencyStatus : UINT { kResidentInGpuMemory = 1, kNotResident = 3 };
enum ReclaimResult : UINT { kKept = 0, kDiscarded = 1, kNotCommitted = 2 };

// Null data gives an empty span whatever size came with it, so private data that is missing reads
// as no bytes.
std::span<const std::byte> Bytes(const void* data, size_t size) {
    return {static_cast<const std::byte*>(data), data ? size : 0};
}

// The layout that an allocation's private data holds; nothing when it holds none.
std::optional<SurfaceLayout> LayoutFrom(std::span<const std::byte> privateData) {
    if (privateData.size() != sizeof(SurfaceLayout)) return std::nullopt;
    SurfaceLayout layout;
    std::memcpy(&layout, privateData.data(), sizeof layout);
    // The page size later serves as an alignment for GPU addresses, so it must be a power of two
    // and no smaller than a CPU page.
    const bool sound = layout.signature == SurfaceLayout::kSignature && layout.pageSize >= kPageSize &&
                       std::has_single_bit(layout.pageSize) && layout.SurfaceSize() > 0;
    return sound ? std::optional(layout) : std::nullopt;
}

}  // namespace

// One for each thread, so that resources created on two threads at the same time don't get each
// other's allocations.
thread_local RuntimeHandle ResourceInCreation::current_ = nullptr;

// --- allocations ---------------------------------------------------------------------------------------------------

std::shared_ptr<Allocation> MemoryManager::Find(D3DKMT_HANDLE handle) const {
    const auto found = allocations_.find(handle);
    return found == allocations_.end() ? nullptr : found->second;
}

// Runs the step for every handle or for none: an unknown handle is refused before the first step.
// A handle that is listed twice gets the step twice, so counters such as residentCount move by
// two. An empty list succeeds.
template <class Step>
HRESULT MemoryManager::ForEach(uint32_t count, const D3DKMT_HANDLE* handles, Step step) {
    for (uint32_t i = 0; i < count; ++i) {
        if (!Find(handles[i])) return RefuseArgument("no such allocation: " + Hex(handles[i]));
    }
    for (uint32_t i = 0; i < count; ++i) step(*Find(handles[i]), i);
    return S_OK;
}

D3DKMT_HANDLE MemoryManager::Add(std::shared_ptr<Storage> storage, RuntimeHandle name, RuntimeHandle resource,
                                 UINT flags) {
    // A new allocation has lastBatch 0 while batches are numbered from 1, so no batch may use it
    // until MakeResident opens it.
    auto allocation = std::make_shared<Allocation>();
    allocation->storage = std::move(storage);
    allocation->name = name;
    allocation->resource = resource;
    allocation->flags = flags;
    const D3DKMT_HANDLE handle = state_.NewHandle();
    allocations_.emplace(handle, std::move(allocation));
    return handle;
}

// Works in three passes: check every record, make every storage, then hand out handles. A refusal,
// or a storage that can't be made, therefore leaves no handle behind. The layout in the private
// data decides the size, so the second pass can rely on it being there.
HRESULT MemoryManager::Allocate(D3DDDICB_ALLOCATE& arguments) {
    const RuntimeHandle name = arguments.hResource;
    const std::span infos(arguments.pAllocationInfo, arguments.NumAllocations);
    if (infos.empty()) return RefuseArgument("an allocation is for something else than memory");
    // Only a name that isn't null gets an entry in resources_ below, so allocations without a
    // resource can be made again and again.
    if (resources_.contains(name)) return RefuseArgument("a resource gets all its memory at once, or a part is lost");
    bool isInternal = false;
    for (const D3DDDI_ALLOCATIONINFO& info : infos) {
        if (Failed(CheckRecord(info))) return E_INVALIDARG;
        const auto layout = LayoutFrom(Bytes(info.pPrivateDriverData, info.PrivateDriverDataSize));
        if (!layout) return RefuseArgument("an allocation needs a surface layout as its private data");
        if (layout->AllocationSize() > kLargestAllocation) return D3DERR_OUTOFVIDEOMEMORY;
        if (reinterpret_cast<uintptr_t>(info.pSystemMem) % kPageSize)
            return RefuseArgument("system memory for an allocation starts in the middle of a page");
        // One driver buffer makes the whole call internal. Its allocations then carry no resource,
        // and Take isn't called, so the resource in creation isn't used up by memory that doesn't
        // hold its contents.
        isInternal |= layout->request.flags.Has(LayoutFlag::DriverBuffer);
    }
    std::vector<std::shared_ptr<Storage>> storages;  // all or none
    for (const D3DDDI_ALLOCATIONINFO& info : infos) {
        const auto data = Bytes(info.pPrivateDriverData, info.PrivateDriverDataSize);
        const auto layout = LayoutFrom(data);
        // Only pools get pages that can be shown elsewhere. UpdateOf refuses to map tiles to any
        // other storage, since HasPages fails there.
        const bool isPool = layout->request.usage == MemoryUsage::TilePool;
        storages.push_back(std::make_shared<Storage>(layout->AllocationSize(), info.pSystemMem, data,
                                                     isPool ? Storage::Kind::Pages : Storage::Kind::Plain));
    }
    const RuntimeHandle resource = isInternal ? nullptr : ResourceInCreation::Take();
    for (size_t i = 0; i < infos.size(); ++i)
        infos[i].hAllocation = Add(std::move(storages[i]), name, resource, infos[i].Flags);
    // The entry is made even when there is no private data, because the check for a second
    // allocation, deallocation by name and the destroyed mark all look for it.
    if (name) {
        const auto data = Bytes(arguments.pPrivateDriverData, arguments.PrivateDriverDataSize);
        resources_[name].data.assign(data.begin(), data.end());
    }
    return S_OK;
}

HRESULT MemoryManager::Deallocate(const D3DDDICB_DEALLOCATE& arguments) {
    return Deallocate2({arguments.hResource, arguments.NumAllocations, arguments.HandleList, 0});
}

// Freeing its allocations would leave the kernel resource behind, until the device ends. But tiles may still need a pool
// when the runtime has forgotten its name.
bool MemoryManager::MayGoByHandle(const Allocation& allocation) const {
    // An allocation without a kernel resource finds no entry here and may go by its handle. One
    // with a resource may do so only if it is a tile pool whose resource was noted as destroyed.
    // The layout can be read without a check, as Allocate accepts no private data without one.
    const auto named = resources_.find(allocation.name);
    return named == resources_.end() ||
           (named->second.isDestroyed &&
            LayoutFrom(allocation.storage->privateData)->request.usage == MemoryUsage::TilePool);
}

// Batches that were submitted before keep the memory, unless the driver vouches that none uses it.
HRESULT MemoryManager::Deallocate2(const D3DDDICB_DEALLOCATE2& arguments) {
    const RuntimeHandle name = arguments.hResource;
    if (name ? arguments.NumAllocations || arguments.HandleList : !arguments.NumAllocations)
        return RefuseArgument("memory is given back by the name of its resource or by handles, not both or neither");
    if (name && !resources_.contains(name)) return RefuseArgument("no such resource to give back");
    // Batch numbers start at 1, so 0 shuts out every batch, including those already submitted.
    const uint64_t lastBatch = arguments.Flags & kAssumeNotInUse ? 0 : scheduler_.LastBatch();
    const std::vector<D3DKMT_HANDLE> handles =
        name ? AllocationsOf(name) : std::vector(arguments.HandleList, arguments.HandleList + arguments.NumAllocations);
    // Unknown handles pass this loop and are refused by ForEach below. Both checks come before the
    // first change.
    for (const D3DKMT_HANDLE handle : handles) {
        const auto allocation = Find(handle);
        if (!name && allocation && !MayGoByHandle(*allocation))
            return RefuseArgument("memory that belongs to a resource is given back without its name");
    }
    const HRESULT hr = ForEach(handles.size(), handles.data(), [&](Allocation& allocation, uint32_t) {
        // The minimum keeps an earlier end. If the allocation was evicted after batch 3 and batch
        // 7 is now the last, it stays at 3. The mappings hold references of their own, so the
        // allocation outlives its handle until StartBatch erases them.
        allocation.lastBatch = std::min(allocation.lastBatch, lastBatch);  // tiles may still lead there
        addresses_.Retire(allocation, lastBatch);
    });
    if (Failed(hr)) return hr;
    for (const D3DKMT_HANDLE handle : handles) {
        // A handle that is listed twice passed ForEach while its entry was still there; the second
        // time, extract comes back empty.
        const auto gone = allocations_.extract(handle);
        if (!gone) return RefuseArgument("memory is given back twice: " + Hex(handle));
        const RuntimeHandle owner = gone.mapped()->name;
        // The last allocation takes the kernel resource with it, after which the name can be used
        // for a new one.
        if (owner && AllocationsOf(owner).empty()) resources_.erase(owner);
    }
    // With the GPU idle there may be no further batch to clear what was just retired. Starting the
    // next number does it at once: an address retired with last batch 7 goes when 8 starts.
    if (scheduler_.IsIdle()) addresses_.StartBatch(scheduler_.LastBatch() + 1);
    return S_OK;
}

// Locks are counted, not exclusive: each one returns the same pointer to the start of the storage
// and needs its own unlock. Locking doesn't wait for the GPU.
HRESULT MemoryManager::Lock2(D3DDDICB_LOCK2& arguments) {
    return ForEach(1, &arguments.hAllocation, [&](Allocation& allocation, uint32_t) {
        if (allocation.offered) ReportFault("the CPU locks an allocation that is on offer");
        ++allocation.locks;
        arguments.pData = allocation.storage->bytes.data();
        // Only an allocation without any GPU address is mapped here, so a second lock doesn't map
        // it again.
        if (state_.gpuUsesCpuAddresses && allocation.addresses.empty()) MapAtCpuAddress(arguments.hAllocation);
    });
}

void MemoryManager::MapAtCpuAddress(D3DKMT_HANDLE handle) {
    const auto allocation = Find(handle);
    const auto bytes = allocation->storage->bytes;
    // A CPU address is only sure to be page-aligned, and its neighbours may touch it. With the
    // default alignment and distance of 64 KiB, FindRoom would mostly settle on another address,
    // and the mapping would fail.
    addresses_.Map(allocation, {.address = reinterpret_cast<uintptr_t>(bytes.data()),
                                .size = bytes.size(),
                                .alignment = kPageSize,
                                .distance = 0});
}

HRESULT MemoryManager::Unlock2(const D3DDDICB_UNLOCK2& arguments) {
    return ForEach(1, &arguments.hAllocation, [&](Allocation& allocation, uint32_t) {
        // The cast gives both arms the type void. The count stays at zero after a fault and
        // doesn't wrap around.
        allocation.locks ? void(--allocation.locks) : ReportFault("an allocation is unlocked that is not locked");
    });
}

HRESULT MemoryManager::SetPriority(const D3DDDICB_SETPRIORITY& arguments) {
    return ForEach(arguments.NumAllocations, arguments.HandleList,
                   [&](Allocation& allocation, uint32_t i) { allocation.priority = arguments.pPriorities[i]; });
}

HRESULT MemoryManager::QueryResidency(const D3DDDICB_QUERYRESIDENCY& arguments) {
    return ForEach(arguments.NumAllocations, arguments.HandleList, [&](Allocation& allocation, uint32_t i) {
        // MakeResident raises the count at once, but the allocation counts as resident only when
        // the paging fence has reached its value.
        const bool resident = allocation.residentCount > 0 && allocation.resident.Passed();
        arguments.pResidencyStatus[i] = resident ? kResidentInGpuMemory : kNotResident;
    });
}

HRESULT MemoryManager::SetDisplayMode(const D3DDDICB_SETDISPLAYMODE& arguments) {
    return ForEach(1, &arguments.hPrimaryAllocation, [](Allocation& allocation, uint32_t) {
        if (!(allocation.flags & kAllocationPrimary)) ReportFault("a display mode needs a primary allocation");
    });
}

// --- residency -----------------------------------------------------------------------------------------------------

// Starts a paging operation: success, or E_PENDING with the fence value to reach.
HRESULT MemoryManager::Page(D3DKMT_HANDLE pagingQueue, PagingPoint& point, UINT64& fenceValue) {
    // The caller gets its own copy of the point, which shares the queue's fence and so can be
    // stored in an allocation or a mapping. E_PENDING is a failure code by its sign, though the
    // operation has started, so callers must tell it from real failures.
    const auto started = scheduler_.StartPaging(pagingQueue);
    if (!started) return E_INVALIDARG;
    point = *started;
    fenceValue = point.value;
    return point.Passed() ? S_OK : E_PENDING;
}

HRESULT MemoryManager::MakeResident(D3DDDI_MAKERESIDENT& arguments) {
    PagingPoint point;
    const HRESULT paged = Page(arguments.hPagingQueue, point, arguments.PagingFenceValue);
    if (Failed(paged) && paged != E_PENDING) return paged;
    arguments.NumBytesToTrim = 0;
    const HRESULT hr =
        ForEach(arguments.NumAllocations, arguments.AllocationList, [&](Allocation& allocation, uint32_t) {
            // Only the step from 0 to 1 takes the new paging point. Further calls just count, and
            // the allocation still waits for the first point.
            if (allocation.residentCount++ == 0) allocation.resident = point;
            // An offered allocation stays shut even when it becomes resident; Reclaim opens it
            // later, because the count is then above zero.
            if (!allocation.offered) allocation.lastBatch = kEveryBatch;
        });
    return Failed(hr) ? hr : paged;
}

HRESULT MemoryManager::Evict(D3DDDICB_EVICT& arguments) {
    arguments.NumBytesToTrim = 0;
    return ForEach(arguments.NumAllocations, arguments.AllocationList, [&](Allocation& allocation, uint32_t) {
        if (allocation.residentCount == 0) return ReportFault("an allocation is evicted that is not resident");
        // Evictions must match the calls that made it resident: after two of those, the first
        // eviction changes only the count. The second shuts out later batches, while those
        // submitted so far may still use the memory.
        if (--allocation.residentCount == 0)
            allocation.lastBatch = std::min(allocation.lastBatch, scheduler_.LastBatch());
    });
}

HRESULT MemoryManager::OfferAllocations(const D3DDDICB_OFFERALLOCATIONS& arguments) {
    return arguments.Flags ? RefuseArgument("only newer offers have flags") : OfferAllocations2(arguments);
}

HRESULT MemoryManager::OfferAllocations2(const D3DDDICB_OFFERALLOCATIONS& arguments) {
    return ForEach(arguments.NumAllocations, arguments.HandleList, [&](Allocation& allocation, uint32_t) {
        allocation.offered = true;
        allocation.mayDecommit = arguments.Flags & kAllowDecommit;
        // Batches submitted so far keep their access. The resident count isn't touched, which is
        // how Reclaim knows whether to open the allocation again.
        allocation.lastBatch = std::min(allocation.lastBatch, scheduler_.LastBatch());
    });
}

// In an auxiliary surface this means that a block was cleared.
constexpr std::byte kLostByte{1};

// Tells for each allocation whether its contents survived. Discarding takes effect here and not
// when the offer is made: the bytes are overwritten, so that a driver that goes on using them as
// if they were kept shows it.
HRESULT MemoryManager::Reclaim(uint32_t count, const D3DKMT_HANDLE* handles, BOOL* results, bool tellsDecommitted) {
    return ForEach(count, handles, [&](Allocation& allocation, uint32_t i) {
        if (!allocation.offered) return ReportFault("an allocation is reclaimed that was never offered");
        const bool discarded = state_.discardOffered && scheduler_.IsIdle();  // nothing goes that the GPU still reads
        const bool decommitted = discarded && tellsDecommitted && allocation.mayDecommit;
        if (discarded) std::ranges::fill(allocation.storage->bytes, kLostByte);
        // The results may be null. Without tellsDecommitted, lost memory is reported as kDiscarded
        // even if the offer allowed decommitting, and the allocation becomes usable again.
        if (results) results[i] = decommitted ? kNotCommitted : discarded ? kDiscarded : kKept;
        // The allocation stays on offer with its lastBatch unchanged, so later batches remain shut
        // out and locking it is a fault.
        if (decommitted) return;  // there is no memory that anybody could use
        allocation.offered = false;
        // One that isn't resident stays shut until MakeResident, which opens it now that the offer
        // is over.
        if (allocation.residentCount > 0) allocation.lastBatch = kEveryBatch;
    });
}

HRESULT MemoryManager::ReclaimAllocations(D3DDDICB_RECLAIMALLOCATIONS& arguments) {
    return Reclaim(arguments.NumAllocations, arguments.HandleList, arguments.pDiscarded, false);
}

HRESULT MemoryManager::Reclaim(D3DDDICB_RECLAIMALLOCATIONS2& arguments, bool tellsDecommitted) {
    PagingPoint point;
    // The paging operation starts before the handles are checked, so the fence value is set even
    // if one of them is refused. When all goes well, the caller gets S_OK or E_PENDING from here.
    const HRESULT paged = Page(arguments.hPagingQueue, point, arguments.PagingFenceValue);
    if (Failed(paged) && paged != E_PENDING) return paged;
    const HRESULT hr = Reclaim(arguments.NumAllocations, arguments.HandleList, arguments.pDiscarded, tellsDecommitted);
    return Failed(hr) ? hr : paged;
}

// --- GPU addresses -------------------------------------------------------------------------------------------------

HRESULT MemoryManager::MapGpuVirtualAddress(D3DDDI_MAPGPUVIRTUALADDRESS& arguments) {
    const auto allocation = Find(arguments.hAllocation);
    if (!allocation) return RefuseArgument("no such allocation to map: " + Hex(arguments.hAllocation));
    // One page more than the allocation may be mapped as a guard; nothing lies behind it.
    const uint64_t pages = allocation->storage->bytes.size() / kPageSize + 1;
    // An allocation of three pages gives pages = 4. Two pages at offset 2 fit, the second being
    // the guard, but offset 3 is refused. Comparing with the difference avoids a sum that could
    // overflow.
    if (arguments.SizeInPages == 0 || arguments.SizeInPages > pages ||
        arguments.OffsetInPages > pages - arguments.SizeInPages)
        return RefuseArgument("a GPU address range is larger than its allocation");

    const auto layout = LayoutFrom(allocation->storage->privateData);
    PagingPoint point;
    const HRESULT paged = Page(arguments.hPagingQueue, point, arguments.PagingFenceValue);
    if (Failed(paged) && paged != E_PENDING) return paged;
    // The mapping carries the paging point, so the address is known at once but leads nowhere
    // until the fence has passed. The alignment is at least 64 KiB, and more if the layout has
    // larger pages.
    const auto address = addresses_.Map(allocation,
                                        {.address = arguments.BaseAddress,
                                         .minimum = arguments.MinimumAddress,
                                         .maximum = arguments.MaximumAddress,
                                         .size = arguments.SizeInPages * kPageSize,
                                         .offset = arguments.OffsetInPages * kPageSize,
                                         .alignment = std::max<uint64_t>(AddressSpace::kGap, layout->pageSize)},
                                        point);
    if (!address) return E_OUTOFMEMORY;
    arguments.VirtualAddress = *address;
    return paged;
}

HRESULT MemoryManager::ReserveGpuVirtualAddress(D3DDDI_RESERVEGPUVIRTUALADDRESS& arguments) {
    // Updates replace whole tiles, so a range must consist of them. The default alignment of the
    // address space equals the tile size, so the start lies on a tile as well.
    if (arguments.Size == 0 || arguments.Size % TileRange::kTile)
        return RefuseArgument("only whole tiles of 64 KiB can be reserved");
    if (arguments.Size > kLargestAllocation) return E_OUTOFMEMORY;
    const auto range = std::make_shared<TileRange>(arguments.Size);
    const auto address = addresses_.Map(range, {.address = arguments.BaseAddress,
                                                .minimum = arguments.MinimumAddress,
                                                .maximum = arguments.MaximumAddress,
                                                .size = arguments.Size});
    if (!address) return E_OUTOFMEMORY;
    // The table shares the range with the address space. UpdateOf searches it by address, and
    // freeing relies on there being just these two owners.
    reserved_.emplace(*address, range);
    arguments.VirtualAddress = *address;
    return S_OK;
}

HRESULT MemoryManager::FreeGpuVirtualAddress(const D3DDDICB_FREEGPUVIRTUALADDRESS& arguments) {
    constexpr long kUsers = 2;  // this and the address space; updates on their way are others
    const auto range = reserved_.find(arguments.BaseAddress);
    if (range == reserved_.end() || range->second->Size() != arguments.Size)
        return RefuseArgument("GPU addresses are freed that were not reserved");
    // Each update that hasn't been carried out holds a copy of the pointer, so a third owner means
    // that one is still to come.
    if (range->second.use_count() > kUsers) ReportFault("GPU addresses are freed that are about to be updated");
    reserved_.erase(range);
    // Unlike the addresses of a deallocated allocation, these aren't retired: the mapping goes at
    // once, for batches already submitted too.
    return addresses_.Free(arguments.BaseAddress) ? S_OK : RefuseArgument("a GPU address is freed that leads nowhere");
}

// Checks one operation now and returns the work for later, or null after reporting a fault. The
// returned function owns the range and the allocation, so both still exist when it runs, even if
// their handles have gone by then.
std::function<void()> MemoryManager::UpdateOf(const D3DDDI_UPDATEGPUVIRTUALADDRESS_OPERATION& operation) {
    const auto refuse = [](const char* what) {
        ReportFault(what);
        return nullptr;
    };
    const uint64_t address = operation.BaseAddress, size = operation.SizeInBytes;
    // The range that may hold the address is the last one that starts at or before it, hence one
    // step back from upper_bound.
    auto found = reserved_.upper_bound(address);
    if (found == reserved_.begin()) return refuse("GPU addresses are updated that were not reserved");
    const auto& [start, range] = *--found;
    const uint64_t offset = address - start, end = range->Size();
    if (offset >= end || size > end - offset) return refuse("GPU addresses are updated that were not reserved");
    // A tile is a power of two, so a single remainder tests both values: offset 0x10000 and size
    // 0x18000 combine to 0x18000, which leaves 0x8000 and is refused.
    if (size == 0 || (offset | size) % TileRange::kTile) return refuse("an update cuts a tile");
    switch (operation.OperationType) {
        case D3DDDI_UPDATEGPUVIRTUALADDRESS_UNMAP:
            return [=] { range->Map(offset, size, nullptr, 0); };
        case D3DDDI_UPDATEGPUVIRTUALADDRESS_MAP: {
            const auto& [hAllocation, first, count, protection, driverProtection] = operation.Map;
            const auto allocation = Find(hAllocation);
            if (!allocation) return refuse("tiles are mapped to no allocation");
            // The length on the allocation's side must equal the length of the address range, and
            // the part must lie wholly inside a storage that has pages.
            if (count != size || first % TileRange::kTile || !allocation->storage->HasPages(first, size))
                return refuse("tiles are mapped to memory that holds none");
            return [=, first = first] { range->Map(offset, size, allocation, first); };
        }
        default:
            return refuse("the kernel driver does not offer this update of GPU addresses");
    }
}

HRESULT MemoryManager::UpdateGpuVirtualAddress(const D3DDDICB_UPDATEGPUVIRTUALADDRESS& arguments) {
    constexpr UINT kMostOperations = 1024;
    if (arguments.NumOperations == 0 || arguments.NumOperations > kMostOperations)
        return RefuseArgument("an update of GPU addresses has 1 to 1024 operations");
    // Every operation is checked before any is queued, so one bad operation refuses the whole
    // update. They run in the order given, so where two touch the same tile, the later one wins.
    std::vector<std::function<void()>> updates;
    for (const auto& operation : std::span(arguments.Operations, arguments.NumOperations)) {
        updates.push_back(UpdateOf(operation));
        if (!updates.back()) return E_INVALIDARG;
    }
    return scheduler_.Update(arguments, [updates = std::move(updates)] {
        for (const auto& update : updates) update();
    });
}

// --- for the runtime -----------------------------------------------------------------------------------------------

MemoryManager::SharedMemory MemoryManager::Share(RuntimeHandle name) const {
    // An unknown name gives an empty result. The storages are shared, not copied, so what one
    // device writes the others see; only the resource's private data is copied.
    const auto found = resources_.find(name);
    SharedMemory memory;
    if (found != resources_.end()) memory.resourceData = found->second.data;
    for (const D3DKMT_HANDLE handle : AllocationsOf(name)) memory.allocations.push_back(Find(handle)->storage);
    return memory;
}

std::vector<D3DKMT_HANDLE> MemoryManager::Open(const SharedMemory& memory, RuntimeHandle name) {
    resources_[name].data = memory.resourceData;
    std::vector<D3DKMT_HANDLE> handles;
    // Each storage gets a new handle and a record of its own, so residency, offers and locks are
    // counted apart from those of the device that shared it.
    for (const auto& storage : memory.allocations) handles.push_back(Add(storage, name, name));
    return handles;
}

std::shared_ptr<Storage> MemoryManager::ContentsOf(RuntimeHandle resource) const {
    const auto first =
        std::ranges::find_if(allocations_, [&](const auto& entry) { return entry.second->resource == resource; });
    return first == allocations_.end() ? nullptr : first->second->storage;
}

// Whether names follow isn't known, so either has to do.
void MemoryManager::Rotate(std::span<const RuntimeHandle> resources) {
    const auto rotate = [&](RuntimeHandle& handle) {
        const auto owner = std::ranges::find(resources, handle);
        // For resources A, B, C, what belonged to B goes to A, C's to B, and A's to C. Each field
        // is looked up once by its old value, so no step sees the result of another.
        if (owner != resources.end()) handle = owner == resources.begin() ? resources.back() : *std::prev(owner);
    };
    for (auto& [handle, allocation] : allocations_) {
        rotate(allocation->resource);
        // If names stay behind, the memory must still be given back under the name that it was
        // allocated with, though its contents now belong to another resource.
        if (state_.namesFollowMemory) rotate(allocation->name);
    }
}

void MemoryManager::NoteDestroyed(RuntimeHandle resource) {
    const auto found = resources_.find(resource);
    // The entry itself stays until its last allocation is given back. The mark only lets a tile
    // pool go by its handle from now on.
    if (found != resources_.end()) found->second.isDestroyed = true;
}

std::vector<D3DKMT_HANDLE> MemoryManager::AllocationsOf(RuntimeHandle name) const {
    std::vector<D3DKMT_HANDLE> handles;
    for (const auto& [handle, allocation] : allocations_) {
        // A null name matches nothing, so allocations without a resource are never treated as one
        // group. Scanning the table keeps the answer right after Rotate has changed the names.
        if (name && allocation->name == name) handles.push_back(handle);
    }
    return handles;
}

size_t MemoryManager::AddressCount() const {
    // The sum starts with the reserved ranges, which have one address each. Retired addresses
    // don't count, since Retire empties the allocation's list.
    return std::transform_reduce(allocations_.begin(), allocations_.end(), reserved_.size(), std::plus(),
                                 [](const auto& entry) { return entry.second->addresses.size(); });
}

size_t MemoryManager::LockCount() const {
    // Locks that were never undone drop out of the sum when their allocation is given back.
    return std::transform_reduce(allocations_.begin(), allocations_.end(), size_t{0}, std::plus(),
                                 [](const auto& entry) { return entry.second->locks; });
}

}  // namespace host
