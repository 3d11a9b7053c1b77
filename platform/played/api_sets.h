// Systems that lack something.
#pragma once

#include "platform/api_sets.h"

namespace platform {

// All contracts are there until one is removed.
void SetApiSetPresent(std::string_view contract, bool present);

}  // namespace platform
