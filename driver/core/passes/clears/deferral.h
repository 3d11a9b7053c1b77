// Clears of whole resources wait: nobody sees the difference until the resource is used, which may be never, or after
// another clear.
#pragma once

#include "driver/core/resources/pending_work.h"

namespace CORE {

// Whether a clear of the whole view may wait. It has to obey the predicate that holds now.
bool CanWait(const Device& device, const View& view, const Resource& resource);

// Replaces a clear that waits already.
void Defer(Device& device, Resource& resource, decltype(PendingClear::clear) clear);

}  // namespace CORE
