// Clears and copies that wait until their resource is next used.
#pragma once

#include "driver/core/resources/views.h"

namespace CORE {

struct PendingClear {
    enum class Kind : uint8_t { None = 0, RenderTarget = 1, DepthStencil = 2, AccessUint = 3, AccessFloat = 4 };

    Kind kind{};
    bool busy = false;                 // being carried out
    std::array<uint32_t, 4> values{};  // as the application gave them
};

// Source and destination have one each, with the same contents but for `isSource`.
struct PendingCopy {
    bool pending = false;
    bool busy = false;  // being carried out
    bool isSource = false;
    D3D10DDI_HRESOURCE partner;
    bool destroyWhenDone = false;  // the application destroyed the resource meanwhile
};

}  // namespace CORE
