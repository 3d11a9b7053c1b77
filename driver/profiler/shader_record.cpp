#include "driver/profiler/shader_record.h"

#include "driver/common/population_count.h"
#include "driver/profiler/experiment.h"

namespace Profiler {

ShaderRecord::ShaderRecord(const Key& itsKey, ShaderRecord* parent, uint32_t consumers, uint32_t windowFrames)
    : key(itsKey), root_(parent ? parent->root_ : this), consumers_(consumers) {
    times.frames.resize(windowFrames);
    times.parent = parent ? &parent->times : nullptr;
    root_->wantedTimes_ += PopCount32(consumers);
}

ShaderRecord::~ShaderRecord() = default;

void ShaderRecord::DropInterest(Consumer consumer) {
    if (consumers_ & MaskOf(consumer)) --root_->wantedTimes_;
    consumers_ &= ~MaskOf(consumer);
}

void ShaderRecord::Decide(uint32_t inMode, Consumer consumer) {
    mode = inMode;
    isDecided = true;
    DropInterest(consumer);
}

}  // namespace Profiler
