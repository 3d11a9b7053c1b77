// Tries the modes of the shaders that take the most time, and has them run in the fastest.
#pragma once

#include "driver/profiler/experiment.h"
#include "driver/profiler/measuring_window.h"
#include "driver/profiler/optimization.h"

#include <array>
#include <vector>

namespace Profiler {

// What is tuned, and of which shaders.
struct TunedThing {
    Consumer consumer;
    TunedShader::Kind kind;
    ShaderModes TunedShader::* modes;
    std::array<uint32_t, kModes> leftOut;  // by the natural mode: those that aren't worth a try, one bit each
};
extern const TunedThing kPixelWidths, kStencil, kComputeWidths;

class ShaderTuner final : public Optimization {
public:
    ShaderTuner(const TunedThing& thing, const ExperimentRules& rules, bool waits, const RecordTable& table,
                const MeasuringWindow& window, TimestampPool& timestamps, const ShaderCacheHandle& cache);

    void BeginRound() override { isToPick_ = true; }
    bool EndFrame(uint32_t queue) override;
    bool Tries(const TunedShader& shader) const override;
    void BeginCall(const TunedShader& shader) override;
    void EndCall() override;
    void NoteFlush() override;

private:
    void PickShaders();
    bool GoesOn(ShaderRecord& shader);
    void Conclude(ShaderRecord& shader);

    const TunedThing& thing_;
    const ExperimentRules rules_;
    const bool waits_;
    const RecordTable& table_;
    const MeasuringWindow& window_;
    TimestampPool& timestamps_;
    const ShaderCacheHandle& cache_;

    bool isToPick_ = true;
    uint32_t frame_ = 0;
    std::vector<ShaderRecord*> tried_;
    Experiment* openCall_ = nullptr;
};

}  // namespace Profiler
