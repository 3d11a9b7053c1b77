// What the driver notes of the resources that it creates, and what it asks their layouts for.
#include "driver/core/resources/resource.h"

#include "driver/core/cmdbuf/space.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/resources/resource_counts.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/core/core_test.h"
#include "tests/resource_flags.h"

#include <vector>

namespace CORE {
namespace {

using host::Buffer;
using host::Texture;
using testing::Each;
using testing::ElementsAre;
using testing::Optional;

// Creates resources and checks what the driver keeps of them: the value of a single texel, the
// counts of shared ones, initial contents that wait for the GPU, and the layout requests. The
// fixture's tests use one device throughout, and a second one where a resource is opened. The
// layout test makes a device for each setting of an adapter flag instead, so that requests with
// and without the flag can be compared.
class SUITE(Resources) : public CoreTest {};

TEST_F(SUITE(Resources), KnowTheirOnlyTexel) {
    const uint64_t texel = 0x1122334455667788;
    const D3D10_DDIARG_SUBRESOURCE_UP contents{&texel, 8, 8};
    const auto known = [&](const Texture& texture) {
        return ResourceFrom(device.Create(texture, std::span(&contents, 1)))->onlyTexel;
    };
    // The low 16 bits are 0x7788. From the lowest bit up they give 0x08, then 0x1C, then 0x1D in
    // five bits each, and 0 in the last one, so channels are listed as they lie in memory.
    EXPECT_THAT(known({.format = DXGI_FORMAT_B5G5R5A1_UNORM, .bind = kSampled}),
                Optional(ElementsAre(0x08, 0x1C, 0x1D, 0)));
    EXPECT_THAT(known({.format = DXGI_FORMAT_R16G16B16A16_UNORM, .bind = kSampled}),
                Optional(ElementsAre(0x7788, 0x5566, 0x3344, 0x1122)));
    // Nothing is noted for two texels, for bindings that let the GPU write, or for a float format.
    EXPECT_EQ(known({.width = 2, .bind = kSampled}), std::nullopt);
    EXPECT_EQ(known({.bind = kTarget}), std::nullopt);
    EXPECT_EQ(known({.bind = kSampled | kAccessed}), std::nullopt);
    EXPECT_EQ(known({.format = DXGI_FORMAT_R32_FLOAT, .bind = kSampled}), std::nullopt);
}

TEST_F(SUITE(Resources), AreCounted) {
    constexpr UINT kRestricted = D3D11_1DDI_RESOURCE_MISC_RESTRICTED_CONTENT;
    const auto create = [&](UINT misc) { return device.Create(Texture{.width = 8, .bind = kTarget, .misc = misc}); };
    const auto first = create(kShared | kRestricted), second = create(kShared | kRestricted);
    // Counted as created but not as restricted and shared, like the one after it, which leaves 4
    // and 2.
    create(kShared | kRestricted | D3D11_1DDI_RESOURCE_MISC_RESTRICT_SHARED);
    create(kShared);
    EXPECT_EQ(core.resources.created, 4);
    EXPECT_EQ(core.resources.restrictedShared, 2);

    // One that was opened is not among them.
    host::Device other(adapter);
    const ResourceCounts& counts = DeviceFrom(other.tables.hDevice).resources;
    // Opening and destroying on the other device has to leave its count at zero, so neither may
    // change it without the other.
    const auto opened = other.Open(device, second);
    other.Destroy(opened);
    EXPECT_EQ(counts.restrictedShared, 0);
    device.Destroy(first);
    // The batch is submitted before the count is read, so the drop needn't show at the destroy
    // itself.
    device.Flush(0, 0);
    EXPECT_EQ(core.resources.restrictedShared, 1);
}

// The CPU can't write there.
TEST_F(SUITE(Resources), GetProtectedContentsFromTheGpu) {
    const std::vector<uint32_t> texels(64 * 4, 0x12345678);
    const D3D10_DDIARG_SUBRESOURCE_UP slice{texels.data(), 64 * 4};
    const Texture texture{.width = 64, .height = 4, .bind = kSampled, .misc = kResourceMiscProtected, .slices = 2};
    // Both slices take their texels from the same 256 dwords.
    const auto resource = device.Create(texture, std::vector(2, slice));
    // The memory still reads as zero. Preparing the resource puts the copy into the batch, and
    // finishing the batch makes the GPU carry it out.
    EXPECT_THAT(device.Contents(resource, 0, 1), Each(0));
    PrepareResourceForUse(core, *ResourceFrom(resource));
    device.Finish();
    EXPECT_EQ(device.Contents(resource, 0, 0), texels);
    EXPECT_EQ(device.Contents(resource, 0, 1), texels);
    EXPECT_FALSE(ResourceFrom(resource)->mapCopy);
}

TEST_F(SUITE(Resources), KeepProtectedContentsUntilTheyAreWritten) {
    const std::vector<uint32_t> texels(64, 0x12345678);
    const D3D10_DDIARG_SUBRESOURCE_UP contents{texels.data(), 64 * 4};
    const auto resource =
        device.Create(Texture{.width = 64, .bind = kSampled, .misc = kResourceMiscProtected}, std::span(&contents, 1));
    // One no-op short of kKeptFreeCommands, so that the map below has to submit the batch, and
    // that submission fails.
    FillBatch(kKeptFreeCommands - SizeOf<MiNoop>);
    adapter.kernel.FailCall(host::KernelCall::SubmitCommand, 1, E_OUTOFMEMORY);
    EXPECT_FALSE(device.Map(resource, D3D10_DDI_MAP_READ).pData);
    EXPECT_THAT(device.TakeErrors(), ElementsAre(E_OUTOFMEMORY));
    // The failed map must not have used up the initial contents: a second one still finds them,
    // down to the last of the 64 texels.
    const auto mapped = device.Map(resource, D3D10_DDI_MAP_READ);
    ASSERT_TRUE(mapped.pData);
    EXPECT_EQ(static_cast<const uint32_t*>(mapped.pData)[63], 0x12345678u);
    device.Unmap(resource);
}

// --- what some adapters need ---------------------------------------------------------------------------------------

// The layout's request, for a device whose adapter has this flag or lacks it.
template <class Description>
LayoutRequest RequestFor(const Description& description, AdapterBit flag, bool on) {
    AdapterInfo info = host::DefaultAdapterInfo(kFamily);
    // Set in both directions, so the result doesn't depend on the default for the family.
    info.Set(flag, on);
    OpenedDevice opened(info);
    // Returned by value, since the device and its resource end with this function.
    return ResourceFrom(opened.device.Create(description))->Layout().request;
}

TEST(SUITE(ResourceLayouts), HaveRoomWhereTheAdapterNeedsIt) {
    const SwitchedOn compression("RenderCompression");
    const Buffer vertices{.size = 100, .bind = kVertices, .usage = kImmutable};
    const Texture capture{.width = 64, .height = 40, .bind = kTarget | D3D11_DDI_BIND_CAPTURE};
    const Texture depth{
        .width = 64, .height = 40, .format = DXGI_FORMAT_R24G8_TYPELESS, .bind = kDepth | kSampled, .samples = 4};
    for (const bool on : {false, true}) {
        // The guard adds 4096 bytes to the 100. Below, 40 rows grow to 64, and the stencil asks
        // for 2 MiB of alignment where 0 states no wish.
        EXPECT_EQ(RequestFor(vertices, adapter_info::kGuardsVertexBuffers, on).width, on ? 4196 : 100);
        EXPECT_EQ(RequestFor(capture, adapter_info::kTallCaptures, on).height, on ? 64 : 40);
        EXPECT_EQ(RequestFor(depth, adapter_info::kFarCompressedStencil, on).baseAlignment, on ? 2 << 20 : 0);
    }
}

}  // namespace
}  // namespace CORE
