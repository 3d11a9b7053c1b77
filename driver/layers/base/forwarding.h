// What every layer between the runtime and a core needs: tables whose entries pass each call on, to the same entry of
// another table. They are made from the runtime's own lists, so that a layer writes only what it does itself.
//
//     struct ToNextLayer : PassesArguments {
//         static const D3D11DDI_DEVICEFUNCS* TableFor(D3D10DDI_HDEVICE hDevice) { ... }
//     };
//
//     constexpr D3D11DDI_DEVICEFUNCS kFunctions = [] {
//         auto functions = DeviceFunctionsThrough<ToNextLayer>();
//         functions.pfnDraw = CountDraw;
//         return functions;
//     }();
//
//     const D3D11DDI_DEVICEFUNCS offered = Merge(kFunctions, whatTheNextLayerHas);
#pragma once

#include "ddi/adapter_functions.h"

#include <array>
#include <cstring>
#include <type_traits>

// --- one call ------------------------------------------------------------------------------------------------------

// For layers that know everything by the same handles as their neighbours. Others hide `Translated`.
struct PassesArguments {
    template <class Argument>
    static Argument Translated(Argument argument) {
        return argument;
    }
};

// For calls whose first argument no layer knows.
template <class Result>
Result AnswerToStranger() {
    if constexpr (std::is_same_v<Result, HRESULT>)
        return E_INVALIDARG;
    else
        return Result();
}

// The table is that for the call's first argument.
template <class Way, auto entry, class = decltype(entry)>
struct Passed;
template <class Way, auto entry, class Table, class Result, class First, class... Rest>
struct Passed<Way, entry, Result (DDI_CALL* Table::*)(First, Rest...)> {
    static Result DDI_CALL Call(First first, Rest... rest) {
        const Table* const table = Way::TableFor(first);
        if (!table) return AnswerToStranger<Result>();
        return (table->*entry)(Way::Translated(first), Way::Translated(rest)...);
    }
};

// DXGI's records begin with the device. One that is null asks for nothing.
template <class Way, auto entry, class Record>
struct Passed<Way, entry, HRESULT (DDI_CALL* DXGI_DDI_BASE_FUNCTIONS::*)(Record*)> {
    static HRESULT DDI_CALL Call(Record* arguments) {
        if (!arguments) return S_OK;
        const DXGI_DDI_BASE_FUNCTIONS* const table = Way::TableFor(arguments->hDevice);
        return table ? (table->*entry)(arguments) : E_INVALIDARG;
    }
};

// --- tables --------------------------------------------------------------------------------------------------------

// Of a device, or of a deferred context. Whoever makes one chooses the function of each slot: `Entries` has
//     template <uint32_t slot, auto entry> static constexpr auto For();  // a function like the entry's, or null
// The slot's row in kDeviceFunctions may help.
template <class Entries, class Functions = D3D11DDI_DEVICEFUNCS>
constexpr Functions DeviceFunctionsFrom() {
    Functions functions{};
#define DEVICE_FUNCTION(slot, name, ...) functions.pfn##name = Entries::template For<slot, &Functions::pfn##name>();
#include "ddi/device_functions.def"
    // Whoever stands above relies on finding the same function twice.
    functions.pfnResourceConvert = functions.pfnResourceCopy;
    functions.pfnResourceConvertRegion = functions.pfnResourceCopyRegion;
    return functions;
}

// The entry of a slot whose number is all that is known.
template <uint32_t slot>
struct DeviceFunction;
#define DEVICE_FUNCTION(slot, name, ...)                                 \
    template <>                                                          \
    struct DeviceFunction<slot> {                                        \
        static constexpr auto kEntry = &D3D11DDI_DEVICEFUNCS::pfn##name; \
    };
#include "ddi/device_functions.def"

