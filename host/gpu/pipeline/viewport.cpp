/*
 * Turns viewport and scissor records in the dynamic state heap into scales, depth limits and
 * half-open pixel rectangles. Viewports reads a record on first use and keeps the result, so later
 * state changes don't reach an entry that has been read.
 */
#include "host/gpu/pipeline/viewport.h"

#include "host/gpu/commands/state_codes.h"

#include <cmath>

namespace host {
namespace {

Viewport ReadViewport(const GpuContext& gpu, uint32_t index) {
    const uint64_t heap = gpu.dynamicState;
    const auto record = gpu.Load<std::array<float, 16>>(heap + gpu.Remembered(code::kClipViewport)[1] + index * 64);
    Viewport viewport;
    // Without this bit, scale and offset keep their defaults of 1 and 0, so positions count as
    // pixels already.
    if (Bits(gpu.Remembered(code::kSf)[1], 1, 1)) {
        std::copy_n(&record[0], 3, viewport.scale.begin());
        std::copy_n(&record[3], 3, viewport.offset.begin());
    }
    std::copy_n(&record[8], 4, viewport.guardBand.begin());
    viewport.area = ViewportArea(gpu, index);
    const auto [nearest, farthest] =
        gpu.Load<std::array<float, 2>>(heap + gpu.Remembered(code::kDepthViewport)[1] + index * 8);
    viewport.minimumDepth = nearest;
    viewport.maximumDepth = farthest;
    return viewport;
}

}  // namespace

int32_t FirstPixel(float edge) {
    constexpr float kFarthest = 1 << 30;
    // Pixel 2 has its centre at 2.5, so an edge at 2.5 gives 2 and one at 2.6 gives 3. The clamp
    // keeps the cast within int32_t.
    return static_cast<int32_t>(std::ceil(std::clamp(edge, -kFarthest, kFarthest) - 0.5f));
}

PixelRectangle InclusiveRectangle(uint32_t minimum, uint32_t maximum) {
    // The maximum is inclusive, so 99 becomes an end of 100.
    return {static_cast<int32_t>(Bits(minimum, 15, 0)), static_cast<int32_t>(Bits(minimum, 31, 16)),
            static_cast<int32_t>(Bits(maximum, 15, 0)) + 1, static_cast<int32_t>(Bits(maximum, 31, 16)) + 1};
}

PixelRectangle ViewportArea(const GpuContext& gpu, uint32_t index) {
    constexpr uint32_t kExtentAt = 48;
    const uint64_t heap = gpu.dynamicState;
    const auto [left, right, top, bottom] =
        gpu.Load<std::array<float, 4>>(heap + gpu.Remembered(code::kClipViewport)[1] + index * 64 + kExtentAt);
    const PixelRectangle area = {FirstPixel(left), FirstPixel(top), FirstPixel(right), FirstPixel(bottom)};
    if (!Bits(gpu.Remembered(code::kRaster)[1], 1, 1)) return area;
    const auto [minimum, maximum] =
        gpu.Load<std::array<uint32_t, 2>>(heap + gpu.Remembered(code::kScissor)[1] + index * 8);
    return area.Cut(InclusiveRectangle(minimum, maximum));
}

// Behind the last one that 3DSTATE_CLIP allows, the first is meant.
const Viewport& Viewports::operator[](uint32_t index) {
    // The limit has four bits, so an index that passes stays within the sixteen entries.
    if (index > Bits(gpu_.Remembered(code::kClip)[3], 3, 0)) index = 0;
    std::optional<Viewport>& viewport = viewports_[index];
    if (!viewport) viewport = ReadViewport(gpu_, index);
    return *viewport;
}

}  // namespace host
