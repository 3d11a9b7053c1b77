// Cuts primitives at the planes that limit what can be drawn, and carries their vertices into pixels.
#pragma once

#include "host/gpu/pipeline/vertices.h"

namespace host {

class Clipper {
public:
    // `clips` and `culls`: masks of the eight distances that vertices carry.
    Clipper(const GpuContext& gpu, uint32_t clips, uint32_t culls);

    // Draws nothing of a primitive when its vertices all lie outside.
    // Lines and triangles may come back with other vertices, a triangle as a fan of several: visit(corners) gets each.
    // A point is taken or left.
    template <class Visit>
    void Clip(std::span<const Slot* const> corners, uint32_t slots, const std::array<float, 4>& guardBand,
              Visit&& visit) {
        guardBand_ = guardBand;
        if (Culls(corners)) return;
        if (IsInside(corners)) return visit(corners);
        if (corners.size() == 1) return;
        Cut(corners, slots);
        for (size_t i = corners.size() == 2 ? 1 : 2; i < polygon_.size(); ++i) {
            if (corners.size() == 2)
                visit(std::array<const Slot*, 2>{polygon_[0].data(), polygon_[1].data()});
            else
                visit(std::array<const Slot*, 3>{polygon_[0].data(), polygon_[i - 1].data(), polygon_[i].data()});
        }
    }

private:
    using Vertex = std::vector<Slot>;

    static constexpr uint32_t kPlanes = 7 + 8;  // front, near, far, the guard band's four, and distances
    float Distance(const Slot* vertex, uint32_t plane) const;
    bool Culls(std::span<const Slot* const> corners) const;
    bool IsInside(std::span<const Slot* const> corners) const;
    void Cut(std::span<const Slot* const> corners, uint32_t slots);

    uint32_t planes_ = 0;
    uint32_t culls_ = 0;
    std::array<float, 4> guardBand_{};
    std::vector<Vertex> polygon_, cut_;
};

}  // namespace host
