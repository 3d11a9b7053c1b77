// Publishers of files.
#pragma once

#include "platform/trust.h"

namespace platform {

// Signs files with these contents, in this process. Nothing is trusted until somebody does this.
void Sign(std::span<const std::byte> contents, const std::string& publisher);

}  // namespace platform
