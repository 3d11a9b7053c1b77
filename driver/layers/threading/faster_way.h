// Finds out which of two ways of drawing is faster: the plain one, or another one that promises to be. No rule could
// know. All that this sees of frames is how long they took for what they drew.
#pragma once

#include <array>
#include <bit>
#include <chrono>
#include <cstdint>

class FasterWay {
public:
    // For the end of each frame, with the bytes of its commands. Returns whether the next one goes the other way.
    bool Next(std::chrono::nanoseconds time, uint32_t bytes);

private:
    // Frames are compared in rounds. An even number, since many applications do something in every other frame.
    static constexpr uint32_t kFramesOfRound = 8;

    // A way that proves right is doubted ever more rarely, but soon when frames are no longer what they were. Each size
    // of frames is remembered for itself: who looks around in a game sees them all again and again.
    static constexpr uint32_t kShortestPause = 7, kLongestPause = 112;  // rounds
    struct Doubt {
        float cost = 0;  // the median time for a byte, when the way was last doubted
        uint32_t round = 0;
        uint32_t pause = kShortestPause;
    };
    static constexpr uint32_t kSizes = 33;  // by the bits that the number of bytes has
    Doubt& DoubtOf(bool isOther, uint32_t bytes) { return doubts_[isOther][std::bit_width(bytes)]; }

    bool IsTrying() const { return toBeat_ != 0; }
    bool IsBeaten() const;
    void BeginTry(float cost, uint32_t bytes);
    void EndTry(bool isFaster);
    void TakeOtherWay();
    void EndRound();

    bool isOther_ = false;
    bool isFirst_ = false;  // frame of its way, which finds nothing where it needs it
    uint32_t frames_ = 0;   // of this round
    uint32_t bytes_ = 0;
    std::array<float, kFramesOfRound> costs_;

    uint32_t rounds_ = 0;
    std::array<std::array<Doubt, kSizes>, 2> doubts_;

    // While a way is tried:
    float toBeat_ = 0;  // what a byte may take at most
    float spent_ = 0;   // on it, in frames
    uint32_t triedBytes_ = 0;
};
