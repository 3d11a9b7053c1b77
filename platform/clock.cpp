/*
 * Tells steady time and file time from the real clocks or, after FreezeClock, from two stopped
 * values that move only through AdvanceClock and SleepFor. One mutex guards these values, and
 * ReleaseClock returns to real time. The waits measure their deadlines on SteadyClock, so moving
 * the stopped clock can end them.
 */
#include "platform/played/clock.h"

#include <atomic>
#include <thread>

namespace platform {
namespace {

using namespace std::chrono_literals;

struct Clock {
    std::mutex mutex;
    std::atomic<bool> frozen = false;  // changes under the lock, but whoever reads a real clock needs none
    SteadyClock::time_point frozenAt{};
    uint64_t frozenFileTime = 0;
};

Clock& TheClock() {
    static Clock clock;
    return clock;
}

SteadyClock::time_point RealNow() {
    return SteadyClock::time_point(std::chrono::steady_clock::now().time_since_epoch());
}

uint64_t RealFileTime() {
    constexpr uint64_t kTicksFrom1601To1970 = 116444736000000000;
    const auto sinceEpoch = std::chrono::system_clock::now().time_since_epoch();
    // The system clock counts from 1970, in units brought to 100 ns here: one second past 1970
    // adds 10,000,000.
    return kTicksFrom1601To1970 + static_cast<uint64_t>(std::chrono::nanoseconds(sinceEpoch).count() / 100);
}

// False while the clocks are real.
bool MoveStoppedClock(std::chrono::nanoseconds by) {
    const std::scoped_lock lock(TheClock().mutex);
    if (!TheClock().frozen) return false;
    TheClock().frozenAt += by;
    // Whole ticks only: 250 ns adds 2 here, while the steady time moves by all 250.
    TheClock().frozenFileTime += static_cast<uint64_t>(by.count() / 100);
    return true;
}

// How long a wait goes without looking again at what others may move: the clock, or the thing itself.
constexpr auto kLookAgain = 1ms;

}  // namespace

SteadyClock::time_point SteadyClock::now() {
    if (!TheClock().frozen) return RealNow();
    const std::scoped_lock lock(TheClock().mutex);
    // Asked again under the lock, since the clock may have been released after the first look.
    return TheClock().frozen ? TheClock().frozenAt : RealNow();
}

uint64_t SystemFileTime() {
    if (!TheClock().frozen) return RealFileTime();
    const std::scoped_lock lock(TheClock().mutex);
    return TheClock().frozen ? TheClock().frozenFileTime : RealFileTime();
}

void FreezeClock() {
    const std::scoped_lock lock(TheClock().mutex);
    // A second freeze keeps the stopped time, with all that it was advanced by.
    if (TheClock().frozen) return;
    TheClock().frozenAt = RealNow();
    TheClock().frozenFileTime = RealFileTime();
    TheClock().frozen = true;
}

void AdvanceClock(std::chrono::nanoseconds by) {
    MoveStoppedClock(by);
}

void ReleaseClock() {
    const std::scoped_lock lock(TheClock().mutex);
    TheClock().frozen = false;
}

void SleepFor(std::chrono::nanoseconds time) {
    if (MoveStoppedClock(time)) return;
    std::this_thread::sleep_for(time);
}

bool WaitUntil(std::condition_variable& condition, std::unique_lock<std::mutex>& lock, SteadyClock::time_point deadline,
               const std::function<bool()>& predicate) {
    while (!predicate()) {
        const auto left = deadline - SteadyClock::now();
        // The predicate may have come true since the loop asked, so it has the last word.
        if (left <= 0ns) return predicate();
        bool frozen = false;
        {
            // This lock ends before the wait; held through it, it would keep others from moving
            // the clock.
            const std::scoped_lock clockLock(TheClock().mutex);
            frozen = TheClock().frozen;
        }
        // Moving the clock notifies no condition variable, so with 5 s left on a stopped clock
        // this still wakes after 1 ms.
        condition.wait_for(lock, frozen ? std::min<std::chrono::nanoseconds>(left, kLookAgain) : left);
    }
    return true;
}

bool PollUntil(SteadyClock::time_point deadline, const std::function<bool()>& predicate) {
    while (!predicate()) {
        if (SteadyClock::now() >= deadline) return false;
        // A real sleep, because SleepFor would itself push a stopped clock towards the deadline.
        std::this_thread::sleep_for(kLookAgain);
    }
    return true;
}

}  // namespace platform
