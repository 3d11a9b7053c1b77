// Event tracing: providers register here, and hear when a session wants their events.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace platform {

struct Guid {
    uint32_t data1;
    uint16_t data2, data3;
    std::array<uint8_t, 8> data4;
    friend bool operator==(const Guid&, const Guid&) = default;
};

struct EventDescriptor {
    uint16_t id;
    uint8_t version, channel, level, opcode;
    uint16_t task;
    alignas(8) uint64_t keyword;
};
static_assert(sizeof(EventDescriptor) == 16);

// One field of an event's payload.
struct EventData {
    const void* data;
    uint32_t size;
};

enum class TraceControl : uint32_t { Disable = 0, Enable = 1, CaptureState = 2 };

// What a session asks of a provider. It arrives on the session's thread, also while the provider registers.
using EnableCallback = void (*)(TraceControl control, uint8_t level, uint64_t matchAny, uint64_t matchAll,
                                void* context);

using ProviderHandle = uint64_t;  // 0: not registered

ProviderHandle RegisterProvider(const Guid& provider, EnableCallback callback, void* context);

// Returns when no callback of this provider runs any more: never call it with a lock that the callback takes.
void UnregisterProvider(ProviderHandle handle);

// Returns 0, or an error code when the handle is not registered.
uint32_t WriteEvent(ProviderHandle handle, const EventDescriptor& event, std::span<const EventData> fields);

}  // namespace platform
