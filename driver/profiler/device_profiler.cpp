/*
 * Decides from frame to frame what is measured and which optimization may try its modes. Shaders
 * get their records when they are created; calls with a watched shader go to the measuring window,
 * to the active optimization or to both. FrameEnded drives the rest: it closes the window's frame,
 * begins or continues a turn, and then works out anew which bound shaders are watched, so that
 * calls with the others cost little more than a look at a flag. At most one optimization is active
 * at a time.
 */
#include "driver/profiler/device_profiler.h"

#include "driver/profiler/queues/thread_limiter.h"
#include "driver/profiler/shader_tuner.h"

#include <new>
#include <utility>

namespace Profiler {
namespace {

// Where memory is short, less is measured, and the application doesn't notice.
template <class Body>
void Attempt(const Body& body) {
    // What the body did before memory ran out stays done, so it has to leave things usable at each
    // step. Other exceptions pass through.
    try {
        body();
    } catch (const std::bad_alloc&) {
    }
}

}  // namespace

// The window is given the timestamps and the tables, and the optimizations refer to all three, so
// the members have to stay declared in this order.
DeviceProfiler::DeviceProfiler(ProfiledDevice& device, const Settings& settings, ShaderCacheHandle cache)
    : device_(device),
      settings_(settings),
      cache_(std::move(cache)),
      timestamps_([&device] { return device.CreateTimestamp(); }, settings.TunesAnything() ? settings.timestamps : 0,
                  settings.limitsThreads),
      tables_{RecordTable({Consumer::PixelWidths, settings.tunesPixelWidths, settings.pixelWidths.minShare,
                           settings.frameTimes},
                          settings.windowFrames, cache_),
              RecordTable({Consumer::ComputeWidths, settings.tunesComputeWidths, settings.computeWidths.minShare,
                           settings.frameTimes},
                          settings.windowFrames, cache_),
              RecordTable({Consumer::Stencil, settings.tunesStencil, settings.stencil.minShare}, settings.windowFrames,
                          cache_)},
      window_(settings_, timestamps_, tables_) {
    const auto tune = [&](const TunedThing& thing, const ExperimentRules& rules, Table table) {
        optimizations_.push_back(std::make_unique<ShaderTuner>(thing, rules, settings.waitsForTimestamps,
                                                               tables_[table], window_, timestamps_, cache_));
    };
    // The order in which optimizations are added here is the order of their turns.
    if (settings.tunesPixelWidths) tune(kPixelWidths, settings.pixelWidths, PixelShaders);
    if (settings.tunesStencil) {
        // Has to come before any pixel shader is created, because ShaderCreated hands this mode on
        // as the natural one.
        stencilMode_ = device.TakeOverStencil();
        tune(kStencil, settings.stencil, PixelCode);
    }
    if (settings.tunesComputeWidths) tune(kComputeWidths, settings.computeWidths, ComputeShaders);
    if (AsyncQueues* const queues = settings.limitsThreads ? device.Queues() : nullptr) {
        auto limiter = std::make_unique<ThreadLimiter>(*queues, settings_, timestamps_);
        // Only a second pointer to it: optimizations_ owns the limiter, and nothing is taken out
        // of that list later.
        limiter_ = limiter.get();
        optimizations_.push_back(std::move(limiter));
    }
    window_.Request();
}

DeviceProfiler::~DeviceProfiler() {
    // Each table has its own attempt, so that a failure with one doesn't cost the others their
    // times. None may escape, as an exception that leaves a destructor ends the process.
    for (RecordTable& table : tables_) Attempt([&] { table.KeepFrameTimes(); });
}

// --- shaders ---------------------------------------------------------------------------------------------------------

void DeviceProfiler::ShaderCreated(TunedShader& shader, const TunedShader* parent) {
    Attempt([&] {
        const bool isPixel = shader.kind == TunedShader::Kind::Pixel;
        ShaderModes& width = shader.width;
        width.record = &tables_[isPixel ? PixelShaders : ComputeShaders].RecordOf(
            shader.key, parent ? parent->width.record : nullptr);
        if (!isPixel || !settings_.tunesStencil) return;
        // The key has only the extra part, so pixel shaders that differ just in the rest of their
        // keys share one stencil record.
        shader.stencil.record =
            &tables_[PixelCode].RecordOf({{}, shader.key.extra}, parent ? parent->stencil.record : nullptr);
        shader.stencil.natural = stencilMode_;
    });
}

void DeviceProfiler::ShaderDestroyed(const TunedShader& shader) {
    Bound& bound = At(shader.kind);
    // Otherwise the next end of a frame would read a shader that is gone. If another one is bound
    // by now, it stays.
    if (bound.shader == &shader) bound = {};
}

bool DeviceProfiler::IsWatched(const TunedShader& shader) const {
    const auto isWanted = [](const ShaderModes& modes) { return modes.record && modes.record->IsWanted(); };
    if (window_.IsCounting() && (isWanted(shader.width) || isWanted(shader.stencil))) return true;
    return active_ && active_->Tries(shader);
}

void DeviceProfiler::Watch(Bound& bound) {
    TunedShader& shader = *bound.shader;
    // Shaders without a record aren't measured. Both callers have cleared isWatched before.
    if (!shader.width.record) return;
    bound.isWatched = IsWatched(shader);
    if (settings_.frameTimes == Settings::FrameTimes::Off) return;
    const ShaderTimes& times = shader.width.record->times;
    if (times.isKnown) {
        shader.frameTime = TunedShader::FrameTime::Known;
        // A shader that took 2 ms of frames of 16 ms has a share of 0.125.
        shader.frameTimeShare = times.frameTime.frameMs / times.frameTime.windowFrameMs;
    } else if (bound.isWatched) {
        shader.frameTime = TunedShader::FrameTime::BeingMeasured;
    }
}

// --- draws and dispatches --------------------------------------------------------------------------------------------

void DeviceProfiler::TimeCall(TunedShader::Kind kind) {
    const Bound& bound = At(kind);
    if (!bound.isWatched) return;
    Attempt([&] {
        if (window_.IsCounting()) window_.BeginCall(*bound.shader);
        if (active_ && active_->Tries(*bound.shader)) active_->BeginCall(*bound.shader);
    });
}

void DeviceProfiler::BatchEnded() {
    if (active_) active_->NoteFlush();
}

// --- frames and turns ------------------------------------------------------------------------------------------------

void DeviceProfiler::FrameEnded(uint32_t queue) {
    ++framesSinceLook_;
    // IsTurnDue isn't asked during a turn, but the frames are still counted. The first frame after
    // a long turn may therefore look at the clock at once.
    const bool isForWindow = window_.WantsFrame(), beginsTurn = !active_ && IsTurnDue();
    if (!isWatching_ && !isForWindow && !beginsTurn) [[likely]]
        return;
    Attempt([&] {
        if (isForWindow) window_.EndFrame();
        if (active_)
            EndFrameOfTurn(queue);
        else if (beginsTurn)
            BeginTurn();
    });
    // While frame times are wanted, this stays true, and every later frame takes the long way.
    isWatching_ = window_.IsCounting() || active_ || settings_.frameTimes != Settings::FrameTimes::Off;
    for (Bound& bound : bound_) {
        bound.isWatched = false;
        if (isWatching_ && bound.shader) Watch(bound);
    }
}

// The clock takes longer than all else that most frames end with.
bool DeviceProfiler::IsTurnDue() {
    constexpr uint32_t kFramesPerLook = 8;
    if (!settings_.pauses) return true;
    if (framesSinceLook_ < kFramesPerLook) return false;
    framesSinceLook_ = 0;
    const auto now = platform::SteadyClock::now();
    // The pause counts from the beginning of the last turn, not from its end. As the clock is read
    // every 8 frames at most, a turn may come some frames late: at 60 frames per second, up to
    // about 133 ms.
    if (now - lastTurn_ <= settings_.pause) return false;
    lastTurn_ = now;
    return true;
}

// When all have had their turn, the next round begins with what takes the time then. The first may begin right after an
// application has loaded, which is hardly looked at meanwhile.
void DeviceProfiler::BeginTurn() {
    // With two optimizations, nextTurn_ goes 0, 1, 2, and at 2 a new round begins. Without any,
    // both sides are 0 each time, so that every turn just requests another window and none becomes
    // active.
    if (nextTurn_ == optimizations_.size()) {
        nextTurn_ = 0;
        for (const auto& optimization : optimizations_) optimization->BeginRound();
        window_.Request();
    }
    window_.LookAtOnce();
    if (!optimizations_.empty()) active_ = optimizations_[nextTurn_++].get();
}

// A shader that stays bound gets its new mode with the next frame, as others do.
void DeviceProfiler::EndFrameOfTurn(uint32_t queue) {
    using Modes = std::array<uint32_t, 2>;
    // No shader gives the same zeros before and after, so ChooseAgain is never reached with null.
    const auto modesOf = [](const TunedShader* shader) {
        return shader ? Modes{shader->width.Mode(), shader->stencil.Mode()} : Modes{};
    };
    const std::array before = {modesOf(bound_[0].shader), modesOf(bound_[1].shader)};
    // Modes are compared even when the turn ends here, since its last step may change them as
    // well.
    if (active_->EndFrame(queue)) active_ = nullptr;
    for (size_t i = 0; i < bound_.size(); ++i)
        if (modesOf(bound_[i].shader) != before[i]) device_.ChooseAgain(*bound_[i].shader);
}

}  // namespace Profiler
