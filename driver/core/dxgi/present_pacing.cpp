/*
 * Slows presents down while the picture stands still. Watch runs before the submission: it decides
 * from the state whether a comparison is worth its GPU time, and leaves the answer in hasMoved_.
 * Sleep ends the same present, takes that answer and turns a row of still pictures into longer
 * sleeps. The state changes with counts of presents and with what the kernel driver answers from
 * time to time.
 */
#include "driver/core/dxgi/present_pacing.h"

#include "driver/core/cmdbuf/predication_off.h"
#include "driver/core/dxgi/present_steps.h"
#include "driver/core/passes/internal_pass.h"
#include "driver/core/resources/resource.h"
#include "kernel_driver/escapes.h"

#include <algorithm>
#include <utility>

namespace CORE {
namespace {

using namespace std::chrono_literals;

constexpr auto kFirstDelay = 1ms;
constexpr auto kQuestionInterval = 1s;

constexpr uint32_t kMovingPictures = 7;  // in a row, until watching pauses
constexpr uint32_t kPausedPresents = 28;
constexpr uint32_t kMostUnwatched = 299;  // then one may look whether watching is cheaper by now

constexpr uint32_t kStillPicturesPerLevel = 3;
constexpr uint32_t kHighestLevel = 3;
constexpr auto kWantedInterval = 50ms;  // from one present of a still picture to the next
constexpr auto kLongestSleep = 13ms;

std::chrono::milliseconds WholeMilliseconds(std::chrono::nanoseconds time) {
    return std::chrono::floor<std::chrono::milliseconds>(time);
}

}  // namespace

// --- when to watch ---------------------------------------------------------------------------------------------------

void PresentPacing::Watch(Device& device, Resource& source, uint32_t subresource) {
    // Each early return below thus leaves Sleep without an answer, and it does nothing.
    hasMoved_.reset();
    const uint32_t width = source.desc.mip0.TexelWidth, height = source.desc.mip0.TexelHeight;
    if (!source.desc.isPrimary || state_ == State::Off) return;
    // The size starts at 0, so the first primary surface comes through here as well.
    if (width != width_ || height != height_) return Begin(device, width, height);
    // Whole milliseconds are compared: 1.9 ms count as 1, so watching starts at 2 ms. NotWanted
    // returns before the kernel driver is asked again, and so lasts until the size changes.
    if (state_ == State::NotWanted || WholeMilliseconds(Clock::now() - begun_) <= kFirstDelay) return;

    if (!lastQuestion_ || Clock::now() - *lastQuestion_ >= kQuestionInterval) AskKernelDriver(device);
    if (!GoOnWatching()) {
        ++presentsUnwatched_;
        level_ = stillPictures_ = 0;
        return;
    }
    presentsUnwatched_ = 0;
    const ScopedPredicationOff predicationOff(device);
    hasMoved_ = activity_.Compare(device, PictureOf(device, source, ShownPart(source, subresource)));
}

// Once there was no memory for its surfaces, there is no pacing any more.
void PresentPacing::Begin(Device& device, uint32_t width, uint32_t height) {
    *this = {};
    width_ = width;
    height_ = height;
    begun_ = lastPresent_ = Clock::now();
    state_ = State::Off;
    if (Succeeded(activity_.Open(device, width, height)))
        state_ = State::Watching;
    else
        activity_ = {};
}

void PresentPacing::AskKernelDriver(Device& device) {
    lastQuestion_ = Clock::now();
    PresentPacingEscape question;
    if (Failed(SendEscape(device, 0, &question, sizeof question))) {
        state_ = State::Unanswered;
        return;
    }
    if (state_ == State::Unanswered) state_ = State::Watching;
    // Two limits keep the state from flickering: at a cost of 2000 microseconds, watching stops
    // for frames of up to 4000 and resumes from 6000. The cost isn't measured anew while nothing
    // is watched, so a count above 299 unwatched presents allows another try.
    const uint64_t cost = activity_.Microseconds(), frame = question.frameMicroseconds;
    if (!question.allowed)
        state_ = State::NotWanted;
    else if (state_ == State::Watching && cost != 0 && frame <= 2 * cost)
        state_ = State::TooExpensive;
    else if (state_ == State::TooExpensive && (3 * cost <= frame || presentsUnwatched_ > kMostUnwatched))
        state_ = State::Watching;
}

bool PresentPacing::GoOnWatching() {
    // Counts only while watching, and Sleep resets it at a still picture. Once paused, 28 presents
    // go by unwatched before the next is compared.
    if (state_ == State::Watching && ++watchedSinceStill_ >= kMovingPictures) {
        state_ = State::Moving;
        presentsUnwatched_ = 0;
    } else if (state_ == State::Moving && presentsUnwatched_ >= kPausedPresents) {
        state_ = State::Watching;
        watchedSinceStill_ = 0;
    }
    return state_ == State::Watching;
}

// --- when to sleep ---------------------------------------------------------------------------------------------------

void PresentPacing::Sleep() {
    const std::optional<bool> hasMoved = std::exchange(hasMoved_, std::nullopt);
    if (!hasMoved) return;
    if (*hasMoved) {
        level_ = stillPictures_ = 0;
    } else {
        watchedSinceStill_ = 0;
        // Level 1 comes after three still pictures, level 3 after nine.
        if (++stillPictures_ == kStillPicturesPerLevel) {
            stillPictures_ = 0;
            level_ = std::min(level_ + 1, kHighestLevel);
        }
    }
    // At level 3 and 20 ms after the last present, 30 ms are left, slept as 13, 13 and 4. The
    // clock is read again each time, so a sleep that took too long shortens the next.
    for (uint32_t slept = 0; slept < level_; ++slept) {
        const auto left = kWantedInterval - WholeMilliseconds(Clock::now() - lastPresent_);
        if (left <= 0ms) break;
        platform::SleepFor(std::min<std::chrono::milliseconds>(left, kLongestSleep));
    }
    lastPresent_ = Clock::now();
}

}  // namespace CORE
