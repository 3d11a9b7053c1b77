/*
 * Holds requests between the record that makes them and the creation that uses them, matched by
 * thread and target. Put and Take change the list under the mutex and then store its size in
 * count_, which lets Any answer without the lock.
 */
#include "driver/core/extensions/pending_requests.h"

#include <algorithm>

namespace CORE {
namespace {

// The system gives a thread's own number to another one after its end.
uint32_t ThisThread() {
    static std::atomic<uint32_t> last = 0;
    thread_local const uint32_t number = ++last;
    return number;
}

}  // namespace

void PendingRequests::Put(RequestTag tag, const Request& request) {
    const std::scoped_lock lock(mutex_);
    const uint32_t thread = ThisThread();
    std::erase_if(entries_, [&](const Entry& entry) { return entry.thread == thread && entry.tag == tag; });
    // Nothing and Device come before AnyObject in the enumeration, so such requests only clear the
    // old entry and don't wait.
    if (request.target >= RequestTarget::AnyObject) entries_.push_back({thread, tag, request});
    count_ = entries_.size();
}

std::optional<Request> PendingRequests::Take(RequestTarget target) {
    const std::scoped_lock lock(mutex_);
    const auto entry = std::ranges::find_if(entries_, [&, thread = ThisThread()](const Entry& each) {
        return each.thread == thread && each.request.target == target;
    });
    if (entry == entries_.end()) return {};
    const Request request = entry->request;
    entries_.erase(entry);
    count_ = entries_.size();
    return request;
}

bool PendingRequests::HasAnyOfThisThread() {
    if (!Any()) return false;
    const std::scoped_lock lock(mutex_);
    return std::ranges::count(entries_, ThisThread(), &Entry::thread) != 0;
}

}  // namespace CORE
