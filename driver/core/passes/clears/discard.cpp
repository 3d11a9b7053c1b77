#include "driver/core/device/entry_points.h"

namespace CORE {

// A hint, and runtimes differ in whether they pass an object or its address: it isn't followed.
void DDI_CALL Discard(D3D10DDI_HDEVICE, UINT, void*, const D3D10_DDI_RECT*, UINT) {}

}  // namespace CORE
