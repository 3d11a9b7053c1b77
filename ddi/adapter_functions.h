// The way in: the records and tables of adapter opening and device creation.
#pragma once

#include "ddi/device_functions.h"
#include "ddi/dxgi_functions.h"
#include "ddi/kernel_callbacks.h"
#include "ddi/runtime_callbacks.h"
#include "ddi/types.h"

struct D3DDDICB_QUERYADAPTERINFO {
    void* pPrivateDriverData;
    UINT PrivateDriverDataSize;
};

struct D3DDDI_ADAPTERCALLBACKS {
    HRESULT(DDI_CALL* pfnQueryAdapterInfoCb)(RuntimeHandle hRTAdapter, const D3DDDICB_QUERYADAPTERINFO*);
    HRESULT(DDI_CALL* pfnGetMultisampleMethodListCb)(RuntimeHandle hRTAdapter, void*);
    HRESULT(DDI_CALL* pfnQueryAdapterInfoCb2)(RuntimeHandle hRTAdapter, void*);
};

struct D3D10DDIARG_CALCPRIVATEDEVICESIZE {
    UINT Interface;
    UINT Version;
    UINT Flags;
};

using PfnRetrieveSubObject = HRESULT(DDI_CALL*)(D3D10DDI_HDEVICE hDevice, UINT id, SIZE_T paramSize, void* pParams,
                                                SIZE_T outputSize, void* pOutput);

struct DXGI_DDI_BASE_ARGS {
    const DXGI_DDI_BASE_CALLBACKS* pDXGIBaseCallbacks;
    DXGI_DDI_BASE_FUNCTIONS* pDXGIDDIBaseFunctions;
};

inline constexpr UINT D3D11DDI_CREATEDEVICE_FLAG_DISABLE_EXTRA_THREAD_CREATION = 1;

struct D3D11DDIARG_CREATEDEVICE {
    RuntimeHandle hRTDevice;
    UINT Interface;
    UINT Version;
    const D3DDDI_DEVICECALLBACKS* pKTCallbacks;
    D3D11DDI_DEVICEFUNCS* p11DeviceFuncs;
    D3D10DDI_HDEVICE hDrvDevice;
    DXGI_DDI_BASE_ARGS DXGIBaseDDI;
    RuntimeHandle hRTCoreLayer;
    const D3D11DDI_CORELAYER_DEVICECALLBACKS* p11UMCallbacks;
    UINT Flags;
    PfnRetrieveSubObject* ppfnRetrieveSubObject;  // may be null
};
static_assert(sizeof(D3D11DDIARG_CREATEDEVICE) == 48);

enum D3D10_2DDICAPS_TYPE : uint32_t {
    D3D11DDICAPS_THREADING = 128,
    D3D11DDICAPS_SHADER = 129,
    D3D11DDICAPS_3DPIPELINESUPPORT = 130,
};

struct D3D10_2DDIARG_GETCAPS {
    D3D10_2DDICAPS_TYPE Type;
    const void* pInfo;
    void* pData;
    UINT DataSize;
};
static_assert(sizeof(D3D10_2DDIARG_GETCAPS) == 16);

struct D3D10_2DDI_ADAPTERFUNCS {
    SIZE_T(DDI_CALL* pfnCalcPrivateDeviceSize)(D3D10DDI_HADAPTER, const D3D10DDIARG_CALCPRIVATEDEVICESIZE*);
    HRESULT(DDI_CALL* pfnCreateDevice)(D3D10DDI_HADAPTER, D3D11DDIARG_CREATEDEVICE*);
    HRESULT(DDI_CALL* pfnCloseAdapter)(D3D10DDI_HADAPTER);
    HRESULT(DDI_CALL* pfnGetSupportedVersions)(D3D10DDI_HADAPTER, UINT* pCount, UINT64* pVersions);
    HRESULT(DDI_CALL* pfnGetCaps)(D3D10DDI_HADAPTER, const D3D10_2DDIARG_GETCAPS*);
};
inline constexpr uint32_t kAdapterFunctionCount = sizeof(D3D10_2DDI_ADAPTERFUNCS) / sizeof(void*);  // OpenAdapter10_2
inline constexpr uint32_t kAdapterFunctionCount10 = 3;                                              // OpenAdapter10

struct D3D10DDIARG_OPENADAPTER {
    RuntimeHandle hRTAdapter;
    D3D10DDI_HADAPTER hAdapter;  // out
    UINT Interface;
    UINT Version;
    const D3DDDI_ADAPTERCALLBACKS* pAdapterCallbacks;
    D3D10_2DDI_ADAPTERFUNCS* pAdapterFuncs;  // only its first three entries for OpenAdapter10
};
static_assert(sizeof(D3D10DDIARG_OPENADAPTER) == 24);

using PfnOpenAdapter = HRESULT(DDI_CALL*)(D3D10DDIARG_OPENADAPTER*);
