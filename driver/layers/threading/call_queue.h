// Calls on their way to the driver's own thread. They are handed over a page at a time, and the thread is woken for
// many of them: no single call wakes it, and few calls never change threads. Whoever begins to carry calls out goes on
// to the last one, since all that a core works with follows him to his CPU.
//
// One thread at a time writes to the queue, the one that draws.
#pragma once

#include "driver/core/core_interface.h"

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <thread>
#include <utility>

struct ThreadingDevice;

// Begins a call in the queue; what it needs lies behind.
struct QueuedCall {
    void (*carryOut)(ThreadingDevice& device, const QueuedCall& call);
    uint32_t bytes;
};

class CallQueue final : public QueuedCalls {
public:
    explicit CallQueue(ThreadingDevice& device) : device_(device) {}
    ~CallQueue() { Stop(); }
    CallQueue(const CallQueue&) = delete;

    // Pages end after so many bytes. False without memory or a thread: then all calls pass.
    bool Start(uint32_t pageBytes = kPageBytes);
    // Carries out what is left.
    void Stop();

    // Whether a call fits where the last one ends.
    bool HasRoom(uint32_t bytes) const { return static_cast<ptrdiff_t>(bytes) <= limit_ - end_; }
    void* Take(uint32_t bytes) {
        NoteWriter();
        return std::exchange(end_, end_ + bytes);
    }

    // Room for a call. Null when there is none: then nothing is queued any more, and the caller makes the call himself.
    void* Place(uint32_t bytes) { return HasRoom(bytes) ? Take(bytes) : PlaceElsewhere(bytes); }

    // For a call that isn't queued: while this lives, nothing is queued or on its way but what comes back from that
    // call, and the same thread carries that out.
    class Turn {
    public:
        explicit Turn(CallQueue& queue) : queue_(queue) {
            queue_.Drain();
            ++queue_.turns_;
        }
        ~Turn() { --queue_.turns_; }
        Turn(const Turn&) = delete;

    private:
        CallQueue& queue_;
    };
    bool HasTurn() const { return turns_ != 0 || !IsOpen(); }

    // While it is closed, as at first, nothing is queued, and calls pass.
    bool IsOpen() const { return isOpen_; }
    void SetOpen(bool isOpen) { isOpen_ = isOpen; }

    // A page begins anew once all of its calls are carried out.
    bool AreCarriedOut() const override {
        const uint32_t page = __atomic_load_n(&page_, __ATOMIC_ACQUIRE);
        return (done_.load(std::memory_order_acquire) & ~kBusy) == page &&
               __atomic_load_n(&end_, __ATOMIC_ACQUIRE) == pages_[PlaceOf(page)].data();
    }

    // Carries out what is left, and lets the thread look out for the next frame.
    void EndFrame();

    // Whether this thread has made the last call that was queued, or that waited for an empty queue.
    bool IsWritersThread() const { return writer_.load(std::memory_order_relaxed) == ThisThread(); }

    static constexpr uint32_t kPageBytes = 8 << 10;

private:
    // A frame's calls fit: whoever makes them rarely waits for room.
    static constexpr uint32_t kPages = 128;
    using Page = std::array<std::byte, kPageBytes>;

    // To wake the thread takes as long as to carry out some pages.
    static constexpr uint32_t kPagesToWake = 8;

    // Pages and wakes are counted by twos. The lowest bit says that somebody carries pages out, that a frame ends with
    // them, or that the thread is woken for the last time.
    static constexpr uint32_t kNext = 2, kBusy = 1, kFrameEnds = 1, kLast = 1;
    static uint32_t PlaceOf(uint32_t page) { return page / kNext % kPages; }

    // An application may hand its context from thread to thread, so that every call notes its own. Their ids would
    // take a call each time.
    static const void* ThisThread() { return __builtin_thread_pointer(); }
    void NoteWriter() { writer_.store(ThisThread(), std::memory_order_relaxed); }

    void* PlaceElsewhere(uint32_t bytes);
    void Drain() {
        if (finished_ != page_) [[unlikely]]
            FinishBefore(page_);
        if (begin_ != end_) CarryOutRest();
        NoteWriter();
    }
    void CarryOutRest();
    void BeginPage();
    void HandOver();
    void WakeThread();
    void FinishBefore(uint32_t page);
    bool Claim(uint32_t done);
    void GiveBack(uint32_t done);
    uint32_t CarryOutPages(uint32_t done);
    uint32_t CarryOutAsTheyCome(uint32_t done);
    void CarryOut(std::byte*& from, std::byte* const& to);
    void Work();

    ThreadingDevice& device_;
    std::unique_ptr<Page[]> pages_;
    std::array<std::byte*, kPages> ends_;
    uint32_t pageBytes_ = kPageBytes;
    bool isOpen_ = false;
    std::thread thread_;

    // The writer's: the page that it fills, and what of that is still to be carried out.
    alignas(64) uint32_t page_ = 0;
    uint32_t finished_ = 0;  // pages before this one were seen to be done
    std::byte* begin_ = nullptr;
    std::byte* end_ = nullptr;
    std::byte* limit_ = nullptr;  // where more memory is to be fetched
    std::byte* pageEnd_ = nullptr;
    uint32_t turns_ = 0;
    bool isCrowded_ = false;  // all CPUs are busy: he carries out the rest of the frame himself
    std::atomic<const void*> writer_ = nullptr;

    alignas(64) std::atomic<uint32_t> handedOver_ = 0;
    alignas(64) std::atomic<uint32_t> done_ = 0;
    alignas(64) std::atomic<uint32_t> wakes_ = 0;
};
