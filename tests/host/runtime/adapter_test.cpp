/*
 * Opens adapters on a fake driver, whose static members record what it was handed and decide what
 * it asks for.
 */
#include "host/runtime/adapter.h"

#include "kernel_driver/adapter_fields.h"
#include "tests/faults.h"
#include "tests/host/runtime/fake_driver.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

TEST(HostAdapter, HandsTheDriverItsAdapterInfoAndCloses) {
    // The counter is shared by the whole program, so only the difference counts.
    const int closedBefore = FakeDriver::closed;
    {
        const host::Adapter adapter(host::DefaultAdapterInfo(Family::Kin11), FakeDriver::Open);
        EXPECT_EQ(FakeDriver::info.RenderCoreFamily(), Family::Kin11);
        EXPECT_THAT(adapter.Versions(), testing::ElementsAre(host::InterfaceVersion{0xB0020, 9}));
    }
    EXPECT_EQ(FakeDriver::closed, closedBefore + 1);
}

TEST(HostAdapter, RefusesARequestThatTheKernelDriverWouldNotKnow) {
    FakeDriver::requestTag = 0;
    EXPECT_EQ(host::ResultOf([] { host::Adapter(host::DefaultAdapterInfo(Family::Kin9), FakeDriver::Open); }),
              E_INVALIDARG);
    // The tag is static too: left at 0, it would make later adapters fail to open.
    FakeDriver::requestTag = adapter_info::kRequestTagValue;
}

}  // namespace
