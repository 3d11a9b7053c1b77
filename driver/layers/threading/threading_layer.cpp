// The threading layer queues an application's calls for a thread of the driver's own, so that the application gets its
// time back. What gives something back waits for an empty queue; what other threads may call meanwhile goes to the core
// at once, by the core's own functions.
#include "driver/core/core_interface.h"
#include "driver/layers/base/layer.h"
#include "driver/layers/threading/queued_call.h"
#include "kernel_driver/adapter_fields.h"

namespace {

struct ThreadingLayer {
    using Device = ThreadingDevice;
    static constexpr auto kWord = &LayerWords::threading;
    static constexpr Layer kPlace = Layer::Threading;

    static SIZE_T Bytes(const Adapter&) { return kBytesOf<Device>; }
    static D3D11DDI_DEVICEFUNCS Functions(const Device&);
    static DXGI_DDI_BASE_FUNCTIONS DxgiFunctions(const Device&);
    static RuntimeCallbacks Callbacks(const Device&);
};

ThreadingDevice& DeviceFrom(D3D10DDI_HDEVICE hDevice) {
    return DeviceOf<ThreadingLayer>(hDevice);
}

// --- calls that wait -----------------------------------------------------------------------------------------------

template <auto entry, class = decltype(entry)>
struct Waiting;
template <auto entry, class Result, class... Arguments>
struct Waiting<entry, Result (DDI_CALL* D3D11DDI_DEVICEFUNCS::*)(D3D10DDI_HDEVICE, Arguments...)> {
    static Result DDI_CALL Call(D3D10DDI_HDEVICE hDevice, Arguments... arguments) {
        ThreadingDevice& device = DeviceFrom(hDevice);
        const CallQueue::Turn turn(device.queue);
        return (device.next.*entry)(hDevice, arguments...);
    }
};
template <auto entry, class Record>
struct Waiting<entry, HRESULT (DDI_CALL* DXGI_DDI_BASE_FUNCTIONS::*)(Record*)> {
    static HRESULT DDI_CALL Call(Record* arguments) {
        if (!arguments) return S_OK;
        ThreadingDevice& device = DeviceFrom(arguments->hDevice);
        const CallQueue::Turn turn(device.queue);
        return (device.nextDxgi.*entry)(arguments);
    }
};

struct Entries {
    template <uint32_t slot, auto entry>
    static constexpr auto For() {
        constexpr LayerTreatment kTreatment = kDeviceFunctions[slot].layer;
        if constexpr (kTreatment == LayerTreatment::Queued)
            return &Queued<ThreadingLayer, slot, entry>::Call;
        else if constexpr (kTreatment == LayerTreatment::Drained)
            return &Waiting<entry>::Call;
        else
            return nullptr;
    }
};
struct DxgiEntries {
    template <uint32_t, auto entry>
    static constexpr auto For() {
        return &Waiting<entry>::Call;
    }
};

// --- exceptions ----------------------------------------------------------------------------------------------------

// A request to the driver is made by creating a resource, and holds for the calls behind it.
void DDI_CALL CreateResource(D3D10DDI_HDEVICE hDevice, const D3D11DDIARG_CREATERESOURCE* creation,
                             D3D10DDI_HRESOURCE hResource, RuntimeHandle hRTResource) {
    ThreadingDevice& device = DeviceFrom(hDevice);
    if (creation && device.core->isRequest(*creation) && device.queue.IsWritersThread())
        Waiting<&D3D11DDI_DEVICEFUNCS::pfnCreateResource>::Call(hDevice, creation, hResource, hRTResource);
    else
        device.next.pfnCreateResource(hDevice, creation, hResource, hRTResource);
}

// The runtime may destroy what queued calls still name.
void DDI_CALL PerformAmortizedProcessing(RuntimeHandle hCoreLayer) {
    const auto& device = static_cast<const ThreadingDevice&>(*ThreadingDevice::OfCoreLayer(hCoreLayer));
    if (device.queue.HasTurn()) device.runtime.coreLayer.pfnPerformAmortizedProcessingCb(device.hRTCoreLayer);
}

// -------------------------------------------------------------------------------------------------------------------

constexpr D3D11DDI_DEVICEFUNCS kFunctions = [] {
    auto functions = DeviceFunctionsFrom<Entries>();
    functions.pfnCreateResource = CreateResource;
    return functions;
}();
constexpr DXGI_DDI_BASE_FUNCTIONS kDxgiFunctions = [] {
    auto functions = DxgiFunctionsFrom<DxgiEntries>();
    // Any thread may make these calls, and they need nothing of those before them.
    functions.pfnGetGammaCaps = nullptr;
    functions.pfnSetResourcePriority = nullptr;
    functions.pfnGetMultiplaneOverlayCaps = nullptr;
    functions.pfnGetMultiplaneOverlayGroupCaps = nullptr;
    functions.pfnCheckPresentDurationSupport = nullptr;
    functions.pfnTrimResidencySet = nullptr;
    functions.pfnCheckMultiplaneOverlayColorSpaceSupport = nullptr;
    return functions;
}();

constexpr RuntimeCallbacks kCallbacks = [] {
    RuntimeCallbacks callbacks;
    callbacks.coreLayer = CoreLayerCallbacksThrough<ToCoreLayer<ThreadingLayer>>();
    callbacks.coreLayer.pfnPerformAmortizedProcessingCb = PerformAmortizedProcessing;
    AnswerStateCallbacks<ThreadingLayer>(callbacks.coreLayer);
    return callbacks;
}();

D3D11DDI_DEVICEFUNCS ThreadingLayer::Functions(const Device&) {
    return kFunctions;
}
DXGI_DDI_BASE_FUNCTIONS ThreadingLayer::DxgiFunctions(const Device&) {
    return kDxgiFunctions;
}
RuntimeCallbacks ThreadingLayer::Callbacks(const Device&) {
    return kCallbacks;
}

}  // namespace

void ThreadingDevice::Open(Adapter& adapter) {
    core = &CoreServicesOf(adapter.info.RenderCoreFamily());
    const uint32_t pageBytes = adapter.switches.queuePageBytes;
    if (mayHaveThread) queue.Start(pageBytes ? std::min(pageBytes, CallQueue::kPageBytes) : CallQueue::kPageBytes);
}

void InstallThreadingLayer(Adapter&, D3D10_2DDI_ADAPTERFUNCS& functions) {
    InstallLayer<ThreadingLayer>(functions);
}
