/*
 * Cuts a patch's domain into points and the indices that join them. Tessellate limits the factors
 * and picks the function for the domain; Division says where the points of a row lie, and Builder
 * collects points and triangles in the result. Quads and triangles get an outer ring, where each
 * side is cut by its own factor, and an interior that is cut by the inside factors. Stitch fills
 * the strip between two rings, whose numbers of points can differ. Isolines need neither rings nor
 * stitching.
 */
#include "host/gpu/pipeline/tessellator.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numeric>

namespace host {
namespace {

// How an edge is cut. Between two whole numbers of pieces, new points grow out of old ones as the factor rises, the
// same way from both ends, so that patches which share an edge agree.
class Division {
public:
    // Expects a factor that is already limited: at least 1, and at least 2 for FractionalEven.
    // Smaller ones would leave no pieces to divide by.
    Division(Partitioning partitioning, float factor) {
        const bool isOdd = partitioning == Partitioning::FractionalOdd;
        if (partitioning == Partitioning::Integer) {
            // Equal counts mean that nothing grows: a factor of 2.5 gives three equal pieces at
            // once.
            pieces_ = fewerPieces_ = static_cast<uint32_t>(std::ceil(factor));
            return;
        }
        // Half an edge, counted in pieces; an odd number has half a piece in the middle.
        const float half = (factor + (isOdd ? 1 : 0)) / 2;
        // An odd cut with factor 4 has a half of 2.5: fewer is 2 and more is 3, so it is halfway
        // from 2 * 2 - 1 = 3 pieces to 3 * 2 - 1 = 5.
        const float fewer = std::floor(half), more = std::ceil(half);
        growth_ = half - fewer;
        pieces_ = static_cast<uint32_t>(more) * 2 - isOdd;
        fewerPieces_ = static_cast<uint32_t>(fewer) * 2 - isOdd;
        // With a whole half both counts are equal, and At returns before it would use growth_ or
        // newPoint_.
        if (fewer == more) return;
        // The place where the new point of each half appears wanders, so that all points stay evenly spread.
        const auto whole = static_cast<uint32_t>(fewer) - isOdd;
        // Takes the highest bit off the number of whole pieces in half of the coarser cut. For 4,
        // 5, 6 and 7 pieces the new point is 1, 3, 5 and 7, and at 8 it is back at 1. Without a
        // whole piece it is 0, so point 1 grows out of the corner.
        const uint32_t rest = whole ? whole & ~std::bit_floor(whole) : 0;
        newPoint_ = whole ? rest * 2 + 1 : 0;
    }

    uint32_t Pieces() const { return pieces_; }

    // From 0 to 1, for points 0 to Pieces().
    float At(uint32_t point) const {
        // The upper half mirrors the lower one, which makes the cut the same from both ends. The
        // mirrored point lies below the middle, so this calls itself just once.
        if (2 * point > pieces_) return 1 - At(pieces_ - point);
        if (2 * point == pieces_) return 0.5f;
        const float place = static_cast<float>(point) / static_cast<float>(pieces_);
        if (pieces_ == fewerPieces_) return place;
        // Points behind the new one had a number one lower in the coarser cut. For an even cut
        // with factor 3, going from 2 to 4 pieces, point 1 starts at 1/2 and is bound for 1/4;
        // with a growth of 0.5 it lies at 0.375.
        const uint32_t before = point > newPoint_ ? point - 1 : point;
        const float origin = static_cast<float>(before) / static_cast<float>(fewerPieces_);
        return origin + (place - origin) * growth_;
    }

private:
    uint32_t pieces_ = 1;
    uint32_t fewerPieces_ = 1;
    // Counted in the lower half; the upper half gets its new point by the mirroring in At.
    uint32_t newPoint_ = 0;
    float growth_ = 1;
};

using Row = std::vector<uint32_t>;  // points, in the order of their edge

// Callers give triangles clockwise whatever the output is, and Triangle turns them if needed. The
// result has to outlive the builder, which holds a reference to it.
class Builder {
public:
    Builder(PatchOutput output, Tessellation& result) : output_(output), result_(result) {}

