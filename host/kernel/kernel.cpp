/*
 * Answers the driver's question about the adapter and gives tests their switches. The switches
 * live in state_, which the adapter's devices share, so one set here affects all of them. Each
 * method that touches it holds the lock from LockAfterCatchUp until it returns.
 */
#include "host/kernel/kernel.h"

#include "host/kernel/faults.h"
#include "kernel_driver/adapter_fields.h"

#include <cstring>
#include <utility>

namespace host {

// The entries are plain function pointers without captures, so the handle is the only way back to
// the Kernel. From gives null for a null handle or one without the right mark, and that is
// reported as a fault.
const D3DDDI_ADAPTERCALLBACKS Kernel::kAdapterCallbacks = {
    .pfnQueryAdapterInfoCb =
        [](RuntimeHandle hRTAdapter, const D3DDDICB_QUERYADAPTERINFO* query) DDI_CALL {
            const Kernel* kernel = From(hRTAdapter);
            if (kernel && query) return kernel->AnswerAdapterInfo(*query);
            ReportFault("pfnQueryAdapterInfoCb needs the adapter's handle and a record");
            return E_INVALIDARG;
        },
    .pfnGetMultisampleMethodListCb = [](RuntimeHandle, void*) DDI_CALL { return E_NOTIMPL; },
    .pfnQueryAdapterInfoCb2 = [](RuntimeHandle, void*) DDI_CALL { return E_NOTIMPL; },
};

Kernel::Kernel(const AdapterInfo& adapterInfo) : info(adapterInfo) {
    state_.gpuUsesCpuAddresses = info.GpuUsesCpuAddresses();
}

// Question and answer share one buffer: the driver puts a tag into it, and the whole description
// overwrites it. The size has to match exactly, and a wrong size or tag is answered with
// E_INVALIDARG but not reported. The buffer stays untouched then.
HRESULT Kernel::AnswerAdapterInfo(const D3DDDICB_QUERYADAPTERINFO& query) const {
    if (!query.pPrivateDriverData || query.PrivateDriverDataSize != AdapterInfo::kQueriedSize) return E_INVALIDARG;
    AdapterInfo request;
    std::memcpy(request.bytes.data(), query.pPrivateDriverData, AdapterInfo::kQueriedSize);
    if (request.Get(adapter_info::kRequestTag) != adapter_info::kRequestTagValue) return E_INVALIDARG;
    std::memcpy(query.pPrivateDriverData, info.bytes.data(), AdapterInfo::kQueriedSize);
    return S_OK;
}

void Kernel::SetGpuPace(Pace pace) {
    const auto lock = state_.LockAfterCatchUp();
    state_.gpuPace = pace;
}

void Kernel::SetPagingPace(Pace pace) {
    const auto lock = state_.LockAfterCatchUp();
    state_.pagingPace = pace;
}

// No method of this class turns this back on; the same goes for KeepCalls, KeepSubmissions and
// KeepNamesInPlace.
void Kernel::SkipBatches() {
    const auto lock = state_.LockAfterCatchUp();
    state_.runBatches = false;
}

void Kernel::FailCall(KernelCall call, uint32_t nth, HRESULT result) {
    const auto lock = state_.LockAfterCatchUp();
    state_.failures.Plan(call, nth, result);
}

void Kernel::FailAnyCall(uint32_t nth, HRESULT result) {
    const auto lock = state_.LockAfterCatchUp();
    state_.failures.PlanAny(nth, result);
}

uint32_t Kernel::CancelFailures() {
    const auto lock = state_.LockAfterCatchUp();
    return state_.failures.Cancel();
}

void Kernel::KeepCalls() {
    const auto lock = state_.LockAfterCatchUp();
    state_.keepCalls = true;
}

// Leaves an empty list behind while noting goes on, so the next call returns only what came since.
// TakeSubmissions works the same way.
std::vector<std::string_view> Kernel::TakeCalls() {
    const auto lock = state_.LockAfterCatchUp();
    return std::exchange(state_.calls, {});
}

void Kernel::KeepSubmissions() {
    const auto lock = state_.LockAfterCatchUp();
    state_.keepSubmissions = true;
}

std::vector<Submission> Kernel::TakeSubmissions() {
    const auto lock = state_.LockAfterCatchUp();
    return std::exchange(state_.submissions, {});
}

// The handler runs inside the escape callback, with the state's mutex held. It must not call
// methods of Kernel or KernelDevice that lock, since the mutex can't be taken twice by one thread.
void Kernel::OnEscape(EscapeHandler handler) {
    const auto lock = state_.LockAfterCatchUp();
    state_.escapeHandler = std::move(handler);
}

void Kernel::DiscardOffered(bool discard) {
    const auto lock = state_.LockAfterCatchUp();
    state_.discardOffered = discard;
}

void Kernel::KeepNamesInPlace() {
    const auto lock = state_.LockAfterCatchUp();
    state_.namesFollowMemory = false;
}

}  // namespace host
