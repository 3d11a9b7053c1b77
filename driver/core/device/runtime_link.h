// The device's link to its runtime: handles, copies of the callback tables, and the live tables that the runtime calls.
#pragma once

#include "ddi/table_lengths.h"
#include "driver/core/device/state_groups.h"

namespace CORE {

struct Device;

struct RuntimeLink : RuntimeCallbacks {
    RuntimeLink(RuntimeHandle adapter, const D3D11DDIARG_CREATEDEVICE& arguments);

    RuntimeHandle hRTAdapter;
    RuntimeHandle hRTDevice;
    RuntimeHandle hRTCoreLayer;
    uint32_t interfaceVersion;

    // The runtime's memory, writable for the device's life: entries are swapped by draws and after device loss.
    D3D11DDI_DEVICEFUNCS* deviceFuncs;
    DXGI_DDI_BASE_FUNCTIONS* dxgiFuncs;
};

// Makes the runtime send one group of bound state again, through the live table, before this returns.
void ResendState(Device& device, StateGroup group);

// For the end of device functions that submit or wait: lets the runtime do what it puts off until then. It may destroy
// any object that no call uses.
void LetRuntimeCatchUp(const Device& device);

// Sends private data to the kernel driver, which answers in place.
HRESULT SendEscape(Device& device, uint32_t flags, void* data, uint32_t size, D3DKMT_HANDLE hContext = 0);

}  // namespace CORE
