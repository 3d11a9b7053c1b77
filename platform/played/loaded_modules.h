// All modules of a process.
#pragma once

#include "platform/loaded_modules.h"

#include <vector>

namespace platform {

// The executable comes first.
std::vector<std::filesystem::path> LoadedModules();

}  // namespace platform
