// A device whose inside is open to the test. These tests are compiled once for each family, so a suite's name has to
// hold the family's:
//
//     class SUITE(Heaps) : public CoreTest {};
//     TEST_F(SUITE(Heaps), Grow) { ... EnsureSpace(core, ...) ... }
#pragma once

#include "driver/core/device/device.h"
#include "tests/device_test.h"

#define SUITE_OF(family, name) family##name
#define SUITE_EXPANDED(family, name) SUITE_OF(family, name)
#define SUITE(name) SUITE_EXPANDED(CORE, name)

namespace CORE {

struct OpenedDevice {
    explicit OpenedDevice(const AdapterInfo& info = host::DefaultAdapterInfo(kFamily)) : adapter(info) {}

    host::Adapter adapter;
    host::Device device{adapter};
    Device& core = DeviceFrom(device.tables.hDevice);
    CommandStream& stream = core.commands.stream;
};

class CoreTest : public testing::Test, protected OpenedDevice {};

}  // namespace CORE
