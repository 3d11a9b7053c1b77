// The calls whose cost is counted (../count). To count another one, add a Measure.
#include "bench/counting/frame.h"
#include "bench/counting/measure.h"
#include "bench/drawn_scene.h"
#include "driver/adapter/settings.h"
#include "driver/core/shaders/shader_object.h"
#include "host/runtime/swap_chain.h"
#include "kernel_driver/adapter_fields.h"
#include "platform/played/registry.h"

#include <span>
#include <string>
#include <string_view>
#include <thread>
#include <vector>

namespace CORE {
namespace {

using Handle = D3D10DDI_HRESOURCE;

void MeasureFlushes(Application& app) {
    Measure("Flush, nothing written", [](int) {}, [&] { app.device.Flush(0, D3D11_1DDI_FLUSH_UNLESS_NO_COMMANDS); });
    Measure("Flush, one command", [&](int) { app.WriteCommand(); }, [&] { app.Flush(); });
}

constexpr std::array kColor = {0.2f, 0.4f, 0.6f, 1.0f};

// Shows a surface in which the frame has cleared a part.
void MeasurePresent(Application& app, const char* name) {
    host::SwapChain chain(app.device, 64, 64);
    const auto view = app.device.Create(host::RenderTargetView{chain.BackBuffer()});
    const D3D10_DDI_RECT part{8, 8, 56, 56};
    Measure(
        name,
        [&](int) {
            app.device.kernel.TakePresents();
            app.device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, view.pDrvPrivate, kColor.data(), &part, 1);
        },
        [&] { chain.Present(); });
}

void MeasureClears(Application& app) {
    static constexpr std::array<D3D10_DDI_RECT, 4> kParts = {
        {{8, 8, 56, 56}, {0, 0, 8, 8}, {56, 0, 64, 8}, {0, 56, 8, 64}}};
    host::Device& device = app.device;
    host::SwapChain chain(device, 64, 64);
    const auto view = device.Create(host::RenderTargetView{chain.BackBuffer()});
    const auto other = device.Create(host::RenderTargetView{
        device.Create(host::Texture{.width = 96, .height = 96, .bind = D3D10_DDI_BIND_RENDER_TARGET})});
    const auto clear = [&](D3D10DDI_HRENDERTARGETVIEW target, UINT parts) {
        device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, target.pDrvPrivate, kColor.data(), kParts.data(), parts);
    };
    const auto clearWhole = [&] { device.ClearRenderTargetView(view, kColor.data()); };
    const auto endBatch = [&](int i) { app.EndBatch(i); };
    // Its state replaces that of the clear before.
    const auto clearOther = [&](int i) { app.EndBatch(i), clear(other, 1); };

    Measure("ClearRenderTargetView (waits)", endBatch, clearWhole);
    Measure("ClearView, 1 rectangle, as before", endBatch, [&] { clear(view, 1); });
    Measure("ClearView, 1 rectangle", clearOther, [&] { clear(view, 1); });
    Measure("ClearView, 4 rectangles", clearOther, [&] { clear(view, 4); });

    Measure(
        "Present, after ClearRenderTargetView", [&](int) { device.kernel.TakePresents(), clearWhole(); },
        [&] { chain.Present(); });
    MeasurePresent(app, "Present, after ClearView");
}

