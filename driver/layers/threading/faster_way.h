// Finds out which of two ways of drawing is faster: the plain one, or another one that promises to be. No rule could
// know. All that this sees of frames is how long they took for what they drew.
#pragma once

#include <array>
#include <chrono>
#include <cstdint>

class FasterWay {
public:
    // For the end of each frame, with the bytes of its commands. Returns whether the next one goes the other way.
    bool Next(std::chrono::nanoseconds time, uint32_t bytes);

private:
    // Frames are compared in rounds. An even number, since many applications do something in every other frame.
    static constexpr uint32_t kFramesOfRound = 8;
    struct Round {
        float cost = 0;  // the median time for a byte
        uint32_t bytes = 0;
    };

    // A way that proves right is doubted ever more rarely, but soon when frames are no longer what they were.
    static constexpr uint32_t kShortestPause = 7, kLongestPause = 112;  // rounds

    bool IsTrying() const { return toBeat_ != 0; }
    void BeginTry(const Round& round);
    void EndTry(bool isFaster);
    void TakeOtherWay();
    void EndRound();
    static bool Differ(const Round& one, const Round& other);

    bool isOther_ = false;
    bool isFirst_ = false;  // frame of its way, which finds nothing where it needs it
    uint32_t frames_ = 0;   // of this round
    uint32_t bytes_ = 0;
    std::array<float, kFramesOfRound> costs_;

    Round known_;          // when the way was last doubted
    uint32_t rounds_ = 0;  // since then
    uint32_t pause_ = kShortestPause;

    // While a way is tried:
    float toBeat_ = 0;  // what a byte may take at most
    float spent_ = 0;   // on it, in frames
};
