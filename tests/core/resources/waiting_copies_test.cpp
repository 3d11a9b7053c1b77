/*
 * Hangs one waiting copy on two resources and prepares the destination twice. The copy must run
 * once, with predication off, although it prepares both resources itself and destroys its own
 * source midway.
 */
#include "driver/core/resources/waiting_work.h"
#include "tests/core/core_test.h"
#include "tests/resource_flags.h"

namespace CORE {
namespace {

class SUITE(WaitingCopies) : public CoreTest {};

TEST_F(SUITE(WaitingCopies), AreCarriedOutOnceForBothOfTheirResources) {
    const host::Buffer buffer{.size = 64, .bind = kVertices};
    const D3D10DDI_HRESOURCE hSource = device.Create(buffer);
    Resource& source = *ResourceFrom(hSource);
    Resource& destination = *ResourceFrom(device.Create(buffer));

    int copies = 0;
    // On beforehand, so that the last check shows it restored.
    core.predicationEnabled.Set(core.commands.journal);
    const auto copy = [&](Device&) {
        ++copies;
        EXPECT_FALSE(core.predicationEnabled);
        PrepareResourceForUse(core, source);  // as every copy does
        PrepareResourceForUse(core, destination);
        device.Destroy(hSource);
        EXPECT_EQ(source.desc.ByteSize(), buffer.size);  // the copy still needs it
        return S_OK;
    };
    // Both resources share one object, so a run through either of them has to count for the other.
    source.waitingCopy = destination.waitingCopy = std::make_shared<WaitingCopy>(copy, destination);
    PrepareResourceForUse(core, destination);
    PrepareResourceForUse(core, destination);
    EXPECT_EQ(copies, 1);
    EXPECT_TRUE(core.predicationEnabled);
}

}  // namespace
}  // namespace CORE
