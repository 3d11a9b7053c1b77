// What the driver needs for a draw or a dispatch, against copying the bytes that it submits for it.
#include "bench/drawn_scene.h"
#include "bench/ratio.h"
#include "driver/core/device/device.h"

#include <cstring>

namespace CORE {
namespace {

// Its batches are run by nobody.
struct Scene {
    Scene() {
        adapter.kernel.SkipBatches();
        device.CsSetShader(device.Create(ShaderFromText(kShaderOfStage[static_cast<size_t>(Stage::Compute)])));
    }

    void Draw() { drawn.Draw(); }
    void DrawOther() { drawn.DrawOther(); }
    // They wait until something else needs the command buffer, and fit into a batch twice.
    void Dispatch() {
        for (int i = 0; i < 16; ++i) device.Dispatch(1, 1, 1);
        device.SetPredication({}, FALSE);
    }

    // Of commands and of all that they point to.
    size_t BytesWritten() const {
        const CommandBuffer& commands = DeviceFrom(device.tables.hDevice).commands;
        return commands.stream.Offset() + commands.dynamicHeap.used + commands.surfaceHeap.used;
    }

    host::Adapter adapter{kFamily};
    host::Device device{adapter};
    DrawnScene drawn{device};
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
    CompareWithLimit(state, [&] { (scene.*draw)(); }, [&] { std::memcpy(copy.data(), source.data(), bytes); });
    state.SetBytesProcessed(state.iterations() * bytes);
}
BENCHMARK_CAPTURE(Draw, Plain, &Scene::Draw)->UseManualTime();
BENCHMARK_CAPTURE(Draw, WithOtherConstantsAndTexture, &Scene::DrawOther)->UseManualTime();
BENCHMARK_CAPTURE(Draw, Dispatches, &Scene::Dispatch)->UseManualTime();

}  // namespace
}  // namespace CORE
