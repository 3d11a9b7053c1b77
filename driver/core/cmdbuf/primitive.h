// How every primitive is written, the application's and the driver's own.
#pragma once

#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/hardware_modes.h"
#include "driver/core/hardware/commands/pipe_control.h"
#include "driver/core/hardware/commands/primitive.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {

// With the stalls that some adapters need around it. kModeBytes must be there.
[[gnu::always_inline]] inline void WritePrimitive(Device& device, const Primitive& primitive) {
    constexpr uint32_t kStallPeriod = 32;
    CommandBuffer& commands = device.commands;
    const bool stall = device.info.Has(adapter_info::kPeriodicStall) && ++device.modes.primitives % kStallPeriod == 0;
    if (stall) [[unlikely]]
        commands.stream.Write(PipeControl{CsStall});
    commands.submitData.content |= device.modes.contentOfDraws;
    commands.stream.Write(primitive);
    if (stall) [[unlikely]]
        commands.stream.Write(PipeControl{CsStall});
    ForgetBarriers(device);
}

}  // namespace CORE
