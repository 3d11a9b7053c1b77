// Modes of the hardware, and how they change.
#pragma once

#include "companions/surface_layout.h"
#include "driver/core/cmdbuf/batch_journal.h"
#include "driver/core/hardware/commands/pipeline.h"
#include "kernel_driver/adapter_info.h"

#include <optional>

namespace CORE {

struct Device;

// These stay from batch to batch, so that they are written only when they change.
struct LastingModes {
    // Slice hashing: which pixels each slice draws.
    uint32_t sliceHashing = 0;             // Kin9
    std::optional<ThreeDMode> threeDMode;  // Kin11: until it is written

    bool bit5Of7004 = false;           // off during internal passes
    bool stencilOptimisation = false;  // Kin9: off from an internal pass on, until a draw wants it back
    bool flipWaitArmed = false;        // the next write to a shown surface waits until the display has left it
};

struct HardwareModes {
    explicit HardwareModes(const AdapterInfo& info);

    Journaled<LastingModes> lasting;
    const uint32_t unitHashing;     // Kin9: the adapter's part of slice hashing
    const uint32_t contentOfDraws;  // what the kernel driver hears of a batch that draws
    uint32_t primitives = 0;        // so far
};

// What any of the following may take of the stream.
inline constexpr uint32_t kModeBytes = 192;

// For the first render target of what is drawn next.
void SetSliceHashing(Device& device, TileMode targetTiling);

// Before a primary surface is written.
void WaitForFlip(Device& device);

// Kin9. Stencil tests spare pixels their shader, even where that may drop some of them itself.
void SetStencilOptimisation(Device& device, bool isOn);

// Around internal passes. What the first one answers goes to the second.
bool LeaveDrawModes(Device& device);
void RestoreDrawModes(Device& device, bool bit5Of7004);

}  // namespace CORE