void MeasureBuffers(Application& app) {
    host::Device& device = app.device;
    const auto create = [&](UINT size, UINT bind) {
        return device.Create(host::Buffer{.size = size, .bind = bind, .usage = D3D10_DDI_USAGE_DYNAMIC});
    };
    const auto write = [&](Handle buffer, D3D10_DDI_MAP type) { device.Map(buffer, type), device.Unmap(buffer); };
    const auto measure = [&](const char* name, Handle buffer, D3D10_DDI_MAP type) {
        Measure(name, [&](int i) { app.DrawWith(buffer), app.EndBatch(i); }, [&] { write(buffer, type); });
    };
    const Handle small = create(256, D3D10_DDI_BIND_CONSTANT_BUFFER);
    const Handle large = create(64 << 10, D3D10_DDI_BIND_VERTEX_BUFFER);
    measure("Map discard + Unmap, 256 B", small, D3D10_DDI_MAP_WRITE_DISCARD);
    measure("Map discard + Unmap, 64 KiB", large, D3D10_DDI_MAP_WRITE_DISCARD);
    measure("Map discard + Unmap, 256 B for shaders", create(256, D3D10_DDI_BIND_SHADER_RESOURCE),
            D3D10_DDI_MAP_WRITE_DISCARD);
    measure("Map no-overwrite + Unmap", large, D3D10_DDI_MAP_WRITE_NOOVERWRITE);

    std::vector<Handle> many(1000);
    for (Handle& one : many) one = create(4096, D3D10_DDI_BIND_VERTEX_BUFFER);
    const auto discard = [&](size_t i) { write(many[i], D3D10_DDI_MAP_WRITE_DISCARD), app.DrawWith(many[i]); };
    size_t next = 0;
    Measure(
        "Map discard + Unmap, once a batch", [&](int i) { app.EndBatch(i, 100), next = i % 100; },
        [&] { discard(next); });
    Measure(
        "Flush, with 1000 released buffers",
        [&](int i) {
            app.WriteCommand();
            if (i % 20 == 0)
                for (size_t each = 0; each < many.size(); ++each) discard(each);
        },
        [&] { app.Flush(); });

    // Released memory has to be found by its size.
    const std::span<Handle> sizes(many.data(), 400);
    for (size_t i = 0; i < sizes.size(); ++i) sizes[i] = create((i % 16 + 1) * 4096, D3D10_DDI_BIND_VERTEX_BUFFER);
    Measure(
        "Map discard + Unmap, 400 a batch", [&](int i) { app.EndBatch(i, 400), next = i % 400; },
        [&] { discard(next); }, {.warmUp = 8000});

    const std::array<std::byte, 64> contents{};
    const Handle constants = device.Create(host::Buffer{.size = 64, .bind = D3D10_DDI_BIND_CONSTANT_BUFFER});
    Measure(
        "UpdateSubresource, 64 B of constants", [&](int i) { app.DrawWith(constants), app.EndBatch(i); },
        [&] { device.Update(constants, contents.data()); });
}

void MeasureCopies(Application& app) {
    host::Device& device = app.device;
    const host::Texture shape{.width = 64, .height = 64, .bind = D3D10_DDI_BIND_SHADER_RESOURCE, .mips = 7};
    const Handle to = device.Create(shape), from = device.Create(shape), texture = device.Create(shape);
    const std::vector<std::byte> contents(64 * 64 * 4);
    const D3D10_DDI_BOX part{8, 8, 0, 40, 24, 1}, bytes{0, 0, 0, 64, 1, 1};
    const auto endBatch = [&](int i) { app.EndBatch(i); };
    // Each in a state that the one before has changed.
    const auto copyElsewhere = [&](int i) {
        app.EndBatch(i);
        device.ResourceCopyRegion(texture, 1, 0, 0, 0, from, 1, nullptr, 0);
    };
    Measure("ResourceCopyRegion, of a texture", copyElsewhere,
            [&] { device.ResourceCopyRegion(to, 0, 16, 4, 0, from, 0, &part, 0); });
    Measure("ResourceCopy, 7 mips", endBatch, [&] { device.ResourceCopy(to, from); });
    Measure("UpdateSubresource, 2 KiB of a busy texture", copyElsewhere, [&] {
        ResourceFrom(texture)->main.lastUseFence = app.core.commands.batchFence;
        device.Update(texture, contents.data(), 32 * 4, 0, 0, &part);
    });

    Measure("UpdateSubresource, 2 KiB of an idle texture", endBatch,
            [&] { device.Update(from, contents.data(), 32 * 4, 0, 0, &part); });

    const Handle buffer = device.Create(host::Buffer{.size = 4096, .bind = D3D10_DDI_BIND_VERTEX_BUFFER}),
                 other = device.Create(host::Buffer{.size = 4096, .bind = D3D10_DDI_BIND_VERTEX_BUFFER});
    Measure("ResourceCopyRegion, 64 B of a buffer", endBatch,
            [&] { device.ResourceCopyRegion(buffer, 0, 64, 0, 0, other, 0, &bytes, 0); });
    Measure("ResourceCopy, 4 KiB of a buffer", endBatch, [&] { device.ResourceCopy(buffer, other); });
}

