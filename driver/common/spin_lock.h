// For what nearly always takes a few instructions, where a mutex costs more than the work that it guards. Whoever finds
// it held for longer lets other threads run.
#pragma once

#include <atomic>
#include <thread>

class SpinLock {
public:
    void lock() {
        while (isHeld_.exchange(true, std::memory_order_acquire)) Wait();
    }
    bool try_lock() { return !isHeld_.exchange(true, std::memory_order_acquire); }
    void unlock() { isHeld_.store(false, std::memory_order_release); }

private:
    void Wait() const {
        constexpr int kLooks = 64;
        for (int look = 0; look < kLooks; ++look) {
            if (!isHeld_.load(std::memory_order_relaxed)) return;
            __builtin_ia32_pause();
        }
        std::this_thread::yield();
    }

    std::atomic<bool> isHeld_ = false;
};
