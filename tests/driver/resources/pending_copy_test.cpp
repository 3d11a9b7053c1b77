// Hangs one piece of work on two resources and prepares one of them twice, which has to run the
// work once. The work itself prepares both resources again, so it must be taken off them before it
// starts, or it would call itself without end. Predication is off meanwhile and on again
// afterwards.
#define CORE kin9
#define CORE_FAMILY 9
#include "driver/core/device/device.h"
#include "driver/core/resources/pending_work.h"
#include "tests/device_test.h"

namespace {

TEST(PendingCopy, IsCarriedOutOnceForBothOfItsResources) {
    host::Adapter adapter(Family::Kin9);
    host::Device device(adapter);
    kin9::Device& core = kin9::DeviceFrom(device.tables.hDevice);
    const host::Buffer buffer{.size = 64, .bind = D3D10_DDI_BIND_VERTEX_BUFFER};
    const D3D10DDI_HRESOURCE hSource = device.Create(buffer);
    kin9::Resource& source = *kin9::ResourceFrom(hSource);
    kin9::Resource& destination = *kin9::ResourceFrom(device.Create(buffer));

    int copies = 0;
    core.predicationEnabled = true;
    const auto copy = [&](kin9::Device&) {
        ++copies;
        EXPECT_FALSE(core.predicationEnabled);
        kin9::PrepareResourceForUse(core, source);  // as every copy does
        kin9::PrepareResourceForUse(core, destination);
        // The source is destroyed in the middle of its own copy, yet the reference to it must stay
        // good until the copy returns.
        device.Destroy(hSource);
        EXPECT_EQ(source.desc.ByteSize(), buffer.size);  // the copy still needs it
    };
    source.pendingCopy = destination.pendingCopy = std::make_shared<kin9::PendingCopy>(copy);
    kin9::PrepareResourceForUse(core, destination);
    kin9::PrepareResourceForUse(core, destination);
    EXPECT_EQ(copies, 1);
    EXPECT_TRUE(core.predicationEnabled);
}

}  // namespace
