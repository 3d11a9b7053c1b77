// Whole frames with the threading layer, presents included, against the same frames without it: "ratio" should be
// "goal" at most. Where a process has a single CPU, it should be 1 everywhere:
//
//     taskset -c 0 build/release/bin/bench_kin11 --benchmark_filter=QueuedFrame
#include "bench/ratio.h"
#include "bench/typical_frame.h"
#include "kernel_driver/adapter_fields.h"

#include <chrono>

namespace CORE {
namespace {

// What an application does between two draws.
void Work(uint32_t steps) {
    for (uint32_t i = 0, value = 1; i < steps; ++i) {
        value = value * 3 + i;
        benchmark::DoNotOptimize(value);
    }
}

// Its batches are run by nobody.
class Application {
public:
    Application(bool queuesCalls, ConstantsBy constantsBy, size_t draws)
        : adapter_(InfoWith(queuesCalls)), frame_(device_, constantsBy, draws) {
        adapter_.kernel.SkipBatches();
        frame_.AwaitPrograms();
    }

    void Show(uint32_t ownWork) {
        frame_.Draw([&] { Work(ownWork); });
        frame_.Show();
    }

private:
    static AdapterInfo InfoWith(bool queuesCalls) {
        AdapterInfo info = host::DefaultAdapterInfo(kFamily);
        if (queuesCalls) info.Set(adapter_info::kThreadingLayer);
        return info;
    }

    host::Adapter adapter_;
    host::Device device_{adapter_};
    TypicalFrame frame_;
};

template <class Function>
double SecondsOf(Function&& function) {
    const auto start = std::chrono::steady_clock::now();
    function();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// That takes as long as the driver's for a draw, without the layer.
uint32_t WorkLikeTheDrivers(Application& plain, size_t draws) {
    constexpr size_t kFrames = 50;
    constexpr uint32_t kSteps = 10'000'000;
    for (size_t i = 0; i < kFrames; ++i) plain.Show(0);
    const double ofDriver = SecondsOf([&] {
        for (size_t i = 0; i < kFrames; ++i) plain.Show(0);
    });
    const double step = SecondsOf([] { Work(kSteps); }) / kSteps;
    return static_cast<uint32_t>(ofDriver / static_cast<double>(kFrames * draws) / step);
}

// Without work of the application's own, with as much as a frame takes without any, and with ten times as much. In the
// second case only a queue that cost nothing would reach 0.65: all else are the application's own work and calls.
struct Goals {
    double idle, busy, busiest;

    double For(int64_t ownWork) const { return ownWork == 0 ? idle : ownWork == 1 ? busy : busiest; }
};

constexpr int kInARow = 16;  // frames, as an application draws them: the thread is awake then

void QueuedFrame(benchmark::State& state, ConstantsBy constantsBy, const Goals& goals) {
    const auto draws = static_cast<size_t>(state.range(0));
    const bool isSmall = draws < TypicalFrame::kDraws;  // and stays with the application's thread
    Application queued(true, constantsBy, draws), plain(false, constantsBy, draws);
    const auto ownWork = static_cast<uint32_t>(state.range(1)) * WorkLikeTheDrivers(plain, draws);
    CompareWithLimit<kInARow>(
        state, [&] { queued.Show(ownWork); }, [&] { plain.Show(ownWork); });
    state.counters["goal"] = isSmall ? 1 : goals.For(state.range(1));
}
void Measure(benchmark::internal::Benchmark* frame) {
    constexpr int64_t kMany = TypicalFrame::kDraws, kFew = 50;
    frame->ArgNames({"draws", "own_work"})->UseManualTime();
    frame->Args({kMany, 0})->Args({kMany, 1})->Args({kMany, 10})->Args({kFew, 0});
}
BENCHMARK_CAPTURE(QueuedFrame, Discard, ConstantsBy::Discard, {0.85, 0.65, 1.03})->Apply(Measure);
BENCHMARK_CAPTURE(QueuedFrame, Update, ConstantsBy::Update, {1.05, 0.65, 1.03})->Apply(Measure);
BENCHMARK_CAPTURE(QueuedFrame, MapWithoutOverwriting, ConstantsBy::MapWithoutOverwriting, {1.2, 0.9, 1.03})
    ->Apply(Measure);

}  // namespace
}  // namespace CORE
