// What all devices share begins with the first user and ends with the last.
#pragma once

#include <cstdint>
#include <mutex>

namespace postfx {

class UserCount {
public:
    std::unique_lock<std::mutex> Lock() { return std::unique_lock(mutex_); }

    // Says whether there is one more. What has begun for nobody ends at once.
    bool Join(const auto& begin, const auto& join, const auto& end) {
        const auto lock = Lock();
        if (users_ == 0 && !Succeeds(begin)) return false;
        const bool hasJoined = Succeeds(join);
        if (hasJoined)
            ++users_;
        else if (users_ == 0)
            end();
        return hasJoined;
    }

    void Leave(const auto& end) {
        const auto lock = Lock();
        if (--users_ == 0) end();
    }

private:
    // The makers' libraries may throw anything.
    static bool Succeeds(const auto& step) {
        try {
            return step();
        } catch (...) {
            return false;
        }
    }

    std::mutex mutex_;
    uint32_t users_ = 0;
};

}  // namespace postfx
