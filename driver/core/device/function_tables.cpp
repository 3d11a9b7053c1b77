/*
 * Fills the runtime's tables of device and DXGI functions, and replaces entries by stubs once the
 * GPU is gone. Macros turn each row of the function lists into an assignment, and templates choose
 * the entry, so that a call passes through Guarded or GuardedDxgi before it reaches the function
 * that does the work. InstallFunctions runs during creation, InstallRemovedFunctions later, from
 * ReportError.
 */
#include "driver/core/device/function_tables.h"

#include "driver/common/exceptions.h"
#include "driver/common/made_objects.h"
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/cmdbuf/space.h"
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
    // The type comes as the text the macros make of it, so only these exact spellings match. With
    // E_OUTOFMEMORY as the failure, HRESULT answers just that, BOOL answers TRUE, and void, SIZE_T
    // and the rest get 0.
    if (resultType == "HRESULT") return failure;
    return resultType == "BOOL" ? TRUE : 0;
}

// Which functions look whether a loss is known that they may fail for. The others have become stubs, or need nothing of
// the GPU.
constexpr bool MayReportLoss(uint32_t slot) {
    const DeviceFunctionInfo& function = kDeviceFunctions[slot];
    // A queued function counts only if Guarded replays recorded dispatches before it.
    const bool looks = function.layer != LayerTreatment::Queued || function.recorded == RecordedWork::Behind;
    return function.afterLoss == AfterLoss::Stays && looks && !DestroysObject(slot);
}

// Where applications bring and release much without any draw.
constexpr bool MovesContents(uint32_t slot) {
    const std::string_view name = kDeviceFunctions[slot].name;
    return name.starts_with("pfnResourceCopy") || name.starts_with("pfnResourceUpdate");
}

// Clears this thread's note of a loss already told, so that ReportError can tell the runtime again
// for the new call.
void BeginCall(const Device& device) {
    if (device.removed) [[unlikely]]
        LossReports::BeginCall();
}

// Stands before every function: has recorded dispatches run that the call is behind, and keeps exceptions from the
// runtime, which knows none.
template <uint32_t slot, auto function, HRESULT failure, class = decltype(function)>
struct Guarded;
// Takes the function's type apart to give the runtime an entry of the same signature. A function
// that doesn't begin with the device handle finds no definition and won't compile.
template <uint32_t slot, auto function, HRESULT failure, class Result, class... Arguments>
struct Guarded<slot, function, failure, Result(DDI_CALL*)(D3D10DDI_HDEVICE, Arguments...)> {
    static Result DDI_CALL Call(D3D10DDI_HDEVICE hDevice, Arguments... arguments) {
        try {
            // Comes first, so that a handle IsMade turns down causes no replay. The bare return
            // compiles only for functions without a result.
            if constexpr (DestroysObject(slot))
                if (!IsMade(arguments...)) return;
            if constexpr (MayReportLoss(slot)) BeginCall(DeviceFrom(hDevice));
            if constexpr (kDeviceFunctions[slot].recorded == RecordedWork::Behind)
                ReplayRecordedCalls(DeviceFrom(hDevice));
            if constexpr (MovesContents(slot)) LimitReleases(DeviceFrom(hDevice), DeviceFrom(hDevice).ends);
            if constexpr (kChecksRoom && kDeviceFunctions[slot].layer != LayerTreatment::Direct)
                Promise(DeviceFrom(hDevice).commands, {});
            return function(hDevice, arguments...);
        } catch (...) {
            ReportError(DeviceFrom(hDevice), ResultOfException(), ErrorSite::Memory);
            // For a void function the cast drops the value, so one line serves every result type.
            return static_cast<Result>(failure);
        }
    }
};

template <RecordedWork recorded, auto function, class = decltype(function)>
struct GuardedDxgi;
template <RecordedWork recorded, auto function, class Record>
struct GuardedDxgi<recorded, function, HRESULT(DDI_CALL*)(Record*)> {
    static HRESULT DDI_CALL Call(Record* arguments) {
        try {
            // A null record has no device to look up and goes straight to the function. As this is
            // a plain if, its body is compiled for every record type, and each must have an
            // hDevice.
            if (recorded == RecordedWork::Behind && arguments) {
                Device& device = DeviceFrom(arguments->hDevice);
                BeginCall(device);
                ReplayRecordedCalls(device);
            }
            return function(arguments);
        } catch (...) {
            return ResultOfException();
        }
    }
};

template <class Function>
struct ObjectSize;
template <class... Arguments>
struct ObjectSize<SIZE_T(DDI_CALL*)(Arguments...)> {
    static SIZE_T DDI_CALL Call(Arguments...) { return kPrivateObjectSize; }
};

