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

// Others have the texture for a while, and what it held lies in another one. It comes back like the color of a clear.
struct KeptContents {
    Resource* place;
};

using AnyClear = std::variant<std::monostate, TargetClear, DepthStencilClear, AccessClear, KeptContents>;

// Once a batch carries it out it waits no more, but a refused batch gives it back.
struct WaitingClear {
    Journaled<AnyClear> clear;
    bool busy = false;            // being carried out, about to be superfluous, or not wanted yet
    Resource* keptFor = nullptr;  // whose contents the resource has, or had: it is destroyed before that one

    bool IsWaiting() const { return clear->index() != 0 && !busy; }
    bool HoldsContents() const { return std::holds_alternative<KeptContents>(*clear); }
};

// Source and destination share one, so that whichever is used first has it carried out for both. It may have to wait
// again, until the batch that has it is on its way.
struct WaitingCopy final : BatchEffect {
    using Copy = std::function<HRESULT(Device&)>;
    WaitingCopy(Copy itsCopy, Resource& itsDestination) : copy(std::move(itsCopy)), destination(itsDestination) {}

    Copy copy;              // reports its failure, and then waits for the next use
    Resource& destination;  // all of it is replaced
    enum class State : uint8_t { Waiting, Busy, InBatch } state{};

    // By the application, while the copy still needs them.
    std::array<std::unique_ptr<Resource>, 2> destroyed;

    bool IsNeeded() const { return copy != nullptr; }
    bool IsWaiting() const { return copy && state == State::Waiting; }
    bool IsUnseen() const { return destroyed[0].get() == &destination || destroyed[1].get() == &destination; }

    // The last that refers to this may be one of its resources.
    void Forget() {
        const auto unneeded = std::move(destroyed);
        Leave();
        copy = {};
    }

private:
    void Keep() override { Forget(); }
    void TakeBack() override { state = State::Waiting; }
};

}  // namespace CORE
