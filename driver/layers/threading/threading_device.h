// The threading layer's part of a device.
#pragma once

#include "driver/core/core_interface.h"
#include "driver/layers/base/bound_state.h"
#include "driver/layers/threading/call_queue.h"
#include "driver/layers/threading/faster_way.h"
#include "driver/layers/threading/refills.h"
#include "platform/clock.h"
#include "platform/process.h"

struct ThreadingDevice : LayerDevice {
    ThreadingDevice(const D3D11DDIARG_CREATEDEVICE& arguments, const Adapter&)
        : LayerDevice(arguments),
          mayHaveThread((arguments.Flags & D3D11DDI_CREATEDEVICE_FLAG_DISABLE_EXTRA_THREAD_CREATION) == 0 &&
                        platform::ProcessorCount() > 1) {}

    void Open(Adapter& adapter);
    void Close() {
        queue.Stop();
        if (core) core->noteQueue(hDevice, nullptr);
    }
    void HearOfSubObject(UINT);

    // Between two calls of the thread that draws.
    void LimitReleases() {
        if (!core->holdsMuch(hDevice) || queue.HasTurn()) [[likely]]
            return;
        const CallQueue::Turn turn(queue);
        core->endReleased(hDevice);
    }
    void SetQueueOpen(bool isOpen) {
        queue.SetOpen(isOpen);
        core->noteQueue(hDevice, isOpen ? &queue : nullptr);
    }

    const CoreServices* core = nullptr;
    const AdapterInfo* info = nullptr;  // the profile library may still change it
    const bool mayHaveThread;
    bool hasQueue = false;
    CallQueue queue{*this};
    MappedRefills refills;
    uint32_t moves = 0;  // occasions on which the core may have moved buffers that are mapped again and again

    // Whose calls are queued. None are once the runtime has functions that lead past the layer, as those for videos do.
    std::atomic<bool> isBypassed = false;
    FasterWay way;
    platform::SteadyClock::time_point lastFrameEnd = platform::SteadyClock::now();
    uint32_t commandBytes = 0;  // that the core had written then
    uint32_t queuedFrames = 0;  // Switches::queuedFrames, the present frame's bit first

    // For the core: by the calls that were carried out, not by those that were made. While the queue is closed, only the
    // runtime knows; it says everything again before the queue opens. The queue's thread writes here, where the
    // application's reads nothing.
    alignas(64) BoundState bound;
    bool learnsState = false;
};
