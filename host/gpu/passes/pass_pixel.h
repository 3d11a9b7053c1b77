// What the kernels of internal passes work with: pixels, what the vertices carry there, and surfaces.
#pragma once

#include "host/gpu/surfaces/surface_image.h"

#include <deque>
#include <optional>

namespace host {

// What vertex fetch made of a vertex: slots of four components. 0 is the header, 1 the position.
struct Vertex {
    static constexpr uint32_t kSlots = 8;
    std::array<Color, kSlots> slots{};
};

// The surfaces of the pass's binding table, opened when its kernel first reads or writes them.
class PassSurfaces {
public:
    explicit PassSurfaces(GpuContext& gpu) : gpu_(gpu) {}

    const Surface& At(uint32_t entry);
    // The slices of targets count from the view's first one; so do mips and slices of sources.
    SurfaceImage& Target(uint32_t entry, uint32_t slice);
    SurfaceImage& Source(uint32_t entry, uint32_t mip, uint32_t slice);

private:
    struct Opened {
        uint32_t entry, mip, slice;
        SurfaceImage::Use use;
        SurfaceImage image;
    };
    SurfaceImage& Open(uint32_t entry, uint32_t mip, uint32_t slice, SurfaceImage::Use use);

    GpuContext& gpu_;
    std::array<std::optional<Surface>, 16> surfaces_;
    std::deque<Opened> opened_;
};

// What the pixels of one rectangle share.
struct PassRectangle {
    GpuContext& gpu;
    PassSurfaces& surfaces;
    uint32_t slice;                        // of the targets
    PixelRectangle area;                   // what is left after all clipping
    const std::array<Vertex, 3>& corners;  // right bottom, left bottom, left top
    uint32_t firstAttribute;               // slot
    bool interpolates;                     // attributes that differ between the corners

    const Color& AttributeOf(const Vertex& corner, uint32_t attribute) const {
        const uint32_t slot = firstAttribute + attribute;
        if (slot >= Vertex::kSlots) throw Refusal{"the pixel stage reads attributes behind those of the vertices"};
        return corner.slots[slot];
    }
    // One that all corners carry alike, whatever it means.
    const Color& CommonAttribute(uint32_t attribute) const;
    // Push constants, by their dword.
    uint32_t Constant(uint32_t index) const;
};

// One pixel, or one sample of it where the pass asks for that.
class PassPixel {
public:
    using Numbers = std::array<float, 4>;
    struct Texel2D {
        int32_t x, y;
    };

    PassPixel(PassRectangle& pass, int32_t x, int32_t y, std::optional<uint32_t> sample)
        : pass_(pass), x_(x), y_(y), sample_(sample) {}

    uint32_t X() const { return x_; }
    uint32_t Sample() const { return sample_.value_or(0); }
    uint32_t SamplesOf(uint32_t entry) const { return pass_.surfaces.At(entry).shape.sampleCount; }
    uint32_t Constant(uint32_t index) const { return pass_.Constant(index); }

    // Interpolated for the pixel's centre.
    Numbers Attribute(uint32_t attribute) const;
    // The texel whose coordinates an attribute holds.
    Texel2D TexelAt(uint32_t attribute) const;

    uint32_t ComponentsOf(uint32_t entry) const;  // of the surface's format
    bool HoldsIntegers(uint32_t entry) const;

    // A texel of a surface; zeros outside. Integer formats give integers, all others floats.
    Color Fetch(uint32_t entry, int32_t x, int32_t y, uint32_t slice = 0, uint32_t sample = 0) const;
    // Whether the texel's block is only cleared.
    bool IsCleared(uint32_t entry, int32_t x, int32_t y) const;
    // Through the pass's sampler, with coordinates in texels of the view's first mip.
    Color Filter(uint32_t entry, float u, float v, uint32_t slice = 0) const;

    void Write(uint32_t entry, const Color& color);

private:
    PassRectangle& pass_;
    int32_t x_, y_;
    std::optional<uint32_t> sample_;  // none: all
};

}  // namespace host
