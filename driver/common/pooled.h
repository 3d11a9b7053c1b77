// Objects that come and go all the time. The memory of those that went last is kept for the next ones, so that most
// need neither the heap nor its locks.
#pragma once

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <new>

// Blocks of one size, for any thread. When two threads are here at once, one of them may find nothing, or no room.
class KeptBlocks {
public:
    static constexpr uint32_t kMost = 64;

    // It goes on working: what a program has in global objects may go later.
    ~KeptBlocks() {
        for (std::atomic<void*>& block : blocks_) ::operator delete(block.exchange(nullptr));
    }

    // Null when there is none.
    void* Take() {
        const uint32_t count = count_.load(std::memory_order_relaxed);
        if (count == 0) return nullptr;
        count_.store(count - 1, std::memory_order_relaxed);
        return blocks_[count - 1].exchange(nullptr);
    }

    // Answers with the block for which there is no room: this one, another one, or null.
    void* Keep(void* block) {
        const uint32_t count = count_.load(std::memory_order_relaxed);
        if (count == kMost) return block;
        count_.store(count + 1, std::memory_order_relaxed);
        return blocks_[count].exchange(block);
    }

private:
    std::atomic<uint32_t> count_ = 0;  // roughly: a block above it waits until the next one takes its place
    std::array<std::atomic<void*>, kMost> blocks_{};
};

// What such objects are derived from. Both functions are inline, or the compiler takes them for no pair.
template <class Object>
class Pooled {
public:
    [[gnu::always_inline]] static void* operator new(size_t bytes) {
        void* const kept = kept_.Take();
        return kept ? kept : ::operator new(bytes);
    }
    [[gnu::always_inline]] static void* operator new(size_t bytes, const std::nothrow_t& nothrow) noexcept {
        void* const kept = kept_.Take();
        return kept ? kept : ::operator new(bytes, nothrow);
    }
    [[gnu::always_inline]] static void operator delete(void* memory) {
        if constexpr (kKeeps) memory = kept_.Keep(memory);
        if (memory) ::operator delete(memory);
    }

private:
    // Where addresses are checked, each object needs memory of its own.
#ifdef __SANITIZE_ADDRESS__
    static constexpr bool kKeeps = false;
#else
    static constexpr bool kKeeps = true;
#endif
    static inline constinit KeptBlocks kept_;
};
