// What passes to the kernel driver and the GPU beside the runtime's own records.
#pragma once

#include "ddi/types.h"

#include <array>
#include <cstddef>

// Private data of every submission.
struct SubmitData {
    uint32_t pipeline = 0;  // kPipeline… bits
    uint32_t reserved1 = 0;
    uint32_t content = 0;  // kContent… bits
    uint32_t reserved3 = 0;
    DDI_ALIGN8 uint64_t fence = 0;  // the value that the batch signals
    std::array<uint32_t, 40> reserved{};
};
static_assert(sizeof(SubmitData) == 184 && offsetof(SubmitData, fence) == 16);

inline constexpr uint32_t kPipelineUseMask = 0xF0000;
inline constexpr uint32_t kPipelineGpgpu = 0x60000;
inline constexpr uint32_t kPipelineFlipWaits = 0x200000;
inline constexpr uint32_t kContentHardwareTables = 0x2;
inline constexpr uint32_t kContentContextSave = 0x4;
inline constexpr uint32_t kContentDraws = 0x8;

// Private data of a GPU context.
struct ContextData {
    uint32_t processId = 0;
    uint8_t compositor = 0;  // 1 in the process that composes the desktop
    std::array<std::byte, 91> reserved{};
};
static_assert(sizeof(ContextData) == 96);

// Private data of an escape: one fixed block for most requests, answered in place.
enum class EscapeCode : uint32_t {
    DeviceCreation = 9,
    DisplayState = 15,
    PresentPacing = 17,
    OverlayCaps = 18,
    OverlayGroupCaps = 19,
    NoWaitFlip = 23,
};

struct EscapeBlock {
    uint32_t size = 344;
    uint32_t reserved4 = 0;
    uint32_t kind = 6;
    uint32_t reserved12 = 0;
    EscapeCode code{};
    std::array<std::byte, 340> payload{};

    static constexpr size_t kPayloadStart = 20;

    // Reads or writes a value at its byte offset in the whole block.
    template <class Value>
    Value Get(size_t byte) const {
        Value value;
        __builtin_memcpy(&value, payload.data() + byte - kPayloadStart, sizeof value);
        return value;
    }
    template <class Value>
    void Set(size_t byte, Value value) {
        __builtin_memcpy(payload.data() + byte - kPayloadStart, &value, sizeof value);
    }
};
static_assert(sizeof(EscapeBlock) == 360 && offsetof(EscapeBlock, code) == 16);

// Private data of the escape that asks how long a frame may be shown.
struct PresentDurationQuery {
    uint32_t size = 16;
    uint32_t reserved4 = 0;
    uint32_t function = 102;
    uint32_t reserved12 = 0;
    uint32_t vidPnTargetId = 0;
    uint32_t desiredDuration = 0;
    uint32_t closestSmaller = 0;  // answers
    uint32_t closestLarger = 0;
};
static_assert(sizeof(PresentDurationQuery) == 32);

// Built-in kernels begin with their number, 0x4B in its highest byte. Real hardware needs real kernels in their place.
enum class KernelNumber : uint32_t {
    None = 0,
    ClearTarget = 0x4B000001,   // fills the rectangle with the vertices' colour
    IndirectDraw = 0x4B000101,  // writes one primitive for each set of indirect arguments
};

// Constant data of the kernel IndirectDraw. For each draw it writes one primitive to the output area, and a batch end
// after the last one.
struct IndirectDrawArguments {
    DDI_ALIGN8 uint64_t arguments = 0;  // GPU address of the first argument record
    DDI_ALIGN8 uint64_t count = 0;      // GPU address of the 32-bit number of draws, or 0
    DDI_ALIGN8 uint64_t output = 0;     // GPU address of the output area
    uint32_t countFromBuffer = 0;       // 1: the number at `count` holds, but drawCount at most
    uint32_t drawCount = 0;
    uint32_t stride = 0;           // bytes from one argument record to the next
    uint32_t recordDwords = 4;     // 5 when indexed
    uint32_t indexed = 0;          // 1: base vertex before start instance in each record
    uint32_t primitiveHeader = 0;  // first dword of every primitive: its length and flags
};
static_assert(sizeof(IndirectDrawArguments) == 48 && offsetof(IndirectDrawArguments, countFromBuffer) == 24);

// One thread of the kernel writes one primitive; a thread group has this many.
inline constexpr uint32_t kIndirectDrawsPerGroup = 16;