void MeasureDraws(Application& app) {
    DrawnScene scene(app.device);
    const auto endBatch = [&](int i) { app.EndBatch(i); };
    // Pixel shaders are compiled in haste first, and then once more on another thread.
    const auto isAwaited = [&] {
        scene.DrawWithOtherShaders();
        return app.core.shaders.At(Stage::Pixel).shader->better != nullptr;
    };
    while (isAwaited() | isAwaited()) {
    }
    scene.DrawWithOtherShaders();  // back to those that read the texture
    app.AwaitProfiler(true);
    Measure("Draw, counted by the profiler", endBatch, [&] { scene.Draw(); });
    app.AwaitProfiler(false);
    Measure("Draw, nothing changed", endBatch, [&] { scene.Draw(); });
    Measure("Draw, first of a batch", [&](int) { app.EndBatch(0); }, [&] { scene.Draw(); });
    Measure("Draw, other constants and texture", endBatch, [&] { scene.DrawOther(); });
    Measure("Draw, other shaders", endBatch, [&] { scene.DrawWithOtherShaders(); });
    Measure("Draw, other vertices and states", endBatch, [&] { scene.DrawWithOtherStates(); });

    // Those that wait run with the last one, which the average shows.
    app.device.CsSetShader(app.device.Create(ShaderFromText(kShaderOfStage[static_cast<size_t>(Stage::Compute)])));
    Measure("Dispatch, nothing changed", endBatch, [&] { app.device.Dispatch(1, 1, 1); });
}

// The GPU keeps the binding tables, or has a pool for them.
void MeasureDrawsOfOtherTables(const char* plain, const char* other, AdapterBit tables) {
    Application app({tables});
    DrawnScene scene(app.device);
    const auto endBatch = [&](int i) { app.EndBatch(i); };
    Measure(plain, endBatch, [&] { scene.Draw(); });
    Measure(other, endBatch, [&] { scene.DrawOther(); });
}

// What the application's own thread does while another one carries the calls out.
void MeasureQueuedCalls() {
    Application app({adapter_info::kThreadingLayer});
    DrawnScene scene(app.device);
    const auto view = app.device.Create(host::ShaderResourceView{
        app.device.Create(host::Texture{.width = 16, .height = 16, .bind = D3D10_DDI_BIND_SHADER_RESOURCE})});
    const auto endBatch = [&](int i) {
        if (i % 64 == 0) app.Flush();
    };
    Measure("Draw, queued", endBatch, [&] { scene.Draw(); });
    Measure("PsSetShaderResources, 1 view, queued", endBatch, [&] { app.device.PsSetShaderResources(0, 1, &view); });
}

// Each creation is followed by the destruction, so that one of them is counted.
template <class Description>
void MeasureObject(Application& app, const char* creation, const char* destruction, const Description& description,
                   Runs runs = {}) {
    decltype(app.device.Create(description)) object;
    const auto create = [&] { object = app.device.Create(description); };
    const auto destroy = [&] { app.device.Destroy(object); };
    create();
    Measure(creation, [&](int i) { app.EndBatch(i), destroy(); }, create, runs);
    Measure(destruction, [&](int i) { app.EndBatch(i), i == 0 ? void() : create(); }, destroy, runs);
}

constexpr host::Texture kSmallTexture{.width = 16, .height = 16, .bind = D3D10_DDI_BIND_SHADER_RESOURCE};

