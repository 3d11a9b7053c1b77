// Commands that the metrics library writes into the batch.
#pragma once

#include "companions/metrics_library.h"
#include "driver/core/memory/gpu_allocation.h"

namespace CORE {

// The request says what they shall do; the rest of it is filled here. `memory` is what they write to. False when the
// library fails; a failure to make room is reported already.
bool EmitMetricsCommands(Device& device, MetricsCommandRequest& request, GpuAllocation* memory = nullptr);

}  // namespace CORE
