#include "driver/profiler/shader_times.h"

#include <gtest/gtest.h>

namespace {

using namespace Profiler;

TEST(ShaderTimes, TimedCallsStandForTheOthersAndShadersForThoseMadeOfThem) {
    ShaderTimes root{.frames = {{.calls = 7, .timedCalls = 3, .timedTicks = 30}, {.calls = 5}}};
    ShaderTimes child{.frames = {{.calls = 1, .timedCalls = 1, .timedTicks = 20}}, .parent = &root};
    ShaderTimes grandchild{.frames = {{.calls = 1, .timedCalls = 1, .timedTicks = 10}}, .parent = &child};
    ShaderTimes idle{.isKnown = true, .frameTime = {.frameMs = 5}};
    const std::array all = {&child, &root, &grandchild, &idle};

    Evaluate(all, {.ticks = 200, .frames = 2, .msPerTick = 0.1f});
    EXPECT_EQ(root.ticks, 70u);
    EXPECT_FLOAT_EQ(root.frameTime.share, 0.35f);
    EXPECT_FLOAT_EQ(root.frameTime.subtreeShare, 0.5f);
    EXPECT_FLOAT_EQ(child.frameTime.subtreeShare, 0.15f);
    EXPECT_FLOAT_EQ(root.frameTime.frameMs, 5);
    EXPECT_FLOAT_EQ(root.frameTime.windowFrameMs, 10);
    EXPECT_EQ(idle.frameTime.frameMs, 5) << "what was measured earlier holds";

    Evaluate(all, {.ticks = 0, .frames = 2, .msPerTick = 0.1f});
    EXPECT_EQ(root.frameTime.share, 0) << "a window of no time gives no share";
}

}  // namespace
