#include "host/gpu/passes/pass_drawing.h"

#include "host/gpu/commands/state_codes.h"
#include "host/gpu/passes/depth_writes.h"

#include <bit>
#include <cmath>
#include <optional>

namespace host {
namespace {

// State that an internal pass has to set, because an application's would change its pixels.
struct PassNeed {
    uint16_t code;
    uint8_t dword;
    uint32_t mask, value;
    const char* reason;
};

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

    const uint64_t blend = gpu.dynamicState + (gpu.Remembered(code::kBlend)[1] & ~0x3Fu);
    const auto target = gpu.Load<uint32_t>(blend + 4);
    if (Bits(target, 31, 31) || Bits(target, 3, 0)) throw Refusal{"an internal pass blends, or leaves out components"};

    constexpr uint32_t kNull = 7;
    const uint32_t tests = gpu.RememberedOrZero(code::kDepthStencil)[1];
    const bool testsDepth = Bits(tests, 1, 1), testsStencil = Bits(tests, 3, 3) && !Bits(tests, 2, 2);
    if ((testsDepth || testsStencil) && Bits(gpu.RememberedOrZero(code::kDepthBuffer)[1], 31, 29) != kNull)
        throw Refusal{"an application's depth buffer is still on in an internal pass"};
}

using Components = std::array<uint32_t, 4>;

Components FetchSource(const GpuContext& gpu, uint32_t source, uint32_t row) {
    const SurfaceFormat* format = FindSurfaceFormat(Bits(source, 24, 16));
    if (!format || format->channels[0].bits != 32)
        throw Refusal{"an internal pass reads vertices of 32-bit components"};
    const VertexBuffer& buffer = gpu.vertexBuffers[Bits(source, 31, 26)];
    const uint64_t offset = uint64_t{row} * buffer.stride + Bits(source, 11, 0);
    if (offset + format->Bytes() > buffer.size) throw Refusal{"a vertex lies behind the end of its buffer"};
    Components read = {0, 0, 0, std::bit_cast<uint32_t>(1.0f)};
    std::memcpy(read.data(), gpu.At(buffer.address + offset, format->Bytes()).data(), format->Bytes());
    return read;
}

// Each component comes from the source or is a constant.
Components FetchElement(const GpuContext& gpu, const VertexElement& element, uint32_t row) {
    constexpr uint32_t kFromSource = 1;
    constexpr std::array<uint32_t, 8> kConstants = {0, 0, 0, std::bit_cast<uint32_t>(1.0f), 1};
    std::optional<Components> source;
    Components result;
    for (int i = 0; i < 4; ++i) {
        const uint32_t control = element.controls >> (28 - 4 * i) & 7;
        if (control == kFromSource && !source) source = FetchSource(gpu, element.source, row);
        result[i] = control == kFromSource ? (*source)[i] : kConstants[control];
    }
    return result;
}

Vertex FetchVertex(const GpuContext& gpu, uint32_t vertex, uint32_t instance, const DrawCounts& counts) {
    if (gpu.vertexElementCount > Vertex::kSlots) throw Refusal{"an internal pass has at most 8 vertex elements"};
    Vertex result;
    for (uint32_t i = 0; i < gpu.vertexElementCount; ++i) {
        const auto [perInstance, step] = gpu.instancing[i];
        const uint32_t row = perInstance ? counts.startInstance + (step ? instance / step : 0) : counts.start + vertex;
        result.slots[i] = FetchElement(gpu, gpu.vertexElements[i], row);
    }

    const uint32_t systemValues = gpu.RememberedOrZero(code::kSystemValues)[1];
    const uint32_t element = Bits(systemValues, 21, 16);
    if (Bits(systemValues, 31, 31) && element < Vertex::kSlots)
        result.slots[element][Bits(systemValues, 30, 29)] = instance;
    return result;
}

// Pixels whose centres lie between two edges.
int32_t FirstPixel(float edge) {
    constexpr float kFarthest = 1 << 30;
    return static_cast<int32_t>(std::ceil(std::clamp(edge, -kFarthest, kFarthest) - 0.5f));
}

// The corners come in the order right bottom, left bottom, left top.
PixelRectangle AreaOf(const std::array<Vertex, 3>& corners) {
    const auto x = [&](int corner) { return std::bit_cast<float>(corners[corner].slots[1][0]); };
    const auto y = [&](int corner) { return std::bit_cast<float>(corners[corner].slots[1][1]); };
    if (x(1) != x(2) || y(0) != y(1)) throw Refusal{"three corners form no rectangle"};
    return {FirstPixel(x(2)), FirstPixel(y(2)), FirstPixel(x(0)), FirstPixel(y(0))};
}

PixelRectangle InclusiveRectangle(uint32_t minimum, uint32_t maximum) {
    return {static_cast<int32_t>(Bits(minimum, 15, 0)), static_cast<int32_t>(Bits(minimum, 31, 16)),
            static_cast<int32_t>(Bits(maximum, 15, 0)) + 1, static_cast<int32_t>(Bits(maximum, 31, 16)) + 1};
}

// Viewport, scissor and, on Kin9, the drawing rectangle.
PixelRectangle ClipArea(const GpuContext& gpu) {
    const uint64_t viewport = gpu.dynamicState + gpu.Remembered(code::kClipViewport)[1];
    const auto [left, right, top, bottom] = gpu.Load<std::array<float, 4>>(viewport + 48);
    PixelRectangle area = {FirstPixel(left), FirstPixel(top), FirstPixel(right), FirstPixel(bottom)};
    if (Bits(gpu.Remembered(code::kRaster)[1], 1, 1)) {
        const auto [minimum, maximum] =
            gpu.Load<std::array<uint32_t, 2>>(gpu.dynamicState + gpu.Remembered(code::kScissor)[1]);
        area = area.Cut(InclusiveRectangle(minimum, maximum));
    }
    if (gpu.family == Family::Kin9) {
        const CommandDwords rectangle = gpu.Remembered(code::kDrawingRectangle);
        area = area.Cut(InclusiveRectangle(rectangle[1], rectangle[2]));
    }
    return area;
}

// --- control surfaces ------------------------------------------------------------------------------------------------

struct Unit {
    int32_t width, height;
};

// Fast clears and resolves draw to blocks of texels. By this many a pixel of theirs:
Unit BlockUnit(const SurfaceShape& shape) {
    constexpr uint32_t kRowBytes = 256;
    constexpr int32_t kRows = 32;
    switch (shape.sampleCount) {
        case 1:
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
            if (resolve != full) throw Refusal{"this family has no such resolve"};
            return BlockWork::FullResolve;
    }
}

void WorkOnBlocks(const PassRectangle& pass, BlockWork work) {
    const Surface& target = pass.surfaces.At(0);
    if (!target.control.address) throw Refusal{"a fast clear or a resolve needs a target with a control surface"};
    SurfaceImage& image = pass.surfaces.Target(0, pass.slice);
    const auto [width, height] = BlockUnit(target.shape);
    const PixelRectangle& area = pass.area;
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
    if (counts.vertices % 3 || Bits(command[1], 8, 8))
        throw Refusal{"a rectangle has three vertices and no indices", 1};
    const bool firstSliceOnly = Bits(gpu.Remembered(code::kClip)[3], 5, 5);
    if (counts.instances > 1 && firstSliceOnly) throw Refusal{"an internal pass has an instance for each slice", 4};
    const PixelRectangle clip = ClipArea(gpu);
    const uint32_t firstAttribute = Bits(gpu.Remembered(code::kSbe)[1], 10, 5) * 2;
    const BlockWork blockWork = BlockWorkOf(gpu);

    PassSurfaces surfaces(gpu);
    for (uint32_t instance = 0; instance < counts.instances; ++instance) {
        for (uint32_t vertex = 0; vertex < counts.vertices; vertex += 3) {
            std::array<Vertex, 3> corners;
            for (uint32_t i = 0; i < 3; ++i) corners[i] = FetchVertex(gpu, vertex + i, instance, counts);
            const uint32_t slice = firstSliceOnly ? 0 : corners[0].slots[0][1];
            PassRectangle pass{gpu, surfaces, slice, AreaOf(corners).Cut(clip), corners, firstAttribute};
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
