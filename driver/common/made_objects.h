// Objects, as the runtime's handles lead to them: for cores, and for layers that keep handles.
//
// The memory that the runtime keeps for an object begins with the way to it; null says that there is none. Any thread
// may destroy an object while another one draws. That only releases it: the runtime's memory is gone when the function
// returns, but calls that are queued or recorded, and the batch, may still need the object. It lives on until the thread
// that draws ends it.
//
// Until then the object's own address is a handle, too, since every object begins with a pointer to itself. So:
// - Whoever keeps a handle for longer than a call keeps the lasting one (LastingHandle). All of a core's functions take
//   it. When the buffers of a swap chain change places, the lasting handle goes on leading to the same memory.
// - A destroy function runs on any thread. Neither a core nor a layer draws, waits or flushes there, or changes what the
//   drawing thread looks at without a lock. A layer gives up what it keeps in the runtime's memory, and calls the next
//   one's destroy function.
// - Where a layer still needs the object, it puts what it knows of it on a list of its own (ReleasedObjects), with the
//   lasting handle, and has the next layer destroy that handle when the drawing thread is through with it: in a present,
//   in pfnFlush, and for all that are left before it destroys the device.
// - Primaries, and resources in the application's own memory, are destroyed by the thread that draws, and their memory is
//   given back within the call. So what was released before them ends first, in all layers.
#pragma once

#include <atomic>
#include <utility>

template <class Handle>
bool IsMade(Handle handle) {
    return handle.pDrvPrivate && *static_cast<void* const*>(handle.pDrvPrivate);
}

// For as long as the object lives. Null where there is none.
template <class Handle>
    requires requires(Handle handle) { handle.pDrvPrivate; }
Handle LastingHandle(Handle handle) {
    return {handle.pDrvPrivate ? *static_cast<void* const*>(handle.pDrvPrivate) : nullptr};
}

// Things that any thread gives up and one thread ends. Nobody waits for anybody. `Object` has a pointer `nextReleased`
// to another one.
template <class Object>
class ReleasedObjects {
public:
    void Add(Object& object) {
        object.nextReleased = newest_.load(std::memory_order_relaxed);
        while (!newest_.compare_exchange_weak(object.nextReleased, &object, std::memory_order_release,
                                              std::memory_order_relaxed)) {
        }
    }

    // All of them, those that were released first in front. Null when there is none.
    Object* TakeAll() {
        if (!newest_.load(std::memory_order_relaxed)) return nullptr;
        Object* oldest = nullptr;
        for (Object* left = newest_.exchange(nullptr, std::memory_order_acquire); left;) {
            Object* const next = std::exchange(left->nextReleased, oldest);
            oldest = std::exchange(left, next);
        }
        return oldest;
    }

private:
    std::atomic<Object*> newest_ = nullptr;
};
