/*
 * Passes settings for all further draws and dispatches from the threads that ask for them to the
 * batch. Asking stores the value in DrawRequests under its mutex and sets hasRequests;
 * CarryOutDrawRequests later takes the values out and writes them into the command stream. A
 * coarse shading that was written is also noted in the journal, and TakeBack makes it wait again.
 */
#include "driver/core/extensions/draw_requests.h"

#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/extensions/extensions.h"

#include <utility>

namespace CORE {

void AskForCoarseShading(Device& device, const CoarsePixelShading& shading) {
    DrawRequests& requests = device.extensions->draws;
    const std::scoped_lock lock(requests.mutex);
    requests.coarseShading = shading;
    device.draws.hasRequests = true;
}

// Unless the application has asked for another one since.
void SentShading::TakeBack() {
    DrawRequests& requests = device.extensions->draws;
    const std::scoped_lock lock(requests.mutex);
    if (!requests.coarseShading) requests.coarseShading = shading;
    device.draws.hasRequests = true;
}

void AskToOverlapWrites(Device& device, bool on) {
    DrawRequests& requests = device.extensions->draws;
    const std::scoped_lock lock(requests.mutex);
    requests.overlapsWrites = on;
    device.draws.hasRequests = true;
}

void CarryOutDrawRequests(Device& device) {
    // Room for the most that one pass writes: both barriers and one shading command.
    constexpr SpaceNeed kNeed{.commands = 2 * kBarrierBytes + SizeOf<CoarsePixelShading>};
    ReplayRecordedCalls(device);
    if (Failed(BeginGraphicsCall(device, kNeed))) return;  // and the next one tries again

    DrawRequests& requests = device.extensions->draws;
    const std::scoped_lock lock(requests.mutex);
    // Cleared under the mutex that askers hold when they set it, so a request that comes in later
    // sets it again and isn't lost.
    device.draws.hasRequests = false;
    if (const auto shading = std::exchange(requests.coarseShading, {})) {
        device.commands.stream.Write(*shading);
        requests.sentShading.shading = *shading;
        device.commands.journal.Note(requests.sentShading);
    }
    if (const auto overlaps = std::exchange(requests.overlapsWrites, {})) {
        // What was written before is in order for good.
        EmitBarrier(device, Barrier::FullCacheFlush);
        EmitBarrier(device, Barrier::ReadCacheInvalidate);
        device.draws.overlapsWrites = *overlaps;
    }
}

}  // namespace CORE
