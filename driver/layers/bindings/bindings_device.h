// The part of a device in the layer that keeps what is bound.
#pragma once

#include "driver/layers/base/bound_state.h"

struct BindingsDevice : LayerDevice {
    BindingsDevice(const D3D11DDIARG_CREATEDEVICE& arguments, const Adapter&) : LayerDevice(arguments) {}

    BoundState bound;  // by the runtime
};
