/*
 * Receives the driver's callbacks for one device and hands them to its memory manager or its
 * scheduler, which work on the state shared with the adapter's Kernel. KernelEntry finds the
 * device from the handle, checks the record, locks the state and lets planned failures and removal
 * have their say before the real work starts. Presents take a shorter way and are only kept, for
 * TakePresents. The methods that the host and tests call lock the same mutex, some after letting
 * the device catch up. A device that ends while the driver still holds something reports it.
 */
#include "host/kernel/kernel_device.h"

#include "host/kernel/any_threads_work.h"
#include "host/kernel/faults.h"
#include "host/kernel/record_rules.h"
#include "kernel_driver/adapter_fields.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <optional>
#include <ostream>
#include <sstream>
#include <string>
#include <utility>

namespace host {

// Notices when two calls use the context at once. It has to be built before the state's mutex is
// taken: behind the mutex calls come one after another, and an overlap would never show.
class KernelDevice::ContextCall {
public:
    ContextCall(KernelDevice& device, std::string_view name) : device_(device) {
        // The first call in reads 0; one that comes before it has left reads 1 and is reported.
        // The count goes up in either case, so that the destructor's decrement always matches.
        if (device.contextCalls_++ != 0) Refuse(name, " comes while another thread uses the context");
        // The flag belongs to the thread, so this catches a callback made from within the create
        // or destroy call that the same thread is in.
        if (AnyThreadsWork::IsGoingOn()) Refuse(name, " comes from where any thread may be at work");
    }
    ~ContextCall() { --device_.contextCalls_; }
    ContextCall(const ContextCall&) = delete;

private:
    static void Refuse(std::string_view name, const char* why) { ReportFault(std::string(name) + why); }

    KernelDevice& device_;
};

// The way in, the same for all callbacks: whose device it is, failures that a test planned, one call at a time.
struct KernelEntry {
    // Reports a bad handle and a null record separately, so one call can cause both faults. Null
    // means that the caller has to answer E_INVALIDARG, also when CheckRecord turned the record
    // down.
    template <class Record>
    static KernelDevice* Find(std::string_view callback, RuntimeHandle hDevice, const Record* arguments) {
        KernelDevice* device = KernelDevice::From(hDevice);
        if (!device) ReportFault(std::string(callback) + " got a handle that is no device");
        if (!arguments) ReportFault(std::string(callback) + " got no record");
        return arguments && Succeeded(CheckRecord(*arguments)) ? device : nullptr;
    }

    template <class Record, class Call>
    static HRESULT Run(KernelCall name, RuntimeHandle hDevice, const Record* arguments, Call call) {
        KernelDevice* device = Find(NameOf(name), hDevice, arguments);
        if (!device) return E_INVALIDARG;
        // Declared outside the condition so that it lasts until the call is over; it stays empty
        // for calls that need no context.
        std::optional<KernelDevice::ContextCall> contextCall;
        if (NeedsContext(name)) contextCall.emplace(*device, NameOf(name));
        const std::scoped_lock lock(device->state_.mutex);
        // Noted before the failures are counted, so TakeCalls also shows calls that a plan
        // refuses.
        device->state_.NoteCall(NameOf(name));
        const HRESULT planned = device->state_.failures.Count(name);
        // A planned removal lasts: this call answers it, and later ones meet the check below even
        // though the plan is used up.
        if (planned == D3DDDIERR_DEVICEREMOVED) device->scheduler_.Remove();
        if (Failed(planned)) return planned;
        if (device->scheduler_.IsRemoved() && !WorksAfterRemoval(name)) return D3DDDIERR_DEVICEREMOVED;
        // The driver is on the stack here and nothing may be thrown through it, so running out of
        // memory becomes a result.
        try {
            return call(*device);
        } catch (const std::bad_alloc&) {
            return E_OUTOFMEMORY;
        }
    }

