// What applications ask of all further draws and dispatches. They ask by creating a resource, which any thread may do,
// so that the thread that writes batches carries it out before its next draw or dispatch.
#pragma once

#include "driver/core/cmdbuf/batch_journal.h"
#include "driver/core/hardware/commands/pixel_stage.h"

#include <mutex>
#include <optional>

namespace CORE {

struct Device;

// What the batch tells the GPU for good. When it is refused, the next draw has to again.
struct SentShading final : BatchEffect {
    explicit SentShading(Device& itsDevice) : device(itsDevice) {}
    void TakeBack() override;

    Device& device;
    CoarsePixelShading shading;
};

struct DrawRequests {
    explicit DrawRequests(Device& device) : sentShading(device) {}

    std::mutex mutex;
    std::optional<CoarsePixelShading> coarseShading;  // Kin11
    std::optional<bool> overlapsWrites;
    SentShading sentShading;
};

void AskForCoarseShading(Device& device, const CoarsePixelShading& shading);

// Dispatches that write to the same memory need no order among themselves while this is on.
void AskToOverlapWrites(Device& device, bool on);

// For the next draw or dispatch, while DrawState::hasRequests is set.
void CarryOutDrawRequests(Device& device);

}  // namespace CORE
