/*
 * Runs commands in the order they were added, on one thread that starts on demand and ends when
 * idle. Add queues an item under the mutex and wakes the thread; Work runs the first item without
 * the mutex and answers its future. The destructor sets a deadline, 3 s less 1 s from now, after
 * which the remaining items answer false, and then joins.
 */
#include "driver/shadercache/command_queue.h"

#include "driver/shadercache/cache_file.h"

#include <utility>

namespace ShaderCache {

std::future<bool> ReadyFuture(bool result) {
    std::promise<bool> promise;
    promise.set_value(result);
    return promise.get_future();
}

CommandQueue::~CommandQueue() {
    {
        const std::scoped_lock lock(mutex_);
        // A command that has begun may wait for the file, so none begins in the last moments.
        stopAt_ = platform::SteadyClock::now() + kShutdownTime - kFilePatience;
        changed_.notify_all();
    }
    if (worker_.joinable()) worker_.join();
}

std::future<bool> CommandQueue::Add(Command command) {
    const std::scoped_lock lock(mutex_);
    if (items_.size() >= kCapacity) return ReadyFuture(false);
    if (!working_) {  // without a thread, nothing may pile up
        // The old thread cleared `working_` under the mutex as its last act and needs it no more,
        // so joining while holding it can't deadlock.
        if (worker_.joinable()) worker_.join();
        worker_ = std::thread([this] { Work(); });
        working_ = true;
    }
    Item& item = items_.emplace_back(std::move(command), std::promise<bool>());
    auto result = item.result.get_future();
    changed_.notify_all();
    return result;
}

bool CommandQueue::IsWorking() {
    const std::scoped_lock lock(mutex_);
    return working_;
}

void CommandQueue::Work() {
    std::unique_lock lock(mutex_);
    const auto hasReason = [this] { return !items_.empty() || stopAt_; };
    while (platform::WaitUntil(changed_, lock, platform::SteadyClock::now() + kIdleTime, hasReason) &&
           !items_.empty()) {
        // Adding to the end of a deque leaves references to its elements valid, so the item may be
        // used unlocked. It is removed only when done and counts towards the capacity until then.
        Item& item = items_.front();
        const bool tooLate = stopAt_ && platform::SteadyClock::now() >= *stopAt_;
        lock.unlock();
        item.result.set_value(!tooLate && Attempt(item.command));
        lock.lock();
        items_.pop_front();
    }
    working_ = false;
}

}  // namespace ShaderCache
