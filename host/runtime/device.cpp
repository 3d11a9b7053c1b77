/*
 * Plays the runtime for one device of the driver: creates and ends it, answers its callbacks and
 * chooses the driver function by which a resource is mapped, unmapped or updated. Callbacks find
 * their Device by its core-layer handle; errors go into errors_ under mutex_ and into a counter
 * per thread, by which a creation sees that it failed. State callbacks and unbinding repeat calls
 * that the setters have kept. The driver may work on threads of its own, so Read and TakeErrors
 * call CatchUp before they look.
 */
#include "host/runtime/device.h"

#include "host/runtime/borne_errors.h"
#include "host/runtime/surface_reader.h"

#include <algorithm>
#include <array>
#include <ranges>
#include <stdexcept>
#include <string>
#include <utility>

namespace host {
namespace {

// Stays 0 when the adapter doesn't list the interface. Callers put the build into the upper half
// of the version: build 5 becomes 0x00050000.
uint32_t BuildOf(const Adapter& adapter, uint32_t interface) {
    uint32_t build = 0;
    for (const InterfaceVersion& version : adapter.Versions()) {
        if (version.interface == interface) build = version.build;
    }
    return build;
}

uint32_t NewestInterface(const Adapter& adapter) {
    const auto versions = adapter.Versions();
    if (versions.empty()) throw std::runtime_error("the driver offers no interface version");
    return std::ranges::max(versions, {}, &InterfaceVersion::interface).interface;
}

}  // namespace

// Only counts up, for all devices together; a creation compares it before and after its call.
// Since each thread has its own, a failure on one thread can't make a creation on another look
// failed.
thread_local uint32_t Device::errorsOnThisThread_ = 0;

// --- the driver's callbacks ----------------------------------------------------------------------------------------

struct Device::Callbacks {
    static Device* Find(RuntimeHandle hRTCoreLayer) {
        Device* device = From(hRTCoreLayer);
        if (!device) ReportFault("a core-layer callback got a handle that is no core layer");
        return device;
    }

    static void DDI_CALL SetError(RuntimeHandle hRTCoreLayer, HRESULT hr) {
        Device* device = Find(hRTCoreLayer);
        if (!device) return;
        // Counts whether or not the error is borne, so that a creation on this thread fails either
        // way. An error from a thread of the driver's own counts on that thread and fails no
        // creation here.
        ++errorsOnThisThread_;
        const std::string_view function = CurrentCall::Name();
        if (!device->bearsAllErrors && !IsBorne(function, hr) && !device->kernel.HasRefusedWith(hr))
            ReportFault((function.empty() ? "a thread of the driver's" : std::string(function)) + " reports " +
                        host::NameOf(hr) + ", at which a runtime ends the device");
        const std::scoped_lock lock(device->mutex_);
        device->errors_.push_back(hr);
    }

    template <uint32_t slot>
    static void DDI_CALL RepeatRange(RuntimeHandle hRTCoreLayer, UINT start, UINT count) {
        if (Device* device = Find(hRTCoreLayer)) device->At(SlotNumber<slot>()).Repeat(start, count);
    }

    template <uint32_t slot>
    static void DDI_CALL RepeatPlain(RuntimeHandle hRTCoreLayer) {
        Device* device = Find(hRTCoreLayer);
        if (!device) return;
        // Two setters can govern the same state, and only the later call may be repeated, or
        // replaced state would come back. If this setter made the 7th binding call and the other
        // the 9th, the other is repeated.
        device->IsInForce<slot>() ? device->At(SlotNumber<slot>()).RepeatAll()
                                  : device->At(SlotNumber<OtherSetter(slot)>()).RepeatAll();
    }

    static void DDI_CALL PerformAmortizedProcessing(RuntimeHandle hRTCoreLayer) {
        if (Device* device = Find(hRTCoreLayer)) device->DestroyWhatWaits();
    }

    // The GPU's contexts are the only thing that drivers ask for here and not of the kernel driver itself.
    static HRESULT DDI_CALL CreateContextVirtual(RuntimeHandle hRTCoreLayer, D3DDDICB_CREATECONTEXTVIRTUAL* arguments) {
        Device* device = Find(hRTCoreLayer);
        return device ? device->kernel.CreateContext(arguments) : E_INVALIDARG;
    }

