// Times a piece of work against the limit that it should come near, by turns, so that a busy machine slows both.
#pragma once

#include <benchmark/benchmark.h>

#include <chrono>

// Reports the time of one run of the work, and as "ratio" that time as a multiple of the limit's. Short work runs many
// times for each reading of the clock.
template <int runs = 64, class Work, class Limit>
void CompareWithLimit(benchmark::State& state, Work&& work, Limit&& limit) {
    using Clock = std::chrono::steady_clock;
    using Seconds = std::chrono::duration<double>;
    const auto time = [](auto&& function) {
        const auto start = Clock::now();
        for (int run = 0; run < runs; run++) {
            function();
            benchmark::ClobberMemory();
        }
        return Seconds(Clock::now() - start) / runs;
    };

    Seconds workTime{}, limitTime{};
    for (auto _ : state) {
        const Seconds once = time(work);
        state.SetIterationTime(once.count());
        workTime += once;
        limitTime += time(limit);
    }
    state.counters["ratio"] = workTime / limitTime;
}
