// A driver that only shows what the runtime does: it opens, creates devices and draws nothing.
#pragma once

#include "ddi/adapter_functions.h"
#include "kernel_driver/adapter_fields.h"

#include <cstring>

struct FakeDriver {
    static constexpr SIZE_T kDeviceSize = 100;

    static inline AdapterInfo info;
    static inline uint32_t requestTag = adapter_info::kRequestTagValue;
    static inline int closed = 0;
    static inline D3D11DDIARG_CREATEDEVICE device;                                   // as it was created
    static inline void (*fillFunctions)(D3D11DDI_DEVICEFUNCS& functions) = nullptr;  // set by the test

    static HRESULT DDI_CALL Open(D3D10DDIARG_OPENADAPTER* arguments) {
        AdapterInfo answer;
        answer.Set(adapter_info::kRequestTag, requestTag);
        const D3DDDICB_QUERYADAPTERINFO query{answer.bytes.data(), AdapterInfo::kQueriedSize};
        const HRESULT hr = arguments->pAdapterCallbacks->pfnQueryAdapterInfoCb(arguments->hRTAdapter, &query);
        if (Failed(hr)) return hr;
        info = answer;
        arguments->hAdapter = {&info};
        *arguments->pAdapterFuncs = {DeviceSize, CreateDevice, Close, Versions, Caps};
        return S_OK;
    }

private:
    static SIZE_T DDI_CALL DeviceSize(D3D10DDI_HADAPTER, const D3D10DDIARG_CALCPRIVATEDEVICESIZE*) {
        return kDeviceSize;
    }
    static HRESULT DDI_CALL CreateDevice(D3D10DDI_HADAPTER, D3D11DDIARG_CREATEDEVICE* arguments) {
        device = *arguments;
        std::memcpy(arguments->hDrvDevice.pDrvPrivate, &arguments->hRTCoreLayer, sizeof(RuntimeHandle));
        arguments->p11DeviceFuncs->pfnDestroyDevice = LetRuntimeCatchUp;
        if (fillFunctions) fillFunctions(*arguments->p11DeviceFuncs);
        return S_OK;
    }
    static void DDI_CALL LetRuntimeCatchUp(D3D10DDI_HDEVICE hDevice) {
        RuntimeHandle hCoreLayer;
        std::memcpy(&hCoreLayer, hDevice.pDrvPrivate, sizeof hCoreLayer);
        device.p11UMCallbacks->pfnPerformAmortizedProcessingCb(hCoreLayer);
    }
    static HRESULT DDI_CALL Close(D3D10DDI_HADAPTER) {
        ++closed;
        return S_OK;
    }
    static HRESULT DDI_CALL Versions(D3D10DDI_HADAPTER, UINT* count, UINT64* versions) {
        if (versions) *versions = 0xB0020'0009'0000;
        *count = 1;
        return S_OK;
    }
    static HRESULT DDI_CALL Caps(D3D10DDI_HADAPTER, const D3D10_2DDIARG_GETCAPS*) { return E_NOTIMPL; }
};
