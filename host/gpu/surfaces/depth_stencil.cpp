/*
 * Opens one slice of the depth and stencil surfaces as images, from state that several commands
 * hold. The constructor does this work: size, mip and slices come from the depth buffer's command
 * for both surfaces, while address and pitch come from the command of each. A surface that isn't
 * set stays an empty optional, and Depth and Stencil must not be called for it. CodeOf encodes a
 * float in the format of the depth surface, so that it can be compared with what Depth returns.
 */
#include "host/gpu/surfaces/depth_stencil.h"

#include "host/gpu/commands/state_codes.h"

#include <bit>

namespace host {
namespace {

constexpr uint32_t kR32Float = 0x0D8, kR24Unorm = 0x0D9, kR16Unorm = 0x10A, kR8Uint = 0x143;

uint32_t SurfaceFormatOf(uint32_t depthFormat) {
    switch (depthFormat) {
        case 1:
            return kR32Float;
        case 3:
            return kR24Unorm;
        case 5:
            return kR16Unorm;
        default:
            throw Refusal{"3DSTATE_DEPTH_BUFFER has format " + std::to_string(depthFormat) + ", which is none"};
    }
}

uint32_t PitchIn(uint32_t dword) {
    return Bits(dword, 16, 0) + 1;
}
uint32_t SliceRowsIn(uint32_t dword) {
    // The field counts in fours: 16 means 64 rows between slices.
    return Bits(dword, 14, 0) * 4;
}

// What the commands of all three surfaces share: TileY, mips and slices as the depth buffer's command says.
Surface SurfaceBeside(CommandDwords depthBuffer, uint32_t format, uint32_t sampleCount) {
    Surface surface{.type = SurfaceType::Texture2D, .format = FindSurfaceFormat(format)};
    surface.shape = {
        .tileMode = TileMode::TileY,
        .elementBytes = surface.format->Bytes(),
        .width = Bits(depthBuffer[4], 17, 4) + 1,
        .height = Bits(depthBuffer[4], 31, 18) + 1,
        .sampleCount = sampleCount,
    };
    surface.mip = Bits(depthBuffer[4], 3, 0);
    surface.firstSlice = Bits(depthBuffer[5], 20, 10);
    surface.sliceCount = Bits(depthBuffer[5], 31, 21) + 1;
    return surface;
}

// Cleared blocks stand for the depth of 3DSTATE_CLEAR_PARAMS.
void AddHierarchy(const GpuContext& gpu, Surface& depth) {
    const CommandDwords hierarchy = gpu.Remembered(code::kHierDepthBuffer);
    // The hierarchy has an address, pitch and slice distance of its own; without an address the
    // depth can't be resolved, hence the refusal.
    depth.auxiliary = {AddressIn(hierarchy, 2), PitchIn(hierarchy[1]), SliceRowsIn(hierarchy[4])};
    if (!depth.auxiliary.address) throw Refusal{"depth is hierarchical, but 3DSTATE_HIER_DEPTH_BUFFER sets no surface"};
    depth.clearColor[0] = gpu.RememberedOrZero(code::kClearParams)[1];
}

}  // namespace

DepthStencilImage::DepthStencilImage(GpuContext& gpu, uint32_t slice)
    : sampleCount(1u << Bits(gpu.RememberedOrZero(code::kMultisample)[1], 3, 1)) {
    // In the initialiser above, the field is a power of two: 2 means 4 samples.
    constexpr uint32_t kNull = 7;
    const CommandDwords buffer = gpu.RememberedOrZero(code::kDepthBuffer);
    // A null depth buffer ends it for stencil too, whose size and slices would come from this
    // command.
    if (!buffer[0] || Bits(buffer[1], 31, 29) == kNull) return;
    const uint32_t tests = gpu.RememberedOrZero(code::kDepthStencil)[1];
    const auto open = [&](const Surface& surface, bool isWritten) {
        // The slice counts from the view's first one: slice 2 of a view that starts at 4 opens
        // slice 6 of the surface.
        if (slice >= surface.sliceCount) throw Refusal{"the depth buffer has no slice " + std::to_string(slice)};
        return SurfaceImage(gpu, surface, surface.mip, surface.firstSlice + slice,
                            isWritten ? SurfaceImage::Use::Updated : SurfaceImage::Use::Tested);
    };

    if (const uint64_t address = AddressIn(buffer, 2)) {
        Surface surface = SurfaceBeside(buffer, SurfaceFormatOf(Bits(buffer[1], 20, 18)), sampleCount);
        surface.address = address;
        surface.shape.rowPitch = Bits(buffer[1], 17, 0) + 1;
        surface.shape.sliceRows = SliceRowsIn(buffer[7]);
        ReadTiledResourceMode(Bits(buffer[6], 31, 30), Bits(buffer[6], 29, 26), surface.shape);
        if (Bits(buffer[1], 22, 22)) AddHierarchy(gpu, surface);
        depthFormat = surface.format;
        depthWritable = Bits(buffer[1], 28, 28);
        // Writing needs both the buffer's permission and the bit in the depth test state;
        // otherwise the image is opened for tests.
        depth.emplace(open(surface, depthWritable && Bits(tests, 0, 0)));
        extent = depth->Extent();
    }
    const CommandDwords stencilBuffer = gpu.RememberedOrZero(code::kStencilBuffer);
    // This stands outside the depth branch, so stencil can be opened when the depth address is
    // zero.
    if (Bits(stencilBuffer[1], 31, 31)) {
        Surface surface = SurfaceBeside(buffer, kR8Uint, sampleCount);
        surface.address = AddressIn(stencilBuffer, 2);
        surface.shape.rowPitch = PitchIn(stencilBuffer[1]);
        surface.shape.sliceRows = SliceRowsIn(stencilBuffer[4]);
        stencilWritable = Bits(buffer[1], 27, 27);
        // As for depth, the buffer's command and the test state must both allow writes.
        stencil.emplace(open(surface, stencilWritable && Bits(tests, 2, 2)));
        extent = stencil->Extent();
    }
}

uint32_t DepthStencilImage::CodeOf(float value) const {
    // Needs depthFormat, which is set only together with a depth surface.
    return EncodeTexel(*depthFormat, {std::bit_cast<uint32_t>(value)})[0];
}

}  // namespace host
