// Whether the driver made an object. The runtime destroys those that were refused as well, on whichever thread asked
// for them, and they need nothing of the thread that draws.
#pragma once

// The memory that the runtime keeps for an object begins with the way to it. Null: there is none.
template <class Handle>
bool IsMade(Handle handle) {
    return handle.pDrvPrivate && *static_cast<void* const*>(handle.pDrvPrivate);
}
