// A device as effects have it: the next layer's functions under their names, and a memory of what was bound with them.
// The driver gets state from there when it asks for some while an effect works, and the application's own is sent again
// afterwards.
#pragma once

#include "driver/core/core_interface.h"
#include "driver/layers/base/bound_state.h"

#include <algorithm>
#include <array>
#include <atomic>
#include <utility>

namespace postfx {

struct NextLayer {
    const D3D11DDI_DEVICEFUNCS& functions;  // alive: entries change
    const DXGI_DDI_BASE_FUNCTIONS& dxgiFunctions;
    const CoreServices& core;  // for a caller who has caught up
    D3D10DDI_HDEVICE hDevice;
    BoundState bound{};
    std::array<UINT, kDeviceFunctionCount> ends{};  // by the function that binds: behind the last slot that was bound
};

template <uint32_t slot, class Function>
class DeviceCall;
template <uint32_t slot, class Result, class... Arguments>
class DeviceCall<slot, Result(DDI_CALL*)(D3D10DDI_HDEVICE, Arguments...)> {
public:
    explicit DeviceCall(NextLayer& layer) : layer_(layer) {}
    DeviceCall(const DeviceCall&) = delete;

    Result operator()(Arguments... arguments) const {
        Note(arguments...);
        return (layer_.functions.*DeviceFunction<slot>::kEntry)(layer_.hDevice, arguments...);
    }

    // For a call that somebody else makes.
    void Note(Arguments... arguments) const {
        layer_.bound.template Keep<slot>(arguments...);
        if constexpr (BindingOf(slot) == Binding::Range)
            NoteRange(arguments...);
        else if constexpr (BindingOf(slot) == Binding::All)
            layer_.ends[slot] = 1;
    }

    // Whatever the application has bound there is sent again.
    void NoteAll() const { layer_.ends[slot] = BindingOf(slot) == Binding::Range ? PlacesOf(slot) : 1; }

private:
    void NoteRange(UINT start, UINT count, auto...) const {
        layer_.ends[slot] = std::max(layer_.ends[slot], start + count);
    }

    NextLayer& layer_;
};

// While this lives, errors that this thread causes are an effect's own. They end there: the application has done
// nothing wrong, and gets its picture as it is.
class OwnErrors {
public:
    // Whoever makes the calls may want to see each at once.
    explicit OwnErrors(HRESULT* seen = nullptr) : outer_(current_), seen_(seen) { current_ = this; }
    ~OwnErrors() {
        current_ = outer_;
        if (outer_ && HaveCome()) outer_->last_ = Last();
    }
    OwnErrors(const OwnErrors&) = delete;

    static OwnErrors* OfThread() { return current_; }

    bool HaveCome() const { return Failed(last_); }
    HRESULT Last() const { return last_; }

    // For whoever hears of an error on its way to the runtime. False for a lost device, of which everybody must know.
    bool Keep(HRESULT hr) {
        last_ = hr;
        if (seen_) *seen_ = hr;
        return hr != D3DDDIERR_DEVICEREMOVED;
    }

private:
    static thread_local OwnErrors* current_;
    OwnErrors* const outer_;
    HRESULT* const seen_;
    std::atomic<HRESULT> last_ = S_OK;  // queued calls fail on another thread
};

struct Device : NextLayer {
    Device(const D3D11DDI_DEVICEFUNCS& next, const DXGI_DDI_BASE_FUNCTIONS& nextDxgi, const CoreServices& services,
           D3D10DDI_HDEVICE handle)
        : NextLayer{next, nextDxgi, services, handle} {}
    Device(const Device&) = delete;

#define DEVICE_FUNCTION(slot, name, ...) DeviceCall<slot, decltype(D3D11DDI_DEVICEFUNCS::pfn##name)> name{*this};
#include "ddi/device_functions.def"

    // Calls may wait in a queue, and dispatches until other work comes. This has the core carry out all of them, so
    // that it may be asked about them, and has reported what failed.
    void CatchUp() const { ResourceIsStagingBusy({}); }

    OwnErrors* errors = nullptr;  // of the effect that works
};

}  // namespace postfx
