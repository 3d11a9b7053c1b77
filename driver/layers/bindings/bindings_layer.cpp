// This layer keeps what the runtime has bound, for whoever looks for a fault. All other calls pass it.
#include "driver/layers/base/layer.h"
#include "driver/layers/bindings/bindings_device.h"

namespace {

struct BindingsLayer {
    using Device = BindingsDevice;
    static constexpr auto kWord = &LayerWords::bindings;
    static constexpr Layer kPlace = Layer::Bindings;

    static SIZE_T Bytes(const Adapter&) { return kBytesOf<Device>; }
    static D3D11DDI_DEVICEFUNCS Functions(const Device&);
    static DXGI_DDI_BASE_FUNCTIONS DxgiFunctions(const Device&) { return {}; }
    static RuntimeCallbacks Callbacks(const Device&);
};

template <uint32_t slot, auto entry, class = decltype(entry)>
struct Noted;
// The parameters come from the member pointer's type, so an entry must return void and take the
// device handle first. Another signature finds no definition of Noted and doesn't compile.
template <uint32_t slot, auto entry, class... Arguments>
struct Noted<slot, entry, void (DDI_CALL* D3D11DDI_DEVICEFUNCS::*)(D3D10DDI_HDEVICE, Arguments...)> {
    static void DDI_CALL Call(D3D10DDI_HDEVICE hDevice, Arguments... arguments) {
        BindingsDevice& device = DeviceOf<BindingsLayer>(hDevice);
        // The record is updated before the call goes on, so it already holds the new binding while
        // the next layer works.
        device.bound.Keep<slot>(arguments...);
        (device.next.*entry)(hDevice, arguments...);
    }
};

struct Entries {
    template <uint32_t slot, auto entry>
    static constexpr auto For() {
        // The choice falls at compile time. For a slot without a binding Noted is never
        // instantiated, so such an entry need not have the signature that Noted asks for.
        if constexpr (BindingOf(slot) != Binding::None)
            return &Noted<slot, entry>::Call;
        else
            return nullptr;
    }
};

constexpr D3D11DDI_DEVICEFUNCS kFunctions = DeviceFunctionsFrom<Entries>();
constexpr RuntimeCallbacks kCallbacks = [] {
    RuntimeCallbacks callbacks;
    // Only the core layer's table is filled here; the others stay as RuntimeCallbacks makes them.
    callbacks.coreLayer = CoreLayerCallbacksThrough<ToCoreLayer<BindingsLayer>>();
    return callbacks;
}();

D3D11DDI_DEVICEFUNCS BindingsLayer::Functions(const Device&) {
    return kFunctions;
}
RuntimeCallbacks BindingsLayer::Callbacks(const Device&) {
    return kCallbacks;
}

}  // namespace

void InstallBindingsLayer(Adapter&, D3D10_2DDI_ADAPTERFUNCS& functions) {
    InstallLayer<BindingsLayer>(functions);
}
