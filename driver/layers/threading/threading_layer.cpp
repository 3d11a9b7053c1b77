// The threading layer queues an application's calls for a thread of the driver's own, so that the application gets its
// time back. What gives something back waits for an empty queue; what other threads may call meanwhile goes to the core
// at once, by the core's own functions.
#include "driver/common/made_objects.h"
#include "driver/core/core_interface.h"
#include "driver/layers/base/layer.h"
#include "driver/layers/threading/queued_call.h"
#include "driver/layers/threading/queued_contents.h"
#include "kernel_driver/adapter_fields.h"
#include "platform/clock.h"

#include <bit>
#include <memory>
#include <utility>

namespace {

// Builds the tables of functions that stand between the runtime and the core, and picks one by the
// state of the device: calls pass, are only remembered, or are queued. A call that can't be queued
// takes a turn, which empties the queue first and holds until the call returns. Small buffers are
// mapped in the layer's own memory, and their contents follow the draws through the queue when
// they are unmapped. At the end of a frame, Show decides whether the next one is queued; a change
// of mind goes through Change, which offers the functions anew.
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
    // The turn lasts until the core has returned, so that what the core asks of the runtime
    // meanwhile finds nothing on its way.
    static Result DDI_CALL Call(D3D10DDI_HDEVICE hDevice, Arguments... arguments) {
        ThreadingDevice& device = DeviceFrom(hDevice);
        const CallQueue::Turn turn(device.queue);
        // The core may move buffers in a call like this. Places that were remembered under the old
        // number no longer match in MapNoOverwrite, and are asked for again.
        ++device.moves;
        return (device.next.*entry)(hDevice, arguments...);
    }
};
template <auto entry, class Record>
struct Waiting<entry, HRESULT (DDI_CALL* DXGI_DDI_BASE_FUNCTIONS::*)(Record*)> {
    static HRESULT DDI_CALL Call(Record* arguments) {
        // The device is named in the record itself: without one there is nobody to pass the call
        // to.
        if (!arguments) return S_OK;
        ThreadingDevice& device = DeviceFrom(arguments->hDevice);
        const CallQueue::Turn turn(device.queue);
        ++device.moves;
        return (device.nextDxgi.*entry)(arguments);
    }
};

