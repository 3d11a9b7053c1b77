// Reads a surface as the surface-layout library lays it out.
#pragma once

#include "host/kernel/memory.h"

#include <cstddef>
#include <vector>

namespace host {

// Whether it lies in plain rows that another GPU finds, and where that one reaches.
bool IsForEveryGpu(const Storage& storage);

// One mip of one slice, its rows without gaps.
std::vector<std::byte> ReadSurface(const Storage& storage, uint32_t mip, uint32_t slice);

}  // namespace host
