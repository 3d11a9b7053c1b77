#include "driver/profiler/queues/thread_limiter.h"

#include <gmock/gmock.h>

#include <vector>

namespace {

using namespace Profiler;

constexpr ThreadLimitRules kRules{.levels = 4, .warmupFrames = 3, .windowFrames = 10, .shortestDelayMs = 1};

// What one queue does first, what the other does beside it, and what waits for the other one.
Timeline AsyncWaitsForMain(uint64_t mainEnd, uint64_t asyncEnd) {
    const uint64_t next = std::max(mainEnd, asyncEnd) + 1;
    return {.main = {{.signals = {{1, 5}}, .begin = 0, .end = mainEnd}},
            .async = {{.begin = 1, .end = asyncEnd}, {.waits = {{1, 4}}, .begin = next, .end = next + 10}}};
}
Timeline MainWaitsForAsync(uint64_t mainEnd, uint64_t asyncEnd, bool isFrameEnd = false) {
    const uint64_t next = std::max(mainEnd, asyncEnd) + 1;
    Submission waiting{.waits = {{1, 5}}, .begin = next, .end = next + 10};
    if (isFrameEnd) waiting = {.waits = {{1, 5}}, .isFrameEnd = true};
    return {.main = {{.begin = 0, .end = mainEnd}, waiting},
            .async = {{.signals = {{1, 5}}, .begin = 1, .end = asyncEnd}}};
}

TEST(ThreadLimits, DelaysAreThoseOfWorkThatWaitedForTheSlowerQueue) {
    Timeline unrelated = MainWaitsForAsync(100, 500);
    unrelated.main[1].waits = {{1, 6}};  // a later value
    Timeline apart = MainWaitsForAsync(100, 500);
    apart.async[0].begin = 100;
    const struct {
        const char* what;
        Timeline timeline;
        Delays delays;
    } kCases[] = {
        {"behind its own queue", AsyncWaitsForMain(100, 500), {401, 0}},
        {"behind main work", AsyncWaitsForMain(500, 100), {0, 401}},
        {"main work behind asynchronous work", MainWaitsForAsync(100, 500), {401, 0}},
        {"behind its own", MainWaitsForAsync(500, 100), {0, 401}},
        {"the end of a frame", MainWaitsForAsync(100, 500, true), {400, 0}},
        {"it waits for something else", unrelated, {}},
        {"one after the other", apart, {}},
    };
    for (const auto& [what, timeline, delays] : kCases) EXPECT_EQ(DelaysIn(timeline, kRules, 1), delays) << what;
}

TEST(ThreadLimits, TheLevelGoesOneStepWhereADelayIsLongAndClear) {
    const struct {
        int32_t level;
        Delays delays;
        int32_t next;
    } kCases[] = {
        {1, {10, 2}, 2},
        {3, {10, 2}, 3},
        {1, {2, 10}, 0},
        {0, {2, 10}, 0},
        {1, {10, 10}, 1},
        {1, {1, 0}, 1},
        {ThreadLimitRules::kNoLevel, {2, 10}, 0},
    };
    for (const auto& [level, delays, next] : kCases) EXPECT_EQ(NextLevel(level, delays, kRules, 1), next);

    // Of two equal parts that ran side by side, the main one takes three quarters longer with 0.3 of the GPU than 0.5.
    ThreadLimitRules rules = kRules;
    rules.weights = {0.1f, 0.5f, 0.7f, 1};
    const Timeline timeline = MainWaitsForAsync(100, 500);
    EXPECT_TRUE(PaysOff(timeline, 1, 2, rules, 1)) << "100 x 5 / 3 or 500 x 5 / 7, and 10, of 511";
    EXPECT_FALSE(PaysOff(timeline, 1, 0, rules, 1));
    EXPECT_FALSE(PaysOff(timeline, 2, 3, rules, 1)) << "nothing would be left for the main queue";
}

// Every submission takes so many ticks, and those of a queue follow one another.
class PlayedQueues final : public AsyncQueues {
public:
    enum : uint32_t { kMain = 1, kAsync = 2 };