    // Packs its one source into the same form as a list of planes, so that Show can treat both
    // kinds alike. Neither goes through Run: planned failures don't count presents, and
    // SetPresentResult decides their answer instead.
    static HRESULT DDI_CALL Present(RuntimeHandle hDevice, DXGIDDICB_PRESENT* arguments) {
        KernelDevice* device = Find("pfnPresentCb", hDevice, arguments);
        if (!device) return E_INVALIDARG;
        return Show(*device, arguments->hContext,
                    {{arguments->hSrcAllocation}, arguments->hDstAllocation, arguments->pDXGIContext});
    }

    static HRESULT DDI_CALL PresentPlanes(RuntimeHandle hDevice,
                                          const DXGIDDICB_PRESENT_MULTIPLANE_OVERLAY* arguments) {
        KernelDevice* device = Find("pfnPresentMultiplaneOverlayCb", hDevice, arguments);
        if (!device) return E_INVALIDARG;
        // The count comes from the driver and has to be checked before it sizes the span below,
        // which must not reach beyond the array.
        if (arguments->AllocationInfoCount > std::size(arguments->AllocationInfo))
            return RefuseArgument("more planes are presented than the record holds");
        host::Present present{{}, 0, arguments->pDXGIContext};
        for (const auto& plane : std::span(arguments->AllocationInfo).first(arguments->AllocationInfoCount))
            present.sources.push_back(plane.hAllocation);
        return Show(*device, arguments->hContext, std::move(present));
    }

    static HRESULT Show(KernelDevice& device, D3DKMT_HANDLE context, host::Present present) {
        const KernelDevice::ContextCall contextCall(device, "pfnPresentCb");
        const std::scoped_lock lock(device.state_.mutex);
        if (device.scheduler_.IsRemoved()) return D3DDDIERR_DEVICEREMOVED;
        if (!device.scheduler_.HasContext(context)) return RefuseArgument("a present needs the device's context");
        // Zero passes as known, since presents of planes have no destination and leave it 0.
        const auto isKnown = [&](D3DKMT_HANDLE handle) { return handle == 0 || device.memory_.Find(handle); };
        if (!std::ranges::all_of(present.sources, isKnown) || !isKnown(present.destination))
            return RefuseArgument("what is presented, or where to, is no allocation");
        // Comes after the checks, so a refused present is neither noted nor kept. Presents of
        // planes are noted under this name, too.
        device.state_.NoteCall("pfnPresentCb");
        // Records how far the batches had come, so that a reader of TakePresents can tell which
        // ones precede this present.
        present.batchesBefore = device.scheduler_.LastBatch();
        // The present is kept even if the result set for it is a failure.
        device.presents_.push_back(std::move(present));
        return device.presentResult_;
    }

    // The scheduler runs the batch; which primaries it names is the memory manager's to check.
    static HRESULT DDI_CALL SubmitCommand(RuntimeHandle hDevice, const D3DDDICB_SUBMITCOMMAND* arguments) {
        return Run(KernelCall::SubmitCommand, hDevice, arguments, [&](KernelDevice& device) {
            // Caps the driver's count before it sizes the span. One handle among these that is
            // unknown or no primary refuses the whole batch, before the scheduler sees it.
            const UINT count = std::min(arguments->NumPrimaries, kMaxWrittenPrimaries);
            for (const D3DKMT_HANDLE primary : std::span(arguments->WrittenPrimaries).first(count)) {
                const auto allocation = device.memory_.Find(primary);
                if (!allocation || !(allocation->flags & kAllocationPrimary))
                    return RefuseArgument("a written primary is none");
            }
            return device.scheduler_.SubmitCommand(*arguments);
        });
    }

    // A driver still has to give back what it holds after a removal, and may wait on the CPU while
    // doing so.
    static bool WorksAfterRemoval(KernelCall name) {
        return IsRelease(name) || name == KernelCall::WaitForSynchronizationObjectFromCpu;
    }

    // The second argument only selects the overload by its type. Callers pass null, and it is
    // never read.
    static MemoryManager& PartOf(KernelDevice& device, const MemoryManager*) { return device.memory_; }
    static Scheduler& PartOf(KernelDevice& device, const Scheduler*) { return device.scheduler_; }

