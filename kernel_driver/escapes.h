// What the driver asks its kernel driver past the runtime.
#pragma once

#include "ddi/types.h"

#include <array>
#include <cstddef>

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
