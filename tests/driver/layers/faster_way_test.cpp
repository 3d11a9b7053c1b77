// Which way of drawing is faster is found out from the frames alone. Here they say how long they take in each.
#include "driver/layers/threading/faster_way.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <random>

namespace {

struct PlayedFrame {
    uint32_t bytes;
    double plain, other;  // microseconds
};
constexpr PlayedFrame kGains{400'000, 700, 500}, kLoses{400'000, 700, 1500}, kSmall{20'000, 35, 40};
constexpr PlayedFrame kEven{400'000, 1000, 900}, kOdd{400'000, 700, 630};
constexpr PlayedFrame kWaitsForDisplay{400'000, 16'000, 16'000}, kOnOverloadedMachine{400'000, 700, 20'000};
constexpr PlayedFrame kWithPause{400'000, 20'700, 20'500};

// Who looks around in a game sees ten times as much within a second, and as little again in the next.
PlayedFrame LookAround(int frame, double otherForByte) {
    const double bytes = 100'000 * std::pow(10, 0.5 - 0.5 * std::cos(frame / 20.0));
    return {static_cast<uint32_t>(bytes), 100 + bytes * 0.002, 100 + bytes * 0.002 * otherForByte};
}

TEST(FasterWays, AreFoundOut) {
    const struct {
        const char* what;
        PlayedFrame (*at)(int frame);
        bool endsWithOther;
        double most;  // time for all frames, as a multiple of what the faster way takes for each
    } kCases[] = {
        {"gains", [](int) { return kGains; }, true, 1.02},
        {"loses", [](int) { return kLoses; }, false, 1.02},
        {"loses, but all are slow at first",
         [](int frame) {
             const double slower = std::max(1.0, 20 - frame / 5.0);
             return PlayedFrame{kLoses.bytes, kLoses.plain * slower, kLoses.other * slower};
         },
         false, 1.03},
        {"every other frame is larger", [](int frame) { return frame % 2 ? kOdd : kEven; }, true, 1.02},
        {"waits for the display", [](int) { return kWaitsForDisplay; }, false, 1.01},
        {"gains where the display lets it", [](int frame) { return frame / 1000 % 2 ? kWaitsForDisplay : kGains; },
         true, 1.01},
        {"a change of scene", [](int frame) { return frame < 4000 ? kSmall : kGains; }, true, 1.04},
        {"an overloaded machine", [](int) { return kOnOverloadedMachine; }, false, 1.05},
        {"loses, and frames change their size", [](int frame) { return LookAround(frame, 1.2); }, false, 1.02},
        {"gains, and frames change their size", [](int frame) { return LookAround(frame, 0.7); }, true, 1.04},
        {"pauses", [](int frame) { return frame % 50 ? kGains : kWithPause; }, true, 1.02},
    };
    for (const auto& [what, at, endsWithOther, most] : kCases) {
        SCOPED_TRACE(what);
        std::mt19937 random;
        std::uniform_real_distribution<> noise(0.95, 1.05);
        FasterWay way;
        bool isOther = false, wasOther = false;
        double taken = 0, least = 0;
        for (int frame = 0; frame < 5000; ++frame) {
            const PlayedFrame played = at(frame);
            const double change = isOther != wasOther ? 1000 : 0;  // nothing is where this way needs it
            const double time = (isOther ? played.other : played.plain) * noise(random) + change;
            taken += time;
            least += std::min(played.plain, played.other);
            wasOther = isOther;
            isOther = way.Next(std::chrono::nanoseconds(static_cast<int64_t>(time * 1000)), played.bytes);
        }
        EXPECT_EQ(isOther, endsWithOther);
        EXPECT_LT(taken / least, most);
    }
}

}  // namespace