    // What nobody else answers: presents may be paced, at 60 frames a second.
    static HRESULT AnswerEscape(std::span<std::byte> data) {
        PresentPacingEscape pacing;
        // Size and code together identify the question. Anything else succeeds with its data
        // unchanged.
        if (data.size() != sizeof pacing) return S_OK;
        std::memcpy(static_cast<void*>(&pacing), data.data(), sizeof pacing);
        if (pacing.header.code != EscapeCode::PresentPacing) return S_OK;
        pacing.allowed = 1;
        // A second has 1,000,000 microseconds; divided by 60 that is 16,666.7, rounded up here.
        pacing.frameMicroseconds = 16'667;
        std::memcpy(data.data(), &pacing, sizeof pacing);
        return S_OK;
    }

    // Only the escape names the adapter first, and its device in the record.
    static HRESULT DDI_CALL Escape(RuntimeHandle hAdapter, D3DDDICB_ESCAPE* arguments) {
        // A null record can't name a device, so null goes in as the handle and Find reports both.
        return Run(KernelCall::Escape, arguments ? arguments->hDevice : nullptr, arguments, [&](KernelDevice& device) {
            if (hAdapter != device.kernel_.Handle()) return RefuseArgument("an escape needs the adapter's handle");
            // Zero stands for no context and is let through.
            if (arguments->hContext && !device.scheduler_.HasContext(arguments->hContext))
                return RefuseArgument("an escape is for a context that the device doesn't have");
            const std::span data(static_cast<std::byte*>(arguments->pPrivateDriverData),
                                 arguments->PrivateDriverDataSize);
            // A handler replaces the default completely, so the question about pacing goes to it
            // as well.
            return device.state_.escapeHandler ? device.state_.escapeHandler(data) : AnswerEscape(data);
        });
    }
};

namespace {

template <KernelCall name, auto function>
struct Played;
// Takes the part and the record type from the member function's own type, so PLAYED_BY needs just
// a part and a name. A function of another shape matches no definition and doesn't compile, nor
// does one whose record differs from the callback's.
template <KernelCall name, class Part, class Record, HRESULT (Part::*function)(Record&)>
struct Played<name, function> {
    static HRESULT DDI_CALL Call(RuntimeHandle hDevice, Record* arguments) {
        return KernelEntry::Run(name, hDevice, arguments, [&](KernelDevice& device) {
            return (KernelEntry::PartOf(device, static_cast<Part*>(nullptr)).*function)(*arguments);
        });
    }
};

// Looks at neither the handle nor the record: the call itself is the fault.
template <KernelCall name, class Record>
HRESULT DDI_CALL NotPlayed(RuntimeHandle, Record*) {
    return RefuseArgument("the kernel driver does not offer " + std::string(NameOf(name)));
}

// Fills every slot with a refusal first and then replaces those that are played, so a callback
// left out below is reported instead of being a null pointer. The list has to follow the order of
// the structure's fields. CreateContextVirtual keeps its refusal here, because contexts are made
// through KernelDevice::CreateContext.
D3DDDI_DEVICECALLBACKS MakeCallbacks() {
    D3DDDI_DEVICECALLBACKS callbacks = {
#define KERNEL_CALLBACK(index, name, record) NotPlayed<KernelCall::name, record>,
        KERNEL_CALLBACKS(KERNEL_CALLBACK)
#undef KERNEL_CALLBACK
    };
    callbacks.pfnEscapeCb = KernelEntry::Escape;
    callbacks.pfnSubmitCommandCb = KernelEntry::SubmitCommand;

#define PLAYED_BY(Part, name) callbacks.pfn##name##Cb = Played<KernelCall::name, &Part::name>::Call
    PLAYED_BY(MemoryManager, Allocate);
    PLAYED_BY(MemoryManager, Deallocate);
    PLAYED_BY(MemoryManager, Deallocate2);
    PLAYED_BY(MemoryManager, Lock2);
    PLAYED_BY(MemoryManager, Unlock2);
    PLAYED_BY(MemoryManager, SetPriority);
    PLAYED_BY(MemoryManager, QueryResidency);
    PLAYED_BY(MemoryManager, SetDisplayMode);
    PLAYED_BY(MemoryManager, AcquireResource);
    PLAYED_BY(MemoryManager, ReleaseResource);
    PLAYED_BY(MemoryManager, MakeResident);
    PLAYED_BY(MemoryManager, Evict);
    PLAYED_BY(MemoryManager, OfferAllocations);
    PLAYED_BY(MemoryManager, OfferAllocations2);
    PLAYED_BY(MemoryManager, ReclaimAllocations);
    PLAYED_BY(MemoryManager, ReclaimAllocations2);
    PLAYED_BY(MemoryManager, ReclaimAllocations3);
    PLAYED_BY(MemoryManager, MapGpuVirtualAddress);
    PLAYED_BY(MemoryManager, ReserveGpuVirtualAddress);
    PLAYED_BY(MemoryManager, FreeGpuVirtualAddress);
    PLAYED_BY(MemoryManager, UpdateGpuVirtualAddress);
    PLAYED_BY(Scheduler, CreatePagingQueue);
    PLAYED_BY(Scheduler, DestroyPagingQueue);
    PLAYED_BY(Scheduler, CreateSynchronizationObject2);
    PLAYED_BY(Scheduler, DestroySynchronizationObject);
    PLAYED_BY(Scheduler, WaitForSynchronizationObjectFromCpu);
    PLAYED_BY(Scheduler, WaitForSynchronizationObjectFromGpu);
    PLAYED_BY(Scheduler, SignalSynchronizationObjectFromGpu);
    PLAYED_BY(Scheduler, DestroyContext);
#undef PLAYED_BY
    return callbacks;
}

}  // namespace

const D3DDDI_DEVICECALLBACKS KernelDevice::kCallbacks = MakeCallbacks();

// The driver calls the first two; the rest belong to hardware queues and newer overlays.
const DXGI_DDI_BASE_CALLBACKS KernelDevice::kDxgiCallbacks = {
    .pfnPresentCb = KernelEntry::Present,
    .pfnPresentMultiplaneOverlayCb = KernelEntry::PresentPlanes,
    .pfnPresentMultiplaneOverlay1Cb = [](RuntimeHandle, const void*) DDI_CALL { return E_NOTIMPL; },
    .pfnSubmitPresentBltToHwQueueCb = [](RuntimeHandle, const void*) DDI_CALL { return E_NOTIMPL; },
    .pfnSubmitPresentToHwQueueCb = [](RuntimeHandle, const void*) DDI_CALL { return E_NOTIMPL; },
};

std::ostream& operator<<(std::ostream& out, const Holdings& holdings) {
    return out << holdings.resources << " resources, " << holdings.allocations << " allocations, " << holdings.addresses
               << " GPU addresses, " << holdings.locks << " locks, " << holdings.fences << " fences, "
               << holdings.pagingQueues << " paging queues, " << holdings.contexts << " contexts";
}

KernelDevice::KernelDevice(Kernel& kernel)
    : kernel_(kernel),
      state_(kernel.state_),
      scheduler_(kernel.info.RenderCoreFamily(), state_, addresses_),
      memory_(state_, addresses_, scheduler_) {
    const std::scoped_lock lock(state_.mutex);
    // Registers the address, not a copy, so a function put into catchUp later is found too. The
    // destructor has to take out the same address.
    state_.catchUps.push_back(&catchUp);
}

KernelDevice::~KernelDevice() {
    {
        // The block ends the lock before Held below, which locks the same mutex again. Once the
        // entry is gone, the shared state no longer points into this object.
        const std::scoped_lock lock(state_.mutex);
        std::erase(state_.catchUps, &catchUp);
    }
    const Holdings held = Held();
    if (held == Holdings{}) return;
    std::ostringstream text;
    text << "the driver left behind at the kernel driver: " << held;
    ReportFault(text.str());
}

// Only this device's own thread may have it catch up, and has no business with others.
std::unique_lock<std::mutex> KernelDevice::LockAfterCatchUp() const {
    // Runs before the lock is taken, because callbacks that it sets off come in through Run and
    // need the mutex themselves.
    if (catchUp) catchUp();
    return std::unique_lock(state_.mutex);
}

// One lock covers all the counts, so they describe the same moment.
Holdings KernelDevice::Held() const {
    const auto lock = LockAfterCatchUp();
    return {.resources = memory_.ResourceCount(),
            .allocations = memory_.AllocationCount(),
            .addresses = memory_.AddressCount(),
            .locks = memory_.LockCount(),
            .fences = scheduler_.FenceCount(),
            .pagingQueues = scheduler_.PagingQueueCount(),
            .contexts = scheduler_.ContextCount()};
}

void KernelDevice::RunGpu() {
    const auto lock = LockAfterCatchUp();
    scheduler_.RunAll();
}

// From here on callbacks answer D3DDDIERR_DEVICEREMOVED, except for those that WorksAfterRemoval
// names.
void KernelDevice::Remove() {
    const auto lock = LockAfterCatchUp();
    scheduler_.Remove();
}

// Goes through Run like a callback from the driver, so that planned failures, noted calls and
// removal apply to it as well.
HRESULT KernelDevice::CreateContext(D3DDDICB_CREATECONTEXTVIRTUAL* arguments) {
    return KernelEntry::Run(KernelCall::CreateContextVirtual, Handle(), arguments,
                            [&](KernelDevice& device) { return device.scheduler_.CreateContextVirtual(*arguments); });
}

// Asks about the whole adapter, as plans are shared by its devices: a failure that struck another
// device counts. Before the first one strikes, the last result is S_OK. The plain lock, without
// catching up, doesn't tie the caller to the device's own thread.
bool KernelDevice::HasRefusedWith(HRESULT result) const {
    const std::scoped_lock lock(state_.mutex);
    return state_.failures.Last() == result;
}

std::shared_ptr<Storage> KernelDevice::MemoryOf(RuntimeHandle resource) const {
    const std::scoped_lock lock(state_.mutex);
    return memory_.ContentsOf(resource);
}

// Null when the handle names no allocation. The caller shares ownership, so the storage stays
// valid after the lock is gone, even if the driver deallocates it.
std::shared_ptr<Storage> KernelDevice::MemoryOf(D3DKMT_HANDLE allocation) const {
    const std::scoped_lock lock(state_.mutex);
    const auto found = memory_.Find(allocation);
    return found ? found->storage : nullptr;
}

MemoryManager::SharedMemory KernelDevice::Share(RuntimeHandle resource) const {
    const std::scoped_lock lock(state_.mutex);
    return memory_.Share(resource);
}

std::vector<D3DKMT_HANDLE> KernelDevice::Open(const MemoryManager::SharedMemory& memory, RuntimeHandle resource) {
    const std::scoped_lock lock(state_.mutex);
    return memory_.Open(memory, resource);
}

// Calls the memory manager directly, past Run, so no planned failure can stop it and TakeCalls
// doesn't show it.
void KernelDevice::Close(RuntimeHandle resource) {
    const std::scoped_lock lock(state_.mutex);
    memory_.Deallocate2({.hResource = resource});
}

void KernelDevice::Rotate(std::span<const RuntimeHandle> resources) {
    const std::scoped_lock lock(state_.mutex);
    memory_.Rotate(resources);
}

void KernelDevice::NoteDestroyed(RuntimeHandle resource) {
    const std::scoped_lock lock(state_.mutex);
    memory_.NoteDestroyed(resource);
}

// Presents that come in while catching up are part of the answer. The list starts empty again
// afterwards.
std::vector<Present> KernelDevice::TakePresents() {
    const auto lock = LockAfterCatchUp();
    return std::exchange(presents_, {});
}

// Holds for presents from now on; those that come in while catching up still get the former
// result. Removal and refused arguments take precedence over it.
void KernelDevice::SetPresentResult(HRESULT result) {
    const auto lock = LockAfterCatchUp();
    presentResult_ = result;
}

}  // namespace host
