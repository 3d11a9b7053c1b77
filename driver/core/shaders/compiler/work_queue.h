// The jobs that wait for a thread, the most urgent first, and those of the same urgency as they came. Whoever uses it
// holds the scheduler's lock.
#pragma once

#include "driver/core/family.h"

#include <algorithm>
#include <deque>

namespace CORE {

class CompileJob;

class WorkQueue {
public:
    // Before everything that waits already.
    static constexpr uint32_t kFront = UINT32_MAX;

    // Either every priority counts, or only whether it is above 1.
    enum class Order { ByPriority, TwoClasses };

    explicit WorkQueue(Order order) : order_(order) {}

    void Push(CompileJob& job, uint32_t priority) {
        const uint32_t urgency = order_ == Order::ByPriority ? priority : priority > 1;
        auto place = items_.end();
        if (priority == kFront) place = items_.begin();
        while (place != items_.begin() && std::prev(place)->urgency < urgency) --place;
        items_.insert(place, {urgency, &job});
    }

    // Null when there is none.
    CompileJob* Pop() {
        if (items_.empty()) return nullptr;
        CompileJob* const job = items_.front().job;
        items_.pop_front();
        return job;
    }

    // False when it isn't here.
    bool Remove(const CompileJob& job) {
        const auto found = std::ranges::find(items_, &job, &Item::job);
        if (found == items_.end()) return false;
        items_.erase(found);
        return true;
    }

    size_t Size() const { return items_.size(); }

private:
    struct Item {
        uint32_t urgency;
        CompileJob* job;
    };

    Order order_;
    std::deque<Item> items_;
};

}  // namespace CORE
