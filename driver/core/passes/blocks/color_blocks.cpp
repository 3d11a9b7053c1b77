/*
 * Draws over a colour surface with one pixel for each group of texels, so that the pixel stage's
 * resolve mode does the work and the kernel's colour doesn't matter. Settle runs such a pass for
 * each mip, and the two settling functions differ in the mode and in the marks they drop.
 * ForgetBlocks instead zeros the auxiliary memory itself. In all three the marks in auxRecord
 * change only after the passes have succeeded, so a failure leaves the blocks marked and the work
 * can be done again.
 */
#include "driver/core/passes/blocks/color_blocks.h"

#include "driver/common/round_up.h"
#include "driver/core/cmdbuf/predication_off.h"
#include "driver/core/passes/slice_surface.h"
#include "driver/core/resources/surfaces/surface_allocation.h"
#include "driver/core/resources/surfaces/surface_state_template.h"

namespace CORE {
namespace {

// An instance of the rectangle for each slice.
consteval PassCommands Settling(FastClearResolve resolve) {
    return PassCommands{{
        .generatedIds = {.instanceId = {true, 1, 0}},
        .clip = {.firstSliceOnly = false},
        .pixel = {.resolve = resolve},
    }};
}
constexpr PassCommands kSettlingAll = Settling(FastClearResolve::Full);
// Partial goes with surfaces that may hold compressed blocks, which it leaves alone;
// SettleClearedBlocks chooses between the two.
constexpr PassCommands kSettlingCleared = Settling(FastClearResolve::Partial);

uint32_t SlicesOfMip(const Resource& resource, uint32_t mip) {
    // Slices with memory of their own are drawn one allocation at a time, so each surface has just
    // one. Otherwise a volume loses slices with each mip: a depth of 16 leaves 4 at mip 2, and
    // never less than 1.
    if (resource.slices) return 1;
    return resource.desc.IsVolume() ? std::max(resource.desc.mip0.TexelDepth >> mip, 1u) : resource.desc.arraySize;
}

HRESULT Settle(Device& device, Resource& resource, const PassCommands& commands) {
    // A predicate of the application must not skip these draws, since the marks will say
    // afterwards that they took place.
    const ScopedPredicationOff predicationOff(device);
    const ResourceDesc& desc = resource.desc;
    // Lower blocks mean more rows: a height of 600 gives 38 rows of 16 but 20 of 32, each rounded
    // up to an even count.
    const uint32_t rowsOfBlock = desc.Binds(D3D11_DDI_BIND_UNORDERED_ACCESS) ? kRowsOfAccessedBlock : kRowsOfBlock;
    HRESULT hr = S_OK;
    // Each mip needs a pass of its own because the size in blocks differs. The first failure ends
    // the loop and is returned.
    for (uint32_t mip = 0; mip < desc.mipLevels && Succeeded(hr); ++mip) {
        const PassRectangle blocks = BlocksOfMip(desc, mip, rowsOfBlock);
        InternalPass pass(device, {.kernel = kClearTargetKernel,
                                   .commands = commands,
                                   .width = static_cast<uint32_t>(blocks.right),
                                   .height = static_cast<uint32_t>(blocks.bottom),
                                   .samples = desc.sampleCount,
                                   .closing = Barrier::RenderTargetFlush});
        pass.SetRectangles({&blocks, 1});
        for (GpuAllocation& memory : resource.Allocations()) {
            PassSurface surface = SurfaceOfMip(device, resource, mip, memory);
            pass.Draw({&surface, 1}, SlicesOfMip(resource, mip));
        }
        hr = pass.Finish();
    }
    return hr;
}

BlockMarks& BlockMarksToChange(Device& device, Resource& resource) {
    // Marks are changed through the journal of the commands being written, never directly.
    return resource.auxRecord->blocks.Change(device.commands.journal);
}

void NoteSettled(Device& device, Resource& resource) {
    BlockMarks& marks = BlockMarksToChange(device, resource);
    marks.anyCleared = marks.anyCompressed = false;
}

}  // namespace

// Counts blocks, not texels, as the far corner of a rectangle that starts at 0. A mip never
// shrinks below one texel, so the result is never empty.
PassRectangle BlocksOfMip(const ResourceDesc& desc, uint32_t mip, uint32_t rowsOfBlock) {
    constexpr uint32_t kRowBytes = 256;
    const uint32_t width = std::max(desc.mip0.TexelWidth >> mip, 1u);
    const uint32_t height = std::max(desc.mip0.TexelHeight >> mip, 1u);
    uint32_t columns, rows = (height + 1) / 2;
    switch (desc.sampleCount) {
        case 1: {
            // A block is 256 bytes wide. With 4 bytes per texel that is 64 texels, so a width of
            // 1000 is rounded up to 1024 and gives 16 columns. Rounding to twice the block keeps
            // both counts even.
            const uint32_t texels = kRowBytes / desc.Format().elementBytes;
            columns = RoundUp(width, 2 * texels) / texels;
            rows = RoundUp(height, 2 * rowsOfBlock) / rowsOfBlock;
            break;
        }
        case 2:
        // With several samples a pixel stands for two rows and, here, 8 texels across: a width of
        // 1000 gives 125 columns. With 8 samples it is 2 across, and with more just 1.
        case 4:
            columns = (width + 7) / 8;
            break;
        case 8:
            columns = (width + 1) / 2;
            break;
        default:
            columns = width;
    }
    return {0, 0, static_cast<float>(columns), static_cast<float>(rows), {}, {}, {}};
}

PassSurface SurfaceOfMip(const Device& device, Resource& resource, uint32_t mip, GpuAllocation& memory) {
    PassSurface surface{resource.surfaceState, &memory, &resource, true};
    const uint32_t slices = SlicesOfMip(resource, mip);
    if (resource.desc.IsVolume()) {
        // A volume keeps its type and depth and only has its target extent narrowed to this mip.
        // Everything else is described as a two-dimensional array.
        surface.state.Set<surface::kTargetExtent>(slices);
    } else {
        surface.state.Set<surface::kType>(SurfaceType::TwoD);
        surface.state.Set<surface::kDepth>(slices);
    }
    surface.state.Set<surface::kLevel>(mip);
    SetSurfaceFormat(device, surface.state, resource.auxRecord->blocks->clear.format);
    return surface;
}

HRESULT SettleBlocks(Device& device, Resource& resource) {
    if (const HRESULT hr = Settle(device, resource, kSettlingAll); Failed(hr)) return hr;
    NoteSettled(device, resource);
    return ForgetOldTexels(device);
}

HRESULT SettleClearedBlocks(Device& device, Resource& resource) {
    // A surface that doesn't compress has no compressed blocks to spare, so the full resolve
    // serves it.
    const PassCommands& commands = resource.Compresses() ? kSettlingCleared : kSettlingAll;
    if (const HRESULT hr = Settle(device, resource, commands); Failed(hr)) return hr;
    // anyCompressed stays as it was, unlike after SettleBlocks.
    BlockMarksToChange(device, resource).anyCleared = false;
    return ForgetOldTexels(device);
}

// As plain memory, which zeros fill in any order.
HRESULT ForgetBlocks(Device& device, Resource& resource) {
    constexpr uint32_t kTexelBytes = 16, kMostTexels = 16384;
    // The auxiliary part is treated as a row of 16-byte texels, cut into rectangles that fit a
    // target: 1 MiB makes 65536 texels. Each part's offset counts from where the auxiliary data
    // begins.
    const auto [begin, size] = PlaceOfAuxiliary(resource);

    InternalPass pass(device, {.kernel = kClearTargetKernel,
                               .width = kMostTexels,
                               .height = kMostTexels,
                               .closing = Barrier::RenderTargetFlush});
    for (const CopyRectangle& part : CopyRectanglesOf(static_cast<uint32_t>(size / kTexelBytes), kTexelBytes)) {
        if (part.width == 0) continue;
        const PassRectangle zeros = RectangleOfTexels({0, 0, part.width, part.height}, {});
        PassSurface surface = SurfaceOfRows(device, {resource.AuxAllocation(), begin + part.offset}, part.pitch,
                                            part.width, part.height, RawTexelsOf(kTexelBytes), true);
        pass.SetRectangles({&zeros, 1});
        pass.Draw({&surface, 1});
    }
    const HRESULT hr = pass.Finish();
    if (Succeeded(hr)) NoteSettled(device, resource);
    return hr;
}

}  // namespace CORE
