// Whole frames with the threading layer, presents included, against the same frames without it: "ratio" should be
// "goal" at most, on two CPUs that share a cache and have nothing else to do. On any others, and on a single one, it
// should be 1.05 at most:
//
//     taskset -c 0 build/release/bin/bench_kin11 --benchmark_filter=QueuedFrame
#include "bench/typical_frame.h"
#include "kernel_driver/adapter_fields.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <vector>

namespace CORE {
namespace {

// What an application does between two draws.
void Work(uint32_t steps) {
    for (uint32_t i = 0, value = 1; i < steps; ++i) {
        value = value * 3 + i;
        benchmark::DoNotOptimize(value);
    }
}

struct FrameKind {
    ConstantsBy constantsBy;
    size_t draws;
    size_t waits = 0;  // calls that can't be queued, among the draws
};

// Its batches are run by nobody.
class Application {
public:
    Application(bool queuesCalls, const FrameKind& kind)
        : adapter_(InfoWith(queuesCalls)), kind_(kind), frame_(device_, kind.constantsBy, kind.draws) {
        adapter_.kernel.SkipBatches();
        frame_.AwaitPrograms();
    }

    void Show(uint32_t ownWork) {
        size_t draw = 0;
        frame_.Draw([&] {
            Work(ownWork);
            if (kind_.waits && draw++ % (kind_.draws / kind_.waits) == 0) WriteParticles();
        });
        frame_.Show();
    }

private:
    void WriteParticles() {
        std::memset(device_.Map(particles_, D3D10_DDI_MAP_WRITE_DISCARD).pData, 1, 1024);
        device_.Unmap(particles_);
    }

    static AdapterInfo InfoWith(bool queuesCalls) {
        AdapterInfo info = host::DefaultAdapterInfo(kFamily);
        if (queuesCalls) info.Set(adapter_info::kThreadingLayer);
        return info;
    }

    host::Adapter adapter_;
    host::Device device_{adapter_};
    const FrameKind kind_;
    TypicalFrame frame_;
    const D3D10DDI_HRESOURCE particles_ =
        device_.Create(host::Buffer{.size = 16 << 10, .bind = kVertices, .usage = kDynamic});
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

// Without work of the application's own, with as much as a frame takes without any, and with ten times as much.
struct Goals {
    double idle, busy, busiest;

    double For(int64_t ownWork) const { return ownWork == 0 ? idle : ownWork == 1 ? busy : busiest; }
};
constexpr double kNoSlower = 1.05;  // where a queue gains nothing

constexpr int kInARow = 64;  // frames, as an application draws them: the thread is awake then

// Where its memory lies may make a frame longer by a tenth, and a busy host stops some: the median of many pairs counts.
constexpr int kPairs = 12, kTurns = 4;

// With the layer, and as a multiple of that without it.
struct FrameTime {
    double seconds, ratio;
};
FrameTime TimeOfPair(const FrameKind& kind, int64_t ownWork) {
    Application queued(true, kind), plain(false, kind);
    const auto steps = static_cast<uint32_t>(ownWork) * WorkLikeTheDrivers(plain, kind.draws);
    const auto show = [&](Application& application, int frames) {
        return SecondsOf([&] {
            for (int i = 0; i < frames; ++i) application.Show(steps);
        });
    };
    constexpr int kToFindOut = 400;  // from then on the layer tries the other way in one of a hundred frames
    show(queued, kToFindOut);
    double queuedTime = 0, plainTime = 0;
    for (int turn = 0; turn < kTurns; ++turn) {
        queuedTime += show(queued, kInARow);
        plainTime += show(plain, kInARow);
    }
    return {queuedTime / (kTurns * kInARow), queuedTime / plainTime};
}

void QueuedFrame(benchmark::State& state, ConstantsBy constantsBy, const Goals& goals) {
    const FrameKind kind{constantsBy, static_cast<size_t>(state.range(0)), static_cast<size_t>(state.range(1))};
    std::vector<double> ratios;
    for (auto _ : state) {
        const FrameTime time = TimeOfPair(kind, state.range(2));
        state.SetIterationTime(time.seconds);
        ratios.push_back(time.ratio);
    }
    std::ranges::nth_element(ratios, ratios.begin() + kPairs / 2);
    state.counters["ratio"] = ratios[kPairs / 2];
    const bool mayGain = kind.draws == TypicalFrame::kDraws && kind.waits == 0;
    state.counters["goal"] = mayGain ? goals.For(state.range(2)) : kNoSlower;
}
void Measure(benchmark::internal::Benchmark* frame) {
    frame->ArgNames({"draws", "waits", "own_work"})->UseManualTime()->Iterations(kPairs);
    for (const int64_t ownWork : {0, 1, 10}) frame->Args({TypicalFrame::kDraws, 0, ownWork});
    for (const int64_t ownWork : {0, 1}) frame->Args({TypicalFrame::kDraws, 40, ownWork});
    for (const int64_t draws : {700, 50}) frame->Args({draws, 0, 0})->Args({draws, 40, 0});
}
BENCHMARK_CAPTURE(QueuedFrame, Discard, ConstantsBy::Discard, {0.85, 0.8, 1.03})->Apply(Measure);
BENCHMARK_CAPTURE(QueuedFrame, Update, ConstantsBy::Update, {0.9, 0.8, 1.03})->Apply(Measure);
BENCHMARK_CAPTURE(QueuedFrame, MapWithoutOverwriting, ConstantsBy::MapWithoutOverwriting, {1, 0.9, 1.03})
    ->Apply(Measure);

}  // namespace
}  // namespace CORE
