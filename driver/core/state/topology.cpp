/*
 * Writes the primitive topology to the command stream and notes it as sent, or does neither if the
 * call can't begin.
 */
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/hardware/commands/primitive.h"
#include "driver/core/state/pipeline_facts.h"

namespace CORE {

// A hull shader may insist on its patches.
void DDI_CALL IaSetTopology(D3D10DDI_HDEVICE hDevice, D3D10_DDI_PRIMITIVE_TOPOLOGY topology) {
    Device& device = DeviceFrom(hDevice);
    if (Failed(BeginGraphicsCall(device, {.commands = SizeOf<VfTopology>}))) return;
    const uint32_t points = device.facts.patchPoints;
    // With patchPoints at 3, kTopologyBeforePatches + 3 is looked up whatever the runtime passed;
    // at 0 its own topology counts.
    device.commands.stream.Write(VfTopology{TopologyCode(points ? kTopologyBeforePatches + points : topology)});
    NoteSent(device, StateGroup::Topology);
}

}  // namespace CORE
