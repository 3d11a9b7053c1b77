// A program may end with its devices open: their threads run until the process is gone.
#include "host/child_process.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/driver/postfx/shown_pictures.h"

#include <optional>

namespace {

class ProgramEnds : public testing::TestWithParam<Family> {};
ON_BOTH_FAMILIES(ProgramEnds);

TEST_P(ProgramEnds, WithDevicesOpen) {
    const auto exits = [](const AdapterInfo& info) {
        return host::ChildProcess([&]() -> bool {
                   host::Adapter adapter(info);
                   const host::Device device(adapter);
                   std::exit(0);
               })
            .Wait();
    };
    EXPECT_TRUE(exits(InfoWith(GetParam(), {adapter_info::kMetricsLayer, adapter_info::kThreadingLayer})));

    AdapterInfo info = host::DefaultAdapterInfo(GetParam());
    const host::ControlPanel panel;
    FilterPictures(panel, info);
    EXPECT_TRUE(exits(info)) << "its watch over the display's settings stays";
}

// In an object that the program made before it loaded the driver: it goes after the driver's own.
TEST_P(ProgramEnds, WithItsDeviceInAGlobalObject) {
    AdapterInfo info = InfoWith(GetParam(), {adapter_info::kMetricsLayer, adapter_info::kThreadingLayer});
    const host::ControlPanel panel;
    FilterPictures(panel, info);
    EXPECT_TRUE(host::ChildProcess([&]() -> bool {
                    static struct {
                        std::optional<host::Adapter> adapter;
                        std::optional<host::Device> device;
                    } global;
                    host::Device& device = global.device.emplace(global.adapter.emplace(info));
                    host::SwapChain chain(device, 4, 4);
                    chain.Present();
                    std::exit(0);
                }).Wait());
}

}  // namespace
