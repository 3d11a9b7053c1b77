// The device-function table of the runtime: declared from the one list in device_functions.def.
#pragma once

#include "ddi/pipeline_records.h"
#include "ddi/resource_records.h"
#include "ddi/types.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>
#include <type_traits>

// The number of each slot, by its function's name.
namespace DeviceSlot {
enum Number : uint32_t {
#define DEVICE_FUNCTION(slot, name, ...) name = slot,
#include "ddi/device_functions.def"
};
}  // namespace DeviceSlot

struct D3D11DDI_DEVICEFUNCS {
#define DEVICE_FUNCTION(slot, name, words, since, layer, recorded, loss, server, result, ...) \
    result(DDI_CALL* pfn##name)(D3D10DDI_HDEVICE hDevice __VA_OPT__(, ) __VA_ARGS__);
#include "ddi/device_functions.def"
};

inline constexpr uint32_t kDeviceFunctionCount = sizeof(D3D11DDI_DEVICEFUNCS) / sizeof(void*);
static_assert(kDeviceFunctionCount == 176);

// What the threading layer does with a call: write it to its queue, wait for an empty queue first, or make it at once.
enum class LayerTreatment : uint8_t { Queued, Drained, Direct };
// Where it stands to the dispatches that a core has recorded: behind them, aware of them, or apart.
enum class RecordedWork : uint8_t { Behind, Aware, Apart };
enum class AfterLoss : uint8_t { Stub, Stays };

// Which function of a core serves a slot: its own one, that of another slot, one for all sizes of objects, or none.
class Server {
public:
    enum Kind : uint8_t { Own, Size, None, Other };

    constexpr Server(Kind kind, uint32_t slot = 0) : kind_(kind), slot_(slot) {}
    static constexpr Server As(DeviceSlot::Number slot) { return {Other, slot}; }

    constexpr operator Kind() const { return kind_; }
    constexpr uint32_t Slot() const { return slot_; }  // the other one's

private:
    Kind kind_;
    uint8_t slot_;
};

struct DeviceFunctionInfo {
    std::string_view name;
    uint8_t words;  // argument words that the callee removes
    uint8_t since;  // low byte of the first interface version with the slot
    LayerTreatment layer;
    RecordedWork recorded;
    AfterLoss afterLoss;
    Server server;
};

inline constexpr auto kDeviceFunctions = [] {
    using namespace DeviceSlot;
    return std::to_array<DeviceFunctionInfo>({
#define DEVICE_FUNCTION(slot, name, words, since, layer, recorded, loss, server, result, ...) \
    {"pfn" #name, words, since, LayerTreatment::layer, RecordedWork::recorded, AfterLoss::loss, Server::server},
#include "ddi/device_functions.def"
    });
}();

// Whether the slot's call is the end of an object, its only argument.
constexpr bool DestroysObject(uint32_t slot) {
    return kDeviceFunctions[slot].name.starts_with("pfnDestroy") && slot != DeviceSlot::DestroyDevice;
}

// Counts the words of a function's arguments, as the callee will remove them.
template <class Function>
struct ArgumentWords;
template <class Result, class... Arguments>
struct ArgumentWords<Result(DDI_CALL*)(Arguments...)> {
    static constexpr uint32_t value = (((sizeof(Arguments) + 3) / 4) + ...);
};

#define DEVICE_FUNCTION(slot, name, words, since, layer, recorded, loss, server, result, ...)  \
    static_assert(offsetof(D3D11DDI_DEVICEFUNCS, pfn##name) == (slot) * sizeof(void*));        \
    static_assert(ArgumentWords<decltype(D3D11DDI_DEVICEFUNCS::pfn##name)>::value == (words)); \
    static_assert(LayerTreatment::layer != LayerTreatment::Direct || RecordedWork::recorded == RecordedWork::Apart);
#include "ddi/device_functions.def"

// Interface versions: the low byte decides how long the tables are.
inline constexpr uint32_t kInterface20 = 0xB0020;
inline constexpr uint32_t kInterface22 = 0xB0022;
inline constexpr uint32_t kInterface23 = 0xB0023;
inline constexpr uint32_t kInterface25 = 0xB0025;
inline constexpr uint32_t kInterface26 = 0xB0026;
inline constexpr uint32_t kInterface27 = 0xB0027;
