#include "driver/profiler/results.h"
#include "tests/profiler/played_device.h"
#include "tests/random_seed.h"
#include "tests/shadercache/cache_fixture.h"

namespace {

using namespace Profiler;

class Tuning : public CacheTest {
protected:
    static constexpr uint32_t kTurn = 508;  // frames of 16 ms: by then the next turn has begun

    Tuning() { platform::FreezeClock(); }
    ~Tuning() override { platform::ReleaseClock(); }

    static Profiler::Settings Everything() {
        return {.tunesPixelWidths = true,
                .tunesStencil = true,
                .tunesComputeWidths = true,
                .timestampFrequency = 1000 * PlayedDevice::kTicksPerMs};
    }
    static Profiler::Settings PixelWidths() {
        Profiler::Settings settings = Everything();
        settings.tunesStencil = settings.tunesComputeWidths = false;
        return settings;
    }
    static ShaderCacheHandle Cache() { return Open(kDeviceSettings, ApiClient::Profiler); }

    PlayedDevice device;
};

TEST_F(Tuning, InOneTurnAFasterWidthIsFoundAndASlowerOneIsNotTaken) {
    for (uint32_t seed = 0; seed < 100; ++seed) {
        for (const double other : {0.94, 1.03}) {
            PlayedShader shader(1, {10 * other, 10, 10.3}, k16Lanes);
            PlayedApplication application(device, PixelWidths());
            application.random.seed(seed);
            application.noise = 0.01;
            application.Add(shader);
            application.Frames(kTurn + 12);
            EXPECT_EQ(shader.info.width.running, other < 1 ? k32Lanes : k16Lanes) << "seed " << seed;
            EXPECT_TRUE(shader.info.width.record->isDecided) << "seed " << seed;
        }
    }
}

// Frames alternate with lighter ones, or the shader runs under a predicate and does nothing in some.
TEST_F(Tuning, WhatChangesFromFrameToFrameMisleadsNobody) {
    const std::vector<double> kLoads[] = {{1, 0.3}, {1, 1e-4}, {1e-4}, {1, 1e-4, 1e-4, 1, 1e-4, 1, 1}};
    std::mt19937 random(RandomSeed());
    for (uint32_t run = 0; run < 200; ++run) {
        PlayedShader shader(run, {}, random() % kModes);
        for (double& ms : shader.ms) ms = 5 + random() % 10;
        device.batches.clear();
        device.batchesBehind = random() % 4;
        PlayedApplication application(device, PixelWidths());
        application.noise = 0.01;
        application.otherTicks = 5 * PlayedDevice::kTicksPerMs;
        application.Add(shader);
        application.Frames(kTurn / 2 + random() % 2);  // it was chosen while it was steady
        shader.load = kLoads[run % std::size(kLoads)];
        application.Frames(kTurn);
        const uint32_t natural = shader.info.width.natural;
        const double best = *std::min_element(shader.ms.begin() + (natural == k8Lanes), shader.ms.end());
        const bool isDecided = shader.info.width.record->isDecided;
        EXPECT_NEAR(shader.ms[shader.info.width.running], isDecided ? best : shader.ms[natural], 0.1) << "run " << run;
    }
}

TEST_F(Tuning, AnApplicationThatHasJustLoadedIsLookedAtInTheFirstTurn) {
    PlayedShader shader(1, {8, 10, 12}, k16Lanes);
    shader.load = {0.01};
    PlayedApplication application(device, PixelWidths());
    application.Add(shader);
    application.Frames(kTurn - 100);
    shader.load = {1};
    application.Frames(130);
    EXPECT_EQ(shader.info.width.running, k32Lanes);
}

TEST_F(Tuning, TheNextRunBeginsWithWhatWasFound) {
    for (const bool isFirstRun : {true, false}) {
        PlayedShader pixel(1, {8, 10, 12}, k16Lanes), compute(2, {10, 8, 1}, k32Lanes, TunedShader::Kind::Compute);
        pixel.stencilFactor = {1, 0.8};
        PlayedApplication application(device, Everything(), Cache());
        application.Add(pixel);
        application.Add(compute);
        application.Frames(isFirstRun ? 4 * kTurn : 1);
        EXPECT_EQ(pixel.info.width.running, k32Lanes);
        EXPECT_EQ(pixel.info.stencil.running, 1u);
        EXPECT_EQ(compute.info.width.running, k16Lanes) << "8 lanes are too far from 32 to be tried";

        application.reportedCalls = 0;
        application.Frames(3 * kTurn);
        EXPECT_EQ(application.reportedCalls, 0u) << "nobody wants to know of them any more";
    }
}

TEST_F(Tuning, WhatIsNoModeIsNotTakenFromTheCache) {
    PlayedShader shader(1, {10, 10, 10}, k16Lanes);
    ShaderCache::Buffer damaged(80);
    std::ranges::fill(damaged.Bytes(), std::byte{3});
    Cache().StoreShader(StorageKey(shader.info.key, Consumer::PixelWidths), damaged).get();
    PlayedApplication application(device, PixelWidths(), Cache());
    application.Add(shader);
    EXPECT_FALSE(shader.info.width.record->isDecided);
}

TEST_F(Tuning, AnApplicationThatTakesNoTimeIsHardlyLookedAt) {
    PlayedShader shader(1, {0.5, 0.5, 0.5}, k16Lanes);
    PlayedApplication application(device, PixelWidths());
    application.Add(shader);
    application.Frames(kTurn);
    EXPECT_LE(application.reportedCalls / shader.calls, 10u) << "frames: ever fewer, and one for the turn";
}

// The GPU's clock goes on while the machine sleeps, and may begin again afterwards.
TEST_F(Tuning, AFrameMayTakeDaysOrEndBeforeItBegan) {
    constexpr uint64_t kDays = PlayedDevice::kTicksPerMs << 29;
    for (const uint64_t ticks : {kDays, -kDays}) {
        PlayedShader shader(1, {10, 10, 10}, k16Lanes);
        PlayedApplication application(device, PixelWidths());
        application.otherTicks = ticks;
        application.Add(shader);
        application.Frames(10);
        EXPECT_EQ(shader.info.width.running, k16Lanes);
    }
}

TEST_F(Tuning, FrameTimesAreKnownFromThenOn) {
    Profiler::Settings settings{.timestampFrequency = 1000 * PlayedDevice::kTicksPerMs,
                                .frameTimes = Profiler::Settings::FrameTimes::Kept};
    for (const bool isFirstRun : {true, false}) {
        PlayedShader parent(1, {6, 6, 6}, k16Lanes), child(2, {2, 2, 2}, k16Lanes), unused(3, {}, k16Lanes);
        PlayedApplication application(device, settings, Cache());
        application.Add(parent);
        application.Add(child, &parent);
        application.profiler.ShaderCreated(unused.info);
        application.Frames(isFirstRun ? 10 : 2);
        EXPECT_EQ(parent.info.frameTime, TunedShader::FrameTime::Known);
        EXPECT_NEAR(parent.info.frameTimeShare, 1, 0.01);
        EXPECT_NEAR(child.info.frameTimeShare, 0.25, 0.01);
        EXPECT_FALSE(unused.info.width.record->times.isKnown);
    }
}

// Whatever happens to batches, compiles and memory, shaders end up in a width that is as good as any.
TEST_F(Tuning, RandomApplicationsGetFasterOrStayAsTheyWere) {
    std::mt19937 random(RandomSeed());
    const auto chance = [&](double probability) { return std::bernoulli_distribution(probability)(random); };
    for (uint32_t run = 0; run < 30; ++run) {
        PlayedShader shader(run, {}, random() % kModes);
        for (double& ms : shader.ms) ms = 5 + random() % 5;
        device.batches.clear();
        device.batchesBehind = random() % 5;
        device.unusableWidth = chance(0.3) ? (shader.info.width.natural + 1) % kModes : kNoMode;
        device.mostTimestamps = chance(0.2) ? random() % 600 : ~size_t{0};
        PlayedApplication application(device, PixelWidths(), chance(0.5) ? Cache() : ShaderCacheHandle());
        application.Add(shader);
        application.staysBound = chance(0.5);
        application.Bind(shader);
        for (uint32_t turn = 0; turn < 4; ++turn) {
            device.compilingWidth = turn == 0 && chance(0.5) ? random() % kModes : kNoMode;
            for (uint32_t frame = 0; frame < kTurn; ++frame) {
                if (chance(0.005)) device.now = 0;
                application.Frame(chance(0.02));
            }
        }
        while (shader.info.width.record->experiment) application.Frame();

        const uint32_t natural = shader.info.width.natural, running = shader.info.width.running;
        double best = shader.ms[natural];
        for (uint32_t mode = 0; mode < kModes; ++mode) {
            const bool isTried = mode != device.unusableWidth && !(natural == k8Lanes && mode == k32Lanes);
            if (isTried) best = std::min(best, shader.ms[mode]);
        }
        const bool isDecided = shader.info.width.record->isDecided;
        EXPECT_TRUE(isDecided || device.mostTimestamps < 600) << "run " << run;
        EXPECT_EQ(shader.ms[running], isDecided ? best : shader.ms[natural]) << "run " << run;
    }
}

}  // namespace
