// How many entries the runtime's tables have, by its interface version. Nobody reads or writes behind them.
#pragma once

#include "ddi/adapter_functions.h"

#include <algorithm>
#include <cstring>
#include <iterator>

constexpr uint32_t DeviceFunctionCount(uint32_t interfaceVersion) {
    return static_cast<uint32_t>(std::ranges::count_if(kDeviceFunctions, [&](const DeviceFunctionInfo& function) {
        return interfaceVersion >= (kInterface20 & ~0xFFu) + function.since;
    }));
}
static_assert(DeviceFunctionCount(kInterface20) == 168 && DeviceFunctionCount(kInterface22) == 170);
static_assert(DeviceFunctionCount(kInterface23) == 174 && DeviceFunctionCount(kInterface27) == 176);

// The last DXGI function came later than the others.
constexpr uint32_t DxgiFunctionCount(uint32_t interfaceVersion) {
    return interfaceVersion >= kInterface22 ? kDxgiFunctionCount : kDxgiFunctionCount - 1;
}

struct CallbackCounts {
    uint32_t since;
    uint8_t coreLayer, kernel, dxgi;
};
inline constexpr CallbackCounts kCallbackCounts[] = {
    {kInterface20, 42, 55, 2}, {kInterface23, 46, 62, 3}, {kInterface25, 46, 63, 4},
    {kInterface26, 46, 64, 5}, {kInterface27, 46, 65, 5},
};

// A copy of what the runtime offers a new device. What its interface version doesn't have is null.
struct RuntimeCallbacks {
    RuntimeCallbacks() = default;
    explicit RuntimeCallbacks(const D3D11DDIARG_CREATEDEVICE& arguments) {
        const CallbackCounts& counts =
            *std::prev(std::ranges::upper_bound(kCallbackCounts, arguments.Interface, {}, &CallbackCounts::since));
        std::memcpy(&kernel, arguments.pKTCallbacks, counts.kernel * sizeof(void*));
        std::memcpy(&coreLayer, arguments.p11UMCallbacks, counts.coreLayer * sizeof(void*));
        std::memcpy(&dxgi, arguments.DXGIBaseDDI.pDXGIBaseCallbacks, counts.dxgi * sizeof(void*));
    }

    D3DDDI_DEVICECALLBACKS kernel{};
    D3D11DDI_CORELAYER_DEVICECALLBACKS coreLayer{};
    DXGI_DDI_BASE_CALLBACKS dxgi{};
};
