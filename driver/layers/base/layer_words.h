// How layers find their parts of a device. The first words of the memory that the runtime keeps for a device, or for a
// deferred context, belong to them, one for each layer, and no core touches these.
#pragma once

#include "ddi/types.h"

struct MetricsDevice;
struct ProfileDevice;
struct ThreadingDevice;
struct BindingsDevice;

struct LayerWords {
    BindingsDevice* bindings;
    MetricsDevice* metrics;
    ProfileDevice* profile;
    ThreadingDevice* threading;
};
static_assert(sizeof(LayerWords) == 16);

inline LayerWords& LayerWordsOf(D3D10DDI_HDEVICE handle) {
    return *static_cast<LayerWords*>(handle.pDrvPrivate);
}
