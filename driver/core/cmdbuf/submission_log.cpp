#include "driver/core/cmdbuf/submission_log.h"

#include "driver/core/device/device.h"

#include <algorithm>

namespace CORE {

void SubmissionLog::Append(std::span<const std::byte> record) {
    if (record.size() > kSize) return;
    const std::scoped_lock lock(mutex);
    const auto untilEnd = std::min<size_t>(record.size(), kSize - position);
    std::ranges::copy(record.first(untilEnd), ring.begin() + position);
    std::ranges::copy(record.subspan(untilEnd), ring.begin());
    const size_t end = position + record.size();
    position = static_cast<uint32_t>(end % kSize);
    wraps = static_cast<uint16_t>(wraps + end / kSize);
}

void WriteSwTagEvent(Device& device, DriverEvent event, uint8_t value) {
    device.commands.log->Append(EventRecord{event, value});
}

void TagAllocation(Device& device, const GpuAllocation& allocation, AllocationTag tag) {
    device.commands.log->Append(AllocationRecord{allocation.gpuAddress, static_cast<uint32_t>(allocation.surfaceSize),
                                                 static_cast<uint16_t>(allocation.usage), tag});
}

}  // namespace CORE
