/*
 * Sorts callbacks by what they need and counts down the failures that tests have planned.
 * KernelDevice asks Count once for each call that goes through its common entry, and a plan is
 * dropped as it strikes.
 */
#include "host/kernel/kernel_calls.h"

#include <algorithm>
#include <utility>

namespace host {
namespace {

// PlanAny passes over these, though Plan can still name one. KernelDevice also lets them through
// after a removal.
constexpr std::array kReleases = {
    KernelCall::Deallocate,
    KernelCall::Deallocate2,
    KernelCall::DestroyContext,
    KernelCall::DestroySynchronizationObject,
    KernelCall::DestroyPagingQueue,
    KernelCall::FreeGpuVirtualAddress,
    KernelCall::Unlock2,
    KernelCall::Evict,
};

constexpr std::array kOfContext = {
    KernelCall::Escape,
    KernelCall::SubmitCommand,
    KernelCall::WaitForSynchronizationObjectFromGpu,
    KernelCall::SignalSynchronizationObjectFromGpu,
};

}  // namespace

bool IsRelease(KernelCall call) {
    return std::ranges::find(kReleases, call) != kReleases.end();
}

bool NeedsContext(KernelCall call) {
    return std::ranges::find(kOfContext, call) != kOfContext.end();
}

void PlannedFailures::Plan(KernelCall call, uint32_t nth, HRESULT result) {
    failures_.push_back({false, call, nth, result});
}

void PlannedFailures::PlanAny(uint32_t nth, HRESULT result) {
    failures_.push_back({true, {}, nth, result});
}

uint32_t PlannedFailures::Cancel() {
    return static_cast<uint32_t>(std::exchange(failures_, {}).size());
}

// Each plan counts for itself. With Plan(Lock2, 2, E_FAIL), the first Lock2 lowers callsLeft to 1
// and passes; the second lowers it to 0, answers E_FAIL and removes the plan. So nth starts at 1.
HRESULT PlannedFailures::Count(KernelCall call) {
    HRESULT result = S_OK;
    std::erase_if(failures_, [&](Failure& failure) {
        if (failure.any ? IsRelease(call) : failure.call != call) return false;
        if (--failure.callsLeft > 0) return false;
        // last_ outlives the plan, and Cancel too, for HasRefusedWith to ask about later.
        result = last_ = failure.result;
        return true;
    });
    return result;
}

}  // namespace host
