// What a device did lately, for whoever reads a crash dump: small records in a ring. Each ends with its kind, so that
// the ring can be read backwards from its newest record.
#pragma once

#include "driver/core/device/errors.h"
#include "driver/core/hardware/gpu_address.h"
#include "driver/core/stage.h"

#include <array>
#include <cstddef>
#include <mutex>
#include <span>
#include <vector>

namespace CORE {

struct GpuAllocation;

// What a piece of memory is for.
enum class AllocationTag : uint8_t {
    VertexKernel = 11,
    HullKernel = 12,
    DomainKernel = 13,
    GeometryKernel = 14,
    PixelKernel = 15,
    ComputeKernel = 16,
    NewScratch = 17,
    GrownScratch = 18,
    DataBlob = 26,
};

// What went wrong without being an error of the application.
enum class DriverEvent : uint16_t {
    NoStencil = 2,
    ClearUnsupported = 5,
    MissingWidthVariant = 14,
    OldScratchReleased = 15,
    ScratchFailed = 16,
    TooManySlices = 23,
    SharedPoolResized = 25,
    InvalidSimdSize = 30,
    OverlaysRefused = 84,
};

enum class LogRecordKind : uint8_t { Allocation = 2, ShaderVariants = 4, Error = 5, Event = 7 };

struct AllocationRecord {
    DDI_ALIGN8 uint64_t address;
    uint32_t size;
    uint16_t usage;
    AllocationTag tag;
    LogRecordKind kind = LogRecordKind::Allocation;
};
static_assert(sizeof(AllocationRecord) == 16);

struct ErrorRecord {
    HRESULT result;
    ErrorSite site;
    std::array<uint8_t, 2> reserved{};
    LogRecordKind kind = LogRecordKind::Error;
};
static_assert(sizeof(ErrorRecord) == 8);

struct EventRecord {
    DriverEvent event;
    uint8_t value;
    LogRecordKind kind = LogRecordKind::Event;
};
static_assert(sizeof(EventRecord) == 4);

// Whole pages of GPU memory.
class PageRanges {
public:
    struct Range {
        GpuAddress start = 0;
        GpuAddress end = 0;
        friend bool operator==(const Range&, const Range&) = default;
    };

    void Add(GpuAddress address, uint64_t size);
    std::span<const Range> All() const { return ranges_; }

private:
    std::vector<Range> ranges_;  // by address, with pages between them
};

// Any thread may add to the ring.
struct SubmissionLog {
    static constexpr size_t kSize = 65536;

    template <class Record>
    void Append(const Record& record) {
        Append(std::as_bytes(std::span(&record, 1)));
    }
    // What is longer than the whole ring is left out.
    void Append(std::span<const std::byte> record);

    std::mutex mutex;
    std::array<std::byte, kSize> ring{};
    uint32_t position = 0;  // where the next record goes
    uint16_t wraps = 0;     // how often the position came back to the start

    // Of each stage, wherever one was bound: where a thread hangs says what it ran. For the device's thread alone.
    std::array<PageRanges, kStages> kernels;
};

void WriteSwTagEvent(Device& device, DriverEvent event, uint8_t value = 0);
void TagAllocation(Device& device, const GpuAllocation& allocation, AllocationTag tag);

// For every kernel that is bound.
void NotifyStageKernel(Device& device, Stage stage, GpuAddress address, uint32_t size);

}  // namespace CORE
