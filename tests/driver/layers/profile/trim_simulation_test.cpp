#include "driver/layers/profile/trim_simulation.h"

#include "platform/played/clock.h"

#include <gtest/gtest.h>

#include <atomic>

namespace {

using namespace std::chrono_literals;

TEST(TrimSimulation, TrimsOnceASecondUntilTheDeviceGoes) {
    static std::atomic<uint32_t> trims;
    DXGI_DDI_BASE_FUNCTIONS functions{};
    functions.pfnTrimResidencySet = [](DXGI_DDI_ARG_TRIMRESIDENCYSET* trim) DDI_CALL -> HRESULT {
        EXPECT_EQ(trim->TrimFlags, kTrimPeriodic);
        EXPECT_EQ(trim->NumBytesToTrim, 0x40000000);
        if (++trims == 2) platform::AdvanceClock(1500ms);  // the next one is late
        return S_OK;
    };
    platform::FreezeClock();
    {
        TrimSimulation simulation({}, functions);
        const auto expectAfter = [](std::chrono::nanoseconds time, uint32_t count) {
            platform::AdvanceClock(time);
            while (trims < count) std::this_thread::yield();
        };
        while (trims < 1) platform::AdvanceClock(100ms), std::this_thread::yield();
        expectAfter(1s, 3);
        EXPECT_EQ(trims, 3);
        EXPECT_GE(simulation.AverageTime(), 500ms);  // the clock may have gone on during the first
    }
    platform::AdvanceClock(10s);
    EXPECT_EQ(trims, 3);
    platform::ReleaseClock();
}

}  // namespace
