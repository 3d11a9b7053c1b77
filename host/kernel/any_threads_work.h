// What a driver can't do while it creates or destroys an object: use its context. Any number of threads may do that at
// once, and the context belongs to the one that draws.
#pragma once

#include <utility>

namespace host {

// Around such a call, unless it is one that only the thread that draws makes, as for primaries.
class AnyThreadsWork {
public:
    explicit AnyThreadsWork(bool isDrawersWork) : outer_(std::exchange(isGoingOn_, !isDrawersWork)) {}
    ~AnyThreadsWork() { isGoingOn_ = outer_; }
    AnyThreadsWork(const AnyThreadsWork&) = delete;

    static bool IsGoingOn() { return isGoingOn_; }

private:
    static inline thread_local bool isGoingOn_ = false;
    const bool outer_;
};

}  // namespace host
