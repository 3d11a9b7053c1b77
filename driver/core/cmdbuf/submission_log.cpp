/*
 * Keeps a trail of what the device did: records go into a ring, where new bytes replace the
 * oldest, and the pages of bound kernels into merged ranges for each stage. A mutex guards the
 * ring but not the ranges.
 */
#include "driver/core/cmdbuf/submission_log.h"

#include "driver/common/round_up.h"
#include "driver/core/device/device.h"

#include <algorithm>
#include <new>

namespace CORE {

void PageRanges::Add(GpuAddress address, uint64_t size) {
    Range added{address / kPage * kPage, RoundUp(address + size, uint64_t{kPage})};
    // Finds the first range that ends at or behind the new start, so that ranges which merely
    // touch are merged too. With pages 2 to 4 and 6 to 8 kept, ends excluded, adding 4 to 6 leaves
    // a single range, 2 to 8.
    const auto first = std::ranges::lower_bound(ranges_, added.start, {}, &Range::end);
    auto last = first;
    for (; last != ranges_.end() && last->start <= added.end; ++last)
        added = {std::min(added.start, last->start), std::max(added.end, last->end)};
    if (first == last) {
        ranges_.insert(first, added);
    } else {
        *first = added;
        ranges_.erase(first + 1, last);
    }
}

void SubmissionLog::Append(std::span<const std::byte> record) {
    if (record.size() > kSize) return;
    const std::scoped_lock lock(mutex);
    // At position 65530, a record of 16 bytes puts 6 at the end and 10 at the start. The position
    // becomes 10, and wraps goes up by one.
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

void NotifyStageKernel(Device& device, Stage stage, GpuAddress address, uint32_t size) try {
    device.commands.log->kernels[static_cast<size_t>(stage)].Add(address, size);
} catch (const std::bad_alloc&) {  // the log can do without, but the draw that brings the kernel can't
}

}  // namespace CORE
