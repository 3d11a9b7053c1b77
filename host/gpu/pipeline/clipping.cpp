/*
 * Decides whether a primitive is dropped, passed on as it is, or cut. The constructor turns
 * remembered state into a mask of planes; Clip then stores the guard band, tries the cull
 * distances, tests the corners against the planes and calls Cut only if one lies outside. A plane
 * is a signed distance that changes linearly along an edge, so one loop serves them all. The guard
 * band and both polygon buffers are members reused by the next call, so corners handed to visit
 * after a cut hold only until then.
 */
#include "host/gpu/pipeline/clipping.h"

#include "host/gpu/commands/state_codes.h"

#include <algorithm>

namespace host {
namespace {

// These are bit numbers in planes_ and also the order of cutting. Front comes first, so the later
// planes see only vertices with a positive w. The eight distances take bits 7 to 14.
enum ClipPlane : uint32_t { kFront, kNear, kFar, kLeft, kRight, kTop, kBottom, kFirstDistance };

// Four distances share a slot: distance 6 is component 2 of the second one.
float DistanceOf(const Slot* vertex, uint32_t distance) {
    return NumberIn(vertex[kDistanceSlots + distance / 4][distance % 4]);
}

Slot Between(const Slot& from, const Slot& to, float part) {
    Slot between;
    for (int i = 0; i < 4; ++i)
        between[i] = std::bit_cast<uint32_t>(NumberIn(from[i]) + (NumberIn(to[i]) - NumberIn(from[i])) * part);
    return between;
}

}  // namespace

Clipper::Clipper(const GpuContext& gpu, uint32_t clips, uint32_t culls) : culls_(culls) {
    const CommandDwords command = gpu.Remembered(code::kClip), raster = gpu.Remembered(code::kRaster);
    // With clipping off no plane is set, so IsInside holds for any primitive and nothing is cut.
    // Cull distances still work, as culls_ is set already.
    if (!Bits(command[2], 31, 31)) return;
    planes_ = 1u << kFront | clips << kFirstDistance;
    if (Bits(raster[1], 0, 0)) planes_ |= 1u << kNear;
    if (Bits(raster[1], 26, 26)) planes_ |= 1u << kFar;
    if (!Bits(command[2], 26, 26)) return;
    planes_ |= 1u << kLeft | 1u << kRight | 1u << kTop | 1u << kBottom;
}

// Not below 0: inside.
float Clipper::Distance(const Slot* vertex, uint32_t plane) const {
    const Slot& position = vertex[kPositionSlot];
    const float x = NumberIn(position[0]), y = NumberIn(position[1]), z = NumberIn(position[2]),
                w = NumberIn(position[3]);
    // Slightly above 0, so that what is left can be divided by w.
    constexpr float kLeastW = 1e-7f;
    switch (plane) {
        case kFront:
            return w - kLeastW;
        case kNear:
            return z;
        case kFar:
            return w - z;
        case kLeft:
            return x - guardBand_[0] * w;
        case kRight:
            // With a right edge of 4, x = 10 and w = 2, this is 4 * 2 - 10 = -2: outside.
            return guardBand_[1] * w - x;
        case kTop:
            return y - guardBand_[2] * w;
        case kBottom:
            return guardBand_[3] * w - y;
        default:
            return DistanceOf(vertex, plane - kFirstDistance);
    }
}

bool Clipper::Culls(std::span<const Slot* const> corners) const {
    for (uint32_t distance = 0; distance < 8; ++distance) {
        // Written as a negation so that NaN counts as outside.
        const auto isOutside = [&](const Slot* vertex) { return !(DistanceOf(vertex, distance) >= 0); };
        // All corners must fail the same distance. If they fail different ones, the middle may
        // still be visible.
        if (culls_ >> distance & 1 && std::ranges::all_of(corners, isOutside)) return true;
    }
    return false;
}

bool Clipper::IsInside(std::span<const Slot* const> corners) const {
    for (const Slot* vertex : corners)
        for (uint32_t plane = 0; plane < kPlanes; ++plane)
            if (planes_ >> plane & 1 && !(Distance(vertex, plane) >= 0)) return false;
    return true;
}

// Leaves what lies inside of all planes as a polygon, or a line of two vertices.
void Clipper::Cut(std::span<const Slot* const> corners, uint32_t slots) {
    polygon_.clear();
    for (const Slot* vertex : corners) polygon_.emplace_back(vertex, vertex + slots);
    const bool isClosed = corners.size() > 2;
    for (uint32_t plane = 0; plane < kPlanes && !polygon_.empty(); ++plane) {
        if (!(planes_ >> plane & 1)) continue;
        cut_.clear();
        for (size_t i = 0; i < polygon_.size(); ++i) {
            const Vertex& from = polygon_[i];
            const float here = Distance(from.data(), plane);
            if (here >= 0) cut_.push_back(from);
            // A line has no edge from its last vertex back to the first; following one would cut
            // the same edge twice.
            if (i + 1 == polygon_.size() && !isClosed) break;
            const Vertex& to = polygon_[(i + 1) % polygon_.size()];
            const float there = Distance(to.data(), plane);
            if ((here >= 0) == (there >= 0)) continue;
            // Cut from the inside outwards, so that triangles which share an edge agree.
            const bool outwards = here >= 0;
            const Vertex &inside = outwards ? from : to, &outside = outwards ? to : from;
            // Measured from the inside vertex in both directions: distances 3 and -1 give 3 / 4,
            // and so do -1 and 3.
            const float part = outwards ? here / (here - there) : there / (there - here);
            Vertex between(slots);
            for (uint32_t slot = 0; slot < slots; ++slot) between[slot] = Between(inside[slot], outside[slot], part);
            // The header is copied whole, as blending its bits as floats would spoil it.
            between[kHeaderSlot] = from[kHeaderSlot];
            cut_.push_back(std::move(between));
        }
        polygon_.swap(cut_);
    }
}

}  // namespace host
