// The runtime's own flush.
#include "driver/core/cmdbuf/batch.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/passes/settling.h"
#include "driver/core/resources/cpu_access/upload_buffer.h"
#include "driver/core/shaders/profiler_link.h"

namespace CORE {

BOOL DDI_CALL Flush(D3D10DDI_HDEVICE hDevice, UINT contextType, UINT flushFlags) {
    Device& device = DeviceFrom(hDevice);
    // Nothing is submitted for a removed device, but released objects still end here, and the
    // runtime is told TRUE.
    if (device.removed) {
        EndReleasedObjects(device, EndsOf::All);
        return TRUE;
    }
    // Stands before the test for video, so that memory is given back whatever the context type.
    if (flushFlags & kFlushReleaseTemporaryMemory) {
        device.uploads.reset();
        device.memory.releases.FreeAllPassed(CompletedFence(device.memory));
    }
    if (contextType == kFlushContextVideo) return TRUE;  // this device has no video work

    SettleShared(device);
    // An empty batch never reaches frames.End, so it ends no frame. The test follows SettleShared,
    // so that commands written there count.
    if (!IsEmpty(device.commands) && device.frames.End(false)) EndProfiledFrame(device);
    const bool unlessEmpty = flushFlags & D3D11_1DDI_FLUSH_UNLESS_NO_COMMANDS;
    FlushDevice(device, unlessEmpty ? FlushFlags::UnlessEmpty : FlushFlags::EvenEmpty);
    LetRuntimeCatchUp(device);
    EndReleasedObjects(device, EndsOf::All);
    return TRUE;
}

}  // namespace CORE
