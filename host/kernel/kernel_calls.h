// The callbacks that reach the kernel driver, by name, and the failures that a test plans for them.
#pragma once

#include "ddi/kernel_callbacks.h"

#include <array>
#include <cstdint>
#include <string_view>
#include <vector>

namespace host {

enum class KernelCall : uint8_t {
#define KERNEL_CALLBACK(index, name, record) name,
    KERNEL_CALLBACKS(KERNEL_CALLBACK)
#undef KERNEL_CALLBACK
};

inline constexpr std::array<std::string_view, kKernelCallbackCount> kKernelCallNames = {
#define KERNEL_CALLBACK(index, name, record) "pfn" #name "Cb",
    KERNEL_CALLBACKS(KERNEL_CALLBACK)
#undef KERNEL_CALLBACK
};
constexpr std::string_view NameOf(KernelCall call) {
    return kKernelCallNames[static_cast<size_t>(call)];
}

// Whether the call gives something back. That works to the last, and never fails for want of memory.
bool IsRelease(KernelCall call);

// Whether the call takes a context, as presents do, too.
bool NeedsContext(KernelCall call);

// Counts calls, and answers some of them in the kernel driver's place.
class PlannedFailures {
public:
    void Plan(KernelCall call, uint32_t nth, HRESULT result);
    void PlanAny(uint32_t nth, HRESULT result);
    uint32_t Cancel();

    // What this call has to answer; S_OK lets it through.
    HRESULT Count(KernelCall call);
    // The last of these answers.
    HRESULT Last() const { return last_; }

private:
    struct Failure {
        bool any;
        KernelCall call;
        uint32_t callsLeft;
        HRESULT result;
    };
    std::vector<Failure> failures_;
    HRESULT last_ = S_OK;
};

}  // namespace host
