// From primitives to pixels: which samples they cover, in quads of 2 x 2 pixels.
#pragma once

#include "host/gpu/pipeline/clipping.h"
#include "host/gpu/pipeline/pixel_stage.h"
#include "host/gpu/pipeline/vertex_output.h"
#include "host/gpu/pipeline/viewport.h"

namespace host {

inline constexpr int32_t kPixel = 256;  // positions are rounded to this part of one

// One side of a triangle. Not below 0: inside. A sample on the edge belongs to the triangle at whose top or left it
// lies.
struct Edge {
    int64_t x, y, start;

    template <class Point>
    Edge(const Point& from, const Point& to)
        : x(-(int64_t{to.y} - from.y)), y(int64_t{to.x} - from.x), start(-(x * from.x + y * from.y)) {
        const bool isTop = to.y == from.y && to.x > from.x, isLeft = to.y < from.y;
        if (!isTop && !isLeft) --start;
    }
    int64_t At(int32_t px, int32_t py) const { return start + x * px + y * py; }

    // Of all places in a rectangle of pixels.
    int64_t Highest(const PixelRectangle& area) const {
        return At((x > 0 ? area.right : area.left) * kPixel, (y > 0 ? area.bottom : area.top) * kPixel);
    }
    int64_t Lowest(const PixelRectangle& area) const {
        return At((x > 0 ? area.left : area.right) * kPixel, (y > 0 ? area.top : area.bottom) * kPixel);
    }
};

class Rasterizer {
public:
    Rasterizer(GpuContext& gpu, PixelStage& pixels, const VertexOutput& output);

    // Points, lines and triangles.
    void Draw(const PrimitiveList& list);
    // Three corners stand for a rectangle, right bottom, left bottom and left top.
    void DrawRectangles(const PrimitiveList& list);

private:
    // A vertex in pixels; `x` and `y` count 1/256 of one.
    struct Corner {
        const Slot* vertex;
        int32_t x, y;
        float z, reciprocalW;
    };
    using Corners = std::array<Corner, 3>;
    enum class Fill : uint8_t { Solid, Wireframe };

    bool Begin(const PrimitiveList& list, uint32_t primitive);
    void BeginPixels(const InterpolatedTriangle& values);
    Corner CornerOf(const Slot* vertex) const;
    float DepthOffset(const Corners& corners, Fill fill) const;  // points and lines of their own have none

    void DrawPoint(const Slot* vertex);
    void DrawLine(const std::array<const Slot*, 2>& ends, uint32_t slots);
    void DrawThinLine(const Corner& from, const Corner& to);
    void DrawWideLine(const Corner& from, const Corner& to);
    void DrawTriangle(const std::array<const Slot*, 3>& corners, uint32_t slots);
    // The pixels of a part of the primitive that has begun.
    void FillTriangle(Corners corners);
    uint32_t CoverageOf(const std::array<Edge, 3>& edges, int32_t x, int32_t y) const;
    template <class Coverage>
    void FillQuads(const PixelRectangle& area, Coverage coverageOf);

    GpuContext& gpu_;
    PixelStage& pixels_;
    Viewports viewports_;
    Clipper clipper_;
    const CommandDwords raster_, setup_;
    const bool firstSliceOnly_;
    const float lineWidth_;

    const Viewport* viewport_ = nullptr;
    PrimitiveFacts facts_;
    uint32_t drawn_ = 0;
};

}  // namespace host
