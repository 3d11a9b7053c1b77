// The draw itself.
#pragma once

#include "driver/core/hardware/commands/encoding.h"

namespace CORE {

inline constexpr uint32_t kPointList = 0x01;
inline constexpr uint32_t kRectangleList = 0x0F;  // internal passes

inline constexpr std::array<uint8_t, 14> kTopology = {
    // clang-format off
    kPointList,  // undefined
    kPointList,
    0x02,        // line list
    0x03,        // line strip
    0x04,        // triangle list
    0x05,        // triangle strip
    kPointList,  // unused
    kPointList,
    kPointList,
    kPointList,
    0x09,        // with adjacency: line list
    0x0A,        // line strip
    0x0B,        // triangle list
    0x0C,        // triangle strip
    // clang-format on
};

// From the runtime's topologies; 33 to 64 are patches of 1 to 32 points.
inline constexpr uint32_t kTopologyBeforePatches = 32;
constexpr uint32_t TopologyCode(uint32_t topology) {
    if (topology < kTopology.size()) return kTopology[topology];
    return topology > kTopologyBeforePatches && topology <= 64 ? topology - 1 : kPointList;
}
static_assert(TopologyCode(13) == 0x0C && TopologyCode(32) == 0x01 && TopologyCode(64) == 0x3F);

// 3DSTATE_VF_TOPOLOGY
struct VfTopology {
    uint32_t code = kRectangleList;

    constexpr std::array<uint32_t, 2> Dwords() const { return {0x784B0000, Bits<5, 0>(code)}; }
};

// 3DPRIMITIVE
struct Primitive {
    uint32_t vertices = 0;  // or indices, of each instance
    uint32_t start = 0;
    uint32_t instances = 1;
    uint32_t startInstance = 0;
    int32_t baseVertex = 0;
    bool indexed = false;
    bool verticesFromRegister = false;    // draw-auto: Register::DrawAutoVertices
    bool argumentsFromRegisters = false;  // indirect: Register::StartVertex to BaseVertex
    bool predicated = false;
    bool uavCoherency = false;

    constexpr std::array<uint32_t, ByFamily(7, 10)> Dwords() const {
        return {ByFamily(0x7B000005u, 0x7B000008u) | Bit<10>(argumentsFromRegisters) | Bit<9>(uavCoherency) |
                    Bit<8>(predicated),
                Bit<9>(verticesFromRegister) | Bit<8>(indexed),
                vertices,
                start,
                instances,
                startInstance,
                static_cast<uint32_t>(baseVertex)};
    }
};
static_assert(Primitive{.predicated = true, .uavCoherency = true}.Dwords()[0] == ByFamily(0x7B000305, 0x7B000308));

}  // namespace CORE
