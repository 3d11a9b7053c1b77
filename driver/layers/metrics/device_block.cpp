/*
 * Keeps a list of the metrics layer's blocks, so that callbacks which bring only a runtime handle
 * can find theirs, and ties a device's block to an optional library. One mutex guards the list,
 * and lookups compare a single handle field, from the newest block back. Opening loads the module,
 * fetches its create and delete functions and makes a context that knows the block by its address.
 * Closing undoes this, and also cleans up when opening throws.
 */
#include "driver/layers/metrics/device_block.h"

#include "driver/adapter/companion_libraries.h"
#include "kernel_driver/adapter_fields.h"

#include <algorithm>
#include <mutex>
#include <vector>

namespace {

// --- the registry --------------------------------------------------------------------------------------------------

constinit std::mutex registryMutex;
// Holds bare pointers and owns nothing, so a block must be removed before its destructor runs.
constinit std::vector<MetricsDeviceBlock*> registry;  // the newest comes last

// Under the mutex. Handles are null where a block has none.
template <RuntimeHandle MetricsDeviceBlock::*handle>
const MetricsDeviceBlock* Find(RuntimeHandle wanted) {
    // Blocks of contexts have no device or adapter handle, so a search for null would otherwise
    // match one of them.
    if (!wanted) return nullptr;
    // Several blocks may share a handle, such as two devices of one adapter. With A added before
    // B, the search from the back finds B.
    const auto found = std::ranges::find(registry.rbegin(), registry.rend(), wanted,
                                         [](const MetricsDeviceBlock* block) { return block->*handle; });
    return found == registry.rend() ? nullptr : *found;
}

// --- the library ---------------------------------------------------------------------------------------------------

MetricsStatus FlushForLibrary(MetricsDevice device) {
    // The library hands back the address that OpenLibrary gave it as the client's device. The
    // answer is 0 for a flush that succeeded, and 1 for one that failed or when no handler is set.
    const auto& [flush, owner] = static_cast<MetricsDeviceBlock*>(device)->library.flushHandler;
    return flush && Succeeded(flush(owner)) ? 0 : 1;
}
constexpr MetricsClientFunctions kClientFunctions = {.flush = FlushForLibrary, .reserved = {}};

MetricsGeneration GenerationOf(Family family) {
    return family == Family::Kin9 ? MetricsGeneration::Kin9 : MetricsGeneration::Kin11;
}

}  // namespace

void MetricsDeviceRegistry::Add(MetricsDeviceBlock& block) {
    const std::scoped_lock lock(registryMutex);
    std::erase(registry, &block);  // a context may be made anew in its place
    registry.push_back(&block);
}

void MetricsDeviceRegistry::Remove(MetricsDeviceBlock& block) {
    const std::scoped_lock lock(registryMutex);
    std::erase(registry, &block);
}

const MetricsDeviceBlock* MetricsDeviceRegistry::FindByRuntimeDevice(RuntimeHandle hRTDevice) {
    const std::scoped_lock lock(registryMutex);
    return Find<&MetricsDeviceBlock::hRTDevice>(hRTDevice);
}

const MetricsDeviceBlock* MetricsDeviceRegistry::FindByCoreLayer(RuntimeHandle hRTCoreLayer) {
    const std::scoped_lock lock(registryMutex);
    return Find<&MetricsDeviceBlock::hRTCoreLayer>(hRTCoreLayer);
}

decltype(D3DDDI_DEVICECALLBACKS::pfnEscapeCb) MetricsDeviceRegistry::FindEscape(RuntimeHandle hRTAdapter) {
    const std::scoped_lock lock(registryMutex);
    const MetricsDeviceBlock* const block = Find<&MetricsDeviceBlock::hRTAdapter>(hRTAdapter);
    // The function pointer is copied out under the mutex, so the caller needs no block afterwards.
    return block ? block->runtime.kernel.pfnEscapeCb : nullptr;
}

MetricsDeviceBlock::MetricsDeviceBlock(const D3D11DDIARG_CREATEDEFERREDCONTEXT& arguments)
    : hRTCoreLayer(arguments.hRTCoreLayer) {
    std::memcpy(&runtime.coreLayer, arguments.p11UMCallbacks, kContextCallbackCount * sizeof(void*));
}

void MetricsDeviceBlock::OpenLibrary(const AdapterInfo& info) try {
    libraryModule = LoadCompanion(info, kMetricsLibrary);
    if (!libraryModule) return;
    const auto create = libraryModule.Find<PfnMetricsContextCreate>(kMetricsContextCreate);
    const auto remove = libraryModule.Find<PfnMetricsContextDelete>(kMetricsContextDelete);
    // The module stays loaded on this path, but without a context CloseLibrary has nothing to
    // delete.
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
    // Stored before the call, so that a context never exists here without the function that
    // deletes it.
    deleteContext = remove;
    create(kMetricsClientDirect3D, GenerationOf(info.RenderCoreFamily()), &creation, &library.context);
} catch (...) {
    CloseLibrary();
}

void MetricsDeviceBlock::CloseLibrary() {
    // The delete function is code of the module, so the context goes first and the module last.
    // Everything is null afterwards, which makes a second call harmless: DestroyDevice closes the
    // library, and the destructor does so again.
    if (library.context) deleteContext(library.context);
    deleteContext = nullptr;
    library = {};
    libraryModule = {};
}

MetricsLibraryInterface& MetricsLibraryOf(D3D10DDI_HDEVICE hDevice) {
    return MetricsBlockOf(hDevice).library;
}
