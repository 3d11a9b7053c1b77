// What the driver needs for a draw, against copying the bytes that it submits for it.
#include "bench/ratio.h"
#include "driver/core/device/device.h"
#include "tests/drawing.h"

#include <cstring>

namespace CORE {
namespace {

constexpr std::string_view kTextured = R"(
    ps_5_0
    dcl_constantbuffer cb0[1], immediateIndexed
    dcl_sampler s0, mode_default
    dcl_resource_texture2d (float,float,float,float) t0
    dcl_input_ps linear v1.xyzw
    dcl_output o0.xyzw
    dcl_temps 1
    sample r0, v1.xyxx, t0, s0
    mul o0, r0, cb0[0]
    ret
)";

// Two of everything, whose batches nobody runs.
struct Scene {
    Scene() {
        drawing.SetShaders(kPassExtra, kTextured);
        drawing.SetVertices(std::vector<Vertex>(3));
        for (int i = 0; i < 2; ++i) {
            constants.push_back(device.Create(host::Buffer{.size = 256, .bind = kConstants}));
            const auto texture = device.Create(host::Texture{.width = 16, .height = 16, .bind = kSampled});
            textures.push_back(device.Create(host::ShaderResourceView{texture}));
        }
        const auto sampler = device.Create(host::kDefaultSampler);
        device.PsSetSamplers(0, 1, &sampler);
        DrawOther();
        adapter.kernel.SkipBatches();
    }

    void Draw() { device.Draw(3, 0); }
    void DrawOther() {
        next ^= 1;
        device.PsSetConstantBuffers(0, 1, &constants[next], nullptr, nullptr);
        device.PsSetShaderResources(0, 1, &textures[next]);
        Draw();
    }

    // Of commands and of all that they point to.
    size_t BytesWritten() const {
        const CommandBuffer& commands = DeviceFrom(device.tables.hDevice).commands;
        return commands.stream.Offset() + commands.dynamicHeap.used + commands.surfaceHeap.used;
    }

    host::Adapter adapter{kFamily};
    host::Device device{adapter};
    Drawing drawing{device, 64, 64};
    std::vector<D3D10DDI_HRESOURCE> constants;
    std::vector<D3D10DDI_HSHADERRESOURCEVIEW> textures;
    size_t next = 0;
};

void Draw(benchmark::State& state, void (Scene::*draw)()) {
    Scene scene;
    scene.device.Finish();
    (scene.*draw)();  // the first one of a batch writes everything
    const size_t before = scene.BytesWritten();
    (scene.*draw)();
    const size_t bytes = scene.BytesWritten() - before;
    const std::vector<std::byte> source(bytes);
    std::vector<std::byte> copy(bytes);
    CompareWithLimit(
        state, [&] { (scene.*draw)(); }, [&] { std::memcpy(copy.data(), source.data(), bytes); });
    state.SetBytesProcessed(state.iterations() * bytes);
}
BENCHMARK_CAPTURE(Draw, Plain, &Scene::Draw)->UseManualTime();
BENCHMARK_CAPTURE(Draw, WithOtherConstantsAndTexture, &Scene::DrawOther)->UseManualTime();

}  // namespace
}  // namespace CORE
