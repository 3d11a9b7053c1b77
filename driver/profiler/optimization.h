// Something that the profiler improves while the application runs. Each has its turn, and sees frames and calls only
// then.
#pragma once

#include "driver/profiler/shader_record.h"

#include <cstdint>

namespace Profiler {

inline constexpr uint32_t kNoQueue = ~0u;

class Optimization {
public:
    virtual ~Optimization() = default;

    // All have had their turn.
    virtual void BeginRound() {}

    // True when nothing is left to be done in this turn. Devices with several queues say whose frame it was.
    virtual bool EndFrame(uint32_t queue) = 0;

    // Draws and dispatches. None are reported of shaders that it doesn't try.
    virtual bool Tries(const TunedShader&) const { return false; }
    virtual void BeginCall(const TunedShader&) {}
    virtual void EndCall() {}
    virtual void NoteFlush() {}
};

}  // namespace Profiler
