// Cuts primitives at the planes that limit what can be drawn, and carries their vertices into pixels.
#pragma once

#include "host/gpu/pipeline/vertices.h"

namespace host {

class Clipper {
public:
    // `clips` and `culls`: masks of the eight distances that vertices carry.
    Clipper(const GpuContext& gpu, uint32_t clips, uint32_t culls);

    // Calls visit(corners) for what is left of a point, a line or a triangle: nothing, itself, or others of its kind
    // with new corners. Vertices have `slots` slots.
    template <size_t kCorners, class Visit>
    void Clip(const std::array<const Slot*, kCorners>& corners, uint32_t slots, const std::array<float, 4>& guardBand,
              Visit&& visit) {
        guardBand_ = guardBand;
        if (Culls(corners)) return;
        if (IsInside(corners)) return visit(corners);
        if constexpr (kCorners > 1) Cut(corners, slots);
        if constexpr (kCorners == 2)
            if (polygon_.size() == 2) visit(std::array<const Slot*, 2>{polygon_[0].data(), polygon_[1].data()});
        if constexpr (kCorners == 3)
            for (size_t i = 2; i < polygon_.size(); ++i)
                visit(std::array<const Slot*, 3>{polygon_[0].data(), polygon_[i - 1].data(), polygon_[i].data()});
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
