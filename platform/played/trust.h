// Publishers of files.
#pragma once

#include "platform/trust.h"

namespace platform {

// Signs what the file holds now, in this process. Nothing is trusted until somebody does this.
void Sign(const File& file, const std::string& publisher);

}  // namespace platform
