// Which vertices a draw has, and which primitives they form.
#pragma once

#include "host/gpu/pipeline/draw.h"
#include "host/gpu/pipeline/vertices.h"

namespace host {

// The vertices of an instance in their order, as indices. A cut ends a strip.
struct VertexOrder {
    static constexpr uint32_t kCut = ~0u;

    std::vector<uint32_t> order;     // places in `distinct`, or cuts
    std::vector<uint32_t> distinct;  // each index once, or the counted vertices
};
VertexOrder OrderOf(const GpuContext& gpu, const DrawCounts& counts);

// The primitives of 3DSTATE_VF_TOPOLOGY. Those with adjacency keep it.
PrimitiveList Assemble(uint32_t topology, const std::vector<uint32_t>& order, const VertexRows& vertices);

// The neighbours of a list with adjacency are left out.
PrimitiveList WithoutAdjacency(const PrimitiveList& list);

bool HasAdjacency(uint32_t topology);
bool IsPatch(uint32_t topology);
inline constexpr uint32_t kRectangleList = 0x0F;

}  // namespace host
