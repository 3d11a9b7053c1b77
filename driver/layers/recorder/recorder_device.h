// The binding recorder's part of a device.
#pragma once

#include "driver/layers/base/bound_state.h"

struct RecorderDevice : LayerDevice {
    RecorderDevice(const D3D11DDIARG_CREATEDEVICE& arguments, const Adapter&) : LayerDevice(arguments) {}

    BoundState bound;  // by the runtime
};
