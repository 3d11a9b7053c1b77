// Vertices between the stages: rows of 16-byte slots. Slot 0 is the header, 1 the position, 2 and 3 clip and cull
// distances, and registers follow.
#pragma once

#include "host/gpu/cores/core.h"

#include <bit>
#include <vector>

namespace host {

inline constexpr uint32_t kHeaderSlot = 0, kPositionSlot = 1, kDistanceSlots = 2;

constexpr float NumberIn(uint32_t word) {
    return std::bit_cast<float>(word);
}

constexpr uint32_t TargetSliceOf(const Slot* vertex) {
    return vertex[kHeaderSlot][1];
}
constexpr uint32_t ViewportOf(const Slot* vertex) {
    return vertex[kHeaderSlot][2];
}

class VertexRows {
public:
    VertexRows() = default;
    VertexRows(uint32_t count, uint32_t slots) : slots_(slots), data_(size_t{count} * slots) {}
    VertexRows(std::vector<Slot> data, uint32_t slots) : slots_(slots), data_(std::move(data)) {}

    uint32_t Slots() const { return slots_; }
    Slot* operator[](uint32_t vertex) { return &data_[size_t{vertex} * slots_]; }
    const Slot* operator[](uint32_t vertex) const { return &data_[size_t{vertex} * slots_]; }

    // What lanes of a core have written, as rows from `first` on.
    void Take(ShaderCore& core, uint32_t first, uint32_t count) {
        for (uint32_t slot = 0; slot < slots_; ++slot) {
            const LaneRegister& output = core.Output(slot);
            for (uint32_t lane = 0; lane < count; ++lane) (*this)[first + lane][slot] = output.Of(lane);
        }
    }

private:
    uint32_t slots_ = 0;
    std::vector<Slot> data_;
};

// Points, lines, triangles or patches, all with as many vertices.
struct PrimitiveList {
    uint32_t verticesEach = 1;
    uint32_t slots = 0;  // of each vertex
    std::vector<const Slot*> vertices;
    std::vector<uint32_t> ids;

    uint32_t Count() const { return static_cast<uint32_t>(ids.size()); }
    const Slot* const* At(uint32_t primitive) const { return &vertices[size_t{primitive} * verticesEach]; }
};

}  // namespace host
