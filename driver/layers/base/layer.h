// What makes a layer: creation and destruction of its devices, the tables that it offers, and the ways to its
// neighbours. A layer says of itself:
//
//     struct CountingLayer {
//         using Device = CountingDevice;                        // derived from LayerDevice
//         static constexpr auto kWord = &LayerWords::counting;  // leads to it
//         static constexpr Layer kPlace = Layer::Counting;      // among the others
//
//         static SIZE_T Bytes(const Adapter&);                  // for its part of a device
//         // Where an entry is null, the neighbours see each other's own.
//         static D3D11DDI_DEVICEFUNCS Functions(const Device&);
//         static DXGI_DDI_BASE_FUNCTIONS DxgiFunctions(const Device&);
//         static RuntimeCallbacks Callbacks(const Device&);
//     };
//
// The function that installs it (adapter/layers.h) calls InstallLayer<CountingLayer>.
#pragma once

#include "driver/adapter/adapter.h"
#include "driver/common/exceptions.h"
#include "driver/layers/base/forwarding.h"
#include "driver/layers/base/layer_device.h"

// --- ways for forwarding.h -----------------------------------------------------------------------------------------

// Inward. `Handles` says by which ones the next layer knows things.
template <class ALayer, class Handles = PassesArguments>
struct ToNextDevice : Handles {
    static const D3D11DDI_DEVICEFUNCS* TableFor(D3D10DDI_HDEVICE hDevice) { return &DeviceOf<ALayer>(hDevice).next; }
};
template <class ALayer, class Handles = PassesArguments>
struct ToNextContext : Handles {
    static const D3D11DDI_CONTEXTFUNCS* TableFor(D3D10DDI_HDEVICE hDevice) {
        return &DeviceOf<ALayer>(hDevice).nextContext;
    }
};
template <class ALayer>
struct ToNextDxgi {
    static const DXGI_DDI_BASE_FUNCTIONS* TableFor(D3D10DDI_HDEVICE hDevice) {
        return &DeviceOf<ALayer>(hDevice).nextDxgi;
    }
};

// Outward, from a callback with the handle that CoreLayerForNext gave.
template <class ALayer>
struct ToCoreLayer : PassesArguments {
    using PassesArguments::Translated;
    static RuntimeHandle Translated(RuntimeHandle handle) { return ALayer::Device::OfCoreLayer(handle)->hRTCoreLayer; }
    static const D3D11DDI_CORELAYER_DEVICECALLBACKS* TableFor(RuntimeHandle handle) {
        const LayerDevice* const device = ALayer::Device::OfCoreLayer(handle);
        return device ? &device->runtime.coreLayer : nullptr;
    }
};

// --- what a layer offers -------------------------------------------------------------------------------------------

// Where they were, unless the runtime's table has a new place.
template <class ALayer>
void OfferFunctions(typename ALayer::Device& device, D3D11DDI_DEVICEFUNCS* newPlace = nullptr);

// The next layer's table stays where it is: only what this one offers moves.
template <class ALayer>
void DDI_CALL RelocateDeviceFuncs(D3D10DDI_HDEVICE hDevice, D3D11DDI_DEVICEFUNCS* newPlace) {
    auto& device = DeviceOf<ALayer>(hDevice);
    if (!device.offered) return;
    device.HearOfMove(newPlace);
    OfferFunctions<ALayer>(device, newPlace);
}

// Of a context too.
template <class ALayer>
void DDI_CALL DestroyDevice(D3D10DDI_HDEVICE hDevice) {
    const Owned<ALayer> device(&DeviceOf<ALayer>(hDevice));
    device->Close();
    device->next.pfnDestroyDevice(hDevice);
}

