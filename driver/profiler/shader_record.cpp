/*
 * Sums the interest in a tree of shaders at its root, so that deciding one shader can end the
 * timing of all of them, and rings the records that have calls together with their ancestors.
 */
#include "driver/profiler/shader_record.h"

#include "driver/common/population_count.h"
#include "driver/profiler/experiment.h"

#include <algorithm>

namespace Profiler {

ShaderRecord::ShaderRecord(const Key& itsKey, ShaderRecord* parent, uint32_t consumers, uint32_t windowFrames,
                           RingPlace& seen)
    : key(itsKey), parent_(parent), root_(parent ? parent->root_ : this), consumers_(consumers), seen_(seen) {
    times.frames.resize(windowFrames);
    times.parent = parent ? &parent->times : nullptr;
    root_->wantedTimes_ += PopCount32(consumers);
}

ShaderRecord::~ShaderRecord() = default;

void ShaderRecord::DropInterest(Consumer consumer) {
    // The bit is tested first, so dropping the same interest twice lowers the root's count only
    // once.
    if (consumers_ & MaskOf(consumer)) --root_->wantedTimes_;
    consumers_ &= ~MaskOf(consumer);
}

void ShaderRecord::See() {
    // Stops at the first record that is already in a ring, taking its ancestors to be there too.
    for (ShaderRecord* one = this; one && one->IsAlone(); one = one->parent_) one->EnterBefore(seen_);
}

void ShaderRecord::ForgetCalls() {
    std::ranges::fill(times.frames, FrameCalls());
    Leave();
}

void ShaderRecord::Decide(uint32_t inMode, Consumer consumer) {
    mode = inMode;
    isDecided = true;
    DropInterest(consumer);
}

}  // namespace Profiler
