// Where adapters queue calls, QUEUE_CALLS says how many bytes of them are handed over at a time. With a single one, the
// driver's own thread has work in every test; with some hundreds, frames change between the threads.
#include "driver/adapter/settings.h"
#include "host/kernel/default_adapter.h"
#include "platform/played/registry.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdint>
#include <cstdlib>

namespace {

class SmallPages : public testing::EmptyTestEventListener {
public:
    explicit SmallPages(uint32_t bytes) : bytes_(bytes) {}

private:
    void OnTestStart(const testing::TestInfo&) override {
        platform::SetRegistryValue(platform::Hive::LocalMachine, kSwitchesKey, "QueuePageBytes", std::array{bytes_});
    }

    const uint32_t bytes_;
};

[[maybe_unused]] const bool areSet = [] {
    const char* const bytes = std::getenv(host::kQueueCalls);
    if (bytes) testing::UnitTest::GetInstance()->listeners().Append(new SmallPages(std::atoi(bytes)));
    return true;
}();

}  // namespace
