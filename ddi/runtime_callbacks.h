// What the runtime offers a device beside the kernel driver: errors and bound state (core layer), and presentation.
#pragma once

#include "ddi/device_functions.h"
#include "ddi/kernel_callbacks.h"

#include <array>
#include <cstddef>
#include <cstdint>

// STATE_CALLBACK(index, name, kind, slot): the runtime answers by calling device function `slot`, at once.
// A Range callback names the slots to send again; Count 0xFFFFFFFF asks for all of them.
// clang-format off
#define CORELAYER_CALLBACKS(ERROR_CALLBACK, STATE_CALLBACK, OTHER_CALLBACK)                         \
    ERROR_CALLBACK(0,  SetError)                                                                    \
    STATE_CALLBACK(1,  StateVsConstBuf,            Range, DeviceSlot::VsSetConstantBuffers)         \
    STATE_CALLBACK(2,  StatePsSrv,                 Range, DeviceSlot::PsSetShaderResources)         \
    STATE_CALLBACK(3,  StatePsShader,              Plain, DeviceSlot::PsSetShader)                  \
    STATE_CALLBACK(4,  StatePsSampler,             Range, DeviceSlot::PsSetSamplers)                \
    STATE_CALLBACK(5,  StateVsShader,              Plain, DeviceSlot::VsSetShader)                  \
    STATE_CALLBACK(6,  StatePsConstBuf,            Range, DeviceSlot::PsSetConstantBuffers)         \
    STATE_CALLBACK(7,  StateIaInputLayout,         Plain, DeviceSlot::IaSetInputLayout)             \
    STATE_CALLBACK(8,  StateIaVertexBuf,           Range, DeviceSlot::IaSetVertexBuffers)           \
    STATE_CALLBACK(9,  StateIaIndexBuf,            Plain, DeviceSlot::IaSetIndexBuffer)             \
    STATE_CALLBACK(10, StateGsConstBuf,            Range, DeviceSlot::GsSetConstantBuffers)         \
    STATE_CALLBACK(11, StateGsShader,              Plain, DeviceSlot::GsSetShader)                  \
    STATE_CALLBACK(12, StateIaPrimitiveTopology,   Plain, DeviceSlot::IaSetTopology)                \
    STATE_CALLBACK(13, StateVsSrv,                 Range, DeviceSlot::VsSetShaderResources)         \
    STATE_CALLBACK(14, StateVsSampler,             Range, DeviceSlot::VsSetSamplers)                \
    STATE_CALLBACK(15, StateGsSrv,                 Range, DeviceSlot::GsSetShaderResources)         \
    STATE_CALLBACK(16, StateGsSampler,             Range, DeviceSlot::GsSetSamplers)                \
    STATE_CALLBACK(17, StateOmRenderTargets,       Plain, DeviceSlot::SetRenderTargets)             \
    STATE_CALLBACK(18, StateOmBlendState,          Plain, DeviceSlot::SetBlendState)                \
    STATE_CALLBACK(19, StateOmDepthState,          Plain, DeviceSlot::SetDepthStencilState)         \
    STATE_CALLBACK(20, StateRsRastState,           Plain, DeviceSlot::SetRasterizerState)           \
    STATE_CALLBACK(21, StateSoTargets,             Plain, DeviceSlot::SoSetTargets)                 \
    STATE_CALLBACK(22, StateRsViewports,           Plain, DeviceSlot::SetViewports)                 \
    STATE_CALLBACK(23, StateRsScissor,             Plain, DeviceSlot::SetScissorRects)              \
    OTHER_CALLBACK(24, DisableDeferredStagingResourceDestruction, void)                             \
    STATE_CALLBACK(25, StateTextFilterSize,        Plain, DeviceSlot::SetTextFilterSize)            \
    STATE_CALLBACK(26, StateHsSrv,                 Range, DeviceSlot::HsSetShaderResources)         \
    STATE_CALLBACK(27, StateHsShader,              Plain, DeviceSlot::HsSetShader)                  \
    STATE_CALLBACK(28, StateHsSampler,             Range, DeviceSlot::HsSetSamplers)                \
    STATE_CALLBACK(29, StateHsConstBuf,            Range, DeviceSlot::HsSetConstantBuffers)         \
    STATE_CALLBACK(30, StateDsSrv,                 Range, DeviceSlot::DsSetShaderResources)         \
    STATE_CALLBACK(31, StateDsShader,              Plain, DeviceSlot::DsSetShader)                  \
    STATE_CALLBACK(32, StateDsSampler,             Range, DeviceSlot::DsSetSamplers)                \
    STATE_CALLBACK(33, StateDsConstBuf,            Range, DeviceSlot::DsSetConstantBuffers)         \
    OTHER_CALLBACK(34, PerformAmortizedProcessing, void)                                            \
    STATE_CALLBACK(35, StateCsSrv,                 Range, DeviceSlot::CsSetShaderResources)         \
    STATE_CALLBACK(36, StateCsUav,                 Range, DeviceSlot::CsSetUnorderedAccessViews)    \
    STATE_CALLBACK(37, StateCsShader,              Plain, DeviceSlot::CsSetShader)                  \
    STATE_CALLBACK(38, StateCsSampler,             Range, DeviceSlot::CsSetSamplers)                \
    STATE_CALLBACK(39, StateCsConstBuf,            Range, DeviceSlot::CsSetConstantBuffers)         \
    OTHER_CALLBACK(40, CreateContext,              HRESULT, void*)                                  \
    OTHER_CALLBACK(41, CreateContextVirtual,       HRESULT, D3DDDICB_CREATECONTEXTVIRTUAL*)         \
    OTHER_CALLBACK(42, ShaderCache42,              HRESULT, UINT, UINT, UINT, UINT, UINT)           \
    OTHER_CALLBACK(43, ShaderCache43,              HRESULT, UINT, UINT, UINT, UINT, UINT)           \
    OTHER_CALLBACK(44, ShaderCache44,              void)                                            \
    OTHER_CALLBACK(45, ShaderCache45,              void)
