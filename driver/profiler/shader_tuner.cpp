/*
 * Runs experiments on the shaders that take the most time and sets their records' modes
 * accordingly. BeginRound() asks for a new choice, which EndFrame() makes once the measuring
 * window is over; later calls of EndFrame() move the experiments on and drop those that have
 * ended. In between, BeginCall() and EndCall() bracket single draws or dispatches, and BeginCall()
 * needs a shader for which Tries() is true.
 */
#include "driver/profiler/shader_tuner.h"

#include "driver/profiler/results.h"

#include <utility>

namespace Profiler {

// A pixel program for up to 32 lanes has the narrower kernels as well, so that all can be tried. Compute programs are
// compiled for each width, and only the next ones are worth it.
const TunedThing kPixelWidths{
    Consumer::PixelWidths, TunedShader::Kind::Pixel, &TunedShader::width, {0, 0, 1 << k32Lanes}};
// A program that is naturally at 32 lanes, mode 0, has bit 2 set and skips 8 lanes; one at 8 skips
// 32; one at 16 tries both others.
const TunedThing kComputeWidths{
    Consumer::ComputeWidths, TunedShader::Kind::Compute, &TunedShader::width, {1 << k8Lanes, 0, 1 << k32Lanes}};

// There are two modes.
const TunedThing kStencil{Consumer::Stencil, TunedShader::Kind::Pixel, &TunedShader::stencil, {4, 4, 4}};

ShaderTuner::ShaderTuner(const TunedThing& thing, const ExperimentRules& rules, bool waits, const RecordTable& table,
                         const MeasuringWindow& window, TimestampPool& timestamps, const ShaderCacheHandle& cache)
    : thing_(thing),
      rules_(rules),
      waits_(waits),
      table_(table),
      window_(window),
      timestamps_(timestamps),
      cache_(cache) {}

bool ShaderTuner::EndFrame(uint32_t) {
    ++frame_;
    // There is no finished ranking to pick from while the window is being measured; false says
    // that the round goes on.
    if (isToPick_ && window_.IsUnderWay()) return false;
    if (std::exchange(isToPick_, false)) {
        PickShaders();
        return tried_.empty();
    }
    // The index stays after an erase, because the next shader has moved to that place.
    for (size_t i = 0; i < tried_.size();) {
        if (GoesOn(*tried_[i]))
            ++i;
        else
            tried_.erase(tried_.begin() + static_cast<ptrdiff_t>(i));
    }
    return tried_.empty();
}

void ShaderTuner::PickShaders() {
    std::vector<Contender> contenders;
    // Contenders keep the order of the ranking, so that a picked index fits both lists.
    for (const auto& [shader, contender] : table_.Ranking()) {
        contenders.push_back(contender);
        contenders.back().isDecided = shader->isDecided;
    }
    tried_.reserve(rules_.maxCandidates);
    for (const size_t picked : PickCandidates(contenders, rules_, rules_.maxCandidates)) {
        ShaderRecord& shader = *table_.Ranking()[picked].shader;
        shader.experiment = std::make_unique<Experiment>(rules_, contenders[picked]);
        tried_.push_back(&shader);
    }
}

bool ShaderTuner::GoesOn(ShaderRecord& shader) {
    const Experiment::State state = shader.experiment->EndFrame(waits_);
    shader.mode = shader.experiment->Mode();
    if (state == Experiment::State::Running) return true;
    // Cleared before Conclude(), which sets the mode again if the decision is final. Otherwise the
    // shader runs as it would by itself.
    shader.mode = kNoMode;
    if (state == Experiment::State::Complete) Conclude(shader);
    // Only now, since Conclude() still reads the experiment's results and share.
    shader.experiment.reset();
    return false;
}

void ShaderTuner::Conclude(ShaderRecord& shader) {
    const Trial& trial = shader.experiment->Results();
    const Decision decision = Decide(trial, rules_);
    // isDecided stays false, so a later round may pick the shader again.
    if (!decision.isFinal) return;
    shader.Decide(decision.mode, thing_.consumer);
    StoreOutcome(cache_, thing_.consumer, shader, {trial, decision, shader.experiment->Share(), frame_});
}

// --- draws and dispatches --------------------------------------------------------------------------------------------

bool ShaderTuner::Tries(const TunedShader& shader) const {
    const ShaderRecord* const record = (shader.*thing_.modes).record;
    return shader.kind == thing_.kind && record && record->experiment;
}

void ShaderTuner::BeginCall(const TunedShader& shader) {
    const ShaderModes& modes = shader.*thing_.modes;
    // An unknown natural mode is kNoMode, which equals kModes and would index past the end of
    // leftOut.
    const uint32_t leftOut = modes.natural < kModes ? thing_.leftOut[modes.natural] : 0;
    openCall_ = modes.record->experiment.get();
    openCall_->BeginCall(modes, leftOut, timestamps_);
}

void ShaderTuner::EndCall() {
    // The pointer is cleared as the call ends, so an EndCall() without an open call does nothing.
    if (openCall_) std::exchange(openCall_, nullptr)->EndCall();
}

void ShaderTuner::NoteFlush() {
    if (openCall_) openCall_->NoteFlush();
}

}  // namespace Profiler
