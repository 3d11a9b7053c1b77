// Copies of whole textures may wait until somebody looks at either of them. One that the kernel driver refuses waits
// again.
#pragma once

#include "driver/core/core_interface.h"
#include "driver/core/resources/resource.h"

namespace CORE {

// Of an application's copy: with staging resources, where the adapter gains from it, the next copy to the same place
// often makes it superfluous.
bool IsWorthWaiting(const Device& device, const Resource& to, const Resource& from);

// False: the copy has to be made now. No predicate holds for it.
bool LetCopyWait(Device& device, Resource& to, Resource& from);

// For a layer that changes the texture (core_interface.h).
bool KeepContents(Device& device, Resource& texture, Resource& place);
bool GiveContentsBack(Device& device, Resource& texture, GivenBackTo whom);

}  // namespace CORE
