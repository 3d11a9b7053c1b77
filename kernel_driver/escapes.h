// What the driver asks its kernel driver past the runtime.
#pragma once

#include "ddi/types.h"

#include <array>
#include <cstddef>

// Private data of an escape: a fixed block for most requests, answered in place. It begins with this.
enum class EscapeCode : uint32_t {
    DeviceCreation = 9,
    DisplayState = 15,
    PresentPacing = 17,
    OverlayCaps = 18,
    OverlayGroupCaps = 19,
    NoWaitFlip = 23,
};
struct EscapeHeader {
    uint32_t size = 344;
    uint32_t reserved4 = 0;
    uint32_t kind = 6;
    uint32_t reserved12 = 0;
    EscapeCode code{};
};
inline constexpr size_t kEscapeBytes = 360;

// Says what the control panel has set for the application.
struct DeviceCreationEscape {
    EscapeHeader header{.code = EscapeCode::DeviceCreation};
    std::array<uint32_t, 12> reserved20{};
    uint32_t setting = 0;
    std::array<uint32_t, 72> reserved72{};
};
static_assert(sizeof(DeviceCreationEscape) == kEscapeBytes && offsetof(DeviceCreationEscape, setting) == 68);

// Asks which displays can't show a surface that was cleared by its auxiliary surface alone.
struct DisplayStateEscape {
    EscapeHeader header{.code = EscapeCode::DisplayState};
    std::array<uint8_t, 285> reserved20{};
    std::array<uint8_t, 3> withoutFastClear{};  // the answer
    std::array<uint32_t, 13> reserved308{};
};
static_assert(sizeof(DisplayStateEscape) == kEscapeBytes && offsetof(DisplayStateEscape, withoutFastClear) == 305);

// Says whether the flips of a surface wait for the display.
struct NoWaitFlipEscape {
    EscapeHeader header{.code = EscapeCode::NoWaitFlip};
    std::array<uint32_t, 83> reserved20{};
    uint32_t withoutWait = 0;
    D3DKMT_HANDLE hAllocation = 0;
};
static_assert(sizeof(NoWaitFlipEscape) == kEscapeBytes && offsetof(NoWaitFlipEscape, withoutWait) == 352);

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
