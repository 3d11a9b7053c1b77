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
        if (IsTrying() && IsBeaten())
            EndTry(false);
        else if (frames_ == kFramesOfRound)
            EndRound();
    }
    return isOther_;
}

// Whatever the other frames of the round will take.
bool FasterWay::IsBeaten() const {
    const auto isSlow = [&](float cost) { return cost >= toBeat_; };
    return std::count_if(costs_.begin(), costs_.begin() + frames_, isSlow) > ptrdiff_t{kFramesOfRound / 2};
}

void FasterWay::EndRound() {
    const float cost = MedianOf(costs_);
    const uint32_t bytes = std::exchange(bytes_, 0);
    frames_ = 0;
    ++rounds_;
    if (IsTrying()) return EndTry(cost < toBeat_);
    Doubt& doubt = DoubtOf(isOther_, bytes);
    constexpr float kMuch = 1.5f;
    if (cost > doubt.cost * kMuch || doubt.cost > cost * kMuch) doubt.pause = std::min(doubt.pause, kShortestPause);
    if (rounds_ - doubt.round >= doubt.pause) BeginTry(cost, bytes);
}

// Frames that wait for the display or for another thread of the application take as long either way. These change nothing.
void FasterWay::BeginTry(float cost, uint32_t bytes) {
    constexpr float kClearlyFaster = 0.97f;
    DoubtOf(isOther_, bytes).cost = cost;
    toBeat_ = cost * kClearlyFaster;
    triedBytes_ = bytes;
    TakeOtherWay();
}

// Frames may have become faster by themselves, as they do when an application begins: whatever wins is doubted at once,
// and so is what has lost, should frames of this size go that way again.
void FasterWay::EndTry(bool isFaster) {
    Doubt& ofFormer = DoubtOf(!isOther_, triedBytes_);
    if (isFaster) {
        DoubtOf(isOther_, triedBytes_) = {.round = rounds_, .pause = 1};
        ofFormer = {};
    } else {
        ofFormer.round = rounds_;
        ofFormer.pause = std::clamp(ofFormer.pause * 4, kShortestPause, kLongestPause);
        TakeOtherWay();
    }
    toBeat_ = spent_ = 0;
}

void FasterWay::TakeOtherWay() {
    isOther_ = !isOther_;
    isFirst_ = true;
    frames_ = bytes_ = 0;
}
