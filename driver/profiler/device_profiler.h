// Measures on the GPU which shaders take the application's time, tries other ways to run them, and keeps what is faster
// for this run and the next.
#pragma once

#include "driver/profiler/measuring_window.h"
#include "driver/profiler/optimization.h"
#include "platform/clock.h"

#include <array>
#include <memory>
#include <vector>

namespace Profiler {

class AsyncQueues;
class ThreadLimiter;

// What it needs of a device.
class ProfiledDevice {
public:
    virtual std::unique_ptr<Timestamp> CreateTimestamp() = 0;  // null: no memory

    // The shader is bound, and shall run in another mode from the next draw or dispatch on.
    virtual void ChooseAgain(TunedShader& shader) = 0;

    // From now on, shaders say whether stencil tests are optimised. Returns the mode of those that nothing is known of.
    virtual uint32_t TakeOverStencil() = 0;

    virtual AsyncQueues* Queues() { return nullptr; }

protected:
    ~ProfiledDevice() = default;
};

class DeviceProfiler {
public:
    DeviceProfiler(ProfiledDevice& device, const Settings& settings, ShaderCacheHandle cache);
    ~DeviceProfiler();

    // On any thread, before anybody else sees the shader.
    void ShaderCreated(TunedShader& shader, const TunedShader* parent = nullptr);

    // The others are for the thread that records the device's commands. Null: no shader is bound.
    void ShaderBound(TunedShader::Kind kind, TunedShader* shader) {
        At(kind) = {shader};
        if (isWatching_ && shader) [[unlikely]]
            Watch(At(kind));
    }
    void ShaderDestroyed(const TunedShader& shader);

    // Whether draws or dispatches with the bound shader have to be reported. Binding and the ends of frames change it.
    bool WantsCalls(TunedShader::Kind kind) const { return At(kind).isWatched; }
    void BeginCall(TunedShader::Kind kind) {
        if (!active_ && window_.IsCalibrating())
            window_.CountCall();
        else
            TimeCall(kind);
    }
    [[gnu::always_inline]] void EndCall() {
        if (active_) active_->EndCall();
        window_.EndCall();
    }

    void BatchEnded();
    void FrameEnded(uint32_t queue = kNoQueue);

    ThreadLimiter* Limiter() { return limiter_; }  // null: queues aren't limited

private:
    struct Bound {
        TunedShader* shader = nullptr;
        bool isWatched = false;
    };

    const Bound& At(TunedShader::Kind kind) const { return bound_[static_cast<size_t>(kind)]; }
    Bound& At(TunedShader::Kind kind) { return bound_[static_cast<size_t>(kind)]; }
    bool IsWatched(const TunedShader& shader) const;
    void Watch(Bound& bound);
    void TimeCall(TunedShader::Kind kind);
    bool IsTurnDue();
    void BeginTurn();
    void EndFrameOfTurn(uint32_t queue);

    ProfiledDevice& device_;
    const Settings settings_;
    const ShaderCacheHandle cache_;
    uint32_t stencilMode_ = kNoMode;  // of shaders of which nothing is known
    TimestampPool timestamps_;
    enum Table { PixelShaders, ComputeShaders, PixelCode };
    std::array<RecordTable, 3> tables_;
    MeasuringWindow window_;

    std::vector<std::unique_ptr<Optimization>> optimizations_;
    ThreadLimiter* limiter_ = nullptr;
    Optimization* active_ = nullptr;
    size_t nextTurn_ = 0;
    uint32_t framesSinceLook_ = 0;  // at the clock
    platform::SteadyClock::time_point lastTurn_ = platform::SteadyClock::now();

    std::array<Bound, 2> bound_;
    bool isWatching_ = false;  // anything at all
};

}  // namespace Profiler
