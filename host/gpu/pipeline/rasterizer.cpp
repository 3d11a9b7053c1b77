/*
 * Turns lists of points, lines, triangles and rectangles into quads of covered pixels for the
 * pixel stage. Begin picks a primitive's viewport and refills facts_; all but rectangles are then
 * clipped. Corners are divided by w and rounded to 1/256 pixel, BeginPixels hands over the planes
 * for interpolation, and only then may quads follow. Shapes with an area end in FillTriangle,
 * which walks blocks of pixels and tests samples against three edges, while thin lines step
 * through their pixels themselves. Since BeginPixels passes facts_ on, these must be complete
 * before it.
 */
#include "host/gpu/pipeline/rasterizer.h"

#include <algorithm>
#include <cmath>
#include <utility>

namespace host {
namespace {

float InPixels(int32_t position) {
    return static_cast<float>(position) / kPixel;
}

// Twice the area; clockwise on the screen when positive.
template <class Point>
int64_t Area(const Point& a, const Point& b, const Point& c) {
    // CornerOf keeps coordinates within 2^23 of zero, so their differences fit 32 bits, but the
    // products need 64. With y pointing down, (0, 0), (256, 0), (0, 256) gives +65536.
    return int64_t{b.x - a.x} * (c.y - a.y) - int64_t{c.x - a.x} * (b.y - a.y);
}

// The plane through the values 1 at `high` and 0 on the line from `from` to `to`.
template <class Point>
Plane WeightOf(const Point& from, const Point& to, const Point& high) {
    // The weight of a point is Area(from, to, point) / area, split into its changes along x and y.
    // With from (0, 0), to (256, 0) and high (0, 256) it grows by 256 * 256 / 65536 = 1 per pixel
    // downwards. The area must not be 0.
    const auto area = static_cast<double>(Area(from, to, high));
    const double x = -static_cast<double>(to.y - from.y) * kPixel / area;
    const double y = static_cast<double>(to.x - from.x) * kPixel / area;
    return {x, y, -(x * InPixels(from.x) + y * InPixels(from.y))};
}

}  // namespace

// setup_ has to stay declared before lineWidth_, which is initialized from it. The width has 7
// fraction bits: 192 is 1.5 pixels.
Rasterizer::Rasterizer(GpuContext& gpu, PixelStage& pixels, const VertexOutput& output)
    : gpu_(gpu),
      pixels_(pixels),
      viewports_(gpu),
      clipper_(gpu, output.clips, output.culls),
      raster_(gpu.Remembered(code::kRaster)),
      setup_(gpu.Remembered(code::kSf)),
      firstSliceOnly_(Bits(gpu.Remembered(code::kClip)[3], 5, 5)),
      lineWidth_(static_cast<float>(Bits(setup_[1], 29, 12)) / 128) {}

// --- primitives ------------------------------------------------------------------------------------------------------

void Rasterizer::Draw(const PrimitiveList& list) {
    // drawn_ runs on over all calls, so only the difference belongs to this list.
    const uint32_t before = drawn_;
    for (uint32_t i = 0; i < list.Count(); ++i) {
        if (!Begin(list, i)) continue;
        const Slot* const* corners = list.At(i);
        // The clipper sees the vertex alone, not the square around it; FillTriangle cuts that to
        // the viewport's area.
        if (list.verticesEach == 1)
            clipper_.Clip(std::array{corners[0]}, list.slots, viewport_->guardBand,
                          [&](const auto& vertex) { DrawPoint(vertex[0]); });
        else if (list.verticesEach == 2)
            DrawLine({corners[0], corners[1]}, list.slots);
        else
            DrawTriangle({corners[0], corners[1], corners[2]}, list.slots);
    }
    // Invocations include primitives that Begin rejects; the other counter holds what got as far
    // as BeginPixels.
    if (!Bits(gpu_.Remembered(code::kClip)[1], 10, 10)) return;
    gpu_.registers.Count(reg::kClipperInvocations, list.Count());
    gpu_.registers.Count(reg::kClipperPrimitives, drawn_ - before);
}

// False when nothing of it can be seen.
bool Rasterizer::Begin(const PrimitiveList& list, uint32_t primitive) {
    const Slot* leading = list.At(primitive)[0];
    viewport_ = &viewports_[ViewportOf(leading)];
    // Assigning the whole struct also resets isFront to true and depthOffset to 0, so that points
    // and lines inherit neither from an earlier triangle.
    facts_ = {.leading = leading,
              .slots = list.slots,
              .id = list.ids[primitive],
              .slice = firstSliceOnly_ ? 0 : TargetSliceOf(leading),
              .minimumDepth = viewport_->minimumDepth,
              .maximumDepth = viewport_->maximumDepth};
    return !viewport_->area.IsEmpty();
}

void Rasterizer::BeginPixels(const InterpolatedTriangle& values) {
    pixels_.Begin(values, facts_);
    ++drawn_;
}

Rasterizer::Corner Rasterizer::CornerOf(const Slot* vertex) const {
    const Slot& position = vertex[kPositionSlot];
    const float reciprocalW = 1 / NumberIn(position[3]);
    const auto place = [&](int axis) {
        return NumberIn(position[axis]) * reciprocalW * viewport_->scale[axis] + viewport_->offset[axis];
    };
    const auto fixed = [](float pixels) {
        // Not a number has to become 0 before the clamp, which would pass it on to an undefined
        // conversion. It can occur because DrawRectangles and the wireframe's depth offset bring
        // unclipped vertices, where w may be 0. The limit becomes 2^23 units, which a float holds
        // exactly.
        constexpr float kFarthest = 1 << 15;
        return static_cast<int32_t>(
            std::nearbyint(std::clamp(std::isnan(pixels) ? 0 : pixels, -kFarthest, kFarthest) * kPixel));
    };
    return {vertex, fixed(place(0)), fixed(place(1)), place(2), reciprocalW};
}

float Rasterizer::DepthOffset(const Corners& corners, Fill fill) const {
    const int enable = fill == Fill::Solid ? 9 : 8;
    const float constant = NumberIn(raster_[2]), scale = NumberIn(raster_[3]), clamp = NumberIn(raster_[4]);
    if (!Bits(raster_[1], enable, enable) || (constant == 0 && scale == 0)) return 0;

    float slope = 0;
    const auto& [a, b, c] = corners;
    // Change of depth per pixel along x, then along y; the steeper one counts. Corners (0, 0),
    // (256, 0), (0, 256) with depths 0, 0.5, 0 give 0.5 * 256 * 256 / 65536 = 0.5 along x. Without
    // an area the slope stays 0.
    if (const auto area = static_cast<float>(Area(a, b, c)); area != 0) {
        const auto change = [&](int32_t alongB, int32_t alongC) {
            return std::fabs(((b.z - a.z) * static_cast<float>(alongC) - (c.z - a.z) * static_cast<float>(alongB)) *
                             kPixel / area);
        };
        slope = std::max(change(b.y - a.y, c.y - a.y), change(b.x - a.x, c.x - a.x));
    }
    const float farthest = std::max({std::fabs(a.z), std::fabs(b.z), std::fabs(c.z)});
    const float offset = constant * pixels_.DepthStepNear(farthest) + scale * slope;
    // The clamp's sign tells which side it limits: 0.01 turns 0.05 into 0.01, -0.01 turns -0.05
    // into -0.01, and 0 limits nothing.
    return clamp > 0 ? std::min(offset, clamp) : clamp < 0 ? std::max(offset, clamp) : offset;
}

// --- points ----------------------------------------------------------------------------------------------------------

void Rasterizer::DrawPoint(const Slot* vertex) {
    const Corner centre = CornerOf(vertex);
    // The state's width has 3 fraction bits, so 12 is 1.5 pixels. Without this bit the vertex
    // brings its own width in its header.
    const bool widthFromState = Bits(setup_[3], 11, 11);
    const float width =
        widthFromState ? static_cast<float>(Bits(setup_[3], 10, 0)) / 8 : NumberIn(vertex[kHeaderSlot][3]);
    const auto half = static_cast<int32_t>(width * kPixel / 2);
    const auto corner = [&](int32_t x, int32_t y) {
        return Corner{vertex, centre.x + x * half, centre.y + y * half, centre.z, centre.reciprocalW};
    };
    const Corner leftTop = corner(-1, -1), rightTop = corner(1, -1), leftBottom = corner(-1, 1),
                 rightBottom = corner(1, 1);
    // The same vertex three times, with weights that are 0 everywhere, gives all pixels its values
    // unchanged.
    const InterpolatedTriangle values{{vertex, vertex, vertex},
                                      {},
                                      {centre.reciprocalW, centre.reciprocalW, centre.reciprocalW},
                                      {centre.z, centre.z, centre.z}};
    BeginPixels(values);
    // Both halves share the diagonal from right top to left bottom, and the edge rule gives a
    // sample on it to just one of them.
    FillTriangle({leftTop, rightTop, leftBottom});
    FillTriangle({rightTop, rightBottom, leftBottom});
}

// --- lines -----------------------------------------------------------------------------------------------------------

void Rasterizer::DrawLine(const std::array<const Slot*, 2>& ends, uint32_t slots) {
    clipper_.Clip(ends, slots, viewport_->guardBand, [&](const auto& cut) {
        const Corner from = CornerOf(cut[0]), to = CornerOf(cut[1]);
        // Without a length the divisions by it, here and in the two functions below, would be by
        // 0.
        if (from.x == to.x && from.y == to.y) return;
        // Values change along the line and not across it.
        const auto dx = static_cast<double>(to.x - from.x) / kPixel, dy = static_cast<double>(to.y - from.y) / kPixel;
        const double square = dx * dx + dy * dy;
        // Projects a place onto the line: 0 at its start, 1 at its end. From (1, 1) to (5, 1), x
        // is 4 / 16 = 0.25 and start -0.25, so the weight at x = 3 is 0.5. The third vertex
        // repeats the first and has weight 0.
        const Plane along{dx / square, dy / square, -(dx * InPixels(from.x) + dy * InPixels(from.y)) / square};
        BeginPixels({{cut[0], cut[1], cut[0]},
                     {along, Plane{}},
                     {from.reciprocalW, to.reciprocalW, from.reciprocalW},
                     {from.z, to.z, from.z}});
        if (lineWidth_ > 0 && pixels_.Samples() > 1)
            DrawWideLine(from, to);
        else
            DrawThinLine(from, to);
    });
}

// One pixel for each column or row that the line crosses. A pixel belongs to it when the line leaves the diamond
// between the middles of its sides, so that lines which follow one another share no pixel.
void Rasterizer::DrawThinLine(const Corner& from, const Corner& to) {
    // Walking along the longer direction keeps the slope within -1 and 1, and its divisor from
    // being 0.
    const bool isSteep = std::abs(to.y - from.y) > std::abs(to.x - from.x);
    const auto major = [&](const Corner& end) { return isSteep ? end.y : end.x; };
    const auto minor = [&](const Corner& end) { return isSteep ? end.x : end.y; };
    const bool isForward = major(to) > major(from);
    const double slope = static_cast<double>(minor(to) - minor(from)) / (major(to) - major(from));
    const auto pixelOf = [](int32_t position) { return position >> 8; };
    const auto fromCentre = [&](int32_t position) { return (position & (kPixel - 1)) - kPixel / 2; };
    // Whether the line still crosses, or has crossed, the end's pixel.
    const auto isBefore = [&](const Corner& end) {
        return isForward ? fromCentre(major(end)) < 0 : fromCentre(major(end)) > 0;
    };
    const auto isInDiamond = [&](const Corner& end) {
        return std::abs(fromCentre(major(end))) + std::abs(fromCentre(minor(end))) < kPixel / 2;
    };
    const int32_t step = isForward ? 1 : -1;
    int32_t first = pixelOf(major(from)), last = pixelOf(major(to));
    // From (128, 128) to (640, 128), both centres of pixels: the line leaves the diamond of pixel
    // 0, so first is 0, but ends inside that of pixel 2, so last becomes 1. A line going on from
    // there takes pixel 2.
    if (!isInDiamond(from) && !isBefore(from)) first += step;
    if (isInDiamond(to) || isBefore(to)) last -= step;

    const uint32_t all = (1u << pixels_.Samples()) - 1;
    const PixelRectangle& area = viewport_->area;
    for (int32_t at = first; isForward ? at <= last : at >= last; at += step) {
        const double centre = (at + 0.5) * kPixel;
        // Where the line meets the middle of this column or row. Rounding down keeps places below
        // 0 out of pixel 0.
        const auto other = static_cast<int32_t>(std::floor((minor(from) + (centre - major(from)) * slope) / kPixel));
        const int32_t x = isSteep ? other : at, y = isSteep ? at : other;
        if (x < area.left || x >= area.right || y < area.top || y >= area.bottom) continue;
        std::array<uint32_t, 4> coverage{};
        // Pixel (5, 3) is entry 3 of the quad at (4, 2).
        coverage[(y & 1) * 2 + (x & 1)] = all;
        pixels_.Add(x & ~1, y & ~1, coverage);
    }
}

void Rasterizer::DrawWideLine(const Corner& from, const Corner& to) {
    const auto dx = static_cast<float>(to.x - from.x), dy = static_cast<float>(to.y - from.y);
    // The direction, turned by a quarter and scaled to half the width: a line to the right, 2
    // pixels wide, gives (0, 256).
    const float scale = lineWidth_ * kPixel / 2 / std::hypot(dx, dy);
    const auto acrossX = static_cast<int32_t>(std::nearbyint(-dy * scale)),
               acrossY = static_cast<int32_t>(std::nearbyint(dx * scale));
    const auto beside = [&](Corner end, int side) {
        end.x += side * acrossX;
        end.y += side * acrossY;
        return end;
    };
    FillTriangle({beside(from, 1), beside(from, -1), beside(to, 1)});
    FillTriangle({beside(from, -1), beside(to, -1), beside(to, 1)});
}

// --- triangles -------------------------------------------------------------------------------------------------------

void Rasterizer::DrawTriangle(const std::array<const Slot*, 3>& corners, uint32_t slots) {
    enum { kCullFront = 2, kCullBack = 3 };
    // The sign of the area that holds whatever is in front of the viewer: clip space points up.
    const auto at = [&](int corner, int axis) { return double{NumberIn(corners[corner][kPositionSlot][axis])}; };
    const auto minor = [&](int a, int b) { return at(a, 0) * at(b, 1) - at(b, 0) * at(a, 1); };
    const double determinant = at(0, 3) * minor(1, 2) + at(1, 3) * minor(2, 0) + at(2, 3) * minor(0, 1);
    // A scale that is negative in just one direction reverses the order of the corners on the
    // screen.
    const bool isMirrored = viewport_->scale[0] * viewport_->scale[1] < 0;
    const bool isClockwise = (determinant > 0) != isMirrored;
    facts_.isFront = isClockwise != Bits(raster_[1], 21, 21);
    const uint32_t culled = Bits(raster_[1], 17, 16);
    if (determinant == 0 || culled == (facts_.isFront ? kCullFront : kCullBack)) return;

    const auto fill = static_cast<Fill>(facts_.isFront ? Bits(raster_[1], 6, 5) : Bits(raster_[1], 4, 3));
    if (fill == Fill::Wireframe) {
        // The slope is that of the whole triangle, which its single edges no longer show. It must
        // be set before DrawLine, which hands it on through BeginPixels.
        facts_.depthOffset = DepthOffset({CornerOf(corners[0]), CornerOf(corners[1]), CornerOf(corners[2])}, fill);
        for (size_t i = 0; i < 3; ++i) DrawLine({corners[i], corners[(i + 1) % 3]}, slots);
        return;
    }
    clipper_.Clip(corners, slots, viewport_->guardBand, [&](const auto& cut) {
        const Corners shape = {CornerOf(cut[0]), CornerOf(cut[1]), CornerOf(cut[2])};
        const auto& [a, b, c] = shape;
        // Rounding can flatten a narrow piece although the determinant was not 0, and WeightOf
        // divides by this area.
        if (Area(a, b, c) == 0) return;
        facts_.depthOffset = DepthOffset(shape, fill);
        BeginPixels({{a.vertex, b.vertex, c.vertex},
                     {WeightOf(c, a, b), WeightOf(a, b, c)},
                     {a.reciprocalW, b.reciprocalW, c.reciprocalW},
                     {a.z, b.z, c.z}});
        FillTriangle(shape);
    });
}

void Rasterizer::DrawRectangles(const PrimitiveList& list) {
    for (uint32_t i = 0; i < list.Count(); ++i) {
        if (!Begin(list, i)) continue;
        const Slot* const* corners = list.At(i);
        const Corner a = CornerOf(corners[0]), b = CornerOf(corners[1]), c = CornerOf(corners[2]);
        if (Area(a, b, c) == 0) continue;
        // Adds the way from b to c: a (10, 10), b (0, 10), c (0, 0) gives (10, 0). Depth and w
        // remain those of a, which does no harm, as FillTriangle uses only x and y and the planes
        // extend over both halves.
        Corner fourth = a;
        fourth.x += c.x - b.x;
        fourth.y += c.y - b.y;
        BeginPixels({{a.vertex, b.vertex, c.vertex},
                     {WeightOf(c, a, b), WeightOf(a, b, c)},
                     {a.reciprocalW, b.reciprocalW, c.reciprocalW},
                     {a.z, b.z, c.z}});
        FillTriangle({a, b, c});
        FillTriangle({a, c, fourth});
    }
}

void Rasterizer::FillTriangle(Corners corners) {
    const int64_t size = Area(corners[0], corners[1], corners[2]);
    if (size == 0) return;
    // Edges are positive inside only for clockwise corners. The swap leaves interpolation alone,
    // since BeginPixels already has its planes.
    if (size < 0) std::swap(corners[1], corners[2]);
    const auto& [a, b, c] = corners;
    const std::array<Edge, 3> edges = {Edge(a, b), Edge(b, c), Edge(c, a)};

    const auto [left, right] = std::minmax({a.x, b.x, c.x});
    const auto [top, bottom] = std::minmax({a.y, b.y, c.y});
    const PixelRectangle box =
        PixelRectangle{left >> 8, top >> 8, (right >> 8) + 1, (bottom >> 8) + 1}.Cut(viewport_->area);
    constexpr int32_t kBlock = 8;
    // Blocks begin at multiples of 8, below 0 too: -3 & -8 is -8. As 8 is even, no quad is split
    // between two blocks and handed on twice.
    for (int32_t y = box.top & -kBlock; y < box.bottom; y += kBlock) {
        for (int32_t x = box.left & -kBlock; x < box.right; x += kBlock) {
            const PixelRectangle area = box.Cut({x, y, x + kBlock, y + kBlock});
            // One edge with the whole block outside rules it out; if all three have it inside, no
            // sample needs a test.
            if (std::ranges::any_of(edges, [&](const Edge& edge) { return edge.Highest(area) < 0; })) continue;
            if (std::ranges::all_of(edges, [&](const Edge& edge) { return edge.Lowest(area) >= 0; }))
                FillQuads(area, [&](int32_t, int32_t) { return (1u << pixels_.Samples()) - 1; });
            else
                FillQuads(area, [&](int32_t px, int32_t py) { return CoverageOf(edges, px, py); });
        }
    }
}

uint32_t Rasterizer::CoverageOf(const std::array<Edge, 3>& edges, int32_t x, int32_t y) const {
    uint32_t coverage = 0;
    for (uint32_t sample = 0; sample < pixels_.Samples(); ++sample) {
        const auto [sampleX, sampleY] = pixels_.SampleAt(sample);
        const int32_t atX = x * kPixel + sampleX, atY = y * kPixel + sampleY;
        // The sign bit of the combined value is set as soon as one edge is below 0, so one
        // comparison serves for three.
        const bool isInside = (edges[0].At(atX, atY) | edges[1].At(atX, atY) | edges[2].At(atX, atY)) >= 0;
        coverage |= uint32_t{isInside} << sample;
    }
    return coverage;
}

// Hands on the quads that lie in the area, at least in part.
template <class Coverage>
void Rasterizer::FillQuads(const PixelRectangle& area, Coverage coverageOf) {
    for (int32_t y = area.top & ~1; y < area.bottom; y += 2) {
        for (int32_t x = area.left & ~1; x < area.right; x += 2) {
            std::array<uint32_t, 4> coverage{};
            for (int i = 0; i < 4; ++i) {
                const int32_t px = x + i % 2, py = y + i / 2;
                const bool isIn = px >= area.left && px < area.right && py >= area.top && py < area.bottom;
                // Quads start at even places and may reach past the area; pixels out there get no
                // coverage, or the viewport's cut would be lost.
                coverage[i] = isIn ? coverageOf(px, py) : 0;
            }
            if (coverage[0] | coverage[1] | coverage[2] | coverage[3]) pixels_.Add(x, y, coverage);
        }
    }
}

}  // namespace host
