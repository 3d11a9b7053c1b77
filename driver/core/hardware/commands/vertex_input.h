// What the input assembler reads: vertex buffers and elements, indices, and the ids that it makes itself.
#pragma once

#include "driver/core/hardware/commands/encoding.h"
#include "driver/core/hardware/surface_format.h"

namespace CORE {

// 3DSTATE_VERTEX_BUFFERS: `count` buffers follow.
struct VertexBuffers {
    uint32_t count = 1;

    constexpr std::array<uint32_t, 1> Dwords() const { return {0x78080000 | Bits<7, 0>(4 * count - 1)}; }
};

// Without an address the slot is unbound.
struct VertexBuffer {
    uint32_t index = 0;
    uint8_t memoryControl = 0;
    uint32_t stride = 0;
    GpuAddress address = 0;
    uint32_t size = 0;  // bytes from the address on

    constexpr std::array<uint32_t, 4> Dwords() const {
        const bool empty = address != 0 && size == 0;
        return {
            Bits<31, 26>(index) | Bits<22, 16>(memoryControl) | Bit<14>(true) | Bit<13>(empty) | Bits<11, 0>(stride),
            LowHalf(address), HighHalf(address), size};
    }
};
static_assert(Encodes(VertexBuffer{.index = 3}, 3u << 26 | 0x4000, 0, 0, 0));
static_assert(Encodes(VertexBuffer{0, 0x2, 32, 0x4'0000'0100, 96}, 0x00024020, 0x100, 4, 96));
static_assert(VertexBuffer{.address = 0x100}.Dwords()[0] == 0x6000);

// 3DSTATE_VERTEX_ELEMENTS: `count` elements follow.
struct VertexElements {
    uint32_t count = 1;

    constexpr std::array<uint32_t, 1> Dwords() const { return {0x78090000 | Bits<7, 0>(2 * count - 1)}; }
};
static_assert(Encodes(VertexElements{4}, 0x78090007));

enum class ElementComponent : uint8_t { Nothing = 0, FromSource = 1, Zero = 2, OneFloat = 3, OneInteger = 4 };

struct VertexElement {
    bool valid = false;
    uint32_t buffer = 0;
    SurfaceFormat format = SurfaceFormat::R32G32B32A32_FLOAT;
    uint32_t offset = 0;  // in the vertex
    std::array<ElementComponent, 4> components = {ElementComponent::Zero, ElementComponent::Zero,
                                                  ElementComponent::Zero, ElementComponent::OneFloat};

    using Ready = std::array<uint32_t, 2>;

    constexpr Ready Dwords() const {
        return {Bits<31, 26>(buffer) | Bit<25>(valid) | Bits<24, 16>(format) | Bits<ByFamily(10, 11), 0>(offset),
                Bits<30, 28>(components[0]) | Bits<26, 24>(components[1]) | Bits<22, 20>(components[2]) |
                    Bits<18, 16>(components[3])};
    }
};
static_assert(Encodes(VertexElement{}, 0, 0x22230000));

// The vertices of internal passes: a header of zeros, the position, then attributes of four floats each.
inline constexpr VertexElement kVertexHeader{
    .valid = true,
    .components = {ElementComponent::Zero, ElementComponent::Zero, ElementComponent::Zero, ElementComponent::Zero}};
constexpr VertexElement FourFloatsAt(uint32_t offset) {
    constexpr auto kSource = ElementComponent::FromSource;
    return {.valid = true, .offset = offset, .components = {kSource, kSource, kSource, kSource}};
}
static_assert(Encodes(kVertexHeader, 0x02000000, 0x22220000) && Encodes(FourFloatsAt(16), 0x02000010, 0x11110000));

// 3DSTATE_VF_INSTANCING: whether an element advances by vertex or by instance.
struct VfInstancing {
    uint32_t element = 0;
    bool perInstance = false;
    uint32_t stepRate = 0;

    constexpr std::array<uint32_t, 3> Dwords() const {
        return {0x78490001, Bit<8>(perInstance) | Bits<5, 0>(element), stepRate};
    }
};

// 3DSTATE_INDEX_BUFFER
enum class IndexFormat : uint8_t { Byte = 0, Word = 1, Dword = 2 };

struct IndexBuffer {
    IndexFormat format = IndexFormat::Byte;
    uint8_t memoryControl = 0;
    GpuAddress address = 0;
    uint32_t size = 0;  // bytes from the address on

    constexpr std::array<uint32_t, 5> Dwords() const {
        return {0x780A0003, Bits<9, 8>(format) | Bits<6, 0>(memoryControl), LowHalf(address), HighHalf(address), size};
    }
};

// 3DSTATE_VF: the index that cuts a strip.
struct VfState {
    uint32_t cutIndex = 0;

    constexpr std::array<uint32_t, 2> Dwords() const { return {0x780C0300, cutIndex}; }
};
constexpr uint32_t CutIndexOf(IndexFormat format) {
    return ~0u >> (32 - (8u << static_cast<uint32_t>(format)));
}
static_assert(CutIndexOf(IndexFormat::Word) == 0xFFFF && CutIndexOf(IndexFormat::Dword) == 0xFFFFFFFF);

// 3DSTATE_VF_SGVS: where the vertex id and the instance id go in the vertex.
struct GeneratedId {
    bool used = false;
    uint32_t component = 0;
    uint32_t element = 0;
};

struct VfSgvs {
    GeneratedId vertexId{};
    GeneratedId instanceId{};

    constexpr std::array<uint32_t, 2> Dwords() const {
        return {0x784A0000, Bit<15>(vertexId.used) | Bits<14, 13>(vertexId.component) | Bits<5, 0>(vertexId.element) |
                                Bit<31>(instanceId.used) | Bits<30, 29>(instanceId.component) |
                                Bits<21, 16>(instanceId.element)};
    }
};
static_assert(Encodes(VfSgvs{.instanceId = {true, 1, 0}}, 0x784A0000, 0xA0000000));  // clears of several slices

// 3DSTATE_VF_COMPONENT_PACKING: which components of each of the 32 elements reach the vertex.
struct VfComponentPacking {
    std::array<uint32_t, 4> enables = {~0u, ~0u, ~0u, ~0u};  // PackElements<4>

    constexpr std::array<uint32_t, 5> Dwords() const {
        return {0x78550003, enables[0], enables[1], enables[2], enables[3]};
    }
};
static_assert(Encodes(VfComponentPacking{}, 0x78550003, ~0u, ~0u, ~0u, ~0u));

// 3DSTATE_VF_STATISTICS: whether drawn vertices count in the statistics.
struct VfStatistics {
    bool on = false;

    constexpr std::array<uint32_t, 1> Dwords() const { return {0x680B0000 | Bit<0>(on)}; }
};

}  // namespace CORE
