// Work for the shader compiler, which a device gives to other threads where it can.
#pragma once

#include "ddi/types.h"
#include "driver/core/family.h"

#include <atomic>

namespace CORE {

struct Device;

class CompileJob {
public:
    enum class State : uint8_t { Idle, Queued, Running, Done, Failed };

    CompileJob() = default;
    CompileJob(const CompileJob&) = delete;
    CompileJob& operator=(const CompileJob&) = delete;

    State GetState() const { return state_.load(std::memory_order_acquire); }
    bool IsDone() const { return GetState() == State::Done; }
    bool IsPending() const { return GetState() == State::Queued || GetState() == State::Running; }

protected:
    ~CompileJob() = default;  // see CancelCompileJob

private:
    friend class CompileScheduler;
    friend void RunCompileJob(Device& device, CompileJob& job);

    // Makes the result, on any thread. The job is Done when this succeeds, and nobody touches it before.
    virtual HRESULT Compile(Device& device) = 0;

    std::atomic<State> state_ = State::Idle;
};

// Does an idle job at once, on this thread.
void RunCompileJob(Device& device, CompileJob& job);

// Gives an idle job to another thread, or does it at once where there is none. Larger priorities come first.
void SubmitCompileJob(Device& device, CompileJob& job, uint32_t priority = 0);

// For whoever needs the result now. A job that still waits for a thread is done on this one.
void WaitForCompileJob(Device& device, CompileJob& job);

// For the end of a job's life: afterwards no thread knows it. What waits for a thread is never done.
void CancelCompileJob(Device& device, CompileJob& job);

}  // namespace CORE
