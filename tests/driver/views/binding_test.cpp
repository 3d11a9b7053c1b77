// What a view's surface state leads to when the view is bound.
#define CORE kin9
#define CORE_FAMILY 9
#include "driver/core/state/surface_states.h"
#include "tests/device_test.h"

#include <cstring>

namespace {

// core refers into device, and device is built from adapter, so the three members must stay
// declared in this order.
class ViewBinding : public testing::Test {
protected:
    // What the GPU finds at an address of this memory.
    static uint32_t DwordAt(const kin9::GpuAllocation& memory, kin9::GpuAddress address) {
        uint32_t dword;
        // The offset is the distance from the allocation's GPU start, so the address must lie
        // inside this memory; nothing here checks that. Copying bytes makes no demand on
        // alignment.
        std::memcpy(&dword, memory.cpuAddress + (address - kin9::AddressOf(memory)), sizeof dword);
        return dword;
    }

    host::Adapter adapter{Family::Kin9};
    host::Device device{adapter};
    kin9::Device& core = kin9::DeviceFrom(device.tables.hDevice);
};

TEST_F(ViewBinding, FollowsABufferThatIsWrittenWhileTheGpuReadsIt) {
    const auto buffer = device.Create(
        host::Buffer{.size = 64, .bind = D3D10_DDI_BIND_SHADER_RESOURCE, .usage = D3D10_DDI_USAGE_DYNAMIC});
    // Element 2 of a four-byte format puts the view 8 bytes into the buffer, so a state that loses
    // the offset would read another dword.
    const auto view = device.Create(
        host::ShaderResourceView{.resource = buffer, .format = DXGI_FORMAT_R32_UINT, .first = 2, .count = 4});
    auto& bound = *kin9::ViewFrom<kin9::ShaderResourceView>(view);
    for (uint32_t frame = 1; frame < 5; ++frame) {
        // A discard may hand out other memory while the GPU still reads the old. The view is
        // therefore relocated after each write, and must lead to this frame's number and not an
        // earlier one.
        const auto mapped = device.Map(buffer, D3D10_DDI_MAP_WRITE_DISCARD);
        static_cast<uint32_t*>(mapped.pData)[2] = frame;
        device.Unmap(buffer);
        const kin9::SurfaceState& state = kin9::RelocateView(core, bound, false);
        EXPECT_EQ(DwordAt(*bound.memory, state.Address()), frame);
        EXPECT_TRUE(kin9::IsInBatch(core, *bound.memory));
    }
}

TEST_F(ViewBinding, BringsTheHiddenCounterAlong) {
    constexpr UINT kStructured = D3D11_DDI_RESOURCE_MISC_BUFFER_STRUCTURED;
    const auto buffer = device.Create(
        host::Buffer{.size = 64, .bind = D3D11_DDI_BIND_UNORDERED_ACCESS, .misc = kStructured, .stride = 16});
    const auto view =
        device.Create(host::UnorderedAccessView{.resource = buffer, .flags = D3D11_DDI_BUFFER_UAV_FLAG_APPEND});
    auto& bound = *kin9::ViewFrom<kin9::UnorderedAccessView>(view);
    const kin9::SurfaceState& state = kin9::RelocateView(core, bound);
    // The counter has memory of its own, reached through the auxiliary address, and starts at
    // zero.
    EXPECT_EQ(DwordAt(bound.counter, state.AuxiliaryAddress()), 0);
    EXPECT_TRUE(kin9::IsInBatch(core, bound.counter));
}

TEST_F(ViewBinding, SetsTheSurfacesOfDepthAndStencil) {
    const auto texture = device.Create(host::Texture{
        .width = 256, .height = 64, .format = DXGI_FORMAT_D24_UNORM_S8_UINT, .bind = D3D10_DDI_BIND_DEPTH_STENCIL});
    auto& bound = *kin9::ViewFrom<kin9::DepthStencilView>(device.Create(host::DepthStencilView{texture}));
    const kin9::DepthAux& beside = *kin9::ResourceFrom(texture)->depth;
    const kin9::DepthStencilSurfaces surfaces = kin9::RelocateDepthStencil(core, bound);
    // Depth takes 4 bytes a texel, so a row is 1024 bytes; stencil lies in a separate surface with
    // 1 byte a texel.
    EXPECT_EQ(surfaces.depth.pitch, 256 * 4);
    EXPECT_EQ(surfaces.stencil.surface.pitch, 256);
    EXPECT_EQ(surfaces.depth.address, kin9::AddressOf(*bound.memory));
    EXPECT_EQ(surfaces.stencil.surface.address, kin9::AddressOf(beside.stencil));
    // A zero address means no hierarchical depth, so this holds whether or not the texture has it.
    EXPECT_EQ(surfaces.hierarchical.surface.address != 0, beside.IsHierarchical());
}

}  // namespace
