/*
 * Runs compile jobs on a fixed number of worker slots that share one queue. Submit queues a job
 * and wakes a worker, which takes it under the lock, compiles without the lock, and stores the end
 * state under it again. The one mutex guards the queue, the workers and the state changes made
 * here. Whoever needs a result takes a job that is still queued and compiles it on their own
 * thread, so they wait only for compiles that have already begun.
 */
#include "driver/core/shaders/compiler/compile_scheduler.h"

#include "platform/clock.h"
#include "platform/process.h"
#include "platform/thread.h"

#include <algorithm>
#include <exception>
#include <utility>

namespace CORE {

CompileScheduler::CompileScheduler(Device& device, uint32_t threads, WorkQueue::Order order)
    : device_(device), queue_(order), workers_(threads) {}

CompileScheduler::~CompileScheduler() {
    {
        const std::scoped_lock lock(mutex_);
        stopping_ = true;
        while (CompileJob* job = queue_.Pop()) Finish(*job, CompileJob::State::Failed);
    }
    workCame_.notify_all();
    // The lock is free by now: a worker needs it to see stopping_ and to leave, so joining under
    // it would hang.
    for (Worker& worker : workers_) {
        if (worker.thread.joinable()) worker.thread.join();
    }
}

bool CompileScheduler::Submit(CompileJob& job, uint32_t priority) {
    {
        const std::scoped_lock lock(mutex_);
        if (!FindThread()) return false;
        queue_.Push(job, priority);
        // Set before the lock goes, or it could overwrite the Running of a worker that has already
        // taken the job.
        job.state_ = CompileJob::State::Queued;
    }
    workCame_.notify_one();
    return true;
}

// Starts one if all are busy and there may be more. Busy ones will do, too.
bool CompileScheduler::FindThread() {
    using enum Worker::State;
    const auto waiting = std::ranges::count(workers_, Waiting, &Worker::state);
    // Jobs already in the queue will use up waiting workers. With two waiting and one job queued
    // the new one still finds a worker; with two queued another thread is started.
    if (queue_.Size() < static_cast<size_t>(waiting)) return true;

    const auto isFree = [](const Worker& worker) { return worker.state == New || worker.state == Exited; };
    const auto worker = std::ranges::find_if(workers_, isFree);
    if (worker == workers_.end()) return true;
    if (worker->thread.joinable()) worker->thread.join();  // it has ended, or is about to, without this lock
    try {
        worker->thread = std::thread([this, &self = *worker] { Work(self); });
        // Set here and not by the new thread, which has yet to get the lock: until then the next
        // Submit would take the slot for a free one.
        worker->state = Running;
    } catch (const std::exception&) {
        // The slot stays free for another try. The job can still be queued if some other worker is
        // alive to take it.
        return !std::ranges::all_of(workers_, isFree);
    }
    return true;
}

// Null when there has been none for a while, or never will be.
CompileJob* CompileScheduler::AwaitJob(std::unique_lock<std::mutex>& lock) {
    using platform::SteadyClock;
    const auto hasReason = [this] { return stopping_ || queue_.Size() > 0; };
    // The patience starts anew after each job that nobody wants. When the scheduler stops, the
    // queue is empty, and Pop's null sends the worker home.
    while (platform::WaitUntil(workCame_, lock, SteadyClock::now() + kPatience, hasReason)) {
        CompileJob* const job = queue_.Pop();
        if (!job || job->IsWanted()) return job;
        // Back to Idle and not Failed, so that Wait can still have it done.
        Finish(*job, CompileJob::State::Idle);
    }
    return nullptr;
}

// In the background only while it compiles: others need the lock soon, and wait for the thread's end.
void CompileScheduler::Work(Worker& worker) {
    using platform::SetThreadPriority;
    using platform::ThreadPriority;
    const uint32_t self = platform::ThreadId();
    std::unique_lock lock(mutex_);
    worker.threadId = self;
    while (true) {
        worker.state = Worker::State::Waiting;
        worker.job = AwaitJob(lock);
        worker.state = Worker::State::Running;
        if (!worker.job) break;
        worker.job->state_ = CompileJob::State::Running;
        // Lowered before the lock goes. Later it could undo the higher priority that
        // WaitWhileRunning gives to a worker somebody waits for.
        SetThreadPriority(self, ThreadPriority::Background);

        lock.unlock();
        const CompileJob::State end = worker.job->Run(device_);
        SetThreadPriority(self, ThreadPriority::Normal);
        lock.lock();
        // The worker forgets the job before its end shows. After that the owner may destroy it,
        // and a new job at the same address would seem to run here.
        Finish(*std::exchange(worker.job, nullptr), end);
    }
    // Under the same hold of the lock as the decision to leave, so FindThread doesn't count on a
    // worker that is going.
    worker.state = Worker::State::Exited;
}

void CompileScheduler::Finish(CompileJob& job, CompileJob::State state) {
    job.state_ = state;
    jobEnded_.notify_all();
}

// Whoever waits leaves no job in the background, where it may take long on a busy machine.
void CompileScheduler::WaitWhileRunning(std::unique_lock<std::mutex>& lock, const CompileJob& job) {
    // There is no such worker when another waiting thread runs the job itself; then only the wait
    // remains.
    const auto worker = std::ranges::find(workers_, &job, &Worker::job);
    if (worker != workers_.end()) platform::SetThreadPriority(worker->threadId, platform::ThreadPriority::AboveNormal);
    jobEnded_.wait(lock, [&job] { return !job.IsPending(); });
}

void CompileScheduler::Wait(CompileJob& job) {
    if (job.HasEnded()) return;
    std::unique_lock lock(mutex_);
    if (queue_.Remove(job) || job.GetState() == CompileJob::State::Idle) {
        // Marked before the lock goes, so that a second thread waiting for this job waits for this
        // run and doesn't start its own.
        job.state_ = CompileJob::State::Running;
        lock.unlock();
        const CompileJob::State end = job.Run(device_);
        lock.lock();
        Finish(job, end);
        return;
    }
    WaitWhileRunning(lock, job);
}

void CompileScheduler::Withdraw(CompileJob& job) {
    if (!job.IsPending()) return;
    const std::scoped_lock lock(mutex_);
    // A job that already runs isn't in the queue and is left alone.
    if (queue_.Remove(job)) Finish(job, CompileJob::State::Failed);
}

void CompileScheduler::Cancel(CompileJob& job) {
    Withdraw(job);
    // What is still pending after Withdraw is running, and its owner must not destroy it before
    // that ends.
    if (!job.IsPending()) return;
    std::unique_lock lock(mutex_);
    WaitWhileRunning(lock, job);
}

}  // namespace CORE