    uint32_t Point(float u, float v, float w = 0) {
        result_.points.push_back({u, v, w});
        return static_cast<uint32_t>(result_.points.size() - 1);
    }

    // Clockwise, with u to the right and v downwards.
    void Triangle(uint32_t a, uint32_t b, uint32_t c) {
        // Compares numbers, not places: a triangle that names a point twice goes, while one
        // between points that merely lie together stays.
        if (a == b || b == c || c == a) return;
        if (output_ == PatchOutput::CounterClockwise) std::swap(b, c);
        result_.indices.insert(result_.indices.end(), {a, b, c});
    }

    // Fills the strip between an edge, clockwise around the patch, and the shorter row inside of it.
    void Stitch(const Row& outer, const Row& inner) {
        const auto place = [](const Row& row, size_t i) {
            return row.size() < 2 ? 0.5 : static_cast<double>(i) / static_cast<double>(row.size() - 1);
        };
        size_t out = 0, in = 0;
        while (out + 1 < outer.size() || in + 1 < inner.size()) {
            // Steps along the row whose next piece has its middle first; comparing the sums of
            // both ends does the same without halving. An outer row of 3 points and an inner one
            // of 2 compare 0.5 with 1, then 1.5 with 1, so the steps are outer, inner and outer:
            // three triangles. A row at its end leaves the steps to the other.
            const bool movesOut =
                in + 1 == inner.size() || (out + 1 < outer.size() && place(outer, out) + place(outer, out + 1) <=
                                                                         place(inner, in) + place(inner, in + 1));
            if (movesOut) {
                Triangle(outer[out], outer[out + 1], inner[in]);
                ++out;
            } else {
                Triangle(outer[out], inner[in + 1], inner[in]);
                ++in;
            }
        }
    }

private:
    const PatchOutput output_;
    Tessellation& result_;
};

// With pieces at the edges, the inside can't stay whole.
float InsideFactor(Partitioning partitioning, float factor, bool isWhole) {
    // A factor of 1 would leave no inner points to stitch to. For FractionalOdd the value just
    // above 1 gives three pieces, with the new points still close to the ends; otherwise 2 gives
    // one point in the middle.
    if (isWhole || factor > 1) return factor;
    return partitioning == Partitioning::FractionalOdd ? 1 + 1.0f / 65536 : 2;
}

void TessellateQuad(Builder& builder, Partitioning partitioning, const TessellationFactors& factors) {
    const bool isWhole = std::ranges::all_of(factors.edges, [](float f) { return f <= 1; }) &&
                         std::ranges::all_of(factors.inside, [](float f) { return f <= 1; });
    // All six factors have to be 1 or less. A single larger one leads to the general way below,
    // with inner points.
    if (isWhole) {
        const uint32_t a = builder.Point(0, 0), b = builder.Point(1, 0), c = builder.Point(1, 1),
                       d = builder.Point(0, 1);
        builder.Triangle(a, b, d);
        builder.Triangle(b, c, d);
        return;
    }
    const Division across(partitioning, InsideFactor(partitioning, factors.inside[0], false));
    const Division down(partitioning, InsideFactor(partitioning, factors.inside[1], false));
    // Counts of inner points, without the border: 4 pieces across make 3 columns. InsideFactor
    // ensures at least 2 pieces, so neither count is 0.
    const uint32_t columns = across.Pieces() - 1, rows = down.Pieces() - 1;

    // Corners clockwise from u = v = 0, and the edges that begin there: v = 0, u = 1, v = 1, u = 0.
    constexpr std::array<std::array<float, 2>, 4> kCorners = {{{0, 0}, {1, 0}, {1, 1}, {0, 1}}};
    // The walk begins with the edge v = 0, whose factor is number 1, and ends with u = 0, whose
    // factor is number 0.
    constexpr std::array<int, 4> kFactors = {1, 2, 3, 0};
    std::array<uint32_t, 4> corners{};
    for (int i = 0; i < 4; ++i) corners[i] = builder.Point(kCorners[i][0], kCorners[i][1]);
    std::array<Row, 4> edges;
    for (int i = 0; i < 4; ++i) {
        const auto &from = kCorners[i], &to = kCorners[(i + 1) % 4];
        const Division division(partitioning, factors.edges[kFactors[i]]);
        edges[i] = {corners[i]};
        // Starts at 1 and stops before the last point, because the corners exist already and
        // neighbouring edges share them.
        for (uint32_t p = 1; p < division.Pieces(); ++p) {
            const float at = division.At(p);
            edges[i].push_back(builder.Point(from[0] + (to[0] - from[0]) * at, from[1] + (to[1] - from[1]) * at));
        }
        edges[i].push_back(corners[(i + 1) % 4]);
    }

    std::vector<uint32_t> grid;
    for (uint32_t y = 1; y <= rows; ++y)
        for (uint32_t x = 1; x <= columns; ++x) grid.push_back(builder.Point(across.At(x), down.At(y)));
    // Counts from 0, while the points in the grid were taken from 1 on: inner(0, 0) is the one at
    // across.At(1), down.At(1).
    const auto inner = [&](uint32_t x, uint32_t y) { return grid[y * columns + x]; };
    for (uint32_t y = 0; y + 1 < rows; ++y) {
        for (uint32_t x = 0; x + 1 < columns; ++x) {
            builder.Triangle(inner(x, y), inner(x + 1, y), inner(x + 1, y + 1));
            builder.Triangle(inner(x, y), inner(x + 1, y + 1), inner(x, y + 1));
        }
    }

    // The rim of the grid as four rows that run clockwise like the edges, since Stitch needs both
    // rows in the same direction. The bottom and left rows therefore go backwards. Corners of the
    // grid stand in two rows each.
    std::array<Row, 4> sides;
    for (uint32_t x = 0; x < columns; ++x) {
        sides[0].push_back(inner(x, 0));
        sides[2].push_back(inner(columns - 1 - x, rows - 1));
    }
    for (uint32_t y = 0; y < rows; ++y) {
        sides[1].push_back(inner(columns - 1, y));
        sides[3].push_back(inner(0, rows - 1 - y));
    }
    for (int i = 0; i < 4; ++i) builder.Stitch(edges[i], sides[i]);
}

// Triangles lie in each other, down to a point or a last small triangle.
void TessellateTriangle(Builder& builder, Partitioning partitioning, const TessellationFactors& factors) {
    const bool isWhole =
        factors.edges[0] <= 1 && factors.edges[1] <= 1 && factors.edges[2] <= 1 && factors.inside[0] <= 1;
    using Place = std::array<float, 3>;
    const auto point = [&](const Place& at) { return builder.Point(at[0], at[1], at[2]); };
    // Corners clockwise: u, v, w. The edge from one to the next lies opposite to the third.
    if (isWhole) {
        const uint32_t u = point({1, 0, 0}), v = point({0, 1, 0}), w = point({0, 0, 1});
        return builder.Triangle(u, v, w);
    }
    // Makes a closed ring at a distance from the edges. It leaves out `first` points at the start
    // of each side and `rest` at the end, and divisionOf chooses the cut by the side's opposite
    // corner.
    const auto ring = [&](float inset, auto&& divisionOf, uint32_t first, uint32_t rest) {
        std::array<Row, 3> edges;
        for (int i = 0; i < 3; ++i) {
            const int to = (i + 1) % 3, opposite = (i + 2) % 3;
            const Division& division = divisionOf(opposite);
            // Stops before the last corner of the side, which the next side makes as its first
            // point. Otherwise corners would exist twice.
            for (uint32_t p = first; p < division.Pieces() - rest; ++p) {
                Place place{};
                place[opposite] = inset;
                // Half the inset comes off so that the ring's corners lie evenly. If At(level) is
                // 0.3, the inset is 0.2 and the first point has 0.2, 0.2 and 1 - 0.4 = 0.6.
                place[to] = division.At(p) - inset / 2;
                place[i] = 1 - place[opposite] - place[to];
                edges[i].push_back(point(place));
            }
        }
        // Closes the ring once all three sides have their first point.
        for (int i = 0; i < 3; ++i) edges[i].push_back(edges[(i + 1) % 3][0]);
        return edges;
    };

    const Division inside(partitioning, InsideFactor(partitioning, factors.inside[0], false));
    const std::array<Division, 3> outside = {Division(partitioning, factors.edges[0]),
                                             Division(partitioning, factors.edges[1]),
                                             Division(partitioning, factors.edges[2])};
    std::array<Row, 3> outer = ring(0, [&](int edge) -> const Division& { return outside[edge]; }, 0, 0);
    // Each level takes a piece off both ends. Five inside pieces give rings with 3 pieces and 1
    // piece a side; four give one ring with 2 pieces and then the centre.
    for (uint32_t level = 1; 2 * level <= inside.Pieces(); ++level) {
        const float inset = inside.At(level) * 2 / 3;
        std::array<Row, 3> inner;
        // Here the inset would be 0.5 * 2 / 3 = 1/3 and the ring would shrink to a place, so the
        // three rows share one point instead.
        if (2 * level == inside.Pieces())
            inner.fill({point({1.0f / 3, 1.0f / 3, 1.0f / 3})});
        else
            inner = ring(inset, [&](int) -> const Division& { return inside; }, level, level);
        for (int i = 0; i < 3; ++i) builder.Stitch(outer[i], inner[i]);
        outer = std::move(inner);
    }
    // An odd count ends with a ring of one piece a side, whose three corners are the last
    // triangle.
    if (inside.Pieces() % 2) builder.Triangle(outer[0][0], outer[1][0], outer[2][0]);
}

void TessellateLines(Builder& builder, Partitioning partitioning, PatchOutput output,
                     const TessellationFactors& factors, Tessellation& result) {
    // The number of lines is rounded up with each partitioning; just the pieces along a line can
    // be fractional.
    const auto lines = static_cast<uint32_t>(std::ceil(factors.edges[0]));
    const Division division(partitioning, factors.edges[1]);
    for (uint32_t line = 0; line < lines; ++line) {
        for (uint32_t p = 0; p <= division.Pieces(); ++p) {
            // The last line stays short of v = 1: four lines lie at 0, 0.25, 0.5 and 0.75.
            const uint32_t point = builder.Point(division.At(p), static_cast<float>(line) / static_cast<float>(lines));
            // Joins a point to the one before it. The first of a line is left out, or it would be
            // tied to the end of the previous line.
            if (p && output != PatchOutput::Points) result.indices.insert(result.indices.end(), {point - 1, point});
        }
    }
}

}  // namespace

Tessellation Tessellate(PatchDomain domain, Partitioning partitioning, PatchOutput output, float mostPieces,
                        const TessellationFactors& given) {
    Tessellation result;
    const size_t edges = domain == PatchDomain::Quad ? 4 : domain == PatchDomain::Triangle ? 3 : 2;
    const float least = partitioning == Partitioning::FractionalEven ? 2 : 1;
    TessellationFactors factors = given;
    for (size_t i = 0; i < edges; ++i) {
        // Turned around like this, the test also catches NaN. One such edge factor drops the whole
        // patch, while inside factors can't.
        if (!(factors.edges[i] > 0)) return result;
        const bool countsLines = domain == PatchDomain::Isoline && i == 0;
        // Needs mostPieces to be no less than the lower bound, as std::clamp is undefined
        // otherwise. The number of isolines may be 1 even where pieces start at 2.
        factors.edges[i] = std::clamp(factors.edges[i], countsLines ? 1 : least, mostPieces);
    }
    // NaN fails the comparison and so becomes the least value, as do zero and negative factors.
    for (float& factor : factors.inside) factor = factor > least ? std::min(factor, mostPieces) : least;
    // What only one of the domains has.
    if (domain == PatchDomain::Triangle) factors.inside[1] = factors.inside[0];

    Builder builder(output, result);
    if (domain == PatchDomain::Quad)
        TessellateQuad(builder, partitioning, factors);
    else if (domain == PatchDomain::Triangle)
        TessellateTriangle(builder, partitioning, factors);
    else
        TessellateLines(builder, partitioning, output, factors, result);

    // Replaces the triangles' indices, which would name shared points several times, by each point
    // once.
    if (output == PatchOutput::Points) {
        result.indices.resize(result.points.size());
        std::iota(result.indices.begin(), result.indices.end(), 0);
    }
    return result;
}

}  // namespace host
