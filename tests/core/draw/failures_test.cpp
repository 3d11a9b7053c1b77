// Callbacks fail while an application sets and draws. What can't be drawn is missing then, but nothing else.
#include "driver/adapter/adapter.h"
#include "tests/core/draw/random_application.h"
#include "tests/random_seed.h"

#include <cstring>

namespace CORE {
namespace {

class SUITE(FailingDraws) : public testing::Test {
protected:
    std::mt19937 random{RandomSeed()};
};

// Once the callbacks work again, so does every draw, without anything being set again.
TEST_F(SUITE(FailingDraws), LeaveTheNextOnesAsTheyWouldBe) {
    constexpr int kRounds = 15, kSteps = 15;
    constexpr std::array kFailures = {E_OUTOFMEMORY, E_FAIL, D3DERR_OUTOFVIDEOMEMORY};
    for (const AdapterKind& kind : kAdapterKinds) {
        const uint32_t seed = random();
        SCOPED_TRACE(kind.name);
        RandomApplication steady(kind, seed, Sends::AsNeeded), struck(kind, seed, Sends::AsNeeded);
        for (int round = 0; round < kRounds && !HasFailure(); ++round) {
            SCOPED_TRACE(testing::Message() << "round " << round);
            for (RandomApplication* const application : {&steady, &struck}) application->device.Finish();
            for (int step = 0; step < kSteps && !struck.core.removed; ++step) {
                struck.adapter.kernel.FailAnyCall(1 + random() % 4, kFailures[random() % kFailures.size()]);
                for (RandomApplication* const application : {&steady, &struck}) application->SetOrDraw();
                struck.adapter.kernel.CancelFailures();
            }
            struck.device.TakeErrors();
            if (struck.core.removed) break;  // it went without memory for a batch, or without a fence

            for (RandomApplication* const application : {&steady, &struck}) {
                application->Wash();
                for (int step = 0; step < kSteps; ++step) application->Step();
            }
            EXPECT_EQ(struck.Pictures(), steady.Pictures());
        }
    }
}

// Whatever stood in the live table when the device was lost, nothing but what belongs to a lost one stays there.
TEST_F(SUITE(FailingDraws), LoseTheDeviceWhole) {
    OpenedDevice lost;
    lost.device.kernel.Remove();
    lost.device.Flush(0, 0);
    lost.device.TakeErrors();
    for (int loss = 0; loss < 25 && !HasFailure(); ++loss) {
        const AdapterKind& kind = kAdapterKinds[random() % kAdapterKinds.size()];
        RandomApplication application(kind, random(), Sends::AsNeeded);
        application.adapter.kernel.FailAnyCall(1 + random() % 20, D3DDDIERR_DEVICEREMOVED);
        for (int step = 0; step < 100; ++step) application.SetOrDraw();
        application.adapter.kernel.CancelFailures();
        application.device.kernel.Remove();  // if that call could be done without
        application.device.Flush(0, 0);
        EXPECT_THAT(application.device.TakeErrors(), testing::Contains(D3DDDIERR_DEVICEREMOVED));
        EXPECT_EQ(std::memcmp(application.device.tables.functions, lost.device.tables.functions,
                              sizeof(D3D11DDI_DEVICEFUNCS)),
                  0);
    }
}

}  // namespace
}  // namespace CORE
