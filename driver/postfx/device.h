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
    // Whoever makes the calls may want to see the last one at once.
    explicit OwnErrors(HRESULT* last = nullptr) : outer_(current_), last_(last) { current_ = this; }
    ~OwnErrors() { current_ = outer_; }
    OwnErrors(const OwnErrors&) = delete;

    bool HaveCome() const { return haveCome_; }

    // For whoever hears of an error on its way to the runtime. Everybody must know of a lost device.
    static bool Keep(HRESULT hr) {
        if (!current_) return false;
        current_->haveCome_ = true;
        if (current_->last_) *current_->last_ = hr;
        if (hr == D3DDDIERR_DEVICEREMOVED) return false;
        lastKept_ = hr;
        return true;
    }

    // For whoever finds that it was more than an effect's.
    static HRESULT TakeLast() { return std::exchange(lastKept_, S_OK); }

private:
    static thread_local OwnErrors* current_;
    static thread_local HRESULT lastKept_;
    OwnErrors* const outer_;
    HRESULT* const last_;
    bool haveCome_ = false;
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
    void CatchUp() const {
        ResourceIsStagingBusy({});
    }

    // On any thread.
    std::atomic<bool> haveErrorsCome = false;
};

}  // namespace postfx
