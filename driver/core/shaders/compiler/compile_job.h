// Work for the shader compiler, which a device gives to other threads where it can.
#pragma once

#include "ddi/types.h"
#include "driver/common/debug_only.h"
#include "driver/core/family.h"

#include <atomic>
#include <cassert>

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
    bool IsPending() const {
        const State state = GetState();
        return state == State::Queued || state == State::Running;
    }
    bool HasEnded() const { return IsDone() || GetState() == State::Failed; }
    HRESULT Result() const { return result_; }  // of a job that has ended

protected:
    // Whoever derives from it begins the destructor with CancelCompileJob.
#ifdef NDEBUG
    virtual ~CompileJob() = default;
#else
    virtual ~CompileJob() { assert((isCancelled_.Get() || GetState() == State::Idle) && "a thread may still know it"); }
#endif

private:
    friend class CompileScheduler;
    friend void RunCompileJob(Device& device, CompileJob& job);
    friend bool StartCompileJob(Device& device, CompileJob& job, uint32_t priority);
    friend void CancelCompileJob(Device& device, CompileJob& job);

    // What nobody wants any more stays idle when a thread would begin with it. Whoever waits has it done all the same.
    virtual bool IsWanted() const { return true; }

    // Takes from the cache what would take long to make. The job still has to be run.
    virtual bool LookUp() = 0;

    // Makes what the job is for, on any thread. Nobody else touches that before the job is done.
    virtual HRESULT Compile(Device& device) = 0;
    State Run(Device& device) noexcept;

    std::atomic<State> state_ = State::Idle;
    HRESULT result_ = S_OK;
    [[no_unique_address]] DebugOnly<bool> isCancelled_ = false;
};

// Does an idle job at once, on this thread.
void RunCompileJob(Device& device, CompileJob& job);

// Gives an idle job to another thread, or does it at once where there is none. Larger priorities come first. Says
// whether another thread has it now.
bool SubmitCompileJob(Device& device, CompileJob& job, uint32_t priority = 0);

// The same for a job that the cache may save: with its help it is done at once.
bool StartCompileJob(Device& device, CompileJob& job, uint32_t priority = 0);

// For whoever needs the result now. A job that still waits for a thread is done on this one.
void WaitForCompileJob(Device& device, CompileJob& job);

// What still waits for a thread is never done.
void WithdrawCompileJob(Device& device, CompileJob& job);

// The same for the end of a job's life: afterwards no thread knows it.
void CancelCompileJob(Device& device, CompileJob& job);

}  // namespace CORE