// clang-format on

inline constexpr UINT kAllSlots = 0xFFFFFFFF;

using RangeStateCallback = void(DDI_CALL*)(RuntimeHandle hRTCoreLayer, UINT startSlot, UINT count);
using PlainStateCallback = void(DDI_CALL*)(RuntimeHandle hRTCoreLayer);

// One function pointer for each row of CORELAYER_CALLBACKS. The order of the rows alone decides
// where a pointer lies; the index column is not used here. Moving or removing a row would shift
// the pointers after it, and calls would then reach the wrong function of the runtime.
struct D3D11DDI_CORELAYER_DEVICECALLBACKS {
#define ERROR_CALLBACK(index, name) void(DDI_CALL * pfn##name##Cb)(RuntimeHandle hRTCoreLayer, HRESULT hr);
// The kind is pasted into a type name, so a row can say Range or Plain and nothing else: Range
// becomes RangeStateCallback, with a first slot and a count.
#define STATE_CALLBACK(index, name, kind, slot) kind##StateCallback pfn##name##Cb;
// __VA_OPT__ drops the comma when a row lists no further arguments. Row 24 thus becomes a function
// that takes the runtime's handle alone.
#define OTHER_CALLBACK(index, name, result, ...) \
    result(DDI_CALL* pfn##name##Cb)(RuntimeHandle hRTCoreLayer __VA_OPT__(, ) __VA_ARGS__);
    // Row 1 expands to `RangeStateCallback pfnStateVsConstBufCb;`, row 3 to `PlainStateCallback
    // pfnStatePsShaderCb;`.
    CORELAYER_CALLBACKS(ERROR_CALLBACK, STATE_CALLBACK, OTHER_CALLBACK)
#undef ERROR_CALLBACK
#undef STATE_CALLBACK
#undef OTHER_CALLBACK
};
// The struct consists of pointers alone, so its size divided by the size of one gives their
// number, in 32-bit and 64-bit builds alike.
inline constexpr uint32_t kCoreLayerCallbackCount = sizeof(D3D11DDI_CORELAYER_DEVICECALLBACKS) / sizeof(void*);
// Rows 0 to 45. This catches a row that was added or lost, but not two that changed places.
static_assert(kCoreLayerCallbackCount == 46);

// Which device function a state callback calls back, and whether it takes a range of slots.
struct StateCallbackInfo {
    // Position of the callback in D3D11DDI_CORELAYER_DEVICECALLBACKS, counted in pointers.
    uint8_t index;
    // Index of the device function. The table is filled in braces, which refuse narrowing, so a
    // slot above 255 would not compile instead of being cut off.
    uint8_t slot;
    bool range;
};
// Just the state rows get an entry; NOT_STATE makes the others expand to nothing. Positions
// therefore differ from the row numbers: row 24 is left out, so row 25 is entry 23. Look entries
// up by their index field. The kind is compared as text at compile time, and since "Plain" is as
// long as "Range", it is the first letter that decides.
inline constexpr StateCallbackInfo kStateCallbacks[] = {
#define NOT_STATE(...)
#define STATE_CALLBACK(index, name, kind, slot) {index, slot, sizeof(#kind) == sizeof("Range") && #kind[0] == 'R'},
    CORELAYER_CALLBACKS(NOT_STATE, STATE_CALLBACK, NOT_STATE)
#undef STATE_CALLBACK
#undef NOT_STATE
};

// hContext is the context that presents. BroadcastContextCount says how many entries of the array
// after it count, at most 64, and hContext is not one of them. The array has a fixed size, so
// Reserved stays at the same offset whatever the count.
struct DXGIDDICB_PRESENT {
    D3DKMT_HANDLE hSrcAllocation;
    D3DKMT_HANDLE hDstAllocation;  // 0 without destination
    void* pDXGIContext;
    D3DKMT_HANDLE hContext;
    UINT BroadcastContextCount;
    D3DKMT_HANDLE BroadcastContext[64];
    UINT Reserved[8];
};

// The size is 12 + 64 * 4 + 4 + 16 * 8 = 400 bytes with 4-byte pointers. Both arrays keep their
// full length, and the counts before them tell how much is in use.
struct DXGIDDICB_PRESENT_MULTIPLANE_OVERLAY {
    void* pDXGIContext;
    D3DKMT_HANDLE hContext;
    UINT BroadcastContextCount;
    D3DKMT_HANDLE BroadcastContext[64];
    // At most 16, the length of the array that follows.
    UINT AllocationInfoCount;
    struct {
        D3DKMT_HANDLE hAllocation;
        // Chooses the subresource within the allocation, so two entries may name the same
        // allocation with different subresources.
        UINT SubResourceIndex;
    } AllocationInfo[16];
};
static_assert(sizeof(DXGIDDICB_PRESENT_MULTIPLANE_OVERLAY) == 400);

// Table of the runtime's presentation functions. The order of the members is the binary interface:
// a new one can go at the end, not in between.
struct DXGI_DDI_BASE_CALLBACKS {
    // The record is not const here, unlike that of the overlay call, so do not count on its fields
    // being the same after the call.
    HRESULT(DDI_CALL* pfnPresentCb)(RuntimeHandle hDevice, DXGIDDICB_PRESENT*);
    HRESULT(DDI_CALL* pfnPresentMultiplaneOverlayCb)
    (RuntimeHandle hDevice, const DXGIDDICB_PRESENT_MULTIPLANE_OVERLAY*);
    // This and the next two take an untyped pointer, so the compiler cannot check the record. The
    // caller has to pass the one that belongs to the function.
    HRESULT(DDI_CALL* pfnPresentMultiplaneOverlay1Cb)(RuntimeHandle hDevice, const void*);
    HRESULT(DDI_CALL* pfnSubmitPresentBltToHwQueueCb)(RuntimeHandle hDevice, const void*);
    HRESULT(DDI_CALL* pfnSubmitPresentToHwQueueCb)(RuntimeHandle hDevice, const void*);
};
inline constexpr uint32_t kDxgiCallbackCount = sizeof(DXGI_DDI_BASE_CALLBACKS) / sizeof(void*);
// Fails to compile when a member is added or removed, so that code relying on the number 5 is
// looked at too.
static_assert(kDxgiCallbackCount == 5);
