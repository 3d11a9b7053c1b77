/*
 * Works out which vertices a draw uses and joins them into primitives. OrderOf reads the index
 * buffer, or simply counts, and gives the distinct indices along with an order that refers to them
 * by place, so a repeated index stands for one vertex. Assemble splits such an order at its cuts
 * and hands each strip to one Assembler, which appends vertex pointers and a running id to the
 * list. WithoutAdjacency thins out a finished list for users that want no neighbours.
 */
#include "host/gpu/pipeline/input_assembly.h"

#include "host/gpu/commands/state_codes.h"

#include <algorithm>
#include <numeric>

namespace host {
namespace {

enum Topology : uint32_t {
    kPoints = 0x01,
    kLines = 0x02,
    kLineStrip = 0x03,
    kTriangles = 0x04,
    kTriangleStrip = 0x05,
    kLinesAdjacent = 0x09,
    kLineStripAdjacent = 0x0A,
    kTrianglesAdjacent = 0x0B,
    kTriangleStripAdjacent = 0x0C,
    kFirstPatch = 0x20,
};

template <class Index>
void ReadIndices(std::span<const std::byte> bytes, uint32_t start, std::vector<uint32_t>& indices) {
    for (size_t i = 0; i < indices.size(); ++i) {
        // The offset is 64 bits wide, so a large start cannot wrap round to the front of the
        // buffer: with 16-bit indices, start 3 and i 2, it is byte 10. An index that lies only
        // partly inside the buffer counts as outside.
        const uint64_t at = (uint64_t{start} + i) * sizeof(Index);
        Index index = 0;  // behind the end of the buffer too
        if (at + sizeof index <= bytes.size()) std::memcpy(&index, &bytes[static_cast<size_t>(at)], sizeof index);
        indices[i] = index;
    }
}

std::vector<uint32_t> ReadIndices(const GpuContext& gpu, const DrawCounts& counts) {
    const CommandDwords buffer = gpu.Remembered(code::kIndexBuffer);
    // A size of 0 skips the address lookup, and the empty span then makes each index 0.
    const std::span<const std::byte> bytes =
        buffer[4] ? gpu.At(AddressIn(buffer, 2), buffer[4]) : std::span<std::byte>();
    std::vector<uint32_t> indices(counts.vertices);
    switch (Bits(buffer[1], 9, 8)) {
        case 0:
            ReadIndices<uint8_t>(bytes, counts.start, indices);
            break;
        case 1:
            ReadIndices<uint16_t>(bytes, counts.start, indices);
            break;
        default:
            ReadIndices<uint32_t>(bytes, counts.start, indices);
            break;
    }
    return indices;
}

// The primitives of one strip, or of a whole list.
class Assembler {
public:
    Assembler(const VertexRows& vertices, PrimitiveList& list) : vertices_(vertices), list_(list) {}

    void Add(uint32_t topology, std::span<const uint32_t> strip) {
        strip_ = strip;
        const auto count = static_cast<uint32_t>(strip.size());
        switch (topology) {
            case kLineStrip:
                for (uint32_t i = 0; i + 1 < count; ++i) Put({i, i + 1});
                break;
            // Places 0 to 4 give 0 1 2, then 1 3 2, then 2 3 4.
            case kTriangleStrip:
                // Every other triangle turns round, and keeps its first vertex.
                for (uint32_t i = 0; i + 2 < count; ++i) i % 2 ? Put({i, i + 2, i + 1}) : Put({i, i + 1, i + 2});
                break;
            case kLineStripAdjacent:
                for (uint32_t i = 0; i + 3 < count; ++i) Put({i, i + 1, i + 2, i + 3});
                break;
            case kTriangleStripAdjacent:
                AddAdjacentStrip(count);
                break;
            default:
                // Lists and patches. Vertices that do not fill a primitive are dropped: 7 in a
                // triangle list make two triangles.
                for (uint32_t i = 0; i + list_.verticesEach <= count; i += list_.verticesEach) {
                    for (uint32_t corner = 0; corner < list_.verticesEach; ++corner) PutVertex(i + corner);
                    list_.ids.push_back(next_++);
                }
                break;
        }
    }

private:
    // Vertices 0, 2, 4 … form the strip; the others, and vertices of the triangles beside, are neighbours.
    void AddAdjacentStrip(uint32_t count) {
        if (count < 6) return;
        // With 8 vertices there are (8 - 4) / 2 = 2 triangles: 0 1 2 6 4 3, then 2 5 6 7 4 0.
        // Corners land on even places and neighbours on odd ones, as WithoutAdjacency expects.
        // Fewer than 6 must leave earlier, or the subtraction could wrap.
        const uint32_t triangles = (count - 4) / 2;
        for (uint32_t i = 0; i < triangles; ++i) {
            const uint32_t a = 2 * i, b = a + 2, c = a + 4;
            const uint32_t before = i == 0 ? 1 : a - 2;
            const uint32_t after = i + 1 == triangles ? a + 5 : a + 6;
            i % 2 ? Put({a, a + 3, c, after, b, before}) : Put({a, before, b, after, c, a + 3});
        }
    }

