#include "driver/layers/profile/trim_simulation.h"

#include "platform/played/clock.h"

#include <gtest/gtest.h>

#include <atomic>

namespace {

using namespace std::chrono_literals;

TEST(TrimSimulation, TrimsOnceASecondUntilTheDeviceGoes) {
    using platform::SteadyClock;
    // Static because the lambda becomes a plain function pointer and can't capture anything.
    static std::atomic<uint32_t> trims;
    static SteadyClock::time_point begin;
    trims = 0;
    DXGI_DDI_BASE_FUNCTIONS functions{};
    functions.pfnTrimResidencySet = [](DXGI_DDI_ARG_TRIMRESIDENCYSET* trim) DDI_CALL -> HRESULT {
        EXPECT_EQ(trim->TrimFlags, kTrimPeriodic);
        EXPECT_EQ(trim->NumBytesToTrim, 0x40000000);
        EXPECT_GE(SteadyClock::now() - begin, ++trims * 1s);
        // The second trim comes at 2 s or later and takes 1.5 s itself, so the third is due
        // without another step.
        if (trims == 2) platform::AdvanceClock(1500ms);
        return S_OK;
    };
    platform::FreezeClock();
    begin = SteadyClock::now();
    {
        // The worker may look at the clock whenever it gets to it.
        TrimSimulation simulation({}, functions);
        while (trims < 2) platform::AdvanceClock(100ms), std::this_thread::yield();
        while (trims < 3) std::this_thread::yield();  // the second took so long that this one is late
        EXPECT_GT(simulation.AverageTime(), 0ms);
    }
    const uint32_t all = trims;
    platform::AdvanceClock(10s);
    EXPECT_EQ(trims, all);
    platform::ReleaseClock();
}

}  // namespace
