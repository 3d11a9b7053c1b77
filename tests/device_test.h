// A device for tests of the driver, on both families:
//
//     class Clears : public DeviceTest {};
//     ON_BOTH_FAMILIES(Clears);
//     TEST_P(Clears, FillTheTarget) { ... device.ClearRenderTargetView(...) ... }
#pragma once

#include "driver/adapter/settings.h"
#include "host/runtime/device.h"
#include "platform/played/registry.h"
#include "tests/faults.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <array>
#include <string>
#include <string_view>
#include <vector>

inline void PrintTo(Family family, std::ostream* out) {
    *out << host::NameOf(family);
}

// The family's adapter, with more features.
inline AdapterInfo InfoWith(Family family, const std::vector<AdapterBit>& features) {
    AdapterInfo info = host::DefaultAdapterInfo(family);
    for (const AdapterBit feature : features) info.Set(feature);
    return info;
}

// Sets a switch of the driver for every adapter that opens while this lives.
class SwitchedOn {
public:
    explicit SwitchedOn(std::string_view name, uint32_t value = 1) {
        platform::SetRegistryValue(platform::Hive::LocalMachine, kSwitchesKey, name, std::array{value});
    }
    ~SwitchedOn() { platform::ClearRegistry(); }
    SwitchedOn(const SwitchedOn&) = delete;
};

// Opens the adapter alone.
class AdapterTest : public testing::TestWithParam<Family> {
protected:
    host::Adapter adapter{GetParam()};
};

class DeviceTest : public AdapterTest {
protected:
    host::Device device{adapter};
};

// Runs the steps again and again, while the first, the second, ... callback of the kernel driver fails, until none
// does.
template <class Steps>
void WithEachCallFailing(host::Kernel& kernel, HRESULT result, Steps steps) {
    for (uint32_t nth = 1; !testing::Test::HasFailure(); ++nth) {
        SCOPED_TRACE("call " + std::to_string(nth) + " fails");
        kernel.FailAnyCall(nth, result);
        steps();
        if (kernel.CancelFailures()) return;
    }
}

#define ON_BOTH_FAMILIES(Suite)                      \
    INSTANTIATE_TEST_SUITE_P(                        \
        , Suite, testing::ValuesIn(host::kFamilies), \
        [](const testing::TestParamInfo<Family>& family) { return std::string(host::NameOf(family.param)); })
