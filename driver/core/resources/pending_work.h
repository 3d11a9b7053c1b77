// Clears and copies that wait until their resource is next used.
#pragma once

#include "driver/core/resources/views/views.h"

#include <functional>
#include <variant>

namespace CORE {

// With a copy of the view, which the application may destroy.
struct TargetClear {
    RenderTargetView view;
    std::array<float, 4> color;
};

struct DepthStencilValue {
    bool clearsDepth = false;
    bool clearsStencil = false;
    float depth = 0;
    uint8_t stencil = 0;
};

struct DepthStencilClear {
    DepthStencilView view;
    DepthStencilValue value;
};

// Of unordered-access views. The texel is ready for memory.
struct AccessClear {
    View view;
    std::array<uint32_t, 4> texel;
};

using AnyClear = std::variant<std::monostate, TargetClear, DepthStencilClear, AccessClear>;

struct PendingClear {
    AnyClear clear;
    bool busy = false;  // being carried out

    // The last one that was carried out, and in which batch: should that be refused, the clear waits again.
    AnyClear done;
    uint64_t doneIn = 0;

    bool IsWaiting() const { return clear.index() != 0 && !busy; }
};

// Source and destination share one, so that whichever is used first has it carried out for both.
struct PendingCopy {
    std::function<HRESULT(Device&)> copy;              // reports its failure, and then waits for the next use
    bool busy = false;                                 // being carried out
    std::vector<std::unique_ptr<Resource>> destroyed;  // by the application, while the copy still needs them
    const Resource* destination = nullptr;             // when all of it is replaced

    bool IsWaiting() const { return copy && !busy; }
};

}  // namespace CORE
