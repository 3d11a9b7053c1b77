// Runs a cache's commands one after the other on a thread of its own, so that no caller waits for a disk.
#pragma once

#include "platform/clock.h"

#include <chrono>
#include <condition_variable>
#include <deque>
#include <exception>
#include <functional>
#include <future>
#include <mutex>
#include <optional>
#include <thread>

namespace ShaderCache {

class CommandQueue {
public:
    using Command = std::function<bool()>;

    // What is still queued runs, until `kShutdownTime` is over; the rest answers false.
    ~CommandQueue();

    std::future<bool> Add(Command command);  // answers false when the queue is full
    bool IsWorking();                        // somebody has added one lately

    static constexpr size_t kCapacity = 1001;
    static constexpr std::chrono::seconds kIdleTime{10};  // after which the thread ends, until the next command
    static constexpr std::chrono::seconds kShutdownTime{3};

private:
    struct Item {
        Command command;
        std::promise<bool> result;
    };

    void Work();

    std::mutex mutex_;
    std::condition_variable changed_;
    std::deque<Item> items_;  // the first one is running
    std::thread worker_;
    bool working_ = false;
    std::optional<platform::SteadyClock::time_point> stopAt_;
};

std::future<bool> ReadyFuture(bool result);

// Runs what may throw; that, too, is false.
template <class Body>
bool Attempt(const Body& body) {
    try {
        return body();
    } catch (const std::exception&) {
        return false;
    }
}

}  // namespace ShaderCache
