// What all devices of one kernel driver share: handles, and what tests set.
#pragma once

#include "host/kernel/kernel_calls.h"
#include "kernel_driver/escapes.h"
#include "kernel_driver/submission.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace host {

// When the other side does what it was asked to. Late work is done as soon as somebody waits for it.
enum class Pace : uint8_t {
    AtOnce,
    Late,
    Mixed,  // two requests late, the third at once with them
};

class PaceMaker {
public:
    // Whether this request is due now.
    bool IsDue(Pace pace) { return pace == Pace::AtOnce || (pace == Pace::Mixed && ++count_ % 3 == 0); }

private:
    uint32_t count_ = 0;
};

// A batch as the GPU ran it.
struct Submission {
    uint64_t address = 0;
    SubmitData data;
    std::vector<D3DKMT_HANDLE> writtenPrimaries;
    std::vector<uint32_t> dwords;
    std::string text;  // a line a command
};

using EscapeHandler = std::function<HRESULT(std::span<std::byte> privateData)>;

struct KernelState {
    std::mutex mutex;  // a callback runs whole
    D3DKMT_HANDLE lastHandle = 0x40000000;
    bool gpuUsesCpuAddresses = false;

    PlannedFailures failures;
    Pace gpuPace = Pace::AtOnce;
    bool runBatches = true;
    Pace pagingPace = Pace::Mixed;
    bool discardOffered = false;
    bool namesFollowMemory = true;
    EscapeHandler escapeHandler;

    bool keepCalls = false;
    std::vector<std::string_view> calls;

    void NoteCall(std::string_view callback) {
        if (keepCalls) calls.push_back(callback);
    }

    bool keepSubmissions = false;
    std::vector<Submission> submissions;

    // A driver may carry out calls later than they were made. Before a test looks or steers, it catches up.
    std::vector<const std::function<void()>*> catchUps;  // one for each device, which may be empty
    std::unique_lock<std::mutex> LockAfterCatchUp() {
        const auto all = [this] {
            const std::scoped_lock lock(mutex);
            return catchUps;
        }();
        for (const auto* catchUp : all)
            if (*catchUp) (*catchUp)();
        return std::unique_lock(mutex);
    }

    D3DKMT_HANDLE NewHandle() { return lastHandle += 0x40; }
};

}  // namespace host
