// What a layer keeps of a device or deferred context, whatever it does there: its neighbours' functions. All layers and
// the core know a device by the same handle. A layer's part lies behind the next layer's memory.
#pragma once

#include "ddi/deferred_contexts.h"
#include "ddi/table_lengths.h"
#include "driver/common/round_up.h"
#include "driver/layers/base/layer_words.h"

#include <algorithm>
#include <cstring>
#include <memory>
#include <mutex>
#include <new>

struct Adapter;

struct LayerDevice {
    explicit LayerDevice(const D3D11DDIARG_CREATEDEVICE& arguments)
        : hDevice(arguments.hDrvDevice),
          hRTCoreLayer(arguments.hRTCoreLayer),
          interfaceVersion(arguments.Interface),
          runtime(arguments),
          offered(arguments.p11DeviceFuncs),
          offeredDxgi(arguments.DXGIBaseDDI.pDXGIDDIBaseFunctions) {}
    explicit LayerDevice(const D3D11DDIARG_CREATEDEFERREDCONTEXT& arguments)
        : hDevice(arguments.hDrvContext), hRTCoreLayer(arguments.hRTCoreLayer) {
        std::memcpy(&runtime.coreLayer, arguments.p11UMCallbacks, kContextCallbackCount * sizeof(void*));
    }
    LayerDevice(const LayerDevice&) = delete;

    // Layers hide what of this they do differently. What they have beside functions is opened once the next layer has
    // made the device, and closed before that destroys it.
    void Open(Adapter&) {}
    void Close() {}
    bool HearOf(HRESULT) { return true; }      // an error, which goes on to the runtime if this says so
    void HearOfMove(D3D11DDI_DEVICEFUNCS*) {}  // to where the functions that it offers will lie
    void HearOfSubObject(UINT) {}              // that the runtime has got

    // What the next layer gets for the runtime's core layer, so that its callbacks lead back without a search.
    RuntimeHandle CoreLayerForNext() { return this; }
    static LayerDevice* OfCoreLayer(RuntimeHandle handle) { return static_cast<LayerDevice*>(handle); }

    D3D10DDI_HDEVICE hDevice;
    RuntimeHandle hRTCoreLayer;
    uint32_t interfaceVersion = 0;
    RuntimeCallbacks runtime;  // of the neighbour outward; a context has the core layer's alone

    // Where that one keeps what this layer offers; a context's offer never changes.
    D3D11DDI_DEVICEFUNCS* offered = nullptr;
    DXGI_DDI_BASE_FUNCTIONS* offeredDxgi = nullptr;
    std::mutex offering;  // the runtime may move them while another thread hears of a loss

    // For the neighbour inward, when its functions have changed: some are offered as they are.
    void (*offerAgain)(LayerDevice&) = nullptr;

    // The next layer's. They are alive: it may change entries whenever it is called, so look at them for each call.
    union {
        D3D11DDI_DEVICEFUNCS next{};
        D3D11DDI_CONTEXTFUNCS nextContext;
    };
    DXGI_DDI_BASE_FUNCTIONS nextDxgi{};
    PfnRetrieveSubObject nextRetrieveSubObject = nullptr;
};

// The neighbour outward, if that is a layer: it keeps what this one offers. Words of layers that aren't there may hold
// anything, also the runtime's handle.
inline LayerDevice* OuterNeighbour(const LayerDevice& device) {
    const LayerWords& words = LayerWordsOf(device.hDevice);
    const RuntimeHandle handle = device.hRTCoreLayer;
    const bool isKnown = handle == words.profile || handle == words.metrics || handle == words.bindings;
    LayerDevice* const outer = isKnown ? LayerDevice::OfCoreLayer(handle) : nullptr;
    return outer && device.offered == &outer->next ? outer : nullptr;
}

// --- a layer's own -------------------------------------------------------------------------------------------------

// For layers as layer.h describes them.
template <class ALayer>
typename ALayer::Device& DeviceOf(D3D10DDI_HDEVICE hDevice) {
    return *(LayerWordsOf(hDevice).*ALayer::kWord);
}

template <class Device>
struct EndDevice {
    void operator()(Device* device) const { device->~Device(); }
};
template <class ALayer>
using Owned = std::unique_ptr<typename ALayer::Device, EndDevice<typename ALayer::Device>>;

template <class Device>
inline constexpr uintptr_t kAlignmentOf = std::max<uintptr_t>(alignof(Device), 16);
// Room for a layer's part, wherever the next layer's memory ends.
template <class Device>
inline constexpr SIZE_T kBytesOf = sizeof(Device) + kAlignmentOf<Device>;

// Makes the part of a device or context that is being created.
template <class ALayer, class... Arguments>
Owned<ALayer> MakeDevice(D3D10DDI_HDEVICE handle, SIZE_T nextLayersBytes, Arguments&&... arguments) {
    using Device = typename ALayer::Device;
    const uintptr_t end = reinterpret_cast<uintptr_t>(handle.pDrvPrivate) + nextLayersBytes;
    auto* const place = reinterpret_cast<void*>(RoundUp(end, kAlignmentOf<Device>));
    Owned<ALayer> device(new (place) Device(arguments...));
    LayerWordsOf(handle).*ALayer::kWord = device.get();
    return device;
}