    void Put(std::initializer_list<uint32_t> corners) {
        for (const uint32_t corner : corners) PutVertex(corner);
        list_.ids.push_back(next_++);
    }
    void PutVertex(uint32_t place) { list_.vertices.push_back(vertices_[strip_[place]]); }

    const VertexRows& vertices_;
    PrimitiveList& list_;
    std::span<const uint32_t> strip_;
    // Runs on from strip to strip, so ids number the primitives of the whole order.
    uint32_t next_ = 0;
};

uint32_t VerticesEach(uint32_t topology) {
    switch (topology) {
        case kPoints:
            return 1;
        case kLines:
        case kLineStrip:
            return 2;
        case kTriangles:
        case kTriangleStrip:
        case kRectangleList:
            return 3;
        case kLinesAdjacent:
        case kLineStripAdjacent:
            return 4;
        case kTrianglesAdjacent:
        case kTriangleStripAdjacent:
            return 6;
        default:
            if (topology < kFirstPatch) throw Refusal{"topology " + Hex(topology) + " is none"};
            return topology - kFirstPatch + 1;
    }
}

}  // namespace

bool HasAdjacency(uint32_t topology) {
    return topology >= kLinesAdjacent && topology <= kTriangleStripAdjacent;
}

bool IsPatch(uint32_t topology) {
    return topology >= kFirstPatch;
}

VertexOrder OrderOf(const GpuContext& gpu, const DrawCounts& counts) {
    VertexOrder vertices;
    if (!counts.indexed) {
        vertices.order.resize(counts.vertices);
        std::iota(vertices.order.begin(), vertices.order.end(), 0);
        vertices.distinct = vertices.order;
        return vertices;
    }
    vertices.order = ReadIndices(gpu, counts);
    const CommandDwords fetch = gpu.RememberedOrZero(code::kVertexFetch);
    const bool cuts = Bits(fetch[0], 8, 8);
    const auto isCut = [&](uint32_t index) { return cuts && index == fetch[1]; };

    // The cut index is removed first, so it takes no place. Both unique and lower_bound need the
    // sorting. Indices 7 3 7 cut 9 give distinct 3 7 9 and order 1 0 1 cut 2.
    vertices.distinct = vertices.order;
    std::erase_if(vertices.distinct, isCut);
    std::ranges::sort(vertices.distinct);
    vertices.distinct.erase(std::ranges::unique(vertices.distinct).begin(), vertices.distinct.end());
    for (uint32_t& index : vertices.order) {
        index =
            isCut(index)
                ? VertexOrder::kCut
                : static_cast<uint32_t>(std::ranges::lower_bound(vertices.distinct, index) - vertices.distinct.begin());
    }
    return vertices;
}

PrimitiveList Assemble(uint32_t topology, const std::vector<uint32_t>& order, const VertexRows& vertices) {
    PrimitiveList list{.verticesEach = VerticesEach(topology), .slots = vertices.Slots()};
    Assembler assembler(vertices, list);
    for (auto strip = order.begin();;) {
        // A cut at the very end leaves an empty strip, which adds nothing. In a list, too, a
        // primitive cannot reach across a cut.
        const auto end = std::find(strip, order.end(), VertexOrder::kCut);
        assembler.Add(topology, {strip, end});
        if (end == order.end()) return list;
        strip = end + 1;
    }
}

PrimitiveList WithoutAdjacency(const PrimitiveList& list) {
    // Expects 4 or 6 vertices each, as the topologies of HasAdjacency have. The ids are copied, so
    // the primitives keep their numbers, and the pointers still lead to the same rows, which must
    // outlive both lists.
    const bool isLine = list.verticesEach == 4;
    PrimitiveList inner{.verticesEach = isLine ? 2u : 3u, .slots = list.slots, .ids = list.ids};
    for (uint32_t i = 0; i < list.Count(); ++i) {
        const Slot* const* all = list.At(i);
        if (isLine)
            inner.vertices.insert(inner.vertices.end(), {all[1], all[2]});
        else
            inner.vertices.insert(inner.vertices.end(), {all[0], all[2], all[4]});
    }
    return inner;
}

}  // namespace host
