// A frame of 2,000 draws with the threading layer, against the same frame without it.
#include "bench/drawn_scene.h"
#include "driver/core/family.h"
#include "kernel_driver/adapter_fields.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <cstring>

namespace {

using Seconds = std::chrono::duration<double>;

AdapterInfo InfoWith(bool queuesCalls) {
    AdapterInfo info = host::DefaultAdapterInfo(CORE::kFamily);
    if (queuesCalls) info.Set(adapter_info::kThreadingLayer);
    return info;
}

// Its batches are run by nobody.
struct Scene {
    explicit Scene(bool queuesCalls) : adapter(InfoWith(queuesCalls)) { adapter.kernel.SkipBatches(); }

    static constexpr int kDraws = 2000;

    // The application has its time back when it has made the calls.
    void Draw() {
        for (int i = 0; i < kDraws; ++i) drawn.DrawOther();
    }

    // Each draw has constants of its own, which go through the queue.
    void DrawWithNewConstants() {
        const std::array<float, 16> values{};
        for (int i = 0; i < kDraws; ++i) {
            const auto mapped = device.Map(constants, D3D10_DDI_MAP_WRITE_DISCARD);
            std::memcpy(mapped.pData, values.data(), sizeof values);
            device.Unmap(constants);
            device.PsSetConstantBuffers(0, 1, &constants, nullptr, nullptr);
            drawn.Draw();
        }
        device.Flush(0, 0);
    }

    Seconds TimeOf(void (Scene::*frame)()) {
        device.Flush(0, 0);
        const auto start = std::chrono::steady_clock::now();
        (this->*frame)();
        return std::chrono::steady_clock::now() - start;
    }

    host::Adapter adapter;
    host::Device device{adapter};
    DrawnScene drawn{device};
    const D3D10DDI_HRESOURCE constants = device.Create(host::Buffer{.size = 64, .bind = kConstants, .usage = kDynamic});
};

void QueuedFrame(benchmark::State& state, void (Scene::*frame)()) {
    Scene queued(true), plain(false);
    Seconds queuedTime{}, plainTime{};
    for (auto _ : state) {
        const Seconds once = queued.TimeOf(frame);
        state.SetIterationTime(once.count());
        queuedTime += once;
        plainTime += plain.TimeOf(frame);
    }
    state.counters["ratio"] = queuedTime / plainTime;
}
BENCHMARK_CAPTURE(QueuedFrame, OfTheApplicationsThread, &Scene::Draw)->UseManualTime()->Iterations(50);
BENCHMARK_CAPTURE(QueuedFrame, WithNewConstantsForEachDraw, &Scene::DrawWithNewConstants)
    ->UseManualTime()
    ->Iterations(50);

}  // namespace
