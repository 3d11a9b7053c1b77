// Moments of the GPU's work. Each measurement takes them from a pool and gives them back, so that none is created while
// the application draws.
#pragma once

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <mutex>
#include <vector>

namespace Profiler {

class TimestampPool;

// Made by the device.
class Timestamp {
public:
    enum class State { Pending, Written, Lost };  // lost: its batch never ran, or the GPU's clock began again

    virtual ~Timestamp() = default;
    virtual void Issue() = 0;  // the GPU writes it when it comes to this point of the commands
    virtual State Read(uint64_t& ticks) = 0;

private:
    friend TimestampPool;
    Timestamp* nextFree_ = nullptr;
};

class TimestampPool {
public:
    struct GiveBack {
        TimestampPool* pool = nullptr;
        void operator()(Timestamp* timestamp) const { pool->Add(timestamp); }
    };
    using Taken = std::unique_ptr<Timestamp, GiveBack>;
    using Create = std::function<std::unique_ptr<Timestamp>()>;  // null: no memory

    TimestampPool(Create create, uint32_t count, bool isShared);

    Taken Take();  // the one that came back first; null when there is no memory for another

private:
    std::unique_lock<std::mutex> LockIfShared();
    void Add(Timestamp* timestamp);

    const Create create_;
    const bool isShared_;  // by several threads
    std::mutex mutex_;
    std::vector<std::unique_ptr<Timestamp>> all_;
    Timestamp* firstFree_ = nullptr;
    Timestamp* lastFree_ = nullptr;
};

// How long a piece of work takes.
class Stopwatch {
public:
    Stopwatch() = default;
    explicit Stopwatch(TimestampPool& pool) : begin_(pool.Take()), end_(pool.Take()) {}
    explicit operator bool() const { return begin_ && end_; }

    void Start() { begin_->Issue(); }
    void Stop() { end_->Issue(); }
    Timestamp::State Read(uint64_t& ticks) const;

    // The same, but gives the GPU a second to come there.
    Timestamp::State Await(uint64_t& ticks) const;

private:
    TimestampPool::Taken begin_, end_;
};

}  // namespace Profiler
