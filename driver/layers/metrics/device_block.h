// The metrics layer's part of a device, or of a deferred context, and how it is found from each side.
#pragma once

#include "ddi/deferred_contexts.h"
#include "ddi/table_lengths.h"
#include "driver/common/round_up.h"
#include "driver/layers/layer_words.h"
#include "driver/layers/metrics/library_interface.h"
#include "kernel_driver/adapter_info.h"
#include "platform/module.h"

#include <array>
#include <memory>
#include <new>

// What the stages run, in the order of shader types: pixel, vertex, geometry, hull, domain, compute.
inline constexpr uint32_t kShaderStages = 6;
struct BoundShaderRecord {
    std::array<void*, kShaderStages> inner{};    // as the next layer knows it
    std::array<void*, kShaderStages> handle{};   // as the runtime does
    std::array<uint32_t, kShaderStages> hash{};  // of its code
};

struct MetricsDeviceBlock {
    MetricsDeviceBlock(const D3D11DDIARG_CREATEDEVICE& arguments, RuntimeHandle adapter)
        : hRTAdapter(adapter),
          hRTDevice(arguments.hRTDevice),
          hRTCoreLayer(arguments.hRTCoreLayer),
          runtime(arguments) {}
    explicit MetricsDeviceBlock(const D3D11DDIARG_CREATEDEFERREDCONTEXT& arguments);
    ~MetricsDeviceBlock() { CloseLibrary(); }
    MetricsDeviceBlock(const MetricsDeviceBlock&) = delete;

    // A device works without the library as well.
    void OpenLibrary(const AdapterInfo& info);
    void CloseLibrary();

    // A context has the core layer alone.
    RuntimeHandle hRTAdapter = nullptr;
    RuntimeHandle hRTDevice = nullptr;
    RuntimeHandle hRTCoreLayer = nullptr;
    RuntimeCallbacks runtime;

    // The next layer's, which may change them at any time.
    union {
        D3D11DDI_DEVICEFUNCS functions{};
        D3D11DDI_CONTEXTFUNCS contextFunctions;
    };
    DXGI_DDI_BASE_FUNCTIONS dxgiFunctions{};
    PfnRetrieveSubObject retrieveSubObject = nullptr;

    BoundShaderRecord shaders;

    MetricsLibraryInterface library;
    platform::Module libraryModule;
    PfnMetricsContextDelete deleteContext = nullptr;
};

// What the layer adds to the memory of a device or context, for a block at a multiple of 16.
inline constexpr SIZE_T kMetricsPrivateBytes = 1584;
static_assert(sizeof(MetricsDeviceBlock) + 16 <= kMetricsPrivateBytes && alignof(MetricsDeviceBlock) <= 16);

inline MetricsDeviceBlock& MetricsBlockOf(D3D10DDI_HDEVICE hDevice) {
    return *LayerWordsOf(hDevice).metrics;
}

// Callbacks come with the runtime's handles alone.
class MetricsDeviceRegistry {
public:
    static void Add(MetricsDeviceBlock& block);
    static void Remove(MetricsDeviceBlock& block);

    // Null for handles that no device has.
    static const MetricsDeviceBlock* FindByRuntimeDevice(RuntimeHandle hRTDevice);
    static const MetricsDeviceBlock* FindByCoreLayer(RuntimeHandle hRTCoreLayer);

    // Any device of the adapter will do, also while others are destroyed. Null when there is none.
    static decltype(D3DDDI_DEVICECALLBACKS::pfnEscapeCb) FindEscape(RuntimeHandle hRTAdapter);
};

// A registered block.
struct RemoveMetricsBlock {
    void operator()(MetricsDeviceBlock* block) const {
        MetricsDeviceRegistry::Remove(*block);
        block->~MetricsDeviceBlock();
    }
};
using OwnedMetricsBlock = std::unique_ptr<MetricsDeviceBlock, RemoveMetricsBlock>;

// Makes the block of a device or context that is being created, behind the next layer's memory.
template <class... Arguments>
OwnedMetricsBlock AddMetricsBlock(D3D10DDI_HDEVICE handle, SIZE_T nextLayersBytes, const Arguments&... arguments) {
    const auto start = reinterpret_cast<uintptr_t>(handle.pDrvPrivate);
    auto* const place = reinterpret_cast<void*>(RoundUp(start + nextLayersBytes, uintptr_t{16}));
    OwnedMetricsBlock block(new (place) MetricsDeviceBlock(arguments...));
    LayerWordsOf(handle).metrics = block.get();
    MetricsDeviceRegistry::Add(*block);
    return block;
}
