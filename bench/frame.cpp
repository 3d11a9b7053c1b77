// What the driver needs for clears, copies, uploads and a frame, against copying the bytes that it submits for them.
#include "bench/ratio.h"
#include "driver/adapter/adapter.h"
#include "driver/core/family.h"
#include "host/runtime/swap_chain.h"

#include <array>
#include <cstring>
#include <utility>
#include <vector>

namespace {

constexpr std::array kColor = {0.2f, 0.4f, 0.6f, 1.0f};
constexpr D3D10_DDI_RECT kPart = {8, 8, 56, 56};  // a clear of the whole buffer could wait

// A swap chain whose batches nobody runs.
struct Scene {
    Scene() { adapter.kernel.SetGpuPace(host::Pace::Late); }

    host::Adapter adapter{CORE::kFamily};
    host::Device device{adapter};
    host::SwapChain chain{device, 64, 64};
    D3D10DDI_HRENDERTARGETVIEW view = device.Create(host::RenderTargetView{chain.BackBuffer()});
    D3D10DDI_HRENDERTARGETVIEW other = device.Create(host::RenderTargetView{
        device.Create(host::Texture{.width = 96, .height = 96, .bind = D3D10_DDI_BIND_RENDER_TARGET})});

    const host::Texture texture{.width = 64, .height = 64, .bind = D3D10_DDI_BIND_SHADER_RESOURCE};
    D3D10DDI_HRESOURCE source = device.Create(texture), copied = device.Create(texture);
    std::array<uint32_t, 256> texels{};

    void Clear() { device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, kColor.data(), &kPart, 1); }

    void Copy() {
        const D3D10_DDI_BOX part{8, 8, 0, 40, 40, 1};
        device.ResourceCopyRegion(copied, 0, 16, 4, 0, source, 0, &part, 0);
    }

    // Into a texture that the GPU is busy with; else the CPU would write it, and submit nothing.
    void Upload() {
        const D3D10_DDI_BOX part{0, 0, 0, 16, 16, 1};
        device.Update(copied, texels.data(), 64, 0, 0, &part);
    }

    // Targets of other sizes need state of their own.
    void ClearByTurns() {
        std::swap(view, other);
        Clear();
    }

    // Bytes of commands in all batches that the steps lead to.
    template <class Steps>
    size_t SubmittedBy(Steps steps) {
        adapter.kernel.KeepSubmissions();
        device.Finish();
        adapter.kernel.TakeSubmissions();
        steps();
        device.Finish();
        size_t bytes = 0;
        for (const host::Submission& batch : adapter.kernel.TakeSubmissions()) bytes += batch.dwords.size() * 4;
        return bytes;
    }
};

template <class Work>
void CompareWithCopy(benchmark::State& state, Scene& scene, size_t bytes, Work work) {
    const std::vector<std::byte> source(bytes);
    std::vector<std::byte> copy(bytes);
    scene.adapter.kernel.SkipBatches();
    CompareWithLimit(state, work, [&] { std::memcpy(copy.data(), source.data(), bytes); });
    state.SetBytesProcessed(state.iterations() * bytes);
}

void Pass(benchmark::State& state, void (Scene::*pass)()) {
    constexpr size_t kPasses = 16;
    Scene scene;
    const size_t one = scene.SubmittedBy([&] { scene.Copy(), (scene.*pass)(); });
    const size_t several = scene.SubmittedBy([&] {
        scene.Copy();
        for (size_t i = 0; i <= kPasses; ++i) (scene.*pass)();
    });
    scene.Copy();
    CompareWithCopy(state, scene, (several - one) / kPasses, [&] { (scene.*pass)(); });
}
BENCHMARK_CAPTURE(Pass, Clear, &Scene::ClearByTurns)->UseManualTime();
BENCHMARK_CAPTURE(Pass, ClearInARow, &Scene::Clear)->UseManualTime();
BENCHMARK_CAPTURE(Pass, Copy, &Scene::Copy)->UseManualTime();
BENCHMARK_CAPTURE(Pass, Upload, &Scene::Upload)->UseManualTime();

void ClearAndPresent(benchmark::State& state) {
    Scene scene;
    const auto frame = [&] {
        scene.Clear();
        scene.chain.Present();
        scene.device.kernel.TakePresents();
    };
    CompareWithCopy(state, scene, scene.SubmittedBy(frame), frame);
}
BENCHMARK(ClearAndPresent)->UseManualTime();

}  // namespace
