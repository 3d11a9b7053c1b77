// What a driver can't do while it creates or destroys an object: use its context. Any number of threads may do that at
// once, and the context belongs to the one that draws.
#pragma once

#include <utility>

namespace host {

// Around such a call. Primaries belong to the thread that draws.
class AnyThreadsWork {
public:
    explicit AnyThreadsWork(bool isPrimary) : outer_(std::exchange(isGoingOn_, !isPrimary)) {}
    ~AnyThreadsWork() { isGoingOn_ = outer_; }
    AnyThreadsWork(const AnyThreadsWork&) = delete;

    static bool IsGoingOn() { return isGoingOn_; }

private:
    static inline thread_local bool isGoingOn_ = false;
    const bool outer_;
};

}  // namespace host
