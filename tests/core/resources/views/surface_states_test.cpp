// What a view's surface state leads to when the view is bound.
#include "driver/core/resources/views/surface_states.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/core/core_test.h"

namespace CORE {
namespace {

class SUITE(ViewBinding) : public CoreTest {};

// Each discard map may give the buffer other memory, so the view's state is relocated again in
// each round and compared with the memory the view then holds. Index 2 of the mapped uint32_t
// values is the view's first element, 2 * 4 = 8 bytes into the buffer. Frames count from 1, so
// memory that is still zero can't pass.
TEST_F(SUITE(ViewBinding), FollowsABufferThatIsWrittenWhileTheGpuReadsIt) {
    const auto buffer = device.Create(
        host::Buffer{.size = 64, .bind = D3D10_DDI_BIND_SHADER_RESOURCE, .usage = D3D10_DDI_USAGE_DYNAMIC});
    const auto view = device.Create(
        host::ShaderResourceView{.resource = buffer, .format = DXGI_FORMAT_R32_UINT, .first = 2, .count = 4});
    auto& bound = *ViewFrom<ShaderResourceView>(view);
    for (uint32_t frame = 1; frame < 5; ++frame) {
        const auto mapped = device.Map(buffer, D3D10_DDI_MAP_WRITE_DISCARD);
        static_cast<uint32_t*>(mapped.pData)[2] = frame;
        device.Unmap(buffer);
        const SurfaceState& state = RelocateView(core, bound, false);
        EXPECT_EQ(ValueIn(*bound.memory, state.Address() - AddressOf(*bound.memory)), frame);
        // The right address isn't enough: the memory must also be listed with the batch that will
        // read it.
        EXPECT_TRUE(IsInBatch(core, *bound.memory));
    }
}

TEST_F(SUITE(ViewBinding), BringsTheHiddenCounterAlong) {
    constexpr UINT kStructured = D3D11_DDI_RESOURCE_MISC_BUFFER_STRUCTURED;
    const auto buffer = device.Create(
        host::Buffer{.size = 64, .bind = D3D11_DDI_BIND_UNORDERED_ACCESS, .misc = kStructured, .stride = 16});
    const auto view =
        device.Create(host::UnorderedAccessView{.resource = buffer, .flags = D3D11_DDI_BUFFER_UAV_FLAG_APPEND});
    auto& bound = *ViewFrom<UnorderedAccessView>(view);
    // For an appending view the state has a second address, which must lead to the counter's
    // memory, where a new counter reads 0.
    const SurfaceState& state = RelocateView(core, bound);
    EXPECT_EQ(ValueIn(bound.counter.memory, state.AuxiliaryAddress() - AddressOf(bound.counter.memory)), 0);
    EXPECT_TRUE(IsInBatch(core, bound.counter.memory));
}

TEST_F(SUITE(ViewBinding), SetsTheSurfacesOfDepthAndStencil) {
    const auto texture = device.Create(host::Texture{
        .width = 256, .height = 64, .format = DXGI_FORMAT_D24_UNORM_S8_UINT, .bind = D3D10_DDI_BIND_DEPTH_STENCIL});
    auto& bound = *ViewFrom<DepthStencilView>(device.Create(host::DepthStencilView{texture}));
    const DepthAux& beside = *ResourceFrom(texture)->depth;
    const DepthStencilSurfaces surfaces = RelocateDepthStencil(core, bound);
    // Depth and stencil lie in separate surfaces: 256 texels take 4 bytes each in the first and
    // one byte each in the second.
    EXPECT_EQ(surfaces.depth.pitch, 256 * 4);
    EXPECT_EQ(surfaces.stencil.surface.pitch, 256);
    EXPECT_EQ(surfaces.depth.address, AddressOf(*bound.memory));
    EXPECT_EQ(surfaces.stencil.surface.address, AddressOf(beside.stencil));
    // Holds with or without a hierarchical surface: the address is zero exactly when there is
    // none.
    EXPECT_EQ(surfaces.hierarchical.surface.address != 0, beside.IsHierarchical());
}

// The texture cache holds texels as they were read.
TEST(SUITE(SurfaceFormats), InvalidateTheTextureCacheWhenTheyChange) {
    AdapterInfo info = host::DefaultAdapterInfo(kFamily);
    for (const bool applies : {false, true}) {
        info.Set(adapter_info::kFormatChangeInvalidates, applies);
        // Opened after the setting is changed, and anew for both values, so no format tracked in
        // the first round reaches the second.
        OpenedDevice opened(info);
        Resource& resource = *ResourceFrom(opened.device.Create(host::Texture{.width = 8}));
        // Returns how many bytes of commands the call has added to the stream.
        const auto bytesFor = [&](SurfaceFormat format) {
            const uint32_t before = opened.stream.Offset();
            TrackSurfaceFormatChange(opened.core, resource, format);
            return opened.stream.Offset() - before;
        };
        const uint32_t once = applies ? 24 : 0;
        // Neither the first format nor its repetition costs anything. The change to UINT does, and
        // the way back is free because no draw has come in between.
        EXPECT_EQ(bytesFor(SurfaceFormat::R8G8B8A8_UNORM), 0);
        EXPECT_EQ(bytesFor(SurfaceFormat::R8G8B8A8_UNORM), 0);
        EXPECT_EQ(bytesFor(SurfaceFormat::R8G8B8A8_UINT), once);
        EXPECT_EQ(bytesFor(SurfaceFormat::R8G8B8A8_UNORM), 0);  // until the next draw
    }
}

}  // namespace
}  // namespace CORE
