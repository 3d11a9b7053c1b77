// What a performance tool finds behind the device-dependent counters of a driver that has the metrics library. A
// query's result is the address of its data.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

enum class ToolCounter : uint32_t {
    CountersDynamic = 0x40000000,  // results of the metrics library, as those of the next three and the timestamps
    Counters1,
    Counters2,
    Counters3,
    KernelDump,
    KernelInstrumentation,
    Overrides,  // the library's parameters; in force between begin and end
    DeviceInformation,
    PixelRate,
    Timestamps,
    Markers,  // a ToolMarkers for the tool to change; each end writes them
    NullHardware,
    SamplingMode,
};
inline constexpr uint32_t kToolCounters = 13;

struct ToolMarker {
    enum class Kind : uint32_t { Plain, Extended };

    Kind kind;
    union {
        struct {
            uint32_t value;
            uint8_t advances;  // the value, with every end
        } plain;
        struct {
            std::array<uint32_t, 5> fields;  // 8 bits each
            uint32_t value;
            uint8_t advances;
        } extended;
        uint32_t words[16];
    };
};
static_assert(sizeof(ToolMarker) == 68 && offsetof(ToolMarker, extended.advances) == 28);

// The lowest 7 bits of a value stay as they are when it advances.
inline constexpr uint32_t kMarkerStep = 1 << 7;

struct ToolMarkers {
    uint32_t count;
    std::array<ToolMarker, 64> markers;
};
