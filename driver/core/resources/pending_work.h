// Clears and copies that wait until their resource is next used.
#pragma once

#include "driver/core/resources/views.h"

#include <variant>

namespace CORE {

// With a copy of the view, which the application may destroy.
struct TargetClear {
    RenderTargetView view;
    std::array<float, 4> color;
};

struct PendingClear {
    std::variant<std::monostate, TargetClear> clear;
    bool busy = false;  // being carried out

    bool IsWaiting() const { return clear.index() != 0 && !busy; }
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
