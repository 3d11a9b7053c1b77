// Parameters of the profile library that set and clear flags of the adapter, each named by a key.
#pragma once

#include "companions/profile_library.h"
#include "kernel_driver/adapter_info.h"

#include <span>

// The category is Workarounds or ApplicationWorkarounds. Of several parameters with one key, the first counts. Devices
// may read the flags meanwhile.
void SetFlags(AdapterInfo& info, ProfileCategory category, std::span<const ProfileParameter> parameters);
