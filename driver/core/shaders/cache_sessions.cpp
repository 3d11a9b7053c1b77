// Sessions in which the runtime offers a store of its own for compiled shaders. Those of this driver lie in the shader
// cache that all processes share, so a session is taken note of and changes nothing.
#include "driver/core/device/entry_points.h"
#include "driver/core/device/handles.h"

namespace CORE {

HRESULT DDI_CALL CreateShaderCacheSession(D3D10DDI_HDEVICE, D3D11DDI_HSHADERCACHESESSION hSession, RuntimeHandle) {
    // Layers above look whether there is an object behind a handle.
    if (hSession.pDrvPrivate) *static_cast<uintptr_t*>(hSession.pDrvPrivate) = 0;
    return S_OK;
}

void DDI_CALL DestroyShaderCacheSession(D3D10DDI_HDEVICE, D3D11DDI_HSHADERCACHESESSION) {}

void DDI_CALL SetShaderCacheSession(D3D10DDI_HDEVICE, D3D11DDI_HSHADERCACHESESSION) {}

}  // namespace CORE
