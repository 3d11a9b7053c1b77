// The threading layer queues an application's calls for a thread of the driver's own, so that the application gets its
// time back. What gives something back waits for an empty queue; what other threads may call meanwhile goes to the core
// at once, by the core's own functions.
#include "driver/common/copy.h"
#include "driver/common/made_objects.h"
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

// No call in the queue names what was never made.
template <auto entry, class = decltype(entry)>
struct Destroying;
template <auto entry, class Handle>
struct Destroying<entry, void (DDI_CALL* D3D11DDI_DEVICEFUNCS::*)(D3D10DDI_HDEVICE, Handle)> {
    static void DDI_CALL Call(D3D10DDI_HDEVICE hDevice, Handle handle) {
        if (IsMade(handle)) Waiting<entry>::Call(hDevice, handle);
    }
};

struct Entries {
    template <uint32_t slot, auto entry>
    static constexpr auto For() {
        constexpr LayerTreatment kTreatment = kDeviceFunctions[slot].layer;
        if constexpr (kTreatment == LayerTreatment::Queued)
            return &Queued<ThreadingLayer, slot, entry>::Call;
        else if constexpr (DestroysObject(slot))
            return &Destroying<entry>::Call;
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

// --- refills -------------------------------------------------------------------------------------------------------

struct QueuedRefill : QueuedCall {
    D3D10DDI_HRESOURCE hBuffer;  // the contents lie behind

    static void CarryOut(ThreadingDevice& device, const QueuedCall& call) {
        const auto& refill = static_cast<const QueuedRefill&>(call);
        device.core->refill(device.hDevice, refill.hBuffer, &refill + 1);
    }
};

// A buffer's first discard is the core's, and tells the application when there is no memory. The others can't fail:
// what finds no new memory has the old.
template <auto entry>
void DDI_CALL MapDiscard(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hBuffer, UINT subresource, D3D10_DDI_MAP type,
                         UINT flags, D3D10DDI_MAPPED_SUBRESOURCE* mapped) {
    if (!hBuffer.pDrvPrivate || !mapped) [[unlikely]]
        return Waiting<entry>::Call(hDevice, hBuffer, subresource, type, flags, mapped);
    ThreadingDevice& device = DeviceFrom(hDevice);
    RefillState& state = RefillStateOf(hBuffer);
    if (std::byte* const place = device.refills.Map(state)) {
        *mapped = {place, state.bytes, 0};
        return;
    }
    Waiting<entry>::Call(hDevice, hBuffer, subresource, type, flags, mapped);
    if (device.queue.HasTurn()) return;
    const uint32_t bytes = device.core->refilledBytes(hBuffer);
    if (bytes <= MappedRefills::kMostBytes) state.bytes = static_cast<uint16_t>(bytes);
}

template <auto entry>
void DDI_CALL Unmap(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hBuffer, UINT subresource) {
    ThreadingDevice& device = DeviceFrom(hDevice);
    const std::byte* const contents = hBuffer.pDrvPrivate ? device.refills.Unmap(RefillStateOf(hBuffer)) : nullptr;
    if (!contents) return Waiting<entry>::Call(hDevice, hBuffer, subresource);
    const uint32_t contentBytes = RefillStateOf(hBuffer).bytes;
    const uint32_t bytes = sizeof(QueuedRefill) + RoundUp(contentBytes, kVectorBytes);
    if (void* const place = device.queue.Place(bytes)) {
        auto* const refill = new (place) QueuedRefill{{QueuedRefill::CarryOut, bytes}, hBuffer};
        CopyWholeVectors(refill + 1, contents, contentBytes);
    } else {
        device.core->refill(hDevice, hBuffer, contents);
    }
}

// --- exceptions ----------------------------------------------------------------------------------------------------

// A request to the driver is made by creating a resource, and holds for the calls behind it.
void DDI_CALL CreateResource(D3D10DDI_HDEVICE hDevice, const D3D11DDIARG_CREATERESOURCE* creation,
                             D3D10DDI_HRESOURCE hResource, RuntimeHandle hRTResource) {
    ThreadingDevice& device = DeviceFrom(hDevice);
    if (hResource.pDrvPrivate) RefillStateOf(hResource) = {};
    if (creation && device.core->isRequest(*creation) && device.queue.IsWritersThread())
        Waiting<&D3D11DDI_DEVICEFUNCS::pfnCreateResource>::Call(hDevice, creation, hResource, hRTResource);
    else
        device.next.pfnCreateResource(hDevice, creation, hResource, hRTResource);
}

void DDI_CALL OpenResource(D3D10DDI_HDEVICE hDevice, const D3D10DDIARG_OPENRESOURCE* opening,
                           D3D10DDI_HRESOURCE hResource, RuntimeHandle hRTResource) {
    if (hResource.pDrvPrivate) RefillStateOf(hResource) = {};
    DeviceFrom(hDevice).next.pfnOpenResource(hDevice, opening, hResource, hRTResource);
}
// It may still be mapped.
void DDI_CALL DestroyResource(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource) {
    if (!IsMade(hResource)) return;
    DeviceFrom(hDevice).refills.Unmap(RefillStateOf(hResource));
    Waiting<&D3D11DDI_DEVICEFUNCS::pfnDestroyResource>::Call(hDevice, hResource);
}

// The runtime may destroy what queued calls still name.
void DDI_CALL PerformAmortizedProcessing(RuntimeHandle hCoreLayer) {
    const auto& device = static_cast<const ThreadingDevice&>(*ThreadingDevice::OfCoreLayer(hCoreLayer));
    if (device.queue.HasTurn()) device.runtime.coreLayer.pfnPerformAmortizedProcessingCb(device.hRTCoreLayer);
}

// -------------------------------------------------------------------------------------------------------------------

constexpr D3D11DDI_DEVICEFUNCS kFunctions = [] {
    using Functions = D3D11DDI_DEVICEFUNCS;
    auto functions = DeviceFunctionsFrom<Entries>();
    functions.pfnCreateResource = CreateResource;
    functions.pfnOpenResource = OpenResource;
    functions.pfnDestroyResource = DestroyResource;
    functions.pfnDynamicConstantBufferMapDiscard = MapDiscard<&Functions::pfnDynamicConstantBufferMapDiscard>;
    functions.pfnDynamicConstantBufferUnmap = Unmap<&Functions::pfnDynamicConstantBufferUnmap>;
    functions.pfnDynamicIABufferMapDiscard = MapDiscard<&Functions::pfnDynamicIABufferMapDiscard>;
    functions.pfnDynamicIABufferUnmap = Unmap<&Functions::pfnDynamicIABufferUnmap>;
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