struct Entries {
    template <uint32_t slot, auto entry>
    static constexpr auto For() {
        constexpr LayerTreatment kTreatment = kDeviceFunctions[slot].layer;
        // Setters of ranges come first, whatever their treatment says, since binding a single
        // place has a smaller record of its own.
        if constexpr (BindingOf(slot) == Binding::Range)
            return &QueuedRange<ThreadingLayer, slot, entry>::Call;
        else if constexpr (kTreatment == LayerTreatment::Queued)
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

constexpr D3D11DDI_DEVICEFUNCS kPlainFunctions = DeviceFunctionsFrom<Entries>();

// --- buffers that the CPU writes again and again -------------------------------------------------------------------

using Functions = D3D11DDI_DEVICEFUNCS;

// Learns what can be done without the core from then on. No other buffer has moved.
template <auto entry>
[[gnu::noinline]] void MapInCore(ThreadingDevice& device, D3D10DDI_HRESOURCE hBuffer, UINT subresource,
                                 D3D10_DDI_MAP type, UINT flags, D3D10DDI_MAPPED_SUBRESOURCE* mapped) {
    // Calls that are still queued may use what the buffer holds now, so they have to be carried
    // out before the core maps it.
    const CallQueue::Turn turn(device.queue);
    *mapped = {};  // whatever fails, nobody finds an old place there
    (device.next.*entry)(device.hDevice, hBuffer, subresource, type, flags, mapped);
    // A buffer of 256 bytes gets refilledBytes = 256, and its next discard needs no core. One of
    // 65536 is too large for a place in the layer: its address is remembered instead, for maps
    // that overwrite nothing. With 0 neither is known, and the core goes on mapping it. After a
    // map that failed, the address is null and isn't used either.
    const uint32_t bytes = device.core->refilledBytes(hBuffer);
    BufferState& state = StateOf(hBuffer);
    if (bytes <= MappedRefills::kMostBytes)
        state = {.refilledBytes = bytes};
    else if (!device.info->Has(adapter_info::kMoveBusyConstants))
        state = {0, mapped->RowPitch, mapped->pData, device.moves};
}

// A buffer's first discard is the core's, and tells the application when there is no memory. The others can't fail:
// what finds no new memory has the old.
template <auto entry>
void DDI_CALL MapDiscard(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hBuffer, UINT subresource, D3D10_DDI_MAP type,
                         UINT flags, D3D10DDI_MAPPED_SUBRESOURCE* mapped) {
    ThreadingDevice& device = DeviceFrom(hDevice);
    // The state lies in the resource's private memory, and can't be read for a resource that isn't
    // made. Nor is there anywhere to put an address when mapped is null.
    if (!IsMade(hBuffer) || !mapped) [[unlikely]]
        return (kPlainFunctions.*entry)(hDevice, hBuffer, subresource, type, flags, mapped);
    // This is 0 until the core has mapped or updated the buffer once. Map also gives null when
    // four other buffers are mapped here already; then the core maps this one, and Unmap, which
    // doesn't find it among the refills, goes to the core's side as well.
    const uint32_t bytes = StateOf(hBuffer).refilledBytes;
    if (std::byte* const place = bytes ? device.refills.Map(hBuffer) : nullptr)
        *mapped = {place, bytes, 0};
    else
        MapInCore<entry>(device, hBuffer, subresource, type, flags, mapped);
}

template <auto entry>
void DDI_CALL MapNoOverwrite(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hBuffer, UINT subresource, D3D10_DDI_MAP type,
                             UINT flags, D3D10DDI_MAPPED_SUBRESOURCE* mapped) {
    ThreadingDevice& device = DeviceFrom(hDevice);
    if (!IsMade(hBuffer) || !mapped) [[unlikely]]
        return (kPlainFunctions.*entry)(hDevice, hBuffer, subresource, type, flags, mapped);
    const BufferState& state = StateOf(hBuffer);
    // A buffer that is refilled has no address here, since its state names just its size: it goes
    // to the core. For the others the address holds as long as no waiting call has raised the
    // count since. A later discard in the core writes a new address over this one.
    if (state.mapped && state.moves == device.moves)
        *mapped = {state.mapped, state.mappedBytes, 0};
    else
        MapInCore<entry>(device, hBuffer, subresource, type, flags, mapped);
}

// It may have been mapped while the queue was open, and be unmapped when it no longer is.
template <auto entry>
void DDI_CALL Unmap(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hBuffer, UINT subresource) {
    ThreadingDevice& device = DeviceFrom(hDevice);
    // Free places hold null, so that a null handle would be taken for the buffer of the first free
    // one.
    const std::byte* const contents = hBuffer.pDrvPrivate ? device.refills.Unmap(hBuffer) : nullptr;
    if (!contents) return (kPlainFunctions.*entry)(hDevice, hBuffer, subresource);
    // The contents are copied to the queue at once, for the next map may write to the same place.
    // Without room, nothing is queued any more, and a refill by the core itself still comes behind
    // all earlier calls.
    if (!QueuedRefill::Queue(device.queue, hBuffer, contents, StateOf(hBuffer).refilledBytes))
        device.core->refill(hDevice, hBuffer, contents);
}

// The size of a buffer is known from the first update on.
void DDI_CALL UpdateConstants(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hBuffer, UINT subresource,
                              const D3D10_DDI_BOX* part, const void* contents, UINT rowPitch, UINT depthPitch,
                              UINT copyFlags) {
    ThreadingDevice& device = DeviceFrom(hDevice);
    if (!IsMade(hBuffer)) return;
    BufferState& state = StateOf(hBuffer);
    // With refilledBytes still 0, any part lies outside and the whole is empty, so that the first
    // update goes to the core. Once it is known to be 256, a part from 0 to 64 queues 64 bytes.
    if (QueuedUpdate::Queue(device.queue, hBuffer, state.refilledBytes, part, contents, copyFlags)) return;
    const CallQueue::Turn turn(device.queue);
    device.next.pfnDefaultConstantBufferUpdateSubresourceUP(hDevice, hBuffer, subresource, part, contents, rowPitch,
                                                            depthPitch, copyFlags);
    const uint32_t bufferBytes = device.core->refilledBytes(hBuffer);
    // Larger buffers stay at 0, and their updates go on waiting for an empty queue.
    if (bufferBytes <= MappedRefills::kMostBytes) state.refilledBytes = bufferBytes;
}

// --- exceptions ----------------------------------------------------------------------------------------------------

// A request to the driver is made by creating a resource, and holds for the calls behind it.
void DDI_CALL CreateResource(D3D10DDI_HDEVICE hDevice, const D3D11DDIARG_CREATERESOURCE* creation,
                             D3D10DDI_HRESOURCE hResource, RuntimeHandle hRTResource) {
    ThreadingDevice& device = DeviceFrom(hDevice);
    // The runtime's memory may hold anything, and a size left in it would send the first discard
    // past the core. Zeros mean that nothing is known yet.
    if (hResource.pDrvPrivate) StateOf(hResource) = {};
    // Resources may be created on any thread, but a turn changes what belongs to the writer and
    // isn't atomic. A request from another thread therefore goes straight on, like any other
    // creation.
    if (creation && device.core->isRequest(*creation) && device.queue.IsWritersThread())
        Waiting<&D3D11DDI_DEVICEFUNCS::pfnCreateResource>::Call(hDevice, creation, hResource, hRTResource);
    else
        device.next.pfnCreateResource(hDevice, creation, hResource, hRTResource);
}

void DDI_CALL OpenResource(D3D10DDI_HDEVICE hDevice, const D3D10DDIARG_OPENRESOURCE* opening,
                           D3D10DDI_HRESOURCE hResource, RuntimeHandle hRTResource) {
    if (hResource.pDrvPrivate) StateOf(hResource) = {};
    DeviceFrom(hDevice).next.pfnOpenResource(hDevice, opening, hResource, hRTResource);
}
// It may still be mapped.
void DDI_CALL DestroyResource(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource) {
    if (!IsMade(hResource)) return;
    ThreadingDevice& device = DeviceFrom(hDevice);
    // Otherwise one of the few places would stay taken, and a new resource in the same memory
    // would seem to be mapped.
    device.refills.Forget(hResource);
    // What ends at once must outlast the queued calls that name it. The others can go now, since
    // the queue holds lasting handles.
    if (device.core->endsAtOnce(hResource))
        Waiting<&D3D11DDI_DEVICEFUNCS::pfnDestroyResource>::Call(hDevice, hResource);
    else
        device.next.pfnDestroyResource(hDevice, hResource);
}

// The runtime may destroy what queued calls still name.
void DDI_CALL PerformAmortizedProcessing(RuntimeHandle hCoreLayer) {
    const auto& device = static_cast<const ThreadingDevice&>(*ThreadingDevice::OfCoreLayer(hCoreLayer));
    // With a turn, or while the queue is closed, no queued call is left to name anything. At other
    // times the request is dropped, not kept for later.
    if (device.queue.HasTurn()) device.runtime.coreLayer.pfnPerformAmortizedProcessingCb(device.hRTCoreLayer);
}

// The core asks for what is bound. The runtime may be ahead of calls that were queued.
using StateCallbacks = D3D11DDI_CORELAYER_DEVICECALLBACKS;
template <uint32_t slot, auto callback, class = decltype(callback)>
struct Answered;
template <uint32_t slot, auto callback, class... Range>
struct Answered<slot, callback, void (DDI_CALL* StateCallbacks::*)(RuntimeHandle, Range...)> {
    static void DDI_CALL Call(RuntimeHandle hCoreLayer, Range... range) {
        const auto& device = static_cast<const ThreadingDevice&>(*ThreadingDevice::OfCoreLayer(hCoreLayer));
        // Say the application has bound A, drawn, and bound B, and the thread has only come to the
        // draw. The runtime would answer B, while bound still says A, which is what the core needs
        // for that draw.
        if (device.queue.IsOpen())
            device.bound.Send<slot>(device.next, device.hDevice, range...);
        else
            (device.runtime.coreLayer.*callback)(device.hRTCoreLayer, range...);
    }
};

// --- frames --------------------------------------------------------------------------------------------------------

// What is bound when the queue opens is known to the runtime alone, which says it to functions that only keep it.
void Ask(RangeStateCallback callback, RuntimeHandle hCoreLayer) {
    if (callback) callback(hCoreLayer, 0, kAllSlots);
}
void Ask(PlainStateCallback callback, RuntimeHandle hCoreLayer) {
    if (callback) callback(hCoreLayer);
}
// The queue must be closed and empty: its thread writes to bound too. Whoever calls this has to
// offer the functions again afterwards, since those that only remember are still in place when it
// returns.
void LearnState(ThreadingDevice& device) {
    std::destroy_at(&device.bound);
    std::construct_at(&device.bound);
    device.learnsState = true;
    // The runtime answers by calling the setters that it has, so the remembering ones must be
    // there before the first question.
    OfferFunctions<ThreadingLayer>(device);
#define OTHER(...)
#define STATE_CALLBACK(index, name, ...) Ask(device.runtime.coreLayer.pfn##name##Cb, device.hRTCoreLayer);
    CORELAYER_CALLBACKS(OTHER, STATE_CALLBACK, OTHER)
#undef STATE_CALLBACK
#undef OTHER
    device.learnsState = false;
}

// This turns the queue over, whichever way it stood, and expects that nothing is left in it. Both
// callers see to that: Show by ending the frame, HearOfSubObject by a turn.
void Change(ThreadingDevice& device) {
    const bool isOpen = !device.queue.IsOpen();
    if (isOpen) {
        // While the queue was closed, calls went past the layer and weren't counted, so no address
        // from before can be relied on.
        ++device.moves;
        LearnState(device);
    }
    // The state is learned before this and the functions are offered after it, since the choice
    // among them depends on whether the queue is open.
    device.SetQueueOpen(isOpen);
    OfferFunctions<ThreadingLayer>(device);
}

// Whether the next frame's calls are queued: where that is faster, unless the driver's engineers have chosen.
bool IsNextQueued(ThreadingDevice& device) {
    if (device.isBypassed) return false;
    // The lowest bit stands for the present frame, and the turn brings the next one's there. With
    // 0xF, four frames are queued and 28 are not, over and over. Turning never makes the number 0,
    // so the measuring below doesn't take over.
    if (device.queuedFrames) return (device.queuedFrames = std::rotr(device.queuedFrames, 1)) & 1;
    const auto now = platform::SteadyClock::now();
    const uint32_t bytes = device.core->commandBytes(device.hDevice);
    // Both are differences to the last frame's end. That of the bytes is unsigned, and comes out
    // right even if the count has wrapped in between.
    return device.way.Next(now - std::exchange(device.lastFrameEnd, now),
                           bytes - std::exchange(device.commandBytes, bytes));
}

template <auto entry, class Record>
HRESULT DDI_CALL Show(Record* arguments) {
    if (!arguments) return S_OK;
    ThreadingDevice& device = DeviceFrom(arguments->hDevice);
    // First the rest of the frame is carried out, so that the core's count of bytes has all of its
    // commands and the queue may change.
    device.queue.EndFrame();
    if (IsNextQueued(device) != device.queue.IsOpen()) Change(device);
    return Waiting<entry>::Call(arguments);
}

// --- what the layer offers -----------------------------------------------------------------------------------------

constexpr Functions kFunctions = [] {
    Functions functions = kPlainFunctions;
    functions.pfnCreateResource = CreateResource;
    functions.pfnOpenResource = OpenResource;
    functions.pfnDestroyResource = DestroyResource;
    functions.pfnDefaultConstantBufferUpdateSubresourceUP = UpdateConstants;
    functions.pfnDynamicConstantBufferMapDiscard = MapDiscard<&Functions::pfnDynamicConstantBufferMapDiscard>;
    functions.pfnDynamicConstantBufferMapNoOverwrite =
        MapNoOverwrite<&Functions::pfnDynamicConstantBufferMapNoOverwrite>;
    functions.pfnDynamicConstantBufferUnmap = Unmap<&Functions::pfnDynamicConstantBufferUnmap>;
    functions.pfnDynamicIABufferMapDiscard = MapDiscard<&Functions::pfnDynamicIABufferMapDiscard>;
    functions.pfnDynamicIABufferMapNoOverwrite = MapNoOverwrite<&Functions::pfnDynamicIABufferMapNoOverwrite>;
    functions.pfnDynamicIABufferUnmap = Unmap<&Functions::pfnDynamicIABufferUnmap>;
    return functions;
}();
constexpr DXGI_DDI_BASE_FUNCTIONS kDxgiFunctions = [] {
    auto functions = DxgiFunctionsFrom<DxgiEntries>();
    functions.pfnPresent = Show<&DXGI_DDI_BASE_FUNCTIONS::pfnPresent>;
    functions.pfnPresent1 = Show<&DXGI_DDI_BASE_FUNCTIONS::pfnPresent1>;
    functions.pfnPresentMultiplaneOverlay = Show<&DXGI_DDI_BASE_FUNCTIONS::pfnPresentMultiplaneOverlay>;
    functions.pfnPresentMultiplaneOverlay1 = Show<&DXGI_DDI_BASE_FUNCTIONS::pfnPresentMultiplaneOverlay1>;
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

constexpr RuntimeCallbacks kPassedCallbacks = [] {
    RuntimeCallbacks callbacks;
    callbacks.coreLayer = CoreLayerCallbacksThrough<ToCoreLayer<ThreadingLayer>>();
    return callbacks;
}();
// These also suit a device whose queue never opens: both kinds of replaced callback ask whether it
// is open, and otherwise pass the question to the runtime.
constexpr RuntimeCallbacks kCallbacks = [] {
    RuntimeCallbacks callbacks = kPassedCallbacks;
    callbacks.coreLayer.pfnPerformAmortizedProcessingCb = PerformAmortizedProcessing;
#define OTHER(...)
#define STATE_CALLBACK(index, name, kind, slot) \
    callbacks.coreLayer.pfn##name##Cb = Answered<slot, &StateCallbacks::pfn##name##Cb>::Call;
    CORELAYER_CALLBACKS(OTHER, STATE_CALLBACK, OTHER)
#undef STATE_CALLBACK
#undef OTHER
    return callbacks;
}();

// Only remembers what is bound.
template <uint32_t slot, auto entry, class = decltype(entry)>
struct Kept;
template <uint32_t slot, auto entry, class... Arguments>
struct Kept<slot, entry, void (DDI_CALL* Functions::*)(D3D10DDI_HDEVICE, Arguments...)> {
    static void DDI_CALL Call(D3D10DDI_HDEVICE hDevice, Arguments... arguments) {
        const auto keep = [&](auto... lasting) { DeviceFrom(hDevice).bound.Keep<slot>(lasting...); };
        // The lasting handles and copied arrays stand on the stack, and are good only until keep
        // returns.
        Queued<ThreadingLayer, slot, entry>::WithLastingHandles(keep, arguments...);
    }
};
struct KeptSetters {
    template <uint32_t slot, auto entry>
    static constexpr auto For() {
        if constexpr (BindingOf(slot) != Binding::None)
            return &Kept<slot, entry>::Call;
        else
            return nullptr;
    }
};
constexpr Functions kKeptSetters = DeviceFunctionsFrom<KeptSetters>();

struct PassedFunctions {
    template <uint32_t slot, auto entry>
    static constexpr auto For() {
        if constexpr (IsExchanged(slot))
            return &Passed<ToNextDevice<ThreadingLayer>, entry>::Call;
        else
            return nullptr;
    }
};
constexpr Functions kPassedFunctions = DeviceFunctionsFrom<PassedFunctions>();

// While the queue is closed, the neighbours see each other's functions, but for what the next open one relies on.
Functions ClosedFunctions(const ThreadingDevice& device) {
    Functions functions = kPassedFunctions;
    // Resources that are made while the queue is closed need their state cleared too, as it is
    // read once the queue opens.
    functions.pfnCreateResource = CreateResource;
    functions.pfnOpenResource = OpenResource;
    functions.pfnDestroyResource = DestroyResource;
    // What was mapped in the layer's memory has to be unmapped by the layer, or its contents would
    // never reach the core. No new ones are added while the queue is closed, since discards then
    // go past the layer.
    if (!device.refills.AreNone()) {
        functions.pfnDynamicConstantBufferUnmap = kFunctions.pfnDynamicConstantBufferUnmap;
        functions.pfnDynamicIABufferUnmap = kFunctions.pfnDynamicIABufferUnmap;
    }
    return functions;
}

D3D11DDI_DEVICEFUNCS ThreadingLayer::Functions(const Device& device) {
    if (!device.hasQueue) return kPassedFunctions;
    // This is asked before IsOpen, for the queue is still closed while the state is learned.
    if (device.learnsState) return Merge(kKeptSetters, kFunctions);
    return device.queue.IsOpen() ? kFunctions : ClosedFunctions(device);
}
DXGI_DDI_BASE_FUNCTIONS ThreadingLayer::DxgiFunctions(const Device& device) {
    return device.hasQueue ? kDxgiFunctions : DXGI_DDI_BASE_FUNCTIONS{};
}
RuntimeCallbacks ThreadingLayer::Callbacks(const Device& device) {
    // Whether there may be a thread is fixed when the device is constructed; whether there is a
    // queue is known only after Open.
    return device.mayHaveThread ? kCallbacks : kPassedCallbacks;
}

}  // namespace

void ThreadingDevice::Open(Adapter& adapter) {
    core = &CoreServicesOf(adapter.info.RenderCoreFamily());
    info = &adapter.info;
    const uint32_t pageBytes = adapter.switches.queuePageBytes;
    // A page can be made shorter but not longer than its array: 2048 stays, 16384 becomes 8192,
    // and 0 takes the full size.
    if (mayHaveThread)
        hasQueue = queue.Start(pageBytes ? std::min(pageBytes, CallQueue::kPageBytes) : CallQueue::kPageBytes);
    queuedFrames = adapter.switches.queuedFrames;
    // The lowest bit decides on the first frame. With 0 the queue begins closed, which is also the
    // way that FasterWay starts from. The core must be set by now, as it is told of the queue
    // here.
    SetQueueOpen(hasQueue && queuedFrames & 1);
}

// On another thread than the one that draws, the queue can't end before the frame does.
void ThreadingDevice::HearOfSubObject(UINT) {
    isBypassed = true;
    // Another thread can't take a turn; it leaves the flag, and the next Show closes the queue. A
    // closed queue must be left alone, since Change would open it.
    if (!queue.IsWritersThread() || !queue.IsOpen()) return;
    const CallQueue::Turn turn(queue);
    Change(*this);
}

void InstallThreadingLayer(Adapter&, D3D10_2DDI_ADAPTERFUNCS& functions) {
    InstallLayer<ThreadingLayer>(functions);
}
