// The clocks, and waiting by them.
#pragma once

#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>

namespace platform {

// A steady clock for time-outs and idle times.
struct SteadyClock {
    using duration = std::chrono::nanoseconds;
    using rep = duration::rep;
    using period = duration::period;
    using time_point = std::chrono::time_point<SteadyClock>;
    static constexpr bool is_steady = true;
    static time_point now();
};

// Wall time in 100 ns units since 1601, as files and events carry it.
uint64_t SystemFileTime();

void SleepFor(std::chrono::nanoseconds time);

// Waits for the predicate or the deadline on this clock, whichever comes first; returns the predicate.
bool WaitUntil(std::condition_variable& condition, std::unique_lock<std::mutex>& lock, SteadyClock::time_point deadline,
               const std::function<bool()>& predicate);

// Asks again and again for what nobody here can signal, such as another process letting go; returns the last answer.
bool PollUntil(SteadyClock::time_point deadline, const std::function<bool()>& predicate);

}  // namespace platform
