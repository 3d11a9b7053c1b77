#include "driver/layers/threading/call_queue.h"

#include <exception>

void CallQueue::Start(uint32_t pageBytes) try {
    pageBytes_ = pageBytes;
    pages_ = std::make_unique_for_overwrite<Page[]>(kPages);
    thread_ = std::thread(&CallQueue::Work, this);
    BeginPage();
    limit_ = begin_;  // the first call says who writes
} catch (const std::exception&) {
    pages_ = nullptr;
}

void CallQueue::Stop() {
    if (!pages_) return;
    Drain();
    handedOver_.store(page_ | kLast, std::memory_order_release);
    handedOver_.notify_one();
    thread_.join();
    pages_ = nullptr;
    begin_ = end_ = limit_ = nullptr;
}

// --- the writer's side ---------------------------------------------------------------------------------------------

void CallQueue::BeginPage() {
    begin_ = end_ = pages_[PlaceOf(page_)].data();
    limit_ = begin_ + pageBytes_;
}

void* CallQueue::PlaceElsewhere(uint32_t bytes) {
    if (!pages_) return nullptr;
    // Another thread must not come between a call and what comes back from it.
    if (HasTurn() || bytes > kPageBytes)
        Drain();
    else if (begin_ != end_)
        HandOver();
    if (bytes > kPageBytes) return nullptr;
    NoteWriter();
    end_ = begin_ + bytes;  // of an empty page, whose limit may be lower
    return begin_;
}

void CallQueue::HandOver() {
    ends_[PlaceOf(page_)] = end_;
    page_ += kNext;
    handedOver_.store(page_, std::memory_order_release);
    handedOver_.notify_one();
    FinishBefore(page_ - (kPages - 1) * kNext);
    BeginPage();
}

void CallQueue::CarryOutRest() {
    CarryOut(begin_, end_);
    BeginPage();
}

void CallQueue::FinishBefore(uint32_t page) {
    for (;;) {
        const uint32_t done = done_.load(std::memory_order_acquire);
        if (static_cast<int32_t>(page - done) <= 0) return;
        if (!CarryOutPage(done)) done_.wait(done, std::memory_order_acquire);
    }
}

// --- on either side ------------------------------------------------------------------------------------------------

// False when another thread is at it.
bool CallQueue::CarryOutPage(uint32_t done) {
    if (done & kBusy || !done_.compare_exchange_strong(done, done | kBusy, std::memory_order_acquire)) return false;
    std::byte* from = pages_[PlaceOf(done)].data();
    CarryOut(from, ends_[PlaceOf(done)]);
    done_.store(done + kNext, std::memory_order_release);
    done_.notify_all();
    return true;
}

void CallQueue::CarryOut(std::byte*& from, std::byte* const& to) {
    while (from != to) {
        const auto& call = *reinterpret_cast<const QueuedCall*>(from);
        from += call.bytes;
        call.carryOut(device_, call);
    }
}

void CallQueue::Work() {
    for (;;) {
        const uint32_t handedOver = handedOver_.load(std::memory_order_acquire);
        const uint32_t done = done_.load(std::memory_order_acquire);
        if (done & kBusy)
            done_.wait(done, std::memory_order_acquire);
        else if (static_cast<int32_t>((handedOver & ~kLast) - done) > 0)
            CarryOutPage(done);
        else if (handedOver & kLast)
            return;
        else
            handedOver_.wait(handedOver, std::memory_order_acquire);
    }
}
