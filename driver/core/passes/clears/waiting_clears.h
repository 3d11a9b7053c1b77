// Clears of whole resources wait: nobody sees the difference until the resource is used, which may be never, or after
// another clear.
#pragma once

#include "driver/core/resources/waiting_work.h"

namespace CORE {

// Whether a clear of the whole view may wait. It has to obey the predicate that holds now.
bool CanWait(const Device& device, const View& view, const Resource& resource);

// Takes the place of a clear that waits already, as far as it clears the same. Always succeeds.
HRESULT LetWait(Device& device, Resource& resource, const AnyClear& clear);

}  // namespace CORE
