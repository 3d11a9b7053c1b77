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

// Asks whether presents may be paced, and how long the GPU may take for a frame.
struct PresentPacingEscape {
    EscapeHeader header{.code = EscapeCode::PresentPacing};
    std::array<uint32_t, 35> reserved20{};
    uint8_t allowed = 0;  // the answers
    std::array<uint8_t, 15> reserved161{};
    DDI_ALIGN8 uint64_t frameMicroseconds = 0;
    std::array<uint32_t, 44> reserved184{};
};
static_assert(sizeof(PresentPacingEscape) == kEscapeBytes && offsetof(PresentPacingEscape, allowed) == 160);
static_assert(offsetof(PresentPacingEscape, frameMicroseconds) == 176);

// Asks how many planes a display shows at once, and in how many groups with abilities of their own.
struct OverlayCapsEscape {
    EscapeHeader header{.code = EscapeCode::OverlayCaps};
    std::array<uint32_t, 47> reserved20{};
    uint32_t vidPnSourceId = 0;
    uint32_t maxPlanes = 0;  // answers
    uint32_t groups = 0;
    std::array<uint32_t, 35> reserved220{};
};
static_assert(sizeof(OverlayCapsEscape) == kEscapeBytes && offsetof(OverlayCapsEscape, vidPnSourceId) == 208);

// Asks what the planes of a group can do.
struct OverlayGroupCapsEscape {
    struct Ratio {
        uint32_t numerator = 0, denominator = 0;
    };
    EscapeHeader header{.code = EscapeCode::OverlayGroupCaps};
    std::array<uint32_t, 51> reserved20{};
    uint32_t vidPnSourceId = 0;
    uint32_t group = 0;
    uint32_t maxPlanes = 0;  // answers
    Ratio stretch, shrink;
    std::array<uint32_t, 2> reserved252{};
    uint32_t caps = 0;
    std::array<uint32_t, 24> reserved264{};
};
static_assert(sizeof(OverlayGroupCapsEscape) == kEscapeBytes && offsetof(OverlayGroupCapsEscape, caps) == 260);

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
