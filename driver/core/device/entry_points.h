// Every entry of the runtime's tables, declared once from the lists. Each is defined in the folder that does its work,
// unless its row in device_functions.def says that it has no function of its own.
#pragma once

#include "ddi/adapter_functions.h"
#include "driver/core/family.h"

namespace CORE {

#define DEVICE_FUNCTION(slot, name, words, since, layer, recorded, loss, server, result, ...) \
    result DDI_CALL name(D3D10DDI_HDEVICE hDevice __VA_OPT__(, ) __VA_ARGS__);
#include "ddi/device_functions.def"

#define DXGI_FUNCTION(slot, name, recorded, loss, record) HRESULT DDI_CALL name(record* arguments);
DXGI_FUNCTIONS(DXGI_FUNCTION)
#undef DXGI_FUNCTION

}  // namespace CORE
