/*
 * Plays the GPU's scheduler inside the caller's own calls: each context holds a queue of waits,
 * signals and batches, and a step runs once it is at the front and its fences allow it. Fences tie
 * contexts, paging queues and address updates together, since a new value may let a waiting step
 * or update go on. Work may finish at once or stay pending, as the paces in the kernel state
 * decide, and a later wait then drives it forward. A batch that the GPU refuses removes the
 * device, which drops pending work and lifts the fences to their highest value.
 */
#include "host/kernel/scheduler.h"

#include "host/gpu/commands/print.h"
#include "host/kernel/default_adapter.h"
#include "host/kernel/faults.h"

#include <algorithm>
#include <cstring>

namespace host {
namespace {

constexpr uint64_t kFenceAddresses = 0x7F00'0000'0000;
// No wanted value is greater, so HasReached is true at once for a fence that stands here.
constexpr uint64_t kRemoved = UINT64_MAX;  // what every fence of a removed device shows

}  // namespace

// --- fences --------------------------------------------------------------------------------------------------------

std::shared_ptr<Fence> Scheduler::NewFence(uint64_t value) {
    auto fence = std::make_shared<Fence>(value);
    addresses_.Map(fence, {.minimum = kFenceAddresses, .size = kPageSize});
    return fence;
}

// A fence is either created by itself or belongs to a paging queue, which keeps its handle in
// hFence; the queue's own handle finds nothing here. Null when neither place has it.
std::shared_ptr<Fence> Scheduler::FindFence(D3DKMT_HANDLE handle) const {
    if (const auto found = fences_.find(handle); found != fences_.end()) return found->second;
    const auto queue = std::ranges::find_if(pagingQueues_, [&](auto& entry) { return entry.second.hFence == handle; });
    return queue == pagingQueues_.end() ? nullptr : queue->second.fence;
}

// Resolves all handles before anything is queued, so one unknown handle refuses the whole list.
// The entries share ownership of their fences, so a queued step can still use one whose handle is
// destroyed meanwhile. A count of 0 gives an empty list, not a failure.
std::optional<std::vector<Scheduler::FenceValue>> Scheduler::FenceValues(uint32_t count, const D3DKMT_HANDLE* handles,
                                                                         const UINT64* values) const {
    std::vector<FenceValue> all;
    for (uint32_t i = 0; i < count; ++i) {
        auto fence = FindFence(handles[i]);
        if (!fence) {
            ReportFault("no such fence: " + Hex(handles[i]));
            return std::nullopt;
        }
        all.push_back({handles[i], std::move(fence), values[i]});
    }
    return all;
}

HRESULT Scheduler::CreateSynchronizationObject2(D3DDDICB_CREATESYNCHRONIZATIONOBJECT2& arguments) {
    if (arguments.Type != kMonitoredFence) return RefuseArgument("only monitored fences (type 5) can be created");
    const auto fence = NewFence(arguments.InitialFenceValue);
    arguments.FenceValueCPUVirtualAddress = fence->Address();
    arguments.FenceValueGPUVirtualAddress = fence->addresses.front();
    arguments.hSyncObject = state_.NewHandle();
    fences_.emplace(arguments.hSyncObject, fence);
    return S_OK;
}

// Unlike memory, its address goes at once, whatever batch may still write there.
HRESULT Scheduler::DestroySynchronizationObject(const D3DDDICB_DESTROYSYNCHRONIZATIONOBJECT& arguments) {
    const auto found = fences_.find(arguments.hSyncObject);
    if (found == fences_.end()) return RefuseArgument("no such fence to destroy: " + Hex(arguments.hSyncObject));
    // This is only reported: the update shares ownership of the fence, and the destruction goes
    // on.
    if (std::ranges::count(updates_, found->second, [](const auto& update) { return update.start.fence; }))
        ReportFault("a fence is destroyed for which addresses wait to change");
    addresses_.Retire(*found->second, 0);
    fences_.erase(found);
    return S_OK;
}

HRESULT Scheduler::WaitForSynchronizationObjectFromCpu(const D3DDDICB_WAITFORSYNCHRONIZATIONOBJECTFROMCPU& arguments) {
    const auto all = FenceValues(arguments.ObjectCount, arguments.ObjectHandleArray, arguments.FenceValueArray);
    if (!all) return E_INVALIDARG;
    for (const FenceValue& wanted : *all) {
        // Reach runs pending work of every context if need be, also when the GPU is late. When
        // nothing can move any more, the value can't come: with the fence at 3, 5 wanted and
        // nothing left to run, the call is refused instead of hanging.
        if (Reach(wanted)) continue;
        return RefuseArgument("the CPU waits for ever: fence " + Hex(wanted.hFence) + " stands at " +
                              std::to_string(wanted.fence->Value()) + ", and nobody submitted value " +
                              std::to_string(wanted.value));
    }
    return S_OK;
}

// --- paging --------------------------------------------------------------------------------------------------------

HRESULT Scheduler::CreatePagingQueue(D3DDDICB_CREATEPAGINGQUEUE& arguments) {
    PagingQueue queue{state_.NewHandle(), NewFence(0)};
    arguments.hPagingQueue = state_.NewHandle();
    // The fence isn't entered in fences_, so FindFence gets to it through the queue, and
    // DestroySynchronizationObject refuses its handle.
    arguments.hSyncObject = queue.hFence;
    arguments.FenceValueCPUVirtualAddress = queue.fence->Address();
    pagingQueues_.emplace(arguments.hPagingQueue, std::move(queue));
    return S_OK;
}

HRESULT Scheduler::DestroyPagingQueue(const D3DDDI_DESTROYPAGINGQUEUE& arguments) {
    const auto found = pagingQueues_.find(arguments.hPagingQueue);
    if (found == pagingQueues_.end())
        return RefuseArgument("no such paging queue to destroy: " + Hex(arguments.hPagingQueue));
    // Completes all requests first. Once the queue is erased, FinishPaging can't find it, and a
    // step that still waits for one of these values would be stuck.
    found->second.fence->Set(found->second.lastRequest);
    addresses_.Retire(*found->second.fence, lastBatch_);
    pagingQueues_.erase(found);
    return S_OK;
}

std::optional<PagingPoint> Scheduler::StartPaging(D3DKMT_HANDLE pagingQueue) {
    const auto found = pagingQueues_.find(pagingQueue);
    if (found == pagingQueues_.end()) {
        ReportFault("no such paging queue: " + Hex(pagingQueue));
        return std::nullopt;
    }
    PagingQueue& queue = found->second;
    // Each request takes the next number, and the fence reaching it means that the request is
    // done. If the pace isn't due, the fence stays behind until HasReached asks for the value. If
    // it is, older requests complete along with this one.
    ++queue.lastRequest;
    if (pagingPace_.IsDue(state_.pagingPace)) queue.fence->Set(queue.lastRequest);
    return PagingPoint{queue.fence, queue.lastRequest};
}

bool Scheduler::FinishPaging(const FenceValue& wanted) {
    const auto queue =
        std::ranges::find_if(pagingQueues_, [&](auto& entry) { return entry.second.fence == wanted.fence; });
    // Only what was requested can be finished. With lastRequest at 5, a wait for 6 fails, and a
    // wait for 4 sets the fence to 4 and leaves request 5 pending. The caller makes sure that the
    // fence is still below the wanted value, or this would lower it.
    if (queue == pagingQueues_.end() || queue->second.lastRequest < wanted.value) return false;
    wanted.fence->Set(wanted.value);
    return true;
}

// --- contexts ------------------------------------------------------------------------------------------------------

HRESULT Scheduler::CreateContextVirtual(D3DDDICB_CREATECONTEXTVIRTUAL& arguments) {
    if (!arguments.pPrivateDriverData || arguments.PrivateDriverDataSize != sizeof(ContextData))
        return RefuseArgument("a context needs " + std::to_string(sizeof(ContextData)) + " bytes of private data");
    arguments.hContext = state_.NewHandle();
    // Each context has a Gpu of its own, but all of them work on the same address space.
    contexts_[arguments.hContext].gpu = std::make_unique<Gpu>(family_, addresses_);
    return S_OK;
}

HRESULT Scheduler::DestroyContext(const D3DDDICB_DESTROYCONTEXT& arguments) {
    const auto found = contexts_.find(arguments.hContext);
    if (found == contexts_.end()) return RefuseArgument("no such context to destroy: " + Hex(arguments.hContext));
    // Steps of other contexts run too, since one of them may signal what this context waits for.
    while (!found->second.steps.empty() && Advance()) {
    }
    const bool stuck = !found->second.steps.empty();
    contexts_.erase(found);
    return stuck ? RefuseArgument("a context still waits for a fence value that nobody submitted") : S_OK;
}

template <class Step>
HRESULT Scheduler::Queue(D3DKMT_HANDLE context, Step step) {
    const auto found = contexts_.find(context);
    if (found == contexts_.end()) return RefuseArgument("no such context: " + Hex(context));
    found->second.steps.emplace_back(std::move(step));
    // S_OK means that the step is queued, not that it ran. After a late batch, waits and signals
    // stay queued as well, until another submission is due or something else drives the queues.
    if (!gpuIsLate_) Run();
    return removed_ ? D3DDDIERR_DEVICEREMOVED : S_OK;
}

HRESULT Scheduler::WaitForSynchronizationObjectFromGpu(const D3DDDICB_SYNCHRONIZATIONOBJECTFROMGPU& arguments) {
    auto all = FenceValues(arguments.ObjectCount, arguments.ObjectHandleArray, arguments.MonitoredFenceValueArray);
    return all ? Queue(arguments.hContext, Wait{std::move(*all)}) : E_INVALIDARG;
}

HRESULT Scheduler::SignalSynchronizationObjectFromGpu(const D3DDDICB_SYNCHRONIZATIONOBJECTFROMGPU& arguments) {
    auto all = FenceValues(arguments.ObjectCount, arguments.ObjectHandleArray, arguments.MonitoredFenceValueArray);
    return all ? Queue(arguments.hContext, Signal{std::move(*all)}) : E_INVALIDARG;
}

HRESULT Scheduler::SubmitCommand(const D3DDDICB_SUBMITCOMMAND& arguments) {
    if (arguments.BroadcastContextCount != 1) return RefuseArgument("a batch goes to exactly one context");
    if (!arguments.pPrivateDriverData || arguments.PrivateDriverDataSize != sizeof(SubmitData))
        return RefuseArgument("a batch needs " + std::to_string(sizeof(SubmitData)) + " bytes of private data");
    if (arguments.CommandLength == 0) return RefuseArgument("an empty batch was submitted");
    if (arguments.NumPrimaries > kMaxWrittenPrimaries) return RefuseArgument("too many written primaries");

    Batch batch{++lastBatch_, arguments.Commands, arguments.CommandLength, {}, {}};
    std::memcpy(&batch.data, arguments.pPrivateDriverData, sizeof batch.data);
    // The count was checked above because this reads as many entries from the record. Like the
    // private data, they are copied, so the batch can run after the call has returned.
    batch.writtenPrimaries.assign(arguments.WrittenPrimaries, arguments.WrittenPrimaries + arguments.NumPrimaries);
    // Has to be settled before Queue, which reads it to decide whether to run.
    gpuIsLate_ = !gpuPace_.IsDue(state_.gpuPace);
    return Queue(arguments.BroadcastContext[0], std::move(batch));
}

HRESULT Scheduler::Update(const D3DDDICB_UPDATEGPUVIRTUALADDRESS& arguments, std::function<void()> change) {
    if (!contexts_.contains(arguments.hContext)) return RefuseArgument("addresses are updated for no context");
    auto start = FenceValues(1, &arguments.hFenceObject, &arguments.FenceValue);
    if (!start) return E_INVALIDARG;
    updates_.push_back({std::move(start->front()), std::move(change)});
    // Takes the oldest update of this fence, which need not be the one just added. Raising the
    // fence may release waiting contexts, hence the run below.
    if (pagingPace_.IsDue(state_.pagingPace)) ChangeAddresses(*updates_.back().start.fence);
    if (!gpuIsLate_) Run();
    return S_OK;
}

// --- the GPU's progress --------------------------------------------------------------------------------------------

bool Scheduler::IsIdle() const {
    return std::ranges::all_of(contexts_, [](const auto& entry) { return entry.second.steps.empty(); });
}

void Scheduler::Run() {
    while (Advance()) {
    }
}

void Scheduler::RunAll() {
    do {
        // Address changes and steps can release each other, so this alternates until neither
        // moves. The search stops at the first change made, which matters: ChangeAddresses erases
        // from the very list that is being searched.
        Run();
    } while (std::ranges::any_of(updates_, [&](const auto& update) { return ChangeAddresses(*update.start.fence); }));
}

bool Scheduler::ChangeAddresses(const Fence& fence) {
    // Updates of one fence run in the order they came, so a later one waits for the first even if
    // its own value is reached. With a start value of 7, the change runs once the fence shows 7
    // and then raises it to 8, which tells waiters that it's done.
    const auto next = std::ranges::find(updates_, &fence, [](const auto& update) { return update.start.fence.get(); });
    if (next == updates_.end() || fence.Value() < next->start.value) return false;
    const AddressUpdate update = std::move(*next);
    updates_.erase(next);
    update.change();
    Raise(update.start, update.start.value + 1);
    return true;
}

bool Scheduler::HasReached(const FenceValue& wanted) {
    // Does pending paging and address changes, but no steps of contexts. It loops because one
    // change may not be enough: from 7, with updates starting at 7 and 8, a wait for 9 takes two
    // rounds.
    while (wanted.fence->Value() < wanted.value) {
        if (!FinishPaging(wanted) && !ChangeAddresses(*wanted.fence)) return false;
    }
    return true;
}

bool Scheduler::Reach(const FenceValue& wanted) {
    // Unlike HasReached, this runs steps, one at a time and only until the value is there. Waits
    // inside a context use HasReached, so that running a step doesn't run others from within.
    while (!HasReached(wanted)) {
        if (!Advance()) return false;
    }
    return true;
}

bool Scheduler::Advance() {
    return std::ranges::any_of(contexts_, [&](auto& entry) { return Advance(entry.second); });
}

bool Scheduler::Advance(Context& context) {
    if (context.steps.empty()) return false;
    const bool done = std::visit([&](const auto& step) { return Do(context, step); }, context.steps.front());
    // The queue may be empty although the step is done, because a refused batch makes Remove clear
    // it.
    if (done && !context.steps.empty()) context.steps.pop_front();
    return done;
}

void Scheduler::Raise(const FenceValue& fence, uint64_t value) {
    const uint64_t before = fence.fence->Value();
    // A value that doesn't rise is reported, but the fence takes it all the same.
    if (value <= before)
        ReportFault("fence " + Hex(fence.hFence) + " doesn't rise from " + std::to_string(before) + " to " +
                    std::to_string(value));
    fence.fence->Set(value);
}

bool Scheduler::Do(Context&, const Wait& wait) {
    // A wait that isn't fulfilled stays at the front, holds back the later steps of its context
    // and is tried again on the next round.
    return std::ranges::all_of(wait.all, [&](const FenceValue& wanted) { return HasReached(wanted); });
}

bool Scheduler::Do(Context&, const Signal& signal) {
    for (const FenceValue& point : signal.all) Raise(point, point.value);
    return true;
}

bool Scheduler::Do(Context& context, const Batch& batch) {
    addresses_.StartBatch(batch.number);
    if (!state_.runBatches) return true;
    std::vector<uint32_t> dwords;
    // Read before the run, so that they show what was submitted even if the batch writes over its
    // own commands.
    if (state_.keepSubmissions) dwords = DwordsAt(batch.address, batch.length);
    const auto fault = context.gpu->Run(batch.address, batch.length);
    if (state_.keepSubmissions)
        state_.submissions.push_back({batch.address, batch.data, batch.writtenPrimaries, std::move(dwords),
                                      context.gpu->Print(batch.address, batch.length)});
    if (fault) {
        ReportFault("the GPU refuses a batch: " + fault->Text() + "\n" + fault->commands);
        // Has to come last: it clears the queues, and with them the step that batch refers to.
        Remove();
    }
    return true;
}

std::vector<uint32_t> Scheduler::DwordsAt(uint64_t address, uint32_t length) {
    const auto memory = addresses_.From(address);
    // Cut to the memory that is there and to whole dwords: a length of 10 gives 2 of them, and the
    // last two bytes are dropped.
    std::vector<uint32_t> dwords(std::min<size_t>(memory.size(), length) / sizeof(uint32_t));
    std::memcpy(dwords.data(), memory.data(), dwords.size() * sizeof(uint32_t));
    return dwords;
}

void Scheduler::Remove() {
    removed_ = true;
    for (auto& [handle, context] : contexts_) context.steps.clear();
    updates_.clear();
    for (auto& [handle, fence] : fences_) fence->Set(kRemoved);
    // The request count goes up along with the fence, or DestroyPagingQueue would set the fence
    // back to the old count.
    for (auto& [handle, queue] : pagingQueues_) queue.fence->Set(queue.lastRequest = kRemoved);
}

}  // namespace host
