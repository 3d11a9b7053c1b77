/*
 * Puts a counter on a list when its batch is refused, and writes the start values of all listed
 * counters into the batch that follows.
 */
#include "driver/core/cmdbuf/gpu_counter.h"

#include "driver/core/cmdbuf/batch.h"
#include "driver/core/device/device.h"
#include "driver/core/hardware/commands/mi.h"

namespace CORE {

void GpuCounter::TakeBack() {
    EnterBefore(memory.device->commands.countersToSet);
}

void NoteStart(Device& device, GpuCounter& counter, uint32_t start) {
    counter.start = start;
    device.commands.journal.Note(counter);
}

void SetCountersAgain(Device& device) {
    const RingPlace& owed = device.commands.countersToSet;
    while (!owed.IsAlone()) {
        auto& counter = static_cast<GpuCounter&>(*owed.next);
        // Note has to take the counter off this list, or the loop would never end.
        device.commands.journal.Note(counter);
        device.commands.stream.Promise(SizeOf<MiStoreQword>);
        EmitMark(device, counter.memory, 0, counter.start, counter.access);
    }
}

}  // namespace CORE
