/*
 * Makes the metrics layer's devices and contexts findable by the runtime's handles and runs an
 * optional library for devices. Construction registers an object, and destruction closes its
 * library before taking it off the list. Open loads the library and creates its context, with the
 * device's own address for later calls back. Close flushes the next layer, deletes that context
 * and lets the module go, and Open falls back on it when something throws.
 */
#include "driver/layers/metrics/metrics_device.h"

#include "ddi/pipeline_records.h"
#include "driver/adapter/adapter.h"
#include "driver/adapter/companion_libraries.h"
#include "kernel_driver/adapter_fields.h"

#include <algorithm>
#include <mutex>
#include <vector>

// --- the registry --------------------------------------------------------------------------------------------------

namespace {

// The newest comes last. Never destroyed: threads of devices that a program leaves open look here until it is gone.
constinit std::mutex registryMutex;
std::vector<MetricsDevice*>& registry = *new std::vector<MetricsDevice*>;

void Register(MetricsDevice& device) {
    const std::scoped_lock lock(registryMutex);
    std::erase(registry, &device);  // a context may be made anew in its place
    registry.push_back(&device);
}

// Under the mutex. Handles are null where a device has none.
template <auto handle>
MetricsDevice* Find(RuntimeHandle wanted) {
    // Contexts have no device or adapter handle, so a search for null would otherwise match one of
    // them.
    if (!wanted) return nullptr;
    // Goes from the back, so the newest wins where handles are shared: of devices A and then B on
    // one adapter, B is found.
    const auto found = std::ranges::find(registry.rbegin(), registry.rend(), wanted,
                                         [](const MetricsDevice* device) { return device->*handle; });
    return found == registry.rend() ? nullptr : *found;
}

}  // namespace

MetricsDevice* metrics_registry::FindByRuntimeDevice(RuntimeHandle hRTDevice) {
    const std::scoped_lock lock(registryMutex);
    return Find<&MetricsDevice::hRTDevice>(hRTDevice);
}

decltype(D3DDDI_DEVICECALLBACKS::pfnEscapeCb) metrics_registry::FindEscape(RuntimeHandle hRTAdapter) {
    const std::scoped_lock lock(registryMutex);
    const MetricsDevice* const device = Find<&MetricsDevice::hRTAdapter>(hRTAdapter);
    return device ? device->runtime.kernel.pfnEscapeCb : nullptr;
}

// Replaces the base's plain cast with a search, so the handle here is the runtime's own and not a
// pointer to a layer's device. Null if nothing registered has it.
LayerDevice* MetricsDevice::OfCoreLayer(RuntimeHandle handle) {
    const std::scoped_lock lock(registryMutex);
    return Find<&MetricsDevice::hRTCoreLayer>(handle);
}

// --- devices -------------------------------------------------------------------------------------------------------

MetricsDevice::MetricsDevice(const D3D11DDIARG_CREATEDEVICE& arguments, const Adapter& adapter)
    : LayerDevice(arguments),
      hRTAdapter(adapter.info.Get(adapter_info::kRuntimeAdapter)),
      hRTDevice(arguments.hRTDevice) {
    // Comes after the members are set, because other threads can find the device from here on.
    Register(*this);
}

MetricsDevice::MetricsDevice(const D3D11DDIARG_CREATEDEFERREDCONTEXT& arguments) : LayerDevice(arguments) {
    Register(*this);
}

MetricsDevice::~MetricsDevice() {
    // Comes before the lock, since closing calls the next layer and the library, and a callback
    // from there may search the registry; std::mutex can't be locked twice by one thread. After an
    // earlier Close this does nothing, so the next layer's device may already be gone.
    Close();
    const std::scoped_lock lock(registryMutex);
    std::erase(registry, this);
}

// --- the library ---------------------------------------------------------------------------------------------------

namespace {

MetricsStatus FlushForLibrary(MetricsClientDevice device) {
    // The pointer is the one that Open stored as the client's device, so the cast must name the
    // same class. Without a handler the answer is 1, as for a failed flush.
    const auto& [flush, owner] = static_cast<MetricsDevice*>(device)->library.flushHandler;
    return flush && Succeeded(flush(owner)) ? 0 : 1;
}
constexpr MetricsClientFunctions kClientFunctions = {.flush = FlushForLibrary, .reserved = {}};

MetricsGeneration GenerationOf(Family family) {
    return family == Family::Kin9 ? MetricsGeneration::Kin9 : MetricsGeneration::Kin11;
}

}  // namespace

void MetricsDevice::Open(Adapter& adapter) try {
    libraryModule = LoadCompanion(adapter.info, kMetricsLibrary);
    if (!libraryModule) return;
    const auto create = libraryModule.Find<PfnMetricsContextCreate>(kMetricsContextCreate);
    const auto remove = libraryModule.Find<PfnMetricsContextDelete>(kMetricsContextDelete);
    // Without both functions no context is made, and the device goes on without the library.
    if (!create || !remove) return;

    constexpr MetricsOption kOptions[] = {{0, 0}, {1, 0}};
    const MetricsClientData client{.device = this,
                                   .hRTDevice = hRTDevice,
                                   .hRTAdapter = hRTAdapter,
                                   .escape = runtime.kernel.pfnEscapeCb,
                                   .isEnabled = 1,
                                   .options = kOptions,
                                   .optionCount = std::size(kOptions)};
    const MetricsContextCreation creation{&client, &kClientFunctions, &library.functions};
    // Set before create runs, so that Close can delete whatever context it leaves, also after an
    // exception.
    deleteContext = remove;
    create(kMetricsClientDirect3D, GenerationOf(adapter.info.RenderCoreFamily()), &creation, &library.context);
} catch (...) {
    Close();
}

// Released queries hold objects of the library until a flush ends them.
void MetricsDevice::Close() {
    if (library.context) {
        next.pfnFlush(hDevice, 0, D3D11_1DDI_FLUSH_UNLESS_NO_COMMANDS);
        // Comes after the flush and before the module is dropped, because the function lies in
        // that module.
        deleteContext(library.context);
    }
    deleteContext = nullptr;
    library = {};
    libraryModule = {};
}

MetricsLibraryInterface& MetricsLibraryOf(D3D10DDI_HDEVICE hDevice) {
    return MetricsDeviceOf(hDevice).library;
}
