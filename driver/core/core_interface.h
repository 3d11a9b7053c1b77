// All that the rest of the driver knows of a core: its tables. Both families offer the same ones.
#pragma once

#include "ddi/adapter_functions.h"

struct CoreInterface {
    SIZE_T(DDI_CALL* pfnCalcPrivateDeviceSize)(D3D10DDI_HADAPTER, const D3D10DDIARG_CALCPRIVATEDEVICESIZE*);
    HRESULT(DDI_CALL* pfnCreateDevice)(D3D10DDI_HADAPTER, D3D11DDIARG_CREATEDEVICE*);
};

namespace kin9 {
extern const CoreInterface kCoreInterface;
}
namespace kin11 {
extern const CoreInterface kCoreInterface;
}

inline const CoreInterface& CoreOf(Family family) {
    return family == Family::Kin9 ? kin9::kCoreInterface : kin11::kCoreInterface;
}
