#include "driver/layers/threading/faster_way.h"

#include <algorithm>
#include <utility>

namespace {

float MedianOf(auto costs) {
    std::ranges::sort(costs);
    return (costs[costs.size() / 2 - 1] + costs[costs.size() / 2]) / 2;
}

}  // namespace

bool FasterWay::Next(std::chrono::nanoseconds time, uint32_t bytes) {
    if (bytes == 0 || time.count() <= 0) return isOther_;
    const float cost = static_cast<float>(time.count()) / static_cast<float>(bytes);

    // The first frame of a way often takes as long as some others. On an overloaded machine any may take as long as many.
    constexpr float kMostSpent = 6;
    if (IsTrying()) spent_ += cost / toBeat_ - 1;
    if (spent_ > kMostSpent)
        EndTry(false);
    else if (!std::exchange(isFirst_, false)) {
        costs_[frames_++] = cost;
        bytes_ += bytes;
        if (frames_ == kFramesOfRound) EndRound();
    }
    return isOther_;
}

void FasterWay::EndRound() {
    const Round round{MedianOf(costs_), bytes_};
    frames_ = bytes_ = 0;
    if (IsTrying()) {
        const bool isFaster = round.cost < toBeat_;
        if (isFaster) known_ = round;
        return EndTry(isFaster);
    }
    if (Differ(round, known_)) pause_ = std::min(pause_, kShortestPause);
    if (++rounds_ >= pause_) BeginTry(round);
}

bool FasterWay::Differ(const Round& one, const Round& other) {
    constexpr float kMuch = 1.5f;
    const auto differ = [](float a, float b) { return a > b * kMuch || b > a * kMuch; };
    return differ(one.cost, other.cost) || differ(static_cast<float>(one.bytes), static_cast<float>(other.bytes));
}

// Frames that wait for the display or for another thread of the application take as long either way. These change nothing.
void FasterWay::BeginTry(const Round& round) {
    constexpr float kClearlyFaster = 0.97f;
    known_ = round;
    toBeat_ = round.cost * kClearlyFaster;
    TakeOtherWay();
}

// Frames may have become faster by themselves, as they do when an application begins: whatever wins is doubted at once.
void FasterWay::EndTry(bool isFaster) {
    pause_ = isFaster ? 1 : std::clamp(pause_ * 4, kShortestPause, kLongestPause);
    toBeat_ = spent_ = 0;
    rounds_ = 0;
    if (!isFaster) TakeOtherWay();
}

void FasterWay::TakeOtherWay() {
    isOther_ = !isOther_;
    isFirst_ = true;
    frames_ = bytes_ = 0;
}
