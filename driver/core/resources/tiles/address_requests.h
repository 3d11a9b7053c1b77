// The surface-layout library's way to GPU addresses, which it reserves for tiled resources and points at their tiles.
#pragma once

#include "companions/surface_layout.h"
#include "driver/core/family.h"

namespace CORE {

struct Device;

AddressServices AddressServicesOf(Device& device);

}  // namespace CORE
