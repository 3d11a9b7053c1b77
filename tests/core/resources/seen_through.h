// Sees a resource as the GPU does, which knows nothing but a view's surface state and the memory behind it.
#pragma once

#include "driver/core/resources/views/views.h"
#include "host/gpu/surfaces/surface_view.h"
#include "tests/bytes.h"
#include "tests/host/gpu/gpu_fixture.h"

#include <bit>
#include <cmath>

namespace CORE {

// The view behind any handle.
inline const ShaderResourceView& Look(D3D10DDI_HSHADERRESOURCEVIEW view) {
    return *ViewFrom<ShaderResourceView>(view);
}
inline const RenderTargetView& Look(D3D10DDI_HRENDERTARGETVIEW view) {
    return *ViewFrom<RenderTargetView>(view);
}
inline const DepthStencilView& Look(D3D10DDI_HDEPTHSTENCILVIEW view) {
    return *ViewFrom<DepthStencilView>(view);
}
inline const UnorderedAccessView& Look(D3D11DDI_HUNORDEREDACCESSVIEW view) {
    return *ViewFrom<UnorderedAccessView>(view);
}

// Copies the surface behind a view into test memory, points a copy of its surface state there and
// lets the host's GPU code read it. The copy is made once in the constructor, so what the driver
// writes later doesn't show.
class SeenThrough {
public:
    template <class Handle>
    explicit SeenThrough(Handle view) : gpu_(kFamily, memory_) {
        const View& seen = Look(view);
        memory_.Add(kState, sizeof seen.surfaceState);
        memory_.Add(kSurface, seen.memory->surfaceSize);
        CpuMapping mapping;
        EXPECT_EQ(mapping.Lock(*seen.memory->device, LockFlags::Read, *seen.memory), S_OK);
        // The whole surface is copied, not just the part the view shows, so that the view's offset
        // and the places of mips and slices stay valid.
        std::ranges::copy_n(mapping.Bytes(), seen.memory->surfaceSize, memory_.From(kSurface).begin());

        SurfaceState state = seen.surfaceState;
        // The state holds the driver's address, which means nothing in the test memory.
        state.SetAddress(kSurface + seen.offset);
        memory_.Put(kState, host::Dwords(state.dwords.begin(), state.dwords.end()));
        surface = host::ReadSurfaceState(gpu_, kState);
        // Views for sampling keep their first level in a field of its own; for the others the
        // decoded mip is the one they write to.
        firstMip =
            std::is_same_v<Handle, D3D10DDI_HSHADERRESOURCEVIEW> ? state.Get<surface::kFirstLevel>() : surface.mip;
    }

    // Row by row without gaps. Mips and slices count from the view's first ones.
    ByteVector Texels(uint32_t mip = 0, uint32_t slice = 0) {
        const host::SurfaceShape& shape = surface.shape;
        const host::PlacedMip placed = host::Place(shape, firstMip + mip, surface.firstSlice + slice);
        const auto* const memory = reinterpret_cast<const uint8_t*>(memory_.From(surface.address).data());
        ByteVector texels;
        for (uint32_t y = 0; y < host::MipHeight(shape, firstMip + mip); ++y) {
            const uint32_t rowBytes = host::MipWidth(shape, firstMip + mip) * shape.elementBytes;
            // A row needn't lie in one piece, so its runs are appended in order of x.
            placed.Row(y).ForEachRun(0, rowBytes, [&](uint64_t offset, uint32_t, uint32_t count) {
                texels.insert(texels.end(), memory + offset, memory + offset + count);
            });
        }
        return texels;
    }

    // As shaders get it, in 255ths.
    std::array<int, 4> ColorAt(int32_t x, int32_t y) {
        std::array<int, 4> color;
        // Components arrive as the bits of floats: 1.0 gives 255, and 0.5 gives 127.5, rounded to
        // 128.
        std::ranges::transform(
            host::SurfaceView(gpu_, kState, host::SurfaceView::Use::Sampled).Read({x, y}), color.begin(),
            [](uint32_t component) { return static_cast<int>(std::lround(std::bit_cast<float>(component) * 255)); });
        return color;
    }

    host::Surface surface;
    uint32_t firstMip = 0;

private:
    // The surface lies above 4 GiB, so an address cut to 32 bits wouldn't reach it.
    static constexpr uint64_t kState = host::TestMemory::kData, kSurface = 0x4'1000'0000;

    // Declared before the context, which is constructed with it.
    host::TestMemory memory_;
    host::GpuContext gpu_;
};

}  // namespace CORE
