// A device as its profiler knows it, and the way from the core to the profiler.
#pragma once

#include "driver/core/device/device.h"
#include "driver/core/hardware/commands/pipe_control.h"
#include "driver/core/queries/queries.h"
#include "driver/core/shaders/shader_object.h"
#include "driver/profiler/device_profiler.h"

#include <memory>
#include <vector>

namespace CORE {

class ProfilerLink final : public Profiler::ProfiledDevice {
public:
    ProfilerLink(Device& device, const Profiler::Settings& settings, ShaderCacheHandle cache);

    // On any thread, once the shader has looked for its thorough program in the cache.
    void ShaderCreated(ShaderObject& shader);
    void ShaderDestroyed(const ShaderObject& shader);

    // A pixel or compute shader, before a program is chosen for it. Null: none is bound.
    void ShaderBound(Stage stage, const ShaderObject* shader) {
        profiler_.ShaderBound(KindOf(stage), shader ? shader->tuned.get() : nullptr);
        if (kFamily == Family::Kin9 && WantsCalls(stage)) [[unlikely]]
            FollowStencil(*shader);
    }

    // For ProfiledCall.
    bool WantsCalls(Stage stage) const { return profiler_.WantsCalls(KindOf(stage)); }
    void BeginCall(Stage stage) { profiler_.BeginCall(KindOf(stage)); }
    void EndCall() { profiler_.EndCall(); }

    void EndFrame();
    void BatchEnded() { profiler_.BatchEnded(); }

private:
    using Kind = Profiler::TunedShader::Kind;
    static Kind KindOf(Stage stage) { return stage == Stage::Pixel ? Kind::Pixel : Kind::Compute; }

    // Draws look up what the profiler wants of stencil tests. It has to hear that they do.
    static void FollowStencil(const ShaderObject& shader) {
        shader.tuned->stencil.running = shader.tuned->stencil.Wanted();
    }

    std::unique_ptr<Profiler::Timestamp> CreateTimestamp() override;
    void ChooseAgain(Profiler::TunedShader& shader) override;
    uint32_t TakeOverStencil() override;

    Device& device_;
    std::vector<std::unique_ptr<GpuAllocation>> timestamps_;
    uint32_t usedBytes_ = 0;             // of the last of them
    Profiler::DeviceProfiler profiler_;  // uses all of these from its beginning on
};

// The mode of TunedShader::stencil in which stencil tests come before the shader; what a shader runs in; and whether
// they do so for all shaders, unless somebody knows for which it is worth it.
inline constexpr uint32_t kStencilOptimised = 1;
uint32_t StencilModeOf(const Device& device, const ShaderObject& shader);
bool OptimisesAllStencil(const AdapterInfo& info);

// Null for a device for which nothing is tuned.
[[gnu::always_inline]] inline ProfilerLink* ProfilerOf(const Device& device) {
    return device.queries.profiler.get();
}

// Around the command that runs the bound pixel or compute shader. It needs room for its times, which a measuring window
// and an experiment may both want, and for a stall before each.
inline constexpr uint32_t kProfiledCallBytes = 4 * SizeOf<PipeControl, PipeControl>;

[[gnu::always_inline]] inline bool IsProfiled(const Device& device, Stage stage) {
    const ProfilerLink* const profiler = ProfilerOf(device);
    return profiler && profiler->WantsCalls(stage);
}

class ProfiledCall {
public:
    [[gnu::always_inline]] ProfiledCall(Device& device, Stage stage)
        : profiler_(IsProfiled(device, stage) ? ProfilerOf(device) : nullptr) {
        if (profiler_) [[unlikely]]
            profiler_->BeginCall(stage);
    }
    [[gnu::always_inline]] ~ProfiledCall() {
        if (profiler_) [[unlikely]]
            profiler_->EndCall();
    }
    ProfiledCall(const ProfiledCall&) = delete;

private:
    ProfilerLink* const profiler_;
};

inline void EndProfiledFrame(Device& device) {
    if (ProfilerLink* const profiler = ProfilerOf(device)) profiler->EndFrame();
}

// At the device's creation. The cache is for what is found out.
void OpenProfiler(Device& device, ShaderCacheHandle cache);

}  // namespace CORE