// As long as those of games.
host::Shader LongShader() {
    std::string text = "ps_4_0\n dcl_output o0.xyzw\n";
    for (int i = 0; i < 250; ++i) text += " mov o0, l(" + std::to_string(i) + ", 0, 0, 0)\n";
    return ShaderFromText(text + " ret\n");
}

// A call that does next to nothing, and a callback that makes no call.
void MeasureLinks(const char* call, const char* callback) {
    Application app;
    const auto endBatch = [&](int i) { app.EndBatch(i); };
    Measure(call, endBatch, [&] { app.device.SetTextFilterSize(1, 1); });
    const RuntimeLink& runtime = app.core.runtime;
    Measure(callback, endBatch, [&] { runtime.coreLayer.pfnPerformAmortizedProcessingCb(runtime.hRTCoreLayer); });
}

// Nearly every application has the profile layer in front of the core. Its part is what the rows without it lack.
struct WithoutProfileLayer {
    WithoutProfileLayer() {
        platform::SetRegistryValue(platform::Hive::LocalMachine, R"(Software\Kalvo\Display\tovxcui\3D)", "global",
                                   std::array{0u, 1u, 0u});
    }
    ~WithoutProfileLayer() { platform::ClearRegistry(); }
};

void MeasureWithoutProfileLayer() {
    const WithoutProfileLayer setting;
    Application app;
    MeasurePresent(app, "Present, after ClearView, without profiles");
    DrawnScene scene(app.device);
    Measure("Draw, first of a batch, without profiles", [&](int) { app.EndBatch(0); }, [&] { scene.Draw(); });
    MeasureLinks("SetTextFilterSize, without profiles", "Callback, without profiles");
    MeasureObject(app, "Create a 16x16 texture, without profiles", "Destroy a 16x16 texture, without profiles",
                  kSmallTexture);
}

// The profiler knows the shaders of all other rows.
void MeasureWithoutProfiler() {
    Application app({adapter_info::kNoShaderCache});
    DrawnScene scene(app.device);
    Measure(
        "Draw, other shaders, without profiler", [&](int i) { app.EndBatch(i); },
        [&] { scene.DrawWithOtherShaders(); });
}

void MeasureAll() {
    Application app;
    MeasureFlushes(app);
    MeasureClears(app);
    MeasureBuffers(app);
    MeasureCopies(app);
    MeasureDraws(app);
    MeasureDrawsOfOtherTables("Draw, edited tables", "Draw, edited tables, other constants",
                              adapter_info::kHardwareBindingTables);
    MeasureDrawsOfOtherTables("Draw, pool of tables", "Draw, pool of tables, other constants",
                              adapter_info::kBindingTablePoolRequired);
    MeasureQueuedCalls();
    MeasureObject(app, "Create a 16x16 texture", "Destroy a 16x16 texture", kSmallTexture);
    MeasureObject(app, "Create a view", "Destroy a view", host::ShaderResourceView{app.device.Create(kSmallTexture)});
    MeasureObject(app, "Create a shader of 2,000 tokens", "Destroy a shader of 2,000 tokens", LongShader(),
                  {.warmUp = 50, .counted = 50});
    MeasureLinks("SetTextFilterSize", "Callback");
    MeasureWithoutProfileLayer();
    MeasureWithoutProfiler();
}

}  // namespace
}  // namespace CORE

// With "frame" as its argument it measures a whole frame in place of single calls.
int main(int count, char** arguments) {
    // An application has threads, and with them locks and allocations take their longer way.
    std::thread([] {}).join();
    // Where calls can be queued, they are, whatever would be faster here.
    platform::SetLastingRegistryValue(platform::Hive::LocalMachine, kSwitchesKey, "QueuedFrames", ~0u);
    const bool isFrame = count > 1 && std::string_view(arguments[1]) == "frame";
    isFrame ? CORE::MeasureFrame() : CORE::MeasureAll();
}
