/*
 * Lends out timestamps from a queue of free ones and measures work with pairs of them. The pool
 * owns its timestamps for as long as it lives; the queue only links those not in use, and the
 * deleter of a Taken puts its timestamp back at the end. A Taken must therefore not outlive its
 * pool.
 */
#include "driver/profiler/timestamps.h"

#include "platform/clock.h"

#include <utility>

namespace Profiler {

TimestampPool::TimestampPool(Create create, uint32_t count, bool isShared)
    : create_(std::move(create)), isShared_(isShared) {
    all_.reserve(count);
    while (all_.size() < count) {
        std::unique_ptr<Timestamp> timestamp = create_();
        if (!timestamp) return;
        Add(all_.emplace_back(std::move(timestamp)).get());
    }
}

std::unique_lock<std::mutex> TimestampPool::LockIfShared() {
    return isShared_ ? std::unique_lock(mutex_) : std::unique_lock(mutex_, std::defer_lock);
}

TimestampPool::Taken TimestampPool::Take() {
    const auto lock = LockIfShared();
    if (Timestamp* const free = firstFree_) {
        firstFree_ = std::exchange(free->nextFree_, nullptr);
        return {free, {this}};
    }
    std::unique_ptr<Timestamp> made = create_();
    if (!made) return {};
    // A new timestamp goes straight to the caller and joins the queue only when it is given back.
    return {all_.emplace_back(std::move(made)).get(), {this}};
}

void TimestampPool::Add(Timestamp* timestamp) {
    // lastFree_ may be out of date once the queue has run empty, so firstFree_ alone tells whether
    // there is a tail to link to.
    const auto lock = LockIfShared();
    (firstFree_ ? lastFree_->nextFree_ : firstFree_) = timestamp;
    lastFree_ = timestamp;
}

Timestamp::State Stopwatch::Read(uint64_t& ticks) const {
    uint64_t begin = 0, end = 0;
    // The end is read first, as the begin is of no use without it. The caller's ticks stay
    // untouched unless both are written and in order.
    for (const auto& [timestamp, value] : {std::pair(&end_, &end), std::pair(&begin_, &begin)})
        if (const auto state = (*timestamp)->Read(*value); state != Timestamp::State::Written) return state;
    if (end < begin) return Timestamp::State::Lost;
    ticks = end - begin;
    return Timestamp::State::Written;
}

Timestamp::State Stopwatch::Await(uint64_t& ticks) const {
    using namespace std::chrono_literals;
    // Holds the last state read: still Pending if the time ran out, while Lost ends the wait just
    // as Written does.
    Timestamp::State state{};
    platform::PollUntil(platform::SteadyClock::now() + 1s,
                        [&] { return (state = Read(ticks)) != Timestamp::State::Pending; });
    return state;
}

}  // namespace Profiler
