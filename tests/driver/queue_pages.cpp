// Where adapters queue calls, each is handed over by itself: the driver's own thread has work in every test then.
#include "driver/adapter/settings.h"
#include "host/kernel/default_adapter.h"
#include "platform/played/registry.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdlib>

namespace {

class SmallPages : public testing::EmptyTestEventListener {
    void OnTestStart(const testing::TestInfo&) override {
        platform::SetRegistryValue(platform::Hive::LocalMachine, kSwitchesKey, "QueuePageBytes", std::array{1u});
    }
};

[[maybe_unused]] const bool areSet = [] {
    if (std::getenv(host::kQueueCalls)) testing::UnitTest::GetInstance()->listeners().Append(new SmallPages);
    return true;
}();

}  // namespace
