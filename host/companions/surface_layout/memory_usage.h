// How memory of each usage is cached.
#pragma once

#include "companions/surface_layout.h"

namespace host {

uint8_t CachePolicyOf(MemoryUsage usage);

}  // namespace host
