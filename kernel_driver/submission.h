// What the kernel driver learns of a GPU context and of each batch.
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
