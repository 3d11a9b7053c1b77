// Every device function and DXGI function under its name and without the device handle: device.Draw(3, 0). Calls go
// through the live tables, since the driver changes their entries while it works, but for those of any thread.
#pragma once

#include "ddi/device_functions.h"
#include "ddi/dxgi_functions.h"
#include "ddi/kept_calls.h"
#include "host/kernel/faults.h"
#include "host/runtime/driver_call.h"

#include <algorithm>
#include <cstdint>
#include <string>
#include <type_traits>

namespace host {

// The device's tables: the runtime's memory, and the driver's to write.
struct LiveTables {
    D3D10DDI_HDEVICE hDevice;
    D3D11DDI_DEVICEFUNCS ofAnyThread{};  // as they were when the device was made: nobody looks for changes
    D3D11DDI_DEVICEFUNCS* functions = nullptr;
    DXGI_DDI_BASE_FUNCTIONS* dxgiFunctions = nullptr;
    uint64_t calls = 0;  // that bind something
};

// Whether any number of threads make such calls, beside the one that draws.
constexpr bool IsForAnyThread(std::string_view name) {
    constexpr std::string_view kBeginnings[] = {"pfnCreate", "pfnOpen", "pfnDestroy", "pfnCalcPrivate", "pfnCheck"};
    return std::ranges::any_of(kBeginnings, [&](std::string_view beginning) { return name.starts_with(beginning); });
}

template <uint32_t slot, class Function>
class DeviceCall;
template <uint32_t slot, class Result, class... Arguments>
class DeviceCall<slot, Result(DDI_CALL*)(D3D10DDI_HDEVICE, Arguments...)> {
public:
    static constexpr uint32_t kSlot = slot;
    static constexpr Binding kBinding = BindingOf(slot);

    explicit DeviceCall(LiveTables& tables) : tables_(tables) {}
    DeviceCall(const DeviceCall&) = delete;

    Result operator()(Arguments... arguments) {
        if constexpr (kBinding != Binding::None) {
            kept_.Keep(arguments...);
            lastCall = ++tables_.calls;
        }
        return Send(arguments...);
    }

    uint64_t lastCall = 0;  // its place among the calls that bind something

    // Makes the last call again; for ranges of slots, whatever they hold now.
    void Repeat(UINT start, UINT count) { kept_.Repeat(Sender(), start, count); }
    void RepeatAll() { kept_.RepeatAll(Sender()); }

    // Puts null in the place of an object; true when it was there.
    bool Forget(const void* object) { return kept_.Forget(object); }

private:
    Result Send(Arguments... arguments) const {
        using Function = Result(DDI_CALL*)(D3D10DDI_HDEVICE, Arguments...);
        constexpr bool isFixed = IsForAnyThread(kDeviceFunctions[slot].name);
        const D3D11DDI_DEVICEFUNCS& table = isFixed ? tables_.ofAnyThread : *tables_.functions;
        const auto function = reinterpret_cast<const Function*>(&table)[slot];
        if (function) return CallDriver(kDeviceFunctions[slot].name, function, tables_.hDevice, arguments...);
        ReportFault("the driver has no " + std::string(kDeviceFunctions[slot].name) + " (slot " + std::to_string(slot) +
                    " is null)");
        return Result();
    }
    auto Sender() const {
        return [this](Arguments... arguments) { Send(arguments...); };
    }

    LiveTables& tables_;
    typename KeptOf<slot, Result(DDI_CALL*)(D3D10DDI_HDEVICE, Arguments...)>::Type kept_;
};

struct DeviceCalls {
    LiveTables tables;

#define DEVICE_FUNCTION(slot, name, ...) DeviceCall<slot, decltype(D3D11DDI_DEVICEFUNCS::pfn##name)> name{tables};
#include "ddi/device_functions.def"

#define DEVICE_FUNCTION(slot, name, ...) \
    auto& At(SlotNumber<slot>) { return name; }
#include "ddi/device_functions.def"

    template <class Visitor>
    void ForEachCall(Visitor visit) {
#define DEVICE_FUNCTION(slot, name, ...) visit(name);
#include "ddi/device_functions.def"
    }
};

// --- DXGI ----------------------------------------------------------------------------------------------------------

template <uint32_t slot, class Record>
class DxgiCall {
public:
    explicit DxgiCall(const LiveTables& tables) : tables_(tables) {}
    DxgiCall(const DxgiCall&) = delete;

    // Fills in the device handle. What the driver answers in the record stays there.
    HRESULT operator()(Record& record) const {
        record.hDevice = tables_.hDevice;
        using Function = HRESULT(DDI_CALL*)(Record*);
        const auto function = reinterpret_cast<const Function*>(tables_.dxgiFunctions)[slot];
        return function ? CallDriver(kDxgiFunctions[slot].name, function, &record)
                        : RefuseArgument("the driver has no " + std::string(kDxgiFunctions[slot].name));
    }
    HRESULT operator()(Record&& record) const { return (*this)(record); }

private:
    const LiveTables& tables_;
};
template <uint32_t slot>
class DxgiCall<slot, void> {  // reserved: nobody calls it
public:
    explicit DxgiCall(const LiveTables&) {}
};

struct DxgiCalls {
    const LiveTables& tables;

#define DXGI_FUNCTION(slot, name, recorded, loss, record) DxgiCall<slot, record> name{tables};
    DXGI_FUNCTIONS(DXGI_FUNCTION)
#undef DXGI_FUNCTION
};

}  // namespace host