template <uint32_t slot, auto function, HRESULT failure>
decltype(function) EntryFor() {
    constexpr Server::Kind kServer = kDeviceFunctions[slot].server;
    if constexpr (kServer == Server::Own) return &Guarded<slot, function, failure>::Call;
    if constexpr (kServer == Server::Size) return &ObjectSize<decltype(function)>::Call;
    // Slots served by another function stay null until ShareFunctions fills them.
    return nullptr;
}

// Some slots of the table belong to nothing.
template <RecordedWork recorded, auto function, class Record>
decltype(function) DxgiEntryFor() {
    if constexpr (std::is_void_v<Record>)
        return nullptr;
    else
        return &GuardedDxgi<recorded, function>::Call;
}

// The layers above rely on finding the same function twice.
void ShareFunctions(D3D11DDI_DEVICEFUNCS& functions) {
    // Treats the table as an array indexed by slot number, which holds only while the struct
    // consists of nothing but function pointers.
    auto* const entries = reinterpret_cast<void (**)()>(&functions);
    for (uint32_t slot = 0; slot < kDeviceFunctionCount; ++slot) {
        const Server server = kDeviceFunctions[slot].server;
        if (server == Server::Other) entries[slot] = entries[server.Slot()];
    }
}

}  // namespace

bool HasFunctionTables(uint32_t interfaceVersion) {
    return interfaceVersion >= kFirstInterface && interfaceVersion != kNeverOffered;
}

void InstallFunctions(const RuntimeLink& runtime) {
    D3D11DDI_DEVICEFUNCS& functions = *runtime.deviceFuncs;
    // Each row assigns its entry only if its slot is below this count: with a count of 100, the
    // rows for slots 0 to 99 do.
    const uint32_t count = DeviceFunctionCount(runtime.interfaceVersion);
#define DEVICE_FUNCTION(slot, name, words, since, layer, recorded, loss, server, result, ...) \
    if (slot < count) functions.pfn##name = EntryFor<slot, &name, AnswerOf(#result, E_OUTOFMEMORY)>();
#include "ddi/device_functions.def"

    // Has to follow the rows above, as it copies entries they have written.
    ShareFunctions(functions);

    DXGI_DDI_BASE_FUNCTIONS& dxgiFunctions = *runtime.dxgiFuncs;
#define DXGI_FUNCTION(slot, name, recorded, loss, record)   \
    if (slot < DxgiFunctionCount(runtime.interfaceVersion)) \
        dxgiFunctions.pfn##name = DxgiEntryFor<RecordedWork::recorded, &name, record>();
    DXGI_FUNCTIONS(DXGI_FUNCTION)
#undef DXGI_FUNCTION
}

// --- after device loss ---------------------------------------------------------------------------------------------

namespace {

// Tells outputs from inputs by type alone: what a UINT* points to is cleared, while a const UINT*
// or a pointer to a struct is left as it is.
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
    // Never looks at the device. Outputs are zeroed first, so a caller that reads them despite the
    // failure finds 0 and not leftovers.
    static Result DDI_CALL Call(Arguments... arguments) {
        (ClearOutput(arguments), ...);
        return static_cast<Result>(answer);
    }
};

}  // namespace

// Replaces only rows marked Stub; the others keep their entries. Writing the same stubs again
// changes nothing, which matters because ReportError can come here again with each later call that
// fails.
void InstallRemovedFunctions(const RuntimeLink& runtime) {
    D3D11DDI_DEVICEFUNCS& functions = *runtime.deviceFuncs;
    const uint32_t count = DeviceFunctionCount(runtime.interfaceVersion);
#define DEVICE_FUNCTION(slot, name, words, since, layer, recorded, loss, server, result, ...) \
    if (AfterLoss::loss == AfterLoss::Stub && slot < count)                                   \
        functions.pfn##name = Removed<AnswerOf(#result, D3DDDIERR_DEVICEREMOVED), decltype(functions.pfn##name)>::Call;
#include "ddi/device_functions.def"

    DXGI_DDI_BASE_FUNCTIONS& dxgiFunctions = *runtime.dxgiFuncs;
#define DXGI_FUNCTION(slot, name, recorded, loss, record)                                         \
    if (AfterLoss::loss == AfterLoss::Stub && slot < DxgiFunctionCount(runtime.interfaceVersion)) \
        dxgiFunctions.pfn##name = Removed<D3DDDIERR_DEVICEREMOVED, decltype(dxgiFunctions.pfn##name)>::Call;
    DXGI_FUNCTIONS(DXGI_FUNCTION)
#undef DXGI_FUNCTION
}

}  // namespace CORE
