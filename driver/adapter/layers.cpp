/*
 * Wraps a core's function table in the optional layers that an adapter wants. StackLayers goes
 * through kRows from the core outward and lets each wanted layer replace entries. The decisions
 * read the adapter's info, settings and switches, which must be filled in before.
 */
#include "driver/adapter/layers.h"

#include "driver/adapter/adapter.h"
#include "kernel_driver/adapter_fields.h"
#include "platform/loaded_modules.h"

namespace {

// The shell and the compositor are not worth a thread of their own. Here their names alone decide, so that nobody is
// taken for IsCompositor().
bool WantsThreading(const Adapter& adapter) {
    const AdapterInfo& info = adapter.info;
    if (!info.Has(adapter_info::kThreadingLayer) || info.Has(adapter_info::kNoThreadingLayer)) return false;
    return info.Has(adapter_info::kThreadingLayerAnywhere) ||
           (!platform::IsModuleLoaded("dwm.exe") && !platform::IsModuleLoaded("explorer.exe"));
}
bool WantsProfiles(const Adapter& adapter) {
    return adapter.settings.noProfileLayer == 0;
}
bool WantsMetrics(const Adapter& adapter) {
    return adapter.info.Has(adapter_info::kMetricsLayer);
}
bool WantsBindings(const Adapter& adapter) {
    return adapter.switches.bindingRecorder != 0;
}

struct LayerRow {
    bool (*isWanted)(const Adapter& adapter);
    void (*install)(Adapter& adapter, D3D10_2DDI_ADAPTERFUNCS& functions);
};
// In the order of Layer, since a row's index is also its index in adapter.layers.
constexpr std::array<LayerRow, kLayers> kRows = {{
    {WantsThreading, InstallThreadingLayer},
    {WantsProfiles, InstallProfileLayer},
    {WantsMetrics, InstallMetricsLayer},
    {WantsBindings, InstallBindingsLayer},
}};

}  // namespace

D3D10_2DDI_ADAPTERFUNCS StackLayers(Adapter& adapter, const D3D10_2DDI_ADAPTERFUNCS& core) {
    D3D10_2DDI_ADAPTERFUNCS functions = core;
    for (uint32_t layer = 0; layer < kLayers; ++layer) {
        // Saved before the layer changes anything, so it can forward to what lies beneath. With
        // only Metrics wanted, entries 0 to 2 hold the core's table and entry 3 the one with
        // Metrics.
        adapter.layers[layer] = functions;
        if (kRows[layer].install && kRows[layer].isWanted(adapter)) kRows[layer].install(adapter, functions);
    }
    return functions;
}
