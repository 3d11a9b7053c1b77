// Copies between whole textures and staging resources may wait until somebody looks, where the adapter gains from it:
// the next copy to the same place takes their turn.
#pragma once

#include "driver/core/resources/resource.h"

namespace CORE {

// False: the copy has to be made now.
bool LetCopyWait(Device& device, Resource& to, Resource& from);

}  // namespace CORE
