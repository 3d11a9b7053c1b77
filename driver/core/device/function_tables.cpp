#include "driver/core/device/function_tables.h"

#include "driver/common/exceptions.h"
#include "driver/core/device/device.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/device/handles.h"

#include <algorithm>
#include <string_view>
#include <type_traits>

namespace CORE {
namespace {

constexpr uint32_t kFirstInterface = kInterface20;
constexpr uint32_t kNeverOffered = 0xB0021;

// --- the core's functions ------------------------------------------------------------------------------------------

// What a function answers that could not do its work.
constexpr HRESULT AnswerOf(std::string_view resultType, HRESULT failure) {
    if (resultType == "HRESULT") return failure;
    return resultType == "BOOL" ? TRUE : 0;
}

// Keeps exceptions from the runtime, which knows none.
template <auto function, HRESULT failure, class = decltype(function)>
struct Guarded;
template <auto function, HRESULT failure, class Result, class... Arguments>
struct Guarded<function, failure, Result(DDI_CALL*)(D3D10DDI_HDEVICE, Arguments...)> {
    static Result DDI_CALL Call(D3D10DDI_HDEVICE hDevice, Arguments... arguments) {
        try {
            return function(hDevice, arguments...);
        } catch (...) {
            ReportError(DeviceFrom(hDevice), ResultOfException(), ErrorSite::Memory);
            return static_cast<Result>(failure);
        }
    }
};
template <auto function, HRESULT failure, class Record>
struct Guarded<function, failure, HRESULT(DDI_CALL*)(Record*)> {
    static HRESULT DDI_CALL Call(Record* arguments) {
        try {
            return function(arguments);
        } catch (...) {
            return ResultOfException();
        }
    }
};

// The runtime records command lists itself where a driver doesn't, and some slots belong to nothing.
constexpr bool IsOffered(std::string_view name) {
    constexpr std::string_view kNotOffered[] = {"CommandList", "DeferredContext", "Reserved", "Slot"};
    return std::ranges::none_of(kNotOffered, [&](auto part) { return name.find(part) != name.npos; });
}

// Slots that get the function of another one.
constexpr std::string_view kSharing[] = {
    "ResourceConvert",      "ResourceConvertRegion",         "DynamicIABufferMapDiscard", "DynamicIABufferUnmap",
    "StagingResourceUnmap", "DynamicIABufferMapNoOverwrite", "DynamicResourceMapDiscard", "DynamicResourceUnmap",
};

// Whether a function says how much memory the runtime shall keep for an object. All objects want the same: they lie in
// memory of the driver, and only the way to them lies there.
constexpr bool IsObjectSize(std::string_view name) {
    return name.starts_with("CalcPrivate");
}

enum class EntryKind { None, ObjectSize, Function };
constexpr EntryKind KindOf(std::string_view name) {
    if (!IsOffered(name) || std::ranges::count(kSharing, name)) return EntryKind::None;
    return IsObjectSize(name) ? EntryKind::ObjectSize : EntryKind::Function;
}

template <class Function>
struct ObjectSize;
template <class... Arguments>
struct ObjectSize<SIZE_T(DDI_CALL*)(Arguments...)> {
    static SIZE_T DDI_CALL Call(Arguments...) { return kPrivateObjectSize; }
};

template <EntryKind kind, auto function, HRESULT failure>
decltype(function) EntryFor() {
    if constexpr (kind == EntryKind::Function) return &Guarded<function, failure>::Call;
    if constexpr (kind == EntryKind::ObjectSize) return &ObjectSize<decltype(function)>::Call;
    return nullptr;
}

}  // namespace

bool HasFunctionTables(uint32_t interfaceVersion) {
    return interfaceVersion >= kFirstInterface && interfaceVersion != kNeverOffered;
}

void InstallFunctions(const RuntimeLink& runtime) {
    D3D11DDI_DEVICEFUNCS& functions = *runtime.deviceFuncs;
    const uint32_t count = DeviceFunctionCount(runtime.interfaceVersion);
#define DEVICE_FUNCTION(slot, name, words, since, layer, loss, result, ...) \
    if (slot < count) functions.pfn##name = EntryFor<KindOf(#name), &name, AnswerOf(#result, E_OUTOFMEMORY)>();
#include "ddi/device_functions.def"

    // One function serves several slots: a copy converts where it must, a map finds out what it maps. The layers above
    // rely on finding the same function twice.
    functions.pfnResourceConvert = functions.pfnResourceCopy;
    functions.pfnResourceConvertRegion = functions.pfnResourceCopyRegion;
    functions.pfnDynamicIABufferMapDiscard = functions.pfnDynamicConstantBufferMapDiscard;
    functions.pfnDynamicIABufferMapNoOverwrite = functions.pfnDynamicConstantBufferMapNoOverwrite;
    functions.pfnDynamicIABufferUnmap = functions.pfnDynamicConstantBufferUnmap;
    functions.pfnDynamicResourceMapDiscard = functions.pfnResourceMap;
    functions.pfnDynamicResourceUnmap = functions.pfnStagingResourceUnmap = functions.pfnResourceUnmap;

    DXGI_DDI_BASE_FUNCTIONS& dxgiFunctions = *runtime.dxgiFuncs;
#define DXGI_FUNCTION(slot, name, record, loss)             \
    if (slot < DxgiFunctionCount(runtime.interfaceVersion)) \
        dxgiFunctions.pfn##name = EntryFor<KindOf(#name), &name, E_OUTOFMEMORY>();
    DXGI_FUNCTIONS(DXGI_FUNCTION)
#undef DXGI_FUNCTION
}

// --- after device loss ---------------------------------------------------------------------------------------------

namespace {

template <class Value>
concept Writable = std::is_arithmetic_v<Value> && !std::is_const_v<Value>;

template <class Argument>
void ClearOutput(Argument) {}
template <Writable Value>
void ClearOutput(Value* output) {
    if (output) *output = {};
}

template <HRESULT answer, class Function>
struct Removed;
template <HRESULT answer, class Result, class... Arguments>
struct Removed<answer, Result(DDI_CALL*)(Arguments...)> {
    static Result DDI_CALL Call(Arguments... arguments) {
        (ClearOutput(arguments), ...);
        return static_cast<Result>(answer);
    }
};

}  // namespace

void InstallRemovedFunctions(const RuntimeLink& runtime) {
    D3D11DDI_DEVICEFUNCS& functions = *runtime.deviceFuncs;
    const uint32_t count = DeviceFunctionCount(runtime.interfaceVersion);
#define DEVICE_FUNCTION(slot, name, words, since, layer, loss, result, ...) \
    if (AfterLoss::loss == AfterLoss::Stub && slot < count)                 \
        functions.pfn##name = Removed<AnswerOf(#result, D3DDDIERR_DEVICEREMOVED), decltype(functions.pfn##name)>::Call;
#include "ddi/device_functions.def"

    DXGI_DDI_BASE_FUNCTIONS& dxgiFunctions = *runtime.dxgiFuncs;
#define DXGI_FUNCTION(slot, name, record, loss)                                                   \
    if (AfterLoss::loss == AfterLoss::Stub && slot < DxgiFunctionCount(runtime.interfaceVersion)) \
        dxgiFunctions.pfn##name = Removed<D3DDDIERR_DEVICEREMOVED, decltype(dxgiFunctions.pfn##name)>::Call;
    DXGI_FUNCTIONS(DXGI_FUNCTION)
#undef DXGI_FUNCTION
}

}  // namespace CORE