template <class ALayer>
void OfferFunctions(typename ALayer::Device& device, D3D11DDI_DEVICEFUNCS* newPlace) {
    const std::scoped_lock lock(device.offering);
    if (!device.offered) return;
    if (newPlace) device.offered = newPlace;
    D3D11DDI_DEVICEFUNCS functions = ALayer::Functions(device);
    functions.pfnRelocateDeviceFuncs = RelocateDeviceFuncs<ALayer>;
    functions.pfnDestroyDevice = DestroyDevice<ALayer>;
    Offer(Merge(functions, device.next), device.offered, DeviceFunctionCount(device.interfaceVersion));
    Offer(Merge(ALayer::DxgiFunctions(device), device.nextDxgi), device.offeredDxgi,
          DxgiFunctionCount(device.interfaceVersion));
    LayerDevice* const outer = OuterNeighbour(device);
    if (outer && outer->offerAgain) outer->offerAgain(*outer);
}

// After a loss the next layer has other functions.
template <class ALayer>
void DDI_CALL SetError(RuntimeHandle hCoreLayer, HRESULT hr) {
    auto* const device = static_cast<typename ALayer::Device*>(ALayer::Device::OfCoreLayer(hCoreLayer));
    if (!device) return;
    if (hr == D3DDDIERR_DEVICEREMOVED) OfferFunctions<ALayer>(*device);
    if (device->HearOf(hr)) device->runtime.coreLayer.pfnSetErrorCb(device->hRTCoreLayer, hr);
}

template <class ALayer>
RuntimeCallbacks CallbacksForNext(const typename ALayer::Device& device) {
    RuntimeCallbacks callbacks = ALayer::Callbacks(device);
    callbacks.coreLayer.pfnSetErrorCb = SetError<ALayer>;
    callbacks.kernel = Merge(callbacks.kernel, device.runtime.kernel);
    callbacks.coreLayer = Merge(callbacks.coreLayer, device.runtime.coreLayer);
    callbacks.dxgi = Merge(callbacks.dxgi, device.runtime.dxgi);
    return callbacks;
}

// --- devices -------------------------------------------------------------------------------------------------------

template <class ALayer>
const D3D10_2DDI_ADAPTERFUNCS& NextLayerOf(D3D10DDI_HADAPTER hAdapter) {
    return AdapterFrom(hAdapter).layers[static_cast<size_t>(ALayer::kPlace)];
}

template <class ALayer>
SIZE_T DDI_CALL CalcPrivateDeviceSize(D3D10DDI_HADAPTER hAdapter, const D3D10DDIARG_CALCPRIVATEDEVICESIZE* arguments) {
    return NextLayerOf<ALayer>(hAdapter).pfnCalcPrivateDeviceSize(hAdapter, arguments) +
           ALayer::Bytes(AdapterFrom(hAdapter));
}

template <class ALayer>
HRESULT DDI_CALL RetrieveSubObject(D3D10DDI_HDEVICE hDevice, UINT id, SIZE_T paramSize, void* pParams,
                                   SIZE_T outputSize, void* pOutput) {
    if (!hDevice.pDrvPrivate) return E_INVALIDARG;
    auto& device = DeviceOf<ALayer>(hDevice);
    const HRESULT hr = device.nextRetrieveSubObject(hDevice, id, paramSize, pParams, outputSize, pOutput);
    if (Succeeded(hr)) device.HearOfSubObject(id);
    return hr;
}

