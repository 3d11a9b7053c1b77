// How layers find their parts of a device. The first words of the memory that the runtime keeps for a device, or for a
// deferred context, belong to them, and no core touches these. A layer that gives the next one another handle copies
// the words there.
#pragma once

#include "ddi/types.h"

struct MetricsDeviceBlock;

struct LayerWords {
    int32_t profileOffset;  // from here to the profile layer's part
    MetricsDeviceBlock* metrics;
    uint32_t free[2];
};
static_assert(sizeof(LayerWords) == 16);

inline LayerWords& LayerWordsOf(D3D10DDI_HDEVICE handle) {
    return *static_cast<LayerWords*>(handle.pDrvPrivate);
}
