#include "host/companions/surface_layout/layout_client.h"

#include <new>

#define EXPORTED extern "C" __attribute__((visibility("default")))

EXPORTED uint32_t DDI_CALL InitializePml(const SurfaceLayoutInit* init, SurfaceLayoutClient** client) {
    if (!client) return 1;
    *client = init && init->clientKind == kLayoutClientDirect3D ? new (std::nothrow) host::LayoutClient : nullptr;
    return *client ? 0 : 1;
}

EXPORTED uint32_t DDI_CALL PmlAdapterDestroy(SurfaceLayoutClient** client) {
    if (!client) return 1;
    delete static_cast<host::LayoutClient*>(*client);
    *client = nullptr;
    return 0;
}
