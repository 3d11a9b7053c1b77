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

// Once a batch carries it out it waits no more, but a refused batch gives it back.
struct WaitingClear {
    Journaled<AnyClear> clear;
    bool busy = false;  // being carried out, or about to be superfluous

    bool IsWaiting() const { return clear->index() != 0 && !busy; }
};

// Source and destination share one, so that whichever is used first has it carried out for both. It may have to wait
// again, until the batch that has it is on its way.
struct WaitingCopy final : BatchEffect {
    using Copy = std::function<HRESULT(Device&)>;
    WaitingCopy(Copy itsCopy, Resource& itsDestination) : copy(std::move(itsCopy)), destination(itsDestination) {}

    Copy copy;              // reports its failure, and then waits for the next use
    Resource& destination;  // all of it is replaced
    // Held: somebody else has the destination for a while. Lost: while it was busy, the source has lost its contents.
    enum class State : uint8_t { Waiting, Busy, InBatch, Held, Lost } state{};
    bool isSourceNew = false;  // the batch being written fills it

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
    void Keep() override {
        isSourceNew = false;
        if (state == State::InBatch) Forget();
    }
    void TakeBack() override {
        if (!isSourceNew)
            state = State::Waiting;
        else if (state == State::Busy)
            state = State::Lost;
        else
            Forget();
    }
};

}  // namespace CORE
