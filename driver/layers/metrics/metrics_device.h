// The metrics layer's part of a device, or of a deferred context, and how it is found from each side.
#pragma once

#include "driver/core/metrics_interface.h"
#include "driver/layers/base/layer_device.h"
#include "kernel_driver/adapter_info.h"
#include "platform/module.h"

#include <array>

// What the stages run, in the order of shader types: pixel, vertex, geometry, hull, domain, compute.
inline constexpr uint32_t kShaderStages = 6;
struct BoundShaderRecord {
    std::array<void*, kShaderStages> inner{};    // as the next layer knows it
    std::array<void*, kShaderStages> handle{};   // as the runtime does
    std::array<uint32_t, kShaderStages> hash{};  // of its code
};

// Registered for as long as it lives.
struct MetricsDevice : LayerDevice {
    MetricsDevice(const D3D11DDIARG_CREATEDEVICE& arguments, const Adapter& adapter);
    explicit MetricsDevice(const D3D11DDIARG_CREATEDEFERREDCONTEXT& arguments);
    ~MetricsDevice();

    // The metrics library, without which a device works as well.
    void Open(Adapter& adapter);
    void Close();

    // The next layer knows the runtime's own handles, and its callbacks come with these alone.
    RuntimeHandle CoreLayerForNext() { return hRTCoreLayer; }
    static LayerDevice* OfCoreLayer(RuntimeHandle hRTCoreLayer);

    // A context has neither.
    RuntimeHandle hRTAdapter = nullptr;
    RuntimeHandle hRTDevice = nullptr;

    BoundShaderRecord shaders;

    MetricsLibraryInterface library;
    platform::Module libraryModule;
    PfnMetricsContextDelete deleteContext = nullptr;
};

// What the layer adds to the memory of a device or context, for its part at a multiple of 16.
inline constexpr SIZE_T kMetricsPrivateBytes = 1584;
static_assert(sizeof(MetricsDevice) + 16 <= kMetricsPrivateBytes && alignof(MetricsDevice) <= 16);

inline MetricsDevice& MetricsDeviceOf(D3D10DDI_HDEVICE hDevice) {
    return *LayerWordsOf(hDevice).metrics;
}

namespace metrics_registry {

// Null for handles that no device has.
MetricsDevice* FindByRuntimeDevice(RuntimeHandle hRTDevice);

// Any device of the adapter will do, also while others are destroyed. Null when there is none.
decltype(D3DDDI_DEVICECALLBACKS::pfnEscapeCb) FindEscape(RuntimeHandle hRTAdapter);

}  // namespace metrics_registry
