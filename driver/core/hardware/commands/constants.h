// Push constants: the constants that a stage finds in its registers.
#pragma once

#include "driver/core/hardware/commands/encoding.h"

namespace CORE {

inline constexpr uint32_t kConstantRegisterBytes = 32;
using ConstantRegister = std::array<uint32_t, kConstantRegisterBytes / sizeof(uint32_t)>;

// 3DSTATE_CONSTANT_*
struct PushConstants {
    struct Buffer {
        GpuAddress offset = 0;   // in the dynamic-state heap or the gather pool, a multiple of 32
        uint32_t registers = 0;  // to read, of 32 bytes each

        constexpr uint32_t HighDword() const { return HighHalf(offset) & ByFamily(0xFFFFu, ~0u); }
    };

    Stage stage{};
    uint8_t memoryControl = 0;
    std::array<Buffer, 4> buffers{};

    // Inline wherever draws write it: most of it is 0.
    [[gnu::always_inline]] constexpr std::array<uint32_t, 11> Dwords() const {
        return {HeaderFor<StageOpcodes{0x17, 0x15, 0x16, 0x19, 0x1A}>(stage, 0x78000009) | Bits<14, 8>(memoryControl),
                Bits<31, 16>(buffers[1].registers) | Bits<15, 0>(buffers[0].registers),
                Bits<31, 16>(buffers[3].registers) | Bits<15, 0>(buffers[2].registers),
                LowHalf(buffers[0].offset),
                buffers[0].HighDword(),
                LowHalf(buffers[1].offset),
                buffers[1].HighDword(),
                LowHalf(buffers[2].offset),
                buffers[2].HighDword(),
                LowHalf(buffers[3].offset),
                buffers[3].HighDword()};
    }
};
static_assert(Encodes(PushConstants{Stage::Pixel, 0x2, {{{0x1240, 4}, {0x80, 3}}}}, 0x78170209, 0x00030004, 0, 0x1240,
                      0, 0x80, 0, 0, 0, 0, 0));
static_assert(PushConstants{Stage::Vertex}.Dwords()[0] == 0x78150009);
static_assert(PushConstants{Stage::Geometry}.Dwords()[0] == 0x78160009);
static_assert(PushConstants{Stage::Hull}.Dwords()[0] == 0x78190009);
static_assert(PushConstants{Stage::Domain}.Dwords()[0] == 0x781A0009);

// 3DSTATE_GATHER_CONSTANT_*: the GPU itself collects constants from bound buffers into the gather pool. The entries
// follow, two in a dword; without them the entries of the last such command hold.
struct GatherConstants {
    Stage stage{};
    uint32_t entries = 0;
    uint32_t validBuffers = 0;  // one bit for each constant buffer; none: nothing to gather
    uint32_t poolOffset = 0;    // a multiple of 64

    constexpr std::array<uint32_t, 3> Dwords() const {
        const uint32_t header =
            HeaderFor<StageOpcodes{0x38, 0x34, 0x35, 0x36, 0x37}>(stage, 0x78000001) + (entries + 1) / 2;
        if (validBuffers == 0) return {header, 0, 0};
        return {header, Bits<31, 16>(validBuffers) | Bits<15, 12>(kConstantBufferBlock),
                (poolOffset & kFieldMask<22, 6>) | Bit<3>(entries == 0)};
    }

private:
    static constexpr uint32_t kConstantBufferBlock = 13;  // of the binding table, 16 entries each
};
static_assert(Encodes(GatherConstants{Stage::Pixel}, 0x78380001, 0, 0));
static_assert(Encodes(GatherConstants{Stage::Vertex, 3, 0x5, 0x1240}, 0x78340003, 0x0005D000, 0x1240));
static_assert(Encodes(GatherConstants{Stage::Geometry, 0, 0x1, 0x40}, 0x78350001, 0x0001D000, 0x48));
static_assert(GatherConstants{Stage::Hull}.Dwords()[0] == 0x78360001);
static_assert(GatherConstants{Stage::Domain}.Dwords()[0] == 0x78370001);

// The compiled program's entries; their low four bits name the constant buffer. An odd count ends with a 0.
struct GatherEntries {
    uint16_t first = 0;
    uint16_t second = 0;

    constexpr std::array<uint32_t, 1> Dwords() const { return {uint32_t{second} << 16 | first}; }
};

}  // namespace CORE
