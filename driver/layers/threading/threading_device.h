// The threading layer's part of a device.
#pragma once

#include "driver/layers/base/bound_state.h"
#include "driver/layers/threading/call_queue.h"
#include "driver/layers/threading/refills.h"
#include "platform/process.h"

struct CoreServices;

struct ThreadingDevice : LayerDevice {
    ThreadingDevice(const D3D11DDIARG_CREATEDEVICE& arguments, const Adapter&)
        : LayerDevice(arguments),
          mayHaveThread((arguments.Flags & D3D11DDI_CREATEDEVICE_FLAG_DISABLE_EXTRA_THREAD_CREATION) == 0 &&
                        platform::ProcessorCount() > 1) {}

    void Open(Adapter& adapter);
    void Close() { queue.Stop(); }

    const CoreServices* core = nullptr;
    const bool mayHaveThread;
    CallQueue queue{*this};
    MappedRefills refills;
    uint32_t moves = 0;  // occasions on which the core may have moved buffers that are mapped again and again
    bool movesBusyConstants = false;  // it does so even then
    BoundState bound;                 // for the core: by the calls that were carried out, not by those that were made
};
