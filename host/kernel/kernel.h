// The kernel driver of one adapter, and how tests steer it.
#pragma once

#include "ddi/adapter_functions.h"
#include "host/kernel/handed_out.h"
#include "host/kernel/kernel_calls.h"
#include "host/kernel/kernel_state.h"
#include "kernel_driver/adapter_info.h"

#include <cstdint>
#include <string_view>
#include <vector>

namespace host {

class Kernel : public HandedOut<Kernel> {
public:
    explicit Kernel(const AdapterInfo& adapterInfo);

    const AdapterInfo info;

    // What the runtime hands to the driver with this object's handle.
    static const D3DDDI_ADAPTERCALLBACKS kAdapterCallbacks;

    // --- for tests -------------------------------------------------------------------------------------------------

    void SetGpuPace(Pace pace);     // AtOnce until then
    void SetPagingPace(Pace pace);  // Mixed until then

    // Lets batches pass without running them, so that a benchmark measures the driver alone.
    void SkipBatches();

    // The nth call from now on answers this and does nothing else. A device that hears of its removal is removed.
    void FailCall(KernelCall call, uint32_t nth, HRESULT result);
    // The same for the nth call of any kind but those that give something back.
    void FailAnyCall(uint32_t nth, HRESULT result);
    // Returns how many planned failures have not struck.
    uint32_t CancelFailures();

    // Notes the name of every callback from now on, for TakeCalls.
    void KeepCalls();
    std::vector<std::string_view> TakeCalls();

    // Keeps every batch from now on, for TakeSubmissions.
    void KeepSubmissions();
    std::vector<Submission> TakeSubmissions();

    // Answers escapes. Without a handler they succeed; but for the question about pacing, their data stays as it is.
    void OnEscape(EscapeHandler handler);

    // Whether offered memory has lost its contents when the driver reclaims it.
    void DiscardOffered(bool discard);

    // Has buffers of a swap chain change their places without the names that they are given back by.
    void KeepNamesInPlace();

private:
    friend class KernelDevice;
    HRESULT AnswerAdapterInfo(const D3DDDICB_QUERYADAPTERINFO& query) const;

    KernelState state_;
};

}  // namespace host
