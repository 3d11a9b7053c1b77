// For what nearly always takes a few instructions, where a mutex costs more than the work that it guards. Whoever finds
// it held lets other threads run.
#pragma once

#include <atomic>
#include <thread>

class SpinLock {
public:
    void lock() {
        while (isHeld_.exchange(true, std::memory_order_acquire)) std::this_thread::yield();
    }
    void unlock() { isHeld_.store(false, std::memory_order_release); }

private:
    std::atomic<bool> isHeld_ = false;
};
