// The GPU's time for a frame whose pixels have a branch that a constant keeps them from, against the same frame before
// the driver has found that out. The branch costs registers, and so the shader's threads have fewer lanes.
#include "driver/core/family.h"
#include "tests/drawing.h"

#include <benchmark/benchmark.h>

#include <string>

namespace {

std::string ShaderWithLongBranch() {
    std::string text =
        "ps_5_0\n dcl_constantbuffer cb0[1], immediateIndexed\n dcl_input_ps linear v1.xyzw\n"
        " dcl_output o0.xyzw\n dcl_temps 40\n mov r0, v1\n if_nz cb0[0].x\n";
    for (int i = 1; i < 40; ++i) text += " mul r" + std::to_string(i) + ", r" + std::to_string(i - 1) + ", v1\n";
    for (int i = 1; i < 40; ++i) text += " add r0, r0, r" + std::to_string(i) + "\n";
    return text + " endif\n mov o0, r0\n ret\n";
}

class Scene {
public:
    Scene() {
        drawing_.SetShaders(kPassExtra, ShaderWithLongBranch());
        drawing_.SetRectangle(-1, 1, 1, -1);
    }

    // In ticks of the GPU's clock, which counts what its work takes.
    uint64_t DrawFrame() {
        constexpr std::array<uint32_t, 4> kNoBranch{};
        device_.Update(constants_, kNoBranch.data());
        device_.PsSetConstantBuffers(0, 1, &constants_, nullptr, nullptr);
        device_.QueryEnd(begin_);
        device_.Draw(6, 0);
        device_.QueryEnd(end_);
        device_.Flush(0, 0);
        device_.Finish();
        return TimeOf(end_) - TimeOf(begin_);
    }

private:
    uint64_t TimeOf(D3D10DDI_HQUERY query) {
        uint64_t time = 0;
        device_.QueryGetData(query, &time, sizeof time, 0);
        return time;
    }

    host::Adapter adapter_{CORE::kFamily};
    host::Device device_{adapter_};
    Drawing drawing_{device_, 256, 256};
    const D3D10DDI_HRESOURCE constants_ = device_.Create(host::Buffer{.size = 16, .bind = kConstants});
    const D3D10DDI_HQUERY begin_ = device_.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_TIMESTAMP}),
                          end_ = device_.Create(D3D10DDIARG_CREATEQUERY{D3D10DDI_QUERY_TIMESTAMP});
};

void FrameWithKnownConstants(benchmark::State& state) {
    constexpr int kFramesUntilKnown = 20;
    Scene scene;
    scene.DrawFrame();
    const uint64_t before = scene.DrawFrame();
    for (int i = 0; i < kFramesUntilKnown; ++i) scene.DrawFrame();
    uint64_t after = 0;
    for (auto _ : state) after = scene.DrawFrame();
    state.counters["ratio"] = static_cast<double>(after) / static_cast<double>(before);
}
BENCHMARK(FrameWithKnownConstants)->Iterations(5);

}  // namespace
