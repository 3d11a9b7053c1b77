// What applications ask of the driver that the runtime's interface has no function for.
#pragma once

#include "driver/core/family.h"

namespace CORE {

// The device's part.
struct Extensions {};

// What was asked for one resource, at its creation.
struct ResourceExtension {};

}  // namespace CORE
