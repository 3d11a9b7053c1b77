// Which memory the tiles of a tiled resource lead to.
#pragma once

#include "driver/core/resources/resource.h"

namespace CORE {

// Gives a new tiled resource its addresses. The layout is taken over, as by AllocateForLayout.
HRESULT ReserveTiles(Device& device, SurfaceLayout* layout, Resource& resource);

// For every batch that uses a tiled resource: what its tiles may lead to has to be there.
void ReferenceTiles(Device& device, const TileMappings& tiles, bool write);

// Before a device function changes what tiles hold or where they lead: earlier commands are done with them, as far as
// the application doesn't promise it by its flags.
void EndEarlierUse(Device& device, UINT flags);

}  // namespace CORE
