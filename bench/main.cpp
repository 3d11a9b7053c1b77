// Runs the benchmarks; --help lists what they can be told. The time of one run is what they report, but each is
// measured by many, so that little of it is enough.
#include <benchmark/benchmark.h>

#include <vector>

int main(int count, char** arguments) {
    char shortTime[] = "--benchmark_min_time=0.005";
    std::vector<char*> all(arguments, arguments + count);
    all.insert(all.begin() + 1, shortTime);
    count = static_cast<int>(all.size());
    benchmark::Initialize(&count, all.data());
    if (benchmark::ReportUnrecognizedArguments(count, all.data())) return 2;
    benchmark::RunSpecifiedBenchmarks();
    benchmark::Shutdown();
}
