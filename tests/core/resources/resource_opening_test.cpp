// Resources that another process shares. It may have written anything into the layout that comes with their memory.
#include "driver/adapter/adapter.h"
#include "driver/core/resources/surfaces/channel_layout.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/core/core_test.h"
#include "tests/resource_flags.h"

#include <functional>

namespace CORE {
namespace {

// Opens resources from layouts such as another process would hand over, and checks which of them
// the device accepts. The fixture makes a layout from a request, passes it as the private data of
// the allocations and returns the error that the device reports. One test changes a working
// request and expects a refusal; the other opens shared resources on a second device and compares
// their sizes with those that the owner asked for.
class SUITE(OpenedResources) : public CoreTest {
protected:
    // What the driver says to memory with such a layout, which agrees with itself.
    HRESULT Open(const LayoutRequest& request, UINT allocations) {
        SurfaceLayout* const layout = core.adapter.layouts->CreateLayout(request);
        // This differs from the E_OUTOFMEMORY that the cases expect, so a request without a layout
        // can't pass for a refused one.
        if (!layout) return E_UNEXPECTED;
        // The allocations share one layout, so a case in two parts differs from one in a single
        // part by the count alone.
        const std::vector<D3DDDI_OPENALLOCATIONINFO> infos(allocations, {0, layout, sizeof *layout});
        const D3D10DDIARG_OPENRESOURCE open{allocations, infos.data()};
        const host::HandleMemory memory(device.CalcPrivateOpenedResourceSize(&open), 0);
        device.OpenResource(&open, {memory.Address()}, nullptr);
        core.adapter.layouts->DestroyLayout(layout);
        const auto errors = device.TakeErrors();
        // With more than one error the answer is S_OK too, so a refusal has to report exactly one.
        return errors.size() == 1 ? errors[0] : S_OK;
    }
};

TEST_F(SUITE(OpenedResources), AreWhatTheDriverWouldMakeOfThem) {
    const LayoutRequest texture =
        ResourceFrom(device.Create(host::Texture{.width = 64, .height = 64, .bind = kTarget, .misc = kShared}))
            ->Layout()
            .request;
    const LayoutRequest buffer =
        ResourceFrom(device.Create(host::Buffer{.size = 64, .misc = kShared}))->Layout().request;
    const struct {
        const char* name;
        const LayoutRequest& request;
        std::function<void(LayoutRequest&)> change;
        UINT allocations = 1;
    } kCases[] = {
        {"smaller texels", texture, [](auto& request) { request.elementBytes = 1; }},
        {"larger texels", texture, [](auto& request) { request.format = LayoutFormatOf(DXGI_FORMAT_R32G32_FLOAT); }},
        {"blocks", texture, [](auto& request) { request.blockWidth = request.blockHeight = 4; }},
        {"another plane", texture, [](auto& request) { request.planeCount = 2; }},
        {"no format of the runtime", texture, [](auto& request) { request.format = LayoutFormat::Stencil; }},
        {"nothing but room", texture, [](auto& request) { request.extraWidth = 64; }},
        {"a buffer in two parts", buffer, [](auto&) {}, 2},
        {"depth in two parts", texture, [](auto& request) { request.flags.Set(LayoutFlag::DepthStencil); }, 2},
        {"a pool of texels", texture, [](auto& request) { request.usage = MemoryUsage::TilePool; }, 2},
        {"a heap of the driver", buffer, [](auto& request) { request.usage = MemoryUsage::InstructionHeap; }},
        {"what blocks hold", texture, [](auto& request) { request.usage = MemoryUsage::Auxiliary; }},
        {"channels without slices", texture, [](auto& request) { request.flags.Set(kFourNeighbours); }},
    };
    for (const auto& [name, request, change, allocations] : kCases) {
        // A copy, because several cases start from the same request.
        LayoutRequest changed = request;
        change(changed);
        EXPECT_EQ(Open(changed, allocations), E_OUTOFMEMORY) << name;
    }
}

TEST(SUITE(OpenedLayouts), HaveTheSizeThatTheyWereCreatedWith) {
    // Both flags can make a layout larger than its description. The opened resource has to give
    // the described size, 100 bytes or 40 rows, and not that of the layout.
    host::Adapter adapter(InfoWith(kFamily, {adapter_info::kGuardsVertexBuffers, adapter_info::kTallCaptures}));
    host::Device owner(adapter), other(adapter);
    const auto sizeOf = [&](const auto& description) {
        return ResourceFrom(other.Open(owner, owner.Create(description)))->desc.mip0;
    };
    EXPECT_EQ(sizeOf(host::Buffer{.size = 100, .bind = kVertices, .misc = kShared}).TexelWidth, 100u);
    const host::Texture capture{.width = 64, .height = 40, .bind = kTarget | D3D11_DDI_BIND_CAPTURE, .misc = kShared};
    EXPECT_EQ(sizeOf(capture).TexelHeight, 40u);
}

}  // namespace
}  // namespace CORE
