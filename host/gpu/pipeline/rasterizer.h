// From primitives to pixels: which samples they cover, in quads of 2 x 2 pixels.
#pragma once

#include "host/gpu/pipeline/clipping.h"
#include "host/gpu/pipeline/pixel_stage.h"
#include "host/gpu/pipeline/vertex_output.h"
#include "host/gpu/pipeline/viewport.h"

namespace host {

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
    enum class Fill : uint8_t { Solid, Wireframe, Point };

    bool Begin(const PrimitiveList& list, uint32_t primitive);
    Corner CornerOf(const Slot* vertex) const;
    float DepthOffset(const Corners& corners, Fill fill) const;

    void DrawPoint(const Slot* vertex);
    void DrawLine(std::span<const Slot* const> ends, uint32_t slots);
    void DrawThinLine(const Corner& from, const Corner& to);
    void DrawWideLine(const Corner& from, const Corner& to);
    void DrawTriangle(std::span<const Slot* const> corners, uint32_t slots);
    // The pixels of a part of the primitive that has begun.
    void FillTriangle(Corners corners);

    GpuContext& gpu_;
    PixelStage& pixels_;
    Viewports viewports_;
    Clipper clipper_;
    const CommandDwords raster_, setup_;
    const bool firstSliceOnly_;
    const float lineWidth_;

    const Viewport* viewport_ = nullptr;
    PrimitiveFacts facts_;
};

}  // namespace host
