// The plug-in that the driver plays itself: a colour table for each display from the files that the control panel
// names, a filter that sharpens, or both.
#pragma once

#include "companions/display_plug_in.h"

#include <vector>

namespace postfx {

// By which the driver asks for each of them. The first is the table alone.
inline constexpr PlugInGuid kLookUpWork = GuidFrom("349EC540-13DE-4BDC-B241-4D512A6BAAD2");
inline constexpr PlugInGuid kFilterWork = GuidFrom("4B3304C2-26A8-4473-8CC9-AC699144AD02");
inline constexpr PlugInGuid kFilterAndLookUpWork = GuidFrom("FC67851D-EDF5-43AD-BA1A-D132513F7B25");

// The entries of a table, one for each colour of a grid with so many steps a channel: red first, then green, then blue.
std::vector<uint32_t> IdentityTable(uint32_t steps);

// Whether neighbours on the way from black to white differ as much as they do in a table that means something.
bool IsPlausible(const std::vector<uint32_t>& table, uint32_t steps);

// In place of the library's exports. Like these, they and what they fill in are called by one thread at a time.
int32_t DDI_CALL InitializeColorTables(PlugInInterface* offered);
void DDI_CALL ReleaseColorTables(PlugInOutput* output);

}  // namespace postfx
