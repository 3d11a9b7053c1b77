// The pixel kernels of internal passes: each fills the pixels of a rectangle.
#pragma once

#include "host/gpu/passes/kernels.h"
#include "host/gpu/surfaces/surface.h"

namespace host {

// What vertex fetch made of a vertex: slots of four components. 0 is the header, 1 the position.
struct Vertex {
    static constexpr uint32_t kSlots = 8;
    std::array<Color, kSlots> slots{};
};

// One rectangle of one slice of the target.
struct PassRectangle {
    const GpuContext& gpu;
    const Surface& target;
    uint32_t slice;
    PixelRectangle area;  // what is left after all clipping
    const std::array<Vertex, 3>& corners;
    uint32_t firstAttribute;  // slot

    const Color& Attribute(const Vertex& corner, uint32_t attribute) const {
        const uint32_t slot = firstAttribute + attribute;
        if (slot >= Vertex::kSlots) throw Refusal{"the pixel stage reads attributes behind those of the vertices"};
        return corner.slots[slot];
    }
};

struct PixelKernel {
    KernelNumber number;
    void (*draw)(const PassRectangle&);
};

// Null for an application's kernel.
const PixelKernel* FindPixelKernel(const GpuContext& gpu, uint64_t address);

}  // namespace host