    // The rest offers what no test needs: nothing happens, and results are 0.
    template <class Function>
    struct Ignore;
    template <class Result, class... Arguments>
    struct Ignore<Result(DDI_CALL*)(Arguments...)> {
        static Result DDI_CALL Call(Arguments...) { return Result(); }
    };
};

const D3D11DDI_CORELAYER_DEVICECALLBACKS Device::kCallbacks = [] {
    D3D11DDI_CORELAYER_DEVICECALLBACKS callbacks = {
#define ERROR_CALLBACK(index, name) Callbacks::name,
#define STATE_CALLBACK(index, name, kind, slot) Callbacks::Repeat##kind<slot>,
#define OTHER_CALLBACK(index, name, ...) \
    Callbacks::Ignore<decltype(D3D11DDI_CORELAYER_DEVICECALLBACKS::pfn##name##Cb)>::Call,
        CORELAYER_CALLBACKS(ERROR_CALLBACK, STATE_CALLBACK, OTHER_CALLBACK)
#undef ERROR_CALLBACK
#undef STATE_CALLBACK
#undef OTHER_CALLBACK
    };
    callbacks.pfnPerformAmortizedProcessingCb = Callbacks::PerformAmortizedProcessing;
    callbacks.pfnCreateContextVirtualCb = Callbacks::CreateContextVirtual;
    return callbacks;
}();

// --- the device ----------------------------------------------------------------------------------------------------

Device::Device(Adapter& adapter, const DeviceOptions& options)
    : kernel(adapter.kernel), interface(options.interface ? options.interface : NewestInterface(adapter)), memory_([&] {
          // The driver says how much memory its device needs before it is created, so both calls
          // get the same interface, version and flags. The lambda reads interface, which is
          // declared before memory_ and therefore already has its value.
          const D3D10DDIARG_CALCPRIVATEDEVICESIZE size{interface, BuildOf(adapter, interface) << 16, options.flags};
          return HandleMemory(CallDriver("pfnCalcPrivateDeviceSize", adapter.Functions().pfnCalcPrivateDeviceSize,
                                         adapter.Handle(), &size),
                              options.misalignment);
      }()) {
    tables = {.hDevice = {memory_.Address()}, .functions = functions_.get(), .dxgiFunctions = dxgiFunctions_.get()};
    D3D11DDIARG_CREATEDEVICE create{.hRTDevice = kernel.Handle(),
                                    .Interface = interface,
                                    .Version = BuildOf(adapter, interface) << 16,
                                    .pKTCallbacks = &KernelDevice::kCallbacks,
                                    .p11DeviceFuncs = tables.functions,
                                    .hDrvDevice = tables.hDevice,
                                    .DXGIBaseDDI = {&KernelDevice::kDxgiCallbacks, tables.dxgiFunctions},
                                    .hRTCoreLayer = HandedOut<Device>::Handle(),
                                    .p11UMCallbacks = &kCallbacks,
                                    .Flags = options.flags,
                                    .ppfnRetrieveSubObject = &retrieveSubObject};
    const HRESULT hr = CallDriver("pfnCreateDevice", adapter.Functions().pfnCreateDevice, adapter.Handle(), &create);
    // The destructor doesn't run when a constructor throws, so the exception carries off the
    // errors reported until now.
    if (Failed(hr)) throw Refused("pfnCreateDevice", hr, std::exchange(errors_, {}));
    // Has to follow the creation, which fills the table, and precede the default state, whose
    // creations already go through this copy.
    tables.ofAnyThread = *tables.functions;
    kernel.catchUp = [this] { CatchUp(); };
    BindDefaultState();
}

// Newest first, so that views go before the resources they were made from. With 5 objects, 3 are
// destroyed at once and 2 are left to wait. The resource handle only wraps the address: each
// object brings the function that destroys its kind.
Device::~Device() {
    // Half of them wait until the driver lets the runtime catch up for the last time.
    const size_t waiting = objects_.size() / 2;
    while (objects_.size() > waiting) Destroy(D3D10DDI_HRESOURCE{objects_.back()->memory.Address()});
    // What was put off earlier is still among the objects or already destroyed above; left in the
    // list, it would be destroyed twice, and DestroyObject throws at that.
    destroyedLater_.clear();
    for (const auto& object : objects_ | std::views::reverse)
        DestroyLater(D3D10DDI_HRESOURCE{object->memory.Address()});
    // From here on the kernel device may no longer send a mark to a device that is going away.
    kernel.catchUp = nullptr;
    DestroyDevice();
    std::string text;
    for (const HRESULT hr : errors_) text += (text.empty() ? "" : ", ") + host::NameOf(hr);
    if (!text.empty()) ReportFault("the driver reported errors that nobody expected: " + text);
}

// Drivers ignore null state objects, so that the runtime has default ones.
void Device::BindDefaultState() {
    if (!tables.functions->pfnCreateBlendState || !tables.functions->pfnCreateDepthStencilState ||
        !tables.functions->pfnCreateRasterizerState)
        return;
    constexpr std::array<FLOAT, 4> kFactor = {1, 1, 1, 1};
    SetBlendState(Create(kDefaultBlend), kFactor.data(), 0xFFFFFFFF);
    SetDepthStencilState(Create(kDefaultDepthStencil), 0);
    SetRasterizerState(Create(kDefaultRasterizer));
}

template <uint32_t slot>
bool Device::IsInForce() {
    // The larger number is the later call. On a tie, as when neither has been called and both are
    // 0, this setter counts as in force.
    return At(SlotNumber<slot>()).lastCall >= At(SlotNumber<OtherSetter(slot)>()).lastCall;
}

void Device::UnbindObject(const void* object) {
    if (!object) return;
    ForEachCall([&]<class Call>(Call& call) {
        if constexpr (Call::kBinding != Binding::None) {
            // Forget comes first because a replaced setter must lose the object too, or a later
            // repeat could hand the driver a dead handle. Only the setter in force is repeated,
            // and that leaves lastCall as it was.
            if (call.Forget(object) && IsInForce<Call::kSlot>()) call.RepeatAll();
        }
    });
}

// --- memory --------------------------------------------------------------------------------------------------------

D3D10DDI_MAPPED_SUBRESOURCE Device::Map(D3D10DDI_HRESOURCE resource, D3D10_DDI_MAP type, UINT subresource, UINT flags) {
    // Usage decides first, then the map type, then the binding, with constants before vertices and
    // indices. A dynamic vertex buffer goes through DynamicIABufferMapDiscard for a discard, but
    // through ResourceMap for a plain write; a dynamic texture with no-overwrite also ends at
    // ResourceMap.
    const D3D11DDIARG_CREATERESOURCE& record = Description(resource).Record();
    const bool isDynamic = record.Usage == D3D10_DDI_USAGE_DYNAMIC;
    const bool isConstants = record.BindFlags & D3D10_DDI_BIND_CONSTANT_BUFFER;
    const bool isInput = record.BindFlags & (D3D10_DDI_BIND_VERTEX_BUFFER | D3D10_DDI_BIND_INDEX_BUFFER);
    D3D10DDI_MAPPED_SUBRESOURCE mapped{};
    const auto through = [&](auto& function) { function(resource, subresource, type, flags, &mapped); };
    if (record.Usage == D3D10_DDI_USAGE_STAGING)
        through(StagingResourceMap);
    else if (isDynamic && type == D3D10_DDI_MAP_WRITE_DISCARD)
        isConstants ? through(DynamicConstantBufferMapDiscard)
        : isInput   ? through(DynamicIABufferMapDiscard)
                    : through(DynamicResourceMapDiscard);
    else if (isDynamic && type == D3D10_DDI_MAP_WRITE_NOOVERWRITE && isConstants)
        through(DynamicConstantBufferMapNoOverwrite);
    else if (isDynamic && type == D3D10_DDI_MAP_WRITE_NOOVERWRITE && isInput)
        through(DynamicIABufferMapNoOverwrite);
    else
        through(ResourceMap);
    return mapped;
}

void Device::Unmap(D3D10DDI_HRESOURCE resource, UINT subresource) {
    // The map type isn't known here, so usage and binding alone decide.
    const D3D11DDIARG_CREATERESOURCE& record = Description(resource).Record();
    const auto through = [&](auto& function) { function(resource, subresource); };
    if (record.Usage == D3D10_DDI_USAGE_STAGING)
        through(StagingResourceUnmap);
    else if (record.Usage != D3D10_DDI_USAGE_DYNAMIC)
        through(ResourceUnmap);
    else if (record.BindFlags & D3D10_DDI_BIND_CONSTANT_BUFFER)
        through(DynamicConstantBufferUnmap);
    else if (record.BindFlags & (D3D10_DDI_BIND_VERTEX_BUFFER | D3D10_DDI_BIND_INDEX_BUFFER))
        through(DynamicIABufferUnmap);
    else
        through(DynamicResourceUnmap);
}

void Device::Update(D3D10DDI_HRESOURCE resource, const void* contents, UINT rowPitch, UINT depthPitch, UINT subresource,
                    const D3D10_DDI_BOX* box, UINT copyFlags) {
    const auto through = [&](auto& function) {
        function(resource, subresource, box, contents, rowPitch, depthPitch, copyFlags);
    };
    const bool isConstants = Description(resource).Record().BindFlags & D3D10_DDI_BIND_CONSTANT_BUFFER;
    isConstants ? through(DefaultConstantBufferUpdateSubresourceUP) : through(ResourceUpdateSubresourceUP);
}

std::vector<std::byte> Device::Read(D3D10DDI_HRESOURCE resource, UINT mip, UINT slice) {
    // The driver's own threads may still hold calls that concern this memory. This doesn't run the
    // GPU: for what was drawn, Finish has to come first.
    CatchUp();
    const auto memory = kernel.MemoryOf(NameOf(resource.pDrvPrivate));
    if (!memory) throw std::invalid_argument("the resource has no memory");
    return ReadSurface(*memory, mip, slice);
}

std::vector<std::byte> Device::ReadMemory(D3DKMT_HANDLE allocation) {
    const auto memory = kernel.MemoryOf(allocation);
    if (!memory) throw std::invalid_argument("there is no such allocation any more");
    return ReadSurface(*memory, 0, 0);
}

// --- the rest ------------------------------------------------------------------------------------------------------

void Device::Finish() {
    Flush(0, 0);
    kernel.RunGpu();
}

// A mark means nothing to the GPU, but comes after all calls before it.
void Device::CatchUp() {
    // A driver without the function counts as caught up. A lost device may say so, but any other
    // answer is a fault, even a success code such as S_FALSE.
    const HRESULT hr = tables.functions->pfnSetMarker ? SetMarker() : S_OK;
    if (hr != S_OK && hr != D3DDDIERR_DEVICEREMOVED) ReportFault("pfnSetMarker answered " + host::NameOf(hr));
}

std::vector<HRESULT> Device::TakeErrors() {
    // Has to come before the lock: SetError takes the same mutex, and a driver that reports an
    // error during the mark would otherwise wait for ever.
    CatchUp();
    const std::scoped_lock lock(mutex_);
    return std::exchange(errors_, {});
}

HRESULT Device::Rotate(std::span<const D3D10DDI_HRESOURCE> buffers) {
    const HRESULT hr = dxgi.RotateResourceIdentities({.phResources = buffers.data(), .Resources = buffers.size()});
    // The driver refused, so the kernel device keeps its order and the two still agree.
    if (Failed(hr)) return hr;
    std::vector<RuntimeHandle> resources;
    for (const D3D10DDI_HRESOURCE buffer : buffers) resources.push_back(NameOf(buffer.pDrvPrivate));
    kernel.Rotate(resources);
    return hr;
}

void Device::MoveFunctions() {
    auto moved = std::make_unique<D3D11DDI_DEVICEFUNCS>(*functions_);
    tables.functions = moved.get();
    // This call already goes through the new table, while the old one still exists for a driver
    // that looks at it. Only the next line frees the old.
    RelocateDeviceFuncs(moved.get());
    functions_ = std::move(moved);
}

}  // namespace host
