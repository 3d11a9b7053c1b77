/*
 * Reads the attributes of a vertex from buffers and turns each into four components for a kernel.
 * The constructor unpacks the state of all elements once, and Fetch and Reaches then work from
 * that. Fetch finds the row, decodes it, fills in constants and ids, and finally blanks what the
 * packing leaves out. A row outside its buffer is no error: it reads as zeros, and Reaches tells a
 * caller whether that is the case.
 */
#include "host/gpu/pipeline/vertex_fetch.h"

#include "host/gpu/commands/state_codes.h"

#include <algorithm>
#include <bit>

namespace host {
namespace {

enum Control : uint32_t { kNothing = 0, kFromSource = 1, kZero = 2, kOne = 3, kIntegerOne = 4 };

bool ReadsSource(uint32_t controls) {
    // The four controls have three bits each and begin at bits 28, 24, 20 and 16, that of the
    // first component on top.
    for (int i = 0; i < 4; ++i)
        if ((controls >> (28 - 4 * i) & 7) == kFromSource) return true;
    return false;
}

}  // namespace

VertexFetch::VertexFetch(const GpuContext& gpu)
    : elements_(gpu.vertexElementCount), systemValues_(gpu.RememberedOrZero(code::kSystemValues)[1]) {
    const bool packs = Bits(gpu.RememberedOrZero(code::kVertexFetch)[0], 9, 9);
    const CommandDwords packing = gpu.RememberedOrZero(code::kComponentPacking);
    for (uint32_t i = 0; i < Elements(); ++i) {
        const VertexElement& described = gpu.vertexElements[i];
        const VertexBuffer& buffer = gpu.vertexBuffers[Bits(described.source, 31, 26)];
        Element& element = elements_[i];
        element.controls = described.controls;
        element.perInstance = gpu.instancing[i].perInstance;
        element.step = gpu.instancing[i].step;
        // Four bits an element, eight elements a dword: element 10 has bits 8 to 11 of packing[2].
        // The command has no bits for elements from 32 on.
        if (packs && i < 32) element.packing = packing[1 + i / 8] >> i % 8 * 4 & 0xF;
        // An element of constants alone keeps no format, which Reaches and Fetch take as having no
        // buffer to read.
        if (!ReadsSource(described.controls)) continue;
        element.format = FindSurfaceFormat(Bits(described.source, 24, 16));
        if (!element.format || element.format->encoding == Encoding::Block)
            throw Refusal{"vertex element " + std::to_string(i) + " has a format that no vertex has"};
        element.stride = buffer.stride;
        element.offset = Bits(described.source, 11, 0);
        // With a size of 0 the span stays empty, so that every row counts as behind the end.
        if (buffer.size) element.bytes = gpu.At(buffer.address, buffer.size);
    }
}

int64_t VertexFetch::RowOf(const Element& element, const Vertex& vertex) {
    if (!element.perInstance) return vertex.row;
    // A step of 0 keeps all instances on the first row. The start isn't divided: start 10,
    // instance 7 and step 3 give row 10 + 2 = 12.
    return int64_t{vertex.startInstance} + (element.step ? vertex.instance / element.step : 0);
}

// Empty behind the end of the buffer.
std::span<const std::byte> VertexFetch::SourceOf(const Element& element, int64_t row) {
    const uint32_t bytes = element.format->Bytes();
    const int64_t at = row * element.stride + element.offset;
    // The sign is tested first, because a negative place would become a huge number in the
    // unsigned comparison.
    if (at < 0 || static_cast<uint64_t>(at) + bytes > element.bytes.size()) return {};
    return element.bytes.subspan(static_cast<size_t>(at), bytes);
}

bool VertexFetch::Reaches(uint32_t index, const Vertex& vertex) const {
    const Element& element = elements_[index];
    return !element.format || !SourceOf(element, RowOf(element, vertex)).empty();
}

Color VertexFetch::Fetch(uint32_t index, const Vertex& vertex) const {
    const Element& element = elements_[index];
    Color source{};
    if (element.format) {
        Texel texel{};  // zeros behind the end
        const std::span<const std::byte> bytes = SourceOf(element, RowOf(element, vertex));
        std::ranges::copy(bytes, reinterpret_cast<std::byte*>(texel.data()));
        source = DecodeTexel(*element.format, texel);
    }
    // Indexed by the control, with a place for all eight values that three bits can have; those
    // above kIntegerOne give 0.
    constexpr std::array<uint32_t, 8> kConstants = {0, 0, 0, std::bit_cast<uint32_t>(1.0f), 1};
    Color fetched{};
    for (int i = 0; i < 4; ++i) {
        const uint32_t control = element.controls >> (28 - 4 * i) & 7;
        fetched[i] = control == kFromSource ? source[i] : kConstants[control];
    }
    const bool holdsVertex = Bits(systemValues_, 15, 15) && Bits(systemValues_, 5, 0) == index;
    const bool holdsInstance = Bits(systemValues_, 31, 31) && Bits(systemValues_, 21, 16) == index;
    // Ids are put in after the controls and replace what these chose. If both ids name the same
    // component, the instance wins.
    if (holdsVertex) fetched[Bits(systemValues_, 14, 13)] = vertex.id;
    if (holdsInstance) fetched[Bits(systemValues_, 30, 29)] = vertex.instance;
    // Comes last, so that it also blanks an id in a component that the packing leaves out.
    for (int i = 0; i < 4; ++i)
        if (!(element.packing >> i & 1)) fetched[i] = 0;
    return fetched;
}

}  // namespace host
