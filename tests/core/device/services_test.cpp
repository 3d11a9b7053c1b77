// What a core does for the layers in front of it, beside the runtime's tables.
#include "driver/core/core_interface.h"
#include "driver/core/resources/resource.h"
#include "tests/core/core_test.h"

namespace CORE {
namespace {

class SUITE(Services) : public CoreTest {
protected:
    // Some services take this private memory, others the address of the runtime's handle, as the
    // calls below show.
    void* const memory = device.tables.hDevice.pDrvPrivate;
};

TEST_F(SUITE(Services), WaitUntilAResourceIsIdle) {
    // With a GPU that lags behind, the clear has a chance to be still pending when the wait
    // starts.
    adapter.kernel.SetGpuPace(host::Pace::Late);
    const auto target = device.Create(host::Texture{.width = 4, .height = 4, .bind = D3D10_DDI_BIND_RENDER_TARGET});
    const auto view = device.Create(host::RenderTargetView{target});
    constexpr std::array<FLOAT, 4> kWhite = {1, 1, 1, 1};
    for (const uint32_t mode : {0, 1}) {
        device.ClearRenderTargetView(view, kWhite.data());
        kCoreServices.waitForResourceIdle(memory, target, 0, mode, 0);
        // Asked before the contents are read, since reading them back could itself wait and hide a
        // service that returned too early.
        EXPECT_FALSE(IsBusy(core, ResourceFrom(target)->main));
        EXPECT_THAT(device.Contents(target), testing::Each(0xFFFFFFFF));
    }
}

TEST_F(SUITE(Services), SayWhatADeviceDoesNotKeep) {
    const auto buffer = device.Create(host::Buffer{.size = 64});
    // Only the mode differs between the calls: 1 succeeds even with a null last argument, while 0
    // and 2 give the same error.
    const auto acquire = [&](uint32_t mode) {
        return kCoreServices.acquireAllocationForId(memory, buffer, 0, mode, 0, 7, nullptr);
    };
    constexpr HRESULT kNoMap = Result(0x8032001C);
    EXPECT_EQ(acquire(0), kNoMap);
    EXPECT_EQ(acquire(1), S_OK);
    EXPECT_EQ(acquire(2), kNoMap);
    EXPECT_FALSE(kCoreServices.hasRecords(&device.tables.hDevice));
    EXPECT_EQ(kCoreServices.recordAt(&device.tables.hDevice, 0), nullptr);
    EXPECT_EQ(kCoreServices.tailWord(nullptr), 0u);
}

}  // namespace
}  // namespace CORE
