// Binding against the least that it has to write.
#include "bench/ratio.h"
#include "driver/core/device/device.h"
#include "driver/core/hardware/records/surface_state.h"
#include "host/runtime/device.h"

#include <cstring>

namespace CORE {
namespace {

struct Bound {
    host::Adapter adapter{kFamily};
    host::Device device{adapter};
    Device& core = DeviceFrom(device.tables.hDevice);
};

// Samplers wait for a draw, which sends them once however often they were set.
void SetSamplersAgain(benchmark::State& state) {
    Bound bound;
    constexpr int kCalls = 100;
    const std::array<D3D10DDI_HSAMPLER, 4> samplers{};
    volatile uint64_t marks[2]{};
    const auto& functions = *bound.device.tables.functions;
    const D3D10DDI_HDEVICE hDevice = bound.device.tables.hDevice;
    CompareWithLimit(
        state,
        [&] {
            for (int i = 0; i < kCalls; ++i) functions.pfnPsSetSamplers(hDevice, 0, 4, samplers.data());
        },
        [&] {
            for (int i = 0; i < kCalls; ++i) marks[i % 2] = marks[i % 2] + 1;
        });
}
BENCHMARK(SetSamplersAgain)->UseManualTime();

// Eight views against copies of their surface states.
void BindEightViews(benchmark::State& state) {
    constexpr uint32_t kViews = 8;
    Bound bound;
    host::Device& device = bound.device;
    std::array<D3D10DDI_HSHADERRESOURCEVIEW, kViews> views;
    for (auto& view : views) {
        const auto texture = device.Create(host::Texture{.width = 8, .bind = D3D10_DDI_BIND_SHADER_RESOURCE});
        view = device.Create(host::ShaderResourceView{texture});
    }
    const auto& functions = *device.tables.functions;
    std::array<SurfaceState, kViews> from, to;
    StateHeap& heap = bound.core.commands.surfaceHeap;
    bound.core.marks.stateDirty = 0;  // as after a draw
    CompareWithLimit(
        state,
        [&] {
            heap.used = StateHeap::kFirstOffset;
            functions.pfnPsSetShaderResources(device.tables.hDevice, 0, kViews, views.data());
        },
        [&] {
            std::memcpy(to.data(), from.data(), sizeof to);
            benchmark::DoNotOptimize(to.data());  // or nobody would copy what nobody reads
        });
}
BENCHMARK(BindEightViews)->UseManualTime();

}  // namespace
}  // namespace CORE
