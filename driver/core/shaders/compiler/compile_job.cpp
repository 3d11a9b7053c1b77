/*
 * Takes compile jobs to their end, on the calling thread or through the device's scheduler if it
 * has one. Without a scheduler a submitted job has ended before the call returns, so waiting and
 * withdrawing have nothing to do.
 */
#include "driver/core/shaders/compiler/compile_job.h"

#include "driver/common/exceptions.h"
#include "driver/core/device/device.h"
#include "driver/core/shaders/compiler/shader_compiler.h"

namespace CORE {

CompileJob::State CompileJob::Run(Device& device) noexcept {
    try {
        result_ = Compile(device);
    } catch (...) {
        result_ = ResultOfException();
    }
    return Failed(result_) ? State::Failed : State::Done;
}

void RunCompileJob(Device& device, CompileJob& job) {
    job.state_ = CompileJob::State::Running;
    // Run has written the result before the end state is stored, so a thread that sees the end
    // through GetState may read it.
    job.state_ = job.Run(device);
}

bool SubmitCompileJob(Device& device, CompileJob& job, uint32_t priority) {
    auto& scheduler = device.compiler->scheduler;
    if (scheduler && scheduler->Submit(job, priority)) return true;
    RunCompileJob(device, job);
    return false;
}

bool StartCompileJob(Device& device, CompileJob& job, uint32_t priority) {
    // After a hit in the cache little is left to do, so the job isn't worth another thread.
    if (!job.LookUp()) return SubmitCompileJob(device, job, priority);
    RunCompileJob(device, job);
    return false;
}

void WaitForCompileJob(Device& device, CompileJob& job) {
    if (auto& scheduler = device.compiler->scheduler) scheduler->Wait(job);
}

void WithdrawCompileJob(Device& device, CompileJob& job) {
    if (auto& scheduler = device.compiler->scheduler) scheduler->Withdraw(job);
}

void CancelCompileJob(Device& device, CompileJob& job) {
    if (auto& scheduler = device.compiler->scheduler) scheduler->Cancel(job);
    // Comes after the scheduler has let go of the job; the destructor asserts it in debug builds.
    job.isCancelled_.Set(true);
}

}  // namespace CORE
