// The threads that compile a device's shaders in the background. They start when there is work, and end when there has
// been none for a while.
#pragma once

#include "driver/core/shaders/compiler/compile_job.h"
#include "driver/core/shaders/compiler/work_queue.h"
#include "platform/clock.h"

#include <chrono>
#include <condition_variable>
#include <mutex>
#include <thread>
#include <vector>

namespace CORE {

class CompileScheduler {
public:
    CompileScheduler(Device& device, uint32_t threads, WorkQueue::Order order);
    ~CompileScheduler();  // what still waits has failed; what runs is waited for
    CompileScheduler(const CompileScheduler&) = delete;
    CompileScheduler& operator=(const CompileScheduler&) = delete;

    // False when no thread can be had: the job is as it was.
    bool Submit(CompileJob& job, uint32_t priority);
    void Wait(CompileJob& job);
    void Withdraw(CompileJob& job);
    void Cancel(CompileJob& job);

private:
    static constexpr std::chrono::seconds kPatience{10};

    // Changes under the lock alone.
    struct Worker {
        enum class State : uint8_t { New, Running, Waiting, Exited };
        State state = State::New;
        std::thread thread;
        uint32_t threadId = 0;
        CompileJob* job = nullptr;  // that it runs now
    };

    bool FindThread();
    CompileJob* AwaitJob(std::unique_lock<std::mutex>& lock);
    void Work(Worker& worker);
    void Finish(CompileJob& job, CompileJob::State state);
    void WaitWhileRunning(std::unique_lock<std::mutex>& lock, const CompileJob& job);

    Device& device_;
    std::mutex mutex_;
    std::condition_variable workCame_;
    std::condition_variable jobEnded_;  // of any job: a job itself is gone as soon as somebody sees its end
    WorkQueue queue_;
    std::vector<Worker> workers_;
    bool stopping_ = false;
};

}  // namespace CORE
