/*
 * Draws the rectangles of internal passes without the shader cores. DrawPass first checks the
 * remembered state, then fetches three vertices for each rectangle of each instance, makes an area
 * of them and cuts it to the clip area. What is left goes either to WorkOnBlocks, for fast clears
 * and resolves, or to the pixel kernel and then to WriteDepthStencil. One PassSurfaces serves the
 * whole draw, so its rectangles share the opened images.
 */
#include "host/gpu/passes/pass_drawing.h"

#include "host/gpu/commands/state_codes.h"
#include "host/gpu/passes/depth_writes.h"
#include "host/gpu/pipeline/vertex_fetch.h"
#include "host/gpu/pipeline/viewport.h"

#include <bit>

namespace host {
namespace {

// State that an internal pass has to set, because an application's would change its pixels.
struct PassNeed {
    uint16_t code;
    uint8_t dword;
    // The dword's bits under the mask have to equal the value.
    uint32_t mask, value;
    const char* reason;
};

// The first row that isn't met gives the reason. State that reads as zeros meets the rows that
// want 0, but not those for the topology and the sample mask.
constexpr PassNeed kPassNeeds[] = {
    {code::kTopology, 1, 0x3F, 0x0F, "an internal pass draws rectangle lists"},
    {code::kVs, 7, 1, 0, "a vertex kernel is still on in an internal pass"},
    {code::kHs, 2, 1u << 31, 0, "a hull kernel is still on in an internal pass"},
    {code::kTe, 1, 1, 0, "the tessellator is still on in an internal pass"},
    {code::kDs, 7, 1, 0, "a domain kernel is still on in an internal pass"},
    {code::kGs, 7, 1, 0, "a geometry kernel is still on in an internal pass"},
    {code::kStreamOut, 1, 3u << 30, 0, "stream output is still on in an internal pass"},
    {code::kSf, 1, 2, 0, "the viewport transform is still on in an internal pass, whose positions are in pixels"},
    {code::kSampleMask, 1, 1, 1, "the sample mask keeps an internal pass from writing"},
};

void CheckPassState(const GpuContext& gpu) {
    for (const auto& [code, dword, mask, value, reason] : kPassNeeds)
        if ((gpu.RememberedOrZero(code)[dword] & mask) != value) throw Refusal{reason};

    // The low 6 bits are no part of the offset: 0x1041 leads to 0x1040, and to the target's dword
    // at 0x1044, both counted from the dynamic state.
    const uint64_t blend = gpu.dynamicState + (gpu.Remembered(code::kBlend)[1] & ~0x3Fu);
    const auto target = gpu.Load<uint32_t>(blend + 4);
    if (Bits(target, 31, 31) || Bits(target, 3, 0)) throw Refusal{"an internal pass blends, or leaves out components"};

    constexpr uint32_t kNull = 7;
    const uint32_t tests = gpu.RememberedOrZero(code::kDepthStencil)[1];
    // A stencil test that comes with stencil writes belongs to the pass itself; WriteDepthStencil
    // checks that one.
    const bool testsDepth = Bits(tests, 1, 1), testsStencil = Bits(tests, 3, 3) && !Bits(tests, 2, 2);
    if ((testsDepth || testsStencil) && Bits(gpu.RememberedOrZero(code::kDepthBuffer)[1], 31, 29) != kNull)
        throw Refusal{"an application's depth buffer is still on in an internal pass"};
}

// The caller has to make sure that the elements fit into Vertex::kSlots; slots without an element
// stay zero. The start is widened to 64 bits so that adding the vertex can't wrap.
Vertex FetchVertex(const VertexFetch& fetch, uint32_t vertex, uint32_t instance, const DrawCounts& counts) {
    const VertexFetch::Vertex fetched = {int64_t{counts.start} + vertex, vertex, instance, counts.startInstance};
    Vertex result;
    for (uint32_t element = 0; element < fetch.Elements(); ++element) {
        if (!fetch.Reaches(element, fetched)) throw Refusal{"a vertex lies behind the end of its buffer"};
        result.slots[element] = fetch.Fetch(element, fetched);
    }
    return result;
}

// The corners come in the order right bottom, left bottom, left top.
PixelRectangle AreaOf(const std::array<Vertex, 3>& corners) {
    const auto x = [&](int corner) { return std::bit_cast<float>(corners[corner].slots[1][0]); };
    const auto y = [&](int corner) { return std::bit_cast<float>(corners[corner].slots[1][1]); };
    // The left edge has to be vertical and the bottom edge level, compared exactly. The right top
    // corner follows from the other three.
    if (x(1) != x(2) || y(0) != y(1)) throw Refusal{"three corners form no rectangle"};
    return {FirstPixel(x(2)), FirstPixel(y(2)), FirstPixel(x(0)), FirstPixel(y(0))};
}

// Viewport, scissor and, on Kin9, the drawing rectangle.
PixelRectangle ClipArea(const GpuContext& gpu) {
    const PixelRectangle area = ViewportArea(gpu, 0);
    if (gpu.family != Family::Kin9) return area;
    const CommandDwords rectangle = gpu.Remembered(code::kDrawingRectangle);
    return area.Cut(InclusiveRectangle(rectangle[1], rectangle[2]));
}

// --- auxiliary surfaces ----------------------------------------------------------------------------------------------

struct Unit {
    int32_t width, height;
};

// Fast clears and resolves draw to blocks of texels. By this many a pixel of theirs:
Unit BlockUnit(const SurfaceShape& shape) {
    constexpr uint32_t kRowBytes = 256;
    constexpr int32_t kRows = 32;
    switch (shape.sampleCount) {
        case 1:
            // Elements of 4 bytes give 256 / 4 = 64, so a pixel of the pass covers 64 x 32 texels.
            return {static_cast<int32_t>(kRowBytes / shape.elementBytes), kRows};
        case 2:
        case 4:
            return {8, 2};
        case 8:
            return {2, 2};
        default:
            return {1, 2};
    }
}

enum class BlockWork : uint8_t { None, Clear, PartialResolve, FullResolve };

BlockWork BlockWorkOf(const GpuContext& gpu) {
    const uint32_t pixelStage = gpu.Remembered(code::kPs)[6];
    const uint32_t full = gpu.family == Family::Kin9 ? 3 : 2;
    if (Bits(pixelStage, 8, 8)) return BlockWork::Clear;
    switch (const uint32_t resolve = Bits(pixelStage, 7, 6)) {
        case 0:
            return BlockWork::None;
        case 1:
            return BlockWork::PartialResolve;
        default:
            // Both 2 and 3 come here: Kin9 takes 3 and refuses 2, the other families do the
            // reverse.
            if (resolve != full) throw Refusal{"this family has no such resolve"};
            return BlockWork::FullResolve;
    }
}

void WorkOnBlocks(const PassRectangle& pass, BlockWork work) {
    const Surface& target = pass.surfaces.At(0);
    if (!target.auxiliary.address) throw Refusal{"a fast clear or a resolve needs a target with an auxiliary surface"};
    SurfaceImage& image = pass.surfaces.Target(0, pass.slice);
    const auto [width, height] = BlockUnit(target.shape);
    const PixelRectangle& area = pass.area;
    // A pass area 2 pixels wide at 64 texels each reaches to 128. On a mip of 100 texels the cut
    // leaves 100, since the last block may hang over the edge.
    const PixelRectangle texels =
        PixelRectangle{area.left * width, area.top * height, area.right * width, area.bottom * height}.Cut(
            image.Extent());
    if (texels.IsEmpty()) return;
    if (work == BlockWork::Clear)
        image.Clear(texels);
    else
        image.Resolve(texels, work == BlockWork::PartialResolve);
}

}  // namespace

void DrawPass(GpuContext& gpu, CommandDwords command, const DrawCounts& counts, const PixelKernel& kernel) {
    CheckPassState(gpu);
    // Bit 8 asks for indices. A count of zero vertices gets through and draws nothing.
    if (counts.vertices % 3 || Bits(command[1], 8, 8))
        throw Refusal{"a rectangle has three vertices and no indices", 1};
    const bool firstSliceOnly = Bits(gpu.Remembered(code::kClip)[3], 5, 5);
    // With the rectangles forced to slice 0, further instances would draw over the first.
    if (counts.instances > 1 && firstSliceOnly) throw Refusal{"an internal pass has an instance for each slice", 4};
    const PixelRectangle clip = ClipArea(gpu);
    // The field counts pairs of slots: 1 gives slot 2, the first behind header and position.
    const uint32_t firstAttribute = Bits(gpu.Remembered(code::kSbe)[1], 10, 5) * 2;
    const bool interpolates = Bits(gpu.RememberedOrZero(code::kWm)[1], 16, 11);
    const BlockWork blockWork = BlockWorkOf(gpu);

    const VertexFetch fetch(gpu);
    if (fetch.Elements() > Vertex::kSlots) throw Refusal{"an internal pass has at most 8 vertex elements"};
    PassSurfaces surfaces(gpu);
    for (uint32_t instance = 0; instance < counts.instances; ++instance) {
        for (uint32_t vertex = 0; vertex < counts.vertices; vertex += 3) {
            std::array<Vertex, 3> corners;
            for (uint32_t i = 0; i < 3; ++i) corners[i] = FetchVertex(fetch, vertex + i, instance, counts);
            const uint32_t slice = firstSliceOnly ? 0 : corners[0].slots[0][1];
            // The pass refers to the corners, so it must not outlive this turn of the loop.
            PassRectangle pass{gpu, surfaces, slice, AreaOf(corners).Cut(clip), corners, firstAttribute, interpolates};
            // A rectangle without width or height ends here too, before PassPixel::Attribute would
            // divide by that zero.
            if (pass.area.IsEmpty()) continue;
            if (blockWork != BlockWork::None) {
                WorkOnBlocks(pass, blockWork);
            } else {
                kernel.draw(pass);
                WriteDepthStencil(pass);
            }
        }
    }
}

}  // namespace host
