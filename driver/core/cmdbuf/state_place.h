// Where the GPU finds the state that was sent: in a batch, and in windows of its heaps. Once that is another place,
// what was sent before is lost.
#pragma once

#include "driver/core/device/device.h"

namespace CORE {

struct StatePlace {
    uint64_t batch;
    uint32_t surfaces, tables;

    bool operator==(const StatePlace&) const = default;
};

inline StatePlace PlaceOfState(const Device& device) {
    const CommandBuffer& commands = device.commands;
    return {commands.batchFence, commands.surfaceHeap.base, commands.bindingTablePool.base};
}

}  // namespace CORE
