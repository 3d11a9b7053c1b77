// Pictures that hardly change are presented less often.
#pragma once

#include "driver/core/dxgi/frame_activity.h"
#include "platform/clock.h"

namespace CORE {

struct Resource;

// Watches what is presented. After some still pictures each present sleeps for a while, longer and longer; the first
// picture that moves ends that. Watching costs the GPU time, so that it pauses while pictures move, and while the
// kernel driver has better use for that time.
class PresentPacing {
public:
    // For each source that is ready to be shown, before its batch is submitted.
    void Watch(Device& device, Resource& source, uint32_t subresource);

    // For the end of the same present.
    void Sleep();

private:
    using Clock = platform::SteadyClock;
    enum class State : uint8_t { Watching, Moving, TooExpensive, Unanswered, NotWanted, Off };

    void Begin(Device& device, uint32_t width, uint32_t height);
    void AskKernelDriver(Device& device);
    bool GoOnWatching();

    FrameActivity activity_;
    uint32_t width_ = 0, height_ = 0;  // of the pictures that it compares
    State state_ = State::Watching;
    std::optional<bool> hasMoved_;  // of the present that is under way

    uint32_t watchedSinceStill_ = 0;
    uint32_t presentsUnwatched_ = 0;
    uint32_t stillPictures_ = 0;  // since the last change of the level
    uint32_t level_ = 0;          // how often a present may sleep

    Clock::time_point begun_;
    Clock::time_point lastPresent_;
    std::optional<Clock::time_point> lastQuestion_;
};

}  // namespace CORE
