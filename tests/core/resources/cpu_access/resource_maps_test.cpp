// Maps of resources that the GPU may still read.
#include "tests/core/resources/cpu_access/busy_resources.h"

namespace CORE {
namespace {

using testing::ElementsAre;

// Checks what a map may do while queued GPU work still needs the resource. One test discards a
// texture repeatedly and compares what the late copies found; the other takes a staging buffer
// through maps that must not wait, and makes sure at the end that the CPU never did.
class SUITE(Maps) : public BusyResourceTest {};

TEST_F(SUITE(Maps), LeaveAloneWhatTheGpuReadsOfADiscardedTexture) {
    constexpr Rows kRows{70 * 4, 40};
    const auto texture = device.Create(host::Texture{.width = 70, .height = 40, .bind = kSampled, .usage = kDynamic});
    ByteVector expected;
    for (uint32_t i = 0; i < 10; ++i) {
        const ByteVector contents = Pattern(kRows.Size(), i);
        WriteMapped(device, texture, D3D10_DDI_MAP_WRITE_DISCARD, kRows, contents);
        ReadByGpu(texture, 4);
        expected.insert(expected.end(), contents.begin(), contents.begin() + 4);
        // Splits the discards over two batches, six in the first and four in the second.
        if (i == 5) device.Flush(0, 0);
    }
    EXPECT_EQ(Seen(), expected);
    EXPECT_EQ(ReadMapped(device, texture, kRows), Pattern(kRows.Size(), 9));
}

TEST_F(SUITE(Maps), SayThatTheResourceIsBusyToWhoeverDoesNotWait) {
    constexpr UINT kDoNotWait = D3D10_DDI_MAP_FLAG_DONOTWAIT;
    const auto still = ElementsAre(DXGI_DDI_ERR_WASSTILLDRAWING);
    const auto resource = device.Create(host::Buffer{.size = 64, .usage = kStaging});
    EXPECT_FALSE(device.ResourceIsStagingBusy(resource));
    ReadByGpu(resource, 4);
    EXPECT_TRUE(device.ResourceIsStagingBusy(resource));

    // Reading beside the GPU is no conflict.
    EXPECT_TRUE(device.Map(resource, D3D10_DDI_MAP_READ, 0, kDoNotWait).pData);
    device.Unmap(resource);
    // The queued copy reads the resource, so a write does conflict. With this flag the map has to
    // fail and leave the batch open.
    EXPECT_FALSE(device.Map(resource, D3D10_DDI_MAP_WRITE, 0, kMapFlagFailInsteadOfFlushing).pData);
    EXPECT_THAT(device.TakeErrors(), still);
    EXPECT_TRUE(device.ResourceIsStagingBusy(resource)) << "nothing was submitted";
    EXPECT_FALSE(device.Map(resource, D3D10_DDI_MAP_WRITE, 0, kDoNotWait).pData);
    EXPECT_THAT(device.TakeErrors(), still);
    EXPECT_FALSE(device.ResourceIsStagingBusy(resource)) << "it will never be ready";
    // Lets the late GPU catch up, after which the map that failed before succeeds.
    device.kernel.RunGpu();
    EXPECT_TRUE(device.Map(resource, D3D10_DDI_MAP_WRITE, 0, kDoNotWait).pData);
    device.Unmap(resource);
    EXPECT_EQ(core.memory.cpuWaits, 0u);
}

}  // namespace
}  // namespace CORE
