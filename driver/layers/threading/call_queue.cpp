#include "driver/layers/threading/call_queue.h"

#include "driver/common/copy.h"
#include "driver/layers/base/queue_thread.h"
#include "platform/clock.h"

#include <algorithm>
#include <exception>
#include <utility>

namespace {

// So far ahead of the writer, his CPU fetches memory that the thread has read: it has to be the only one that has it.
constexpr uint32_t kFetchedBytes = 1 << 10;
void FetchForWriting(std::byte* from) {
    constexpr uint32_t kLineBytes = 64;
    for (uint32_t i = 0; i < kFetchedBytes; i += kLineBytes) asm volatile("prefetchw %0" : : "m"(from[i]));
}

// How often a thread looks for the other one's work before it sleeps: to be woken takes longer than some pages do. The
// driver's own is more patient after a frame, whose successor may begin at once.
constexpr uint32_t kLooksForCalls = 1000, kLooksForFrame = 4000, kLooksForResults = 10'000;

// Between two looks. The other thread may be waiting for this one's CPU. Returns whether that was away for long: then
// all CPUs are busy, and each further look may take as long.
bool Pause(uint32_t looks) {
    constexpr uint32_t kLooksToYield = 64;
    constexpr std::chrono::microseconds kLong{500};
    if (looks % kLooksToYield != 0) {
        __builtin_ia32_pause();
        return false;
    }
    const auto before = platform::SteadyClock::now();
    std::this_thread::yield();
    return platform::SteadyClock::now() - before > kLong;
}

}  // namespace

bool CallQueue::Start(uint32_t pageBytes) try {
    pageBytes_ = pageBytes;
    pages_ = std::make_unique_for_overwrite<Page[]>(kPages);
    thread_ = std::thread(&CallQueue::Work, this);
    BeginPage();
    return true;
} catch (const std::exception&) {
    pages_ = nullptr;
    return false;
}

void CallQueue::Stop() {
    if (!pages_) return;
    Drain();
    wakes_.fetch_or(kLast, std::memory_order_relaxed);
    wakes_.notify_one();
    thread_.join();
    pages_ = nullptr;
    isOpen_ = false;
    begin_ = end_ = limit_ = pageEnd_ = nullptr;
}

// --- the writer's side ---------------------------------------------------------------------------------------------

void CallQueue::BeginPage() {
    begin_ = end_ = limit_ = pages_[PlaceOf(page_)].data();
    pageEnd_ = begin_ + pageBytes_;
}

void* CallQueue::PlaceElsewhere(uint32_t bytes) {
    if (!isOpen_) return nullptr;
    NoteWriter();
    if (static_cast<ptrdiff_t>(bytes) > pageEnd_ - end_) {
        // Another thread must not come between a call and what comes back from it.
        if (HasTurn() || isCrowded_ || bytes > kPageBytes)
            Drain();
        else if (begin_ != end_)
            HandOver();
        if (bytes > kPageBytes) return nullptr;
    }
    std::byte* const place = std::exchange(end_, end_ + bytes);  // of an empty page, which may end before
    limit_ = std::min(end_ + kFetchedBytes, pageEnd_);
    FetchForWriting(limit_ < pageEnd_ ? limit_ : pages_[PlaceOf(page_ + kNext)].data());
    return place;
}

void CallQueue::HandOver() {
    ends_[PlaceOf(page_)] = end_;
    page_ += kNext;
    FinishCopies();  // to memory that the application has mapped
    // Release: whoever sees the page sees its calls, and all that was written before them.
    handedOver_.store(page_, std::memory_order_release);
    if (page_ / kNext % kPagesToWake == 0) {
        WakeThread();
        FinishBefore(page_ - (kPages - 1 - kPagesToWake) * kNext);
    }
    BeginPage();
}

// It may just have stopped to look for pages. Then it is woken for the next ones, or the writer carries them out when
// he has to wait for them.
void CallQueue::WakeThread() {
    const uint32_t done = done_.load(std::memory_order_relaxed);
    if (done & kBusy || done == page_) return;
    wakes_.fetch_add(kNext, std::memory_order_relaxed);
    wakes_.notify_one();
}

void CallQueue::CarryOutRest() {
    CarryOut(begin_, end_);
    BeginPage();
}

void CallQueue::FinishBefore(uint32_t page) {
    for (uint32_t looks = 0;; ++looks) {
        // Acquire: all that was done for these pages has happened.
        const uint32_t done = done_.load(std::memory_order_acquire);
        if (static_cast<int32_t>(page - (done & ~kBusy)) <= 0) break;
        if (Claim(done))
            GiveBack(CarryOutPages(done));
        else if (looks < kLooksForResults && !isCrowded_)
            isCrowded_ = Pause(looks);
        else
            done_.wait(done, std::memory_order_relaxed);
    }
    finished_ = page;
}

void CallQueue::EndFrame() {
    Drain();
    isCrowded_ = false;
    handedOver_.store(page_ | kFrameEnds, std::memory_order_relaxed);  // no page is new
}

// --- on either side ------------------------------------------------------------------------------------------------

// False when another thread is at it. Acquire: all that it has done for the pages before has happened.
bool CallQueue::Claim(uint32_t done) {
    return !(done & kBusy) && done_.compare_exchange_strong(done, done | kBusy, std::memory_order_acquire);
}

// No plain store: whoever begins to wait sees it, or is seen by the next line.
void CallQueue::GiveBack(uint32_t done) {
    done_.exchange(done, std::memory_order_release);
    done_.notify_all();
}

// The writer's own places move meanwhile, where a call of his brings back others.
[[gnu::always_inline]] inline void CallQueue::CarryOut(std::byte*& from, std::byte* const& to) {
    while (from != to) {
        const auto& call = *reinterpret_cast<const QueuedCall*>(from);
        from += call.bytes;
        call.carryOut(device_, call);
    }
}

// For whoever has claimed them, from this one on. Returns the first that isn't there yet.
uint32_t CallQueue::CarryOutPages(uint32_t done) {
    for (uint32_t end; (end = handedOver_.load(std::memory_order_acquire) & ~kFrameEnds) != done;) {
        std::byte* from = pages_[PlaceOf(done)].data();
        std::byte* const to = ends_[PlaceOf(done)];
        CarryOut(from, to);
        done += kNext;
        FinishCopies();  // another thread may submit them
        done_.store(done | kBusy, std::memory_order_release);
        const bool hasRoom = done / kNext % (kPages / 2) == 0;
        if (done == end || hasRoom) done_.notify_all();
    }
    return done;
}

// --- the thread ----------------------------------------------------------------------------------------------------

void CallQueue::Work() {
    isQueueThread = true;
    for (uint32_t wakes = 0; !(wakes & kLast); wakes = wakes_.load(std::memory_order_relaxed)) {
        if (uint32_t done = done_.load(std::memory_order_relaxed); Claim(done)) GiveBack(CarryOutAsTheyCome(done));
        wakes_.wait(wakes, std::memory_order_relaxed);
    }
}

uint32_t CallQueue::CarryOutAsTheyCome(uint32_t done) {
    for (uint32_t looks = 0;;) {
        const uint32_t before = std::exchange(done, CarryOutPages(done));
        if (done != before) looks = 0;
        const bool frameEnds = handedOver_.load(std::memory_order_relaxed) & kFrameEnds;
        if (looks >= (frameEnds ? kLooksForFrame : kLooksForCalls) || Pause(++looks)) return done;
    }
}
