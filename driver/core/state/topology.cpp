#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/hardware/commands/primitive.h"

namespace CORE {

void DDI_CALL IaSetTopology(D3D10DDI_HDEVICE hDevice, D3D10_DDI_PRIMITIVE_TOPOLOGY topology) {
    Device& device = DeviceFrom(hDevice);
    device.facts.topology = topology;
    if (Failed(BeginGraphicsCall(device, {.commands = SizeOf<VfTopology>}))) return;
    device.commands.stream.Write(VfTopology{TopologyCode(topology)});
    device.marks.Sent(StateGroup::Topology);
}

}  // namespace CORE
