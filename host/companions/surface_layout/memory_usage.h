// How memory of each usage is cached, and which address space commands reach it in.
#pragma once

#include "companions/surface_layout.h"

namespace host {

uint8_t CachePolicyOf(MemoryUsage usage);
uint8_t AddressSpaceKindOf(MemoryUsage usage);

}  // namespace host
