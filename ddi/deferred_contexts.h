// Deferred contexts: to a driver each is a device that only records, with the first functions of one, some of them in
// an older form.
#pragma once

#include "ddi/device_functions.h"
#include "ddi/runtime_callbacks.h"

template <uint32_t slot, class DeviceForm>
struct ContextForm {
    using Type = DeviceForm;
};
// clang-format off
#define OLDER_FORM(name, ...)                                                              \
    template <class DeviceForm> struct ContextForm<DeviceSlot::name, DeviceForm> {         \
        using Type = void(DDI_CALL*)(D3D10DDI_HDEVICE hDevice __VA_OPT__(, ) __VA_ARGS__); \
    };
#define SET_BUFFERS UINT startSlot, UINT count, const D3D10DDI_HRESOURCE* phBuffers
#define UPDATE D3D10DDI_HRESOURCE hDst, UINT dstSubresource, const D3D10_DDI_BOX* pDstBox, const void* pSysMem, UINT rowPitch, UINT depthPitch
#define COPY_REGION D3D10DDI_HRESOURCE hDst, UINT dstSubresource, UINT dstX, UINT dstY, UINT dstZ, D3D10DDI_HRESOURCE hSrc, UINT srcSubresource, const D3D10_DDI_BOX* pSrcBox
OLDER_FORM(DefaultConstantBufferUpdateSubresourceUP, UPDATE)
OLDER_FORM(VsSetConstantBuffers, SET_BUFFERS)
OLDER_FORM(PsSetConstantBuffers, SET_BUFFERS)
OLDER_FORM(GsSetConstantBuffers, SET_BUFFERS)
OLDER_FORM(ResourceCopyRegion, COPY_REGION)
OLDER_FORM(ResourceUpdateSubresourceUP, UPDATE)
OLDER_FORM(Flush)
OLDER_FORM(CheckMultisampleQualityLevels, DXGI_FORMAT format, UINT sampleCount, UINT* pLevels)
OLDER_FORM(ResourceConvertRegion, COPY_REGION)
OLDER_FORM(HsSetConstantBuffers, SET_BUFFERS)
OLDER_FORM(DsSetConstantBuffers, SET_BUFFERS)
OLDER_FORM(CsSetConstantBuffers, SET_BUFFERS)
#undef OLDER_FORM
#undef SET_BUFFERS
#undef UPDATE
#undef COPY_REGION
// clang-format on

// Contexts have so many; the rest only keeps both tables alike.
inline constexpr uint32_t kContextFunctionCount = 150;
struct D3D11DDI_CONTEXTFUNCS {
#define DEVICE_FUNCTION(slot, name, ...) ContextForm<slot, decltype(D3D11DDI_DEVICEFUNCS::pfn##name)>::Type pfn##name;
#include "ddi/device_functions.def"
};
static_assert(sizeof(D3D11DDI_CONTEXTFUNCS) == sizeof(D3D11DDI_DEVICEFUNCS));

inline constexpr uint32_t kContextCallbackCount = 40;

struct D3D11DDIARG_CREATEDEFERREDCONTEXT {
    D3D11DDI_CONTEXTFUNCS* p11ContextFuncs;
    D3D10DDI_HDEVICE hDrvContext;
    RuntimeHandle hRTCoreLayer;
    const D3D11DDI_CORELAYER_DEVICECALLBACKS* p11UMCallbacks;
    UINT Flags;
};
static_assert(sizeof(D3D11DDIARG_CREATEDEFERREDCONTEXT) == 20);
