// Where adapters queue calls, tests say for which frames, since that would depend on time otherwise. QUEUE_CALLS says
// how many bytes of them are handed over at a time: with a single one, the driver's own thread has work in every test;
// with more, frames change between the threads.
#include "driver/adapter/settings.h"
#include "host/kernel/default_adapter.h"
#include "platform/played/registry.h"

#include <cstdint>
#include <cstdlib>

namespace {

void SetSwitch(std::string_view name, uint32_t value) {
    platform::SetLastingRegistryValue(platform::Hive::LocalMachine, kSwitchesKey, name, value);
}

[[maybe_unused]] const bool areSet = [] {
    constexpr uint32_t kAllFrames = ~0u, kSomeFrames = 0x3C5A'E0D7;
    const char* const value = std::getenv(host::kQueueCalls);
    const uint32_t pageBytes = value ? std::atoi(value) : 0;
    SetSwitch("QueuedFrames", pageBytes > 1 ? kSomeFrames : kAllFrames);
    if (pageBytes) SetSwitch("QueuePageBytes", pageBytes);
    return true;
}();

}  // namespace