    uint32_t BeginOf(uint32_t queue) override { return queue * 2; }
    uint32_t EndOf(uint32_t queue) override { return queue * 2 + 1; }
    void IssueAt(uint32_t place, Timestamp&) override {
        uint64_t& now = place / 2 == kMain ? mainTime : asyncTime;
        if (place % 2) now += place / 2 == kMain ? mainTicks : asyncTicks;
        lastTimes[place % 2] = now;
    }
    void CopyTimes(uint32_t, Timestamp&, Timestamp&, uint32_t entry) override {
        results.at(entry) = lastTimes[0];
        results.at(entry + 1) = lastTimes[1];
    }
    bool IsOver(uint32_t) override { return isOver; }
    bool CreateResults(uint32_t size) override { return results.resize(size), true; }
    void DestroyResults() override { results.clear(); }
    void ReadResults(std::span<uint64_t> entries) override {
        std::copy_n(results.begin(), entries.size(), entries.begin());
    }
    void SetLimit(uint32_t queue, int32_t level) override { limits.push_back({queue, level}); }

    uint64_t mainTicks = 100, asyncTicks = 500;
    uint64_t mainTime = 0, asyncTime = 1;
    std::array<uint64_t, 2> lastTimes{};
    bool isOver = true;
    std::vector<uint64_t> results;
    std::vector<std::pair<uint32_t, int32_t>> limits;
};

struct NoTimestamp final : Timestamp {
    void Issue() override {}
    State Read(uint64_t&) override { return State::Pending; }
};

class ThreadLimiting : public testing::Test {
protected:
    using Role = ThreadLimiter::Role;

    ThreadLimiting() {
        limiter.QueueCreated(PlayedQueues::kMain, Role::Main);
        limiter.QueueCreated(PlayedQueues::kAsync, Role::Async);
        limiter.QueueCreated(PlayedQueues::kAsync, Role::Main);  // it keeps its first role
    }

    // The main queue waits for the asynchronous one. Says whether the turn is over.
    bool Frame(uint32_t submissions = 1) {
        for (uint32_t i = 0; i < submissions; ++i) {
            limiter.Waits(PlayedQueues::kMain, {1, fence});
            limiter.Submits(PlayedQueues::kMain);
            limiter.Submits(PlayedQueues::kAsync);
            limiter.Signals(PlayedQueues::kAsync, {1, ++fence});
            queues.mainTime = queues.asyncTime = std::max(queues.mainTime, queues.asyncTime) + 1;
        }
        return limiter.EndFrame(PlayedQueues::kMain);
    }

    PlayedQueues queues;
    Settings settings{.timestampFrequency = 1000, .threadLimit = kRules};
    TimestampPool timestamps{[] { return std::make_unique<NoTimestamp>(); }, 0, true};
    ThreadLimiter limiter{queues, settings, timestamps};
    uint64_t fence = 0;
};

TEST_F(ThreadLimiting, AsynchronousWorkThatHoldsUpTheMainQueueGetsMore) {
    EXPECT_TRUE(Frame()) << "warm already";
    for (uint32_t frame = 1; frame < kRules.windowFrames; ++frame) EXPECT_FALSE(Frame()) << frame;
    queues.isOver = false;
    EXPECT_FALSE(Frame()) << "the GPU isn't";
    queues.isOver = true;
    EXPECT_TRUE(Frame());
    EXPECT_THAT(queues.limits, testing::ElementsAre(std::pair(2u, 0)));
}

TEST_F(ThreadLimiting, ItGivesUpWithoutAsynchronousWorkAndWhenTheGpuDoesntAnswer) {
    for (uint32_t frame = 0; frame < 2 * (kRules.warmupFrames + 2); ++frame)
        EXPECT_TRUE(limiter.EndFrame(PlayedQueues::kMain)) << "nothing to be limited";
    queues.isOver = false;
    EXPECT_TRUE(Frame());
    uint32_t frames = 1;
    while (!Frame()) ++frames;
    EXPECT_EQ(frames, 4 * kRules.windowFrames);
    EXPECT_TRUE(queues.limits.empty());
}

TEST_F(ThreadLimiting, AFullBufferEndsTheRecording) {
    EXPECT_TRUE(Frame());
    EXPECT_TRUE(Frame(ThreadLimiter::kMostTimes / 4 + 1));
    EXPECT_EQ(queues.limits.size(), 1u);
}

TEST_F(ThreadLimiting, OnlyQueuesThatAreThereAreLimited) {
    EXPECT_TRUE(Frame());
    while (!Frame())
        if (fence == 5) limiter.QueueDestroyed(PlayedQueues::kAsync), limiter.QueueCreated(7, Role::Async);
    EXPECT_THAT(queues.limits, testing::ElementsAre(std::pair(7u, 0)));
}

}  // namespace