template <class ALayer>
HRESULT DDI_CALL CreateDevice(D3D10DDI_HADAPTER hAdapter, D3D11DDIARG_CREATEDEVICE* arguments) try {
    if (!arguments || !arguments->hDrvDevice.pDrvPrivate || arguments->Interface < kInterface20) return E_INVALIDARG;
    const D3D10_2DDI_ADAPTERFUNCS& nextLayer = NextLayerOf<ALayer>(hAdapter);
    Adapter& adapter = AdapterFrom(hAdapter);
    const D3D10DDI_HDEVICE hDevice = arguments->hDrvDevice;
    const D3D10DDIARG_CALCPRIVATEDEVICESIZE size{arguments->Interface, arguments->Version, arguments->Flags};
    auto device = MakeDevice<ALayer>(hDevice, nextLayer.pfnCalcPrivateDeviceSize(hAdapter, &size), *arguments, adapter);

    const RuntimeCallbacks callbacks = CallbacksForNext<ALayer>(*device);  // the next layer takes copies
    D3D11DDIARG_CREATEDEVICE next = *arguments;
    next.hRTCoreLayer = device->CoreLayerForNext();
    next.pKTCallbacks = &callbacks.kernel;
    next.p11UMCallbacks = &callbacks.coreLayer;
    next.p11DeviceFuncs = &device->next;
    next.DXGIBaseDDI = {&callbacks.dxgi, &device->nextDxgi};
    if (arguments->ppfnRetrieveSubObject) next.ppfnRetrieveSubObject = &device->nextRetrieveSubObject;
    if (const HRESULT hr = nextLayer.pfnCreateDevice(hAdapter, &next); Failed(hr)) return hr;

    try {
        device->Open(adapter);
    } catch (...) {
        device->Close();
        device->next.pfnDestroyDevice(hDevice);
        throw;
    }
    device->offerAgain = [](LayerDevice& layer) {
        OfferFunctions<ALayer>(static_cast<typename ALayer::Device&>(layer));
    };
    OfferFunctions<ALayer>(*device);
    if (device->nextRetrieveSubObject) *arguments->ppfnRetrieveSubObject = RetrieveSubObject<ALayer>;
    device.release();
    return S_OK;
} catch (...) {
    return ResultOfException();
}

// The other functions of an adapter pass.
template <class ALayer>
void InstallLayer(D3D10_2DDI_ADAPTERFUNCS& functions) {
    functions.pfnCalcPrivateDeviceSize = CalcPrivateDeviceSize<ALayer>;
    functions.pfnCreateDevice = CreateDevice<ALayer>;
}

// --- deferred contexts ---------------------------------------------------------------------------------------------

// For layers that stand between the contexts of their neighbours as well. These have a constexpr table of
// D3D11DDI_CONTEXTFUNCS, `kContextFunctions`, beside the rest.
template <class ALayer, class Way>
SIZE_T DDI_CALL CalcPrivateDeferredContextSize(D3D10DDI_HDEVICE hDevice, const void* arguments) {
    return Way::TableFor(hDevice)->pfnCalcPrivateDeferredContextSize(hDevice, arguments) + ALayer::kContextBytes;
}

template <class ALayer, class Way, auto entry>
HRESULT DDI_CALL CreateDeferredContext(D3D10DDI_HDEVICE hDevice,
                                       const D3D11DDIARG_CREATEDEFERREDCONTEXT* arguments) try {
    const SIZE_T size = Way::TableFor(hDevice)->pfnCalcPrivateDeferredContextSize(hDevice, &arguments->Flags);
    auto context = MakeDevice<ALayer>(arguments->hDrvContext, size, *arguments);
    Offer(ALayer::kContextFunctions, arguments->p11ContextFuncs, kContextFunctionCount);
    const RuntimeCallbacks callbacks = CallbacksForNext<ALayer>(*context);
    D3D11DDIARG_CREATEDEFERREDCONTEXT next = *arguments;
    next.hRTCoreLayer = context->CoreLayerForNext();
    next.p11ContextFuncs = &context->nextContext;
    next.p11UMCallbacks = &callbacks.coreLayer;
    const HRESULT hr = (Way::TableFor(hDevice)->*entry)(hDevice, &next);
    if (Succeeded(hr)) context.release();
    return hr;
} catch (...) {
    return ResultOfException();
}

// Has a table of functions, a device's or a context's, make contexts with this layer's part.
template <class ALayer, class Way, class Functions>
constexpr void TakeContexts(Functions& functions) {
    functions.pfnRelocateDeviceFuncs = RelocateDeviceFuncs<ALayer>;
    functions.pfnDestroyDevice = DestroyDevice<ALayer>;
    functions.pfnCalcPrivateDeferredContextSize = CalcPrivateDeferredContextSize<ALayer, Way>;
    functions.pfnCreateDeferredContext = CreateDeferredContext<ALayer, Way, &Functions::pfnCreateDeferredContext>;
    functions.pfnRecycleCreateDeferredContext =
        CreateDeferredContext<ALayer, Way, &Functions::pfnRecycleCreateDeferredContext>;
}
