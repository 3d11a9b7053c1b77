// The longest call on the thread that draws, where an application has as many shaders as the largest games, against the
// same with few of them. A single long call is noticed, however short all others are.
#include "driver/core/device/device.h"
#include "host/runtime/device.h"
#include "kernel_driver/adapter_fields.h"
#include "platform/played/clock.h"
#include "tests/drawing.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <array>
#include <chrono>
#include <type_traits>
#include <utility>
#include <vector>

namespace {

using Clock = std::chrono::steady_clock;
using Seconds = std::chrono::duration<double>;

// --- what the kernel driver takes of a call, which is not the driver's own ------------------------------------------

D3DDDI_DEVICECALLBACKS kernel;
Seconds kernelTime;

template <auto entry, class = decltype(entry)>
struct Timed;
template <auto entry, class Record>
struct Timed<entry, HRESULT (DDI_CALL* D3DDDI_DEVICECALLBACKS::*)(RuntimeHandle, Record*)> {
    static HRESULT DDI_CALL Call(RuntimeHandle hDevice, Record* record) {
        const auto start = Clock::now();
        const HRESULT hr = (kernel.*entry)(hDevice, record);
        kernelTime += Clock::now() - start;
        return hr;
    }
};

void TimeCallbacks(D3DDDI_DEVICECALLBACKS& callbacks) {
    kernel = callbacks;
#define KERNEL_CALLBACK(index, name, record) \
    if constexpr (!std::is_void_v<record>)   \
        callbacks.pfn##name##Cb = Timed<&D3DDDI_DEVICECALLBACKS::pfn##name##Cb>::Call;
    KERNEL_CALLBACKS(KERNEL_CALLBACK)
#undef KERNEL_CALLBACK
}

// --- the application -------------------------------------------------------------------------------------------------

// The GPU's clock is so slow that every frame seems to be worth measuring.
AdapterInfo InfoWithSlowClock() {
    AdapterInfo info = host::DefaultAdapterInfo(CORE::kFamily);
    info.Set(adapter_info::kTimestampFrequency, 1000);
    return info;
}

class Game {
public:
    static constexpr size_t kShadersOfFrame = 100;

    // Destroying a shader takes as long as a compile that is on its way, so there must be none then.
    explicit Game(size_t shaders, UINT flags) : device_(adapter_, {.flags = flags}), shaders_(shaders) {
        TimeCallbacks(CORE::DeviceFrom(device_.tables.hDevice).runtime.kernel);
        adapter_.kernel.SetGpuPace(host::Pace::Late);  // it runs between the calls that are timed
        drawing_.SetShaders(kPassPosition, kWhitePixels);
        drawing_.SetVertices(std::vector<Vertex>(3));
        for (size_t i = 0; i < shaders; ++i) {
            const AssembledShader shader = PixelShader(i);
            const D3D11_1DDIARG_STAGE_IO_SIGNATURES signatures = shader.Signatures();
            device_.CreatePixelShader(shader.Code(), {&shaders_[i]}, nullptr, &signatures);
            Draw(i);
        }
        EndFrame();
        longest_ = {};
    }
    ~Game() { Forget(); }

    // The profiler looks at which shaders take the time.
    void DrawFrames() {
        for (int frame = 0; frame < 12; ++frame) {
            for (size_t i = 0; i < kShadersOfFrame; ++i) Draw(i * (shaders_.size() / kShadersOfFrame));
            EndFrame();
            platform::AdvanceClock(std::chrono::seconds(1));
        }
    }

    // A level ends. The memory of its shaders goes some batches later.
    void DrawWithoutThem() {
        Forget();
        // The C library sorts what was freed, a part at a time, when somebody wants a larger piece.
        for (int i = 0; i < 100; ++i) benchmark::DoNotOptimize(std::vector<char>(1 << 16).data());
        for (int frame = 0; frame < 100; ++frame) EndFrame();
    }

    Seconds Longest() const { return longest_; }

private:
    struct alignas(16) ShaderMemory {
        std::array<uintptr_t, 8> words;
    };

    void Time(auto&& call) {
        kernelTime = {};
        const auto start = Clock::now();
        call();
        longest_ = std::max<Seconds>(longest_, Clock::now() - start - kernelTime);
    }
    void Draw(size_t shader) {
        Time([&] { device_.PsSetShader({&shaders_[shader]}); });
        Time([&] { device_.Draw(3, 0); });
    }
    void EndFrame() {
        device_.Draw(3, 0);
        Time([&] { device_.Flush(0, 0); });
        device_.kernel.RunGpu();
    }
    void Forget() {
        device_.PsSetShader({});
        for (ShaderMemory& shader : shaders_) Time([&] { device_.DestroyShader({&shader}); });
        shaders_.clear();
    }

    host::Adapter adapter_{InfoWithSlowClock()};
    host::Device device_;
    Drawing drawing_{device_, 8, 8};
    std::vector<ShaderMemory> shaders_;
    Seconds longest_{};
};

// The best of some runs, since anything may hold up a single call.
void LongestCall(benchmark::State& state, void (Game::*play)(), UINT flags) {
    constexpr size_t kMany = 9000;
    platform::FreezeClock();
    Seconds many{1}, few{1};
    for (auto _ : state) {
        for (auto& [shaders, best] : {std::pair<size_t, Seconds&>{kMany, many}, {Game::kShadersOfFrame, few}}) {
            Game game(shaders, flags);
            (game.*play)();
            best = std::min(best, game.Longest());
        }
        state.SetIterationTime(many.count());
    }
    platform::ReleaseClock();
    state.counters["ratio"] = many / few;
}
BENCHMARK_CAPTURE(LongestCall, OfFrames, &Game::DrawFrames, 0)->UseManualTime()->Iterations(5);
BENCHMARK_CAPTURE(LongestCall, OnceShadersAreGone, &Game::DrawWithoutThem,
                  D3D11DDI_CREATEDEVICE_FLAG_DISABLE_EXTRA_THREAD_CREATION)
    ->UseManualTime()
    ->Iterations(5);

}  // namespace
