/*
 * Has the metrics library write its commands in two steps: it first tells their size, then writes
 * them into the batch, or into room that the request brings with it.
 */
#include "driver/core/queries/metrics_commands.h"

#include "driver/core/cmdbuf/space.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/queries/metrics_link.h"

namespace CORE {

bool EmitMetricsCommands(Device& device, MetricsCommandRequest& request, GpuAllocation* memory) {
    const MetricsLibraryInterface& library = device.metrics->library;
    request.context = library.context;
    MetricsCommandSize size{};
    if (!library.functions.commandSize || library.functions.commandSize(&request, &size) != 0) return false;
    if (size.bytes == 0) return true;
    if (!library.functions.writeCommands || size.bytes % sizeof(uint32_t) != 0) return false;

    // A flush on the way would take the reference away.
    uint32_t dwords = 0;
    if (!request.hasOwnRoom) {
        // True although nothing was written, since false stands for a failure of the library.
        if (Failed(EnsureSpace(device, {.commands = size.bytes}))) return true;
        request.commands = device.commands.stream.next;
        request.commandBytes = size.bytes;
        dwords = size.bytes / sizeof(uint32_t);
    }
    if (memory) ReferenceAllocation(device, *memory, true);
    if (library.functions.writeCommands(&request) != 0) return false;
    // Comes last, so that a failed write doesn't move the stream's end.
    device.commands.stream.next += dwords;
    return true;
}

}  // namespace CORE
