// A device with all its parts, as it lies in the runtime's memory. Only its creation and destruction need to know.
#pragma once

#include "driver/core/bindings/bindings.h"
#include "driver/core/bindings/target_states.h"
#include "driver/core/cmdbuf/hardware_modes.h"
#include "driver/core/device/device.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/device/video_link.h"
#include "driver/core/passes/pass_in_force.h"
#include "driver/core/queries/queries.h"
#include "driver/core/resources/resource_counts.h"
#include "driver/core/shaders/stages/bound_compute.h"
#include "driver/core/state/pipeline_facts.h"

namespace CORE {

// Destroyed before the device's memory, which they may own.
struct WholeDevice final : Device {
    WholeDevice(Adapter& adapter, const D3D11DDIARG_CREATEDEVICE& arguments);
    ~WholeDevice();

private:
    LiveFunctions live_;
    HardwareModes modes_;
    TargetStates targetStates_;
    PipelineFacts facts_;
    Bindings bindings_;
    BoundCompute compute_;
    KernelOffsets kernelOffsets_{};
    PassInForce lastPass_;
    ResourceCounts resources_;
    VideoLink video_;
    Queries queries_;
};

// What the runtime reserves for a device.
inline constexpr uint32_t kPrivateDeviceSize = ByFamily(22560u, 23200u);
static_assert(sizeof(WholeDevice) + 15 <= kPrivateDeviceSize);

}  // namespace CORE
