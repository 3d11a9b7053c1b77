// Memory that tiled resources are mapped to, tile by tile.
#pragma once

#include "driver/core/family.h"

namespace CORE {

// Of a pool: its memory.
struct TilePool {};

// Of a tiled resource: where its tiles lie.
struct TileMappings {};

}  // namespace CORE