template <class Way>
struct EachPassed {
    template <uint32_t, auto entry>
    static constexpr auto For() {
        return &Passed<Way, entry>::Call;
    }
};
template <class Way, class Functions = D3D11DDI_DEVICEFUNCS>
constexpr Functions DeviceFunctionsThrough() {
    return DeviceFunctionsFrom<EachPassed<Way>, Functions>();
}

// The same for DXGI's. Its reserved slots belong to nobody.
template <class Entries>
constexpr DXGI_DDI_BASE_FUNCTIONS DxgiFunctionsFrom() {
    DXGI_DDI_BASE_FUNCTIONS functions{};
#define DXGI_FUNCTION(slot, name, recorded, loss, record) \
    if constexpr (!std::is_void_v<record>)                \
        functions.pfn##name = Entries::template For<slot, &DXGI_DDI_BASE_FUNCTIONS::pfn##name>();
    DXGI_FUNCTIONS(DXGI_FUNCTION)
#undef DXGI_FUNCTION
    return functions;
}
template <class Way>
constexpr DXGI_DDI_BASE_FUNCTIONS DxgiFunctionsThrough() {
    return DxgiFunctionsFrom<EachPassed<Way>>();
}

template <class Way>
constexpr D3DDDI_DEVICECALLBACKS KernelCallbacksThrough() {
    D3DDDI_DEVICECALLBACKS callbacks{};
#define KERNEL_CALLBACK(index, name, record) \
    callbacks.pfn##name##Cb = Passed<Way, &D3DDDI_DEVICECALLBACKS::pfn##name##Cb>::Call;
    KERNEL_CALLBACKS(KERNEL_CALLBACK)
#undef KERNEL_CALLBACK
    return callbacks;
}

template <class Way>
constexpr DXGI_DDI_BASE_CALLBACKS DxgiCallbacksThrough() {
    using Callbacks = DXGI_DDI_BASE_CALLBACKS;
    return {Passed<Way, &Callbacks::pfnPresentCb>::Call, Passed<Way, &Callbacks::pfnPresentMultiplaneOverlayCb>::Call,
            Passed<Way, &Callbacks::pfnPresentMultiplaneOverlay1Cb>::Call,
            Passed<Way, &Callbacks::pfnSubmitPresentBltToHwQueueCb>::Call,
            Passed<Way, &Callbacks::pfnSubmitPresentToHwQueueCb>::Call};
}

// Those of shader-cache sessions, the last four, don't begin with the core layer and have no entries.
template <class Way>
constexpr D3D11DDI_CORELAYER_DEVICECALLBACKS CoreLayerCallbacksThrough() {
    using Callbacks = D3D11DDI_CORELAYER_DEVICECALLBACKS;
    Callbacks callbacks{};
#define CALLBACK(index, name, ...) \
    if constexpr (index < 42) callbacks.pfn##name##Cb = Passed<Way, &Callbacks::pfn##name##Cb>::Call;
    CORELAYER_CALLBACKS(CALLBACK, CALLBACK, CALLBACK)
#undef CALLBACK
    return callbacks;
}

// What one neighbour gets to see of the other: nothing that this one hasn't, and its own entries where the layer has
// none.
template <class Table>
Table Merge(const Table& layer, const Table& neighbour) {
    std::array<void*, sizeof(Table) / sizeof(void*)> merged, neighbours;
    std::memcpy(&merged, &layer, sizeof layer);
    std::memcpy(&neighbours, &neighbour, sizeof neighbour);
    for (size_t i = 0; i < merged.size(); ++i)
        if (!merged[i] || !neighbours[i]) merged[i] = neighbours[i];
    Table table;
    std::memcpy(&table, &merged, sizeof merged);
    return table;
}

// Writes the entries that the neighbour's table has room for. Other threads may be calling those that stay as they are.
template <class Table>
void Offer(const Table& functions, Table* table, uint32_t count) {
    const auto* const from = reinterpret_cast<void* const*>(&functions);
    auto* const to = reinterpret_cast<void**>(table);
    for (uint32_t i = 0; i < count; ++i)
        if (to[i] != from[i]) to[i] = from[i];
}
