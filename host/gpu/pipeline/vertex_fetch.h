// Vertex elements out of vertex buffers.
#pragma once

#include "host/gpu/context.h"
#include "host/gpu/cores/lanes.h"
#include "host/gpu/surfaces/surface_format.h"

#include <vector>

namespace host {

class VertexFetch {
public:
    explicit VertexFetch(const GpuContext& gpu);

    struct Vertex {
        int64_t row = 0;  // of the buffers that advance by vertex
        uint32_t id = 0;  // as system value
        uint32_t instance = 0;
        uint32_t startInstance = 0;
    };

    uint32_t Elements() const { return static_cast<uint32_t>(elements_.size()); }
    Color Fetch(uint32_t element, const Vertex& vertex) const;
    // Whether all that it takes from a buffer lies before the end.
    bool Reaches(uint32_t element, const Vertex& vertex) const;

private:
    struct Element {
        std::span<const std::byte> bytes;
        uint32_t stride = 0, offset = 0;
        const SurfaceFormat* format = nullptr;
        uint32_t controls = 0;
        uint32_t packing = 0xF;  // the components that reach the kernel
        bool perInstance = false;
        uint32_t step = 0;
    };

    static int64_t RowOf(const Element& element, const Vertex& vertex);
    static std::span<const std::byte> SourceOf(const Element& element, int64_t row);

    std::vector<Element> elements_;
    uint32_t systemValues_ = 0;
};

}  // namespace host
