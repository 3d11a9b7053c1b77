// Vertices that are written to buffers on their way to the rasterizer.
#pragma once

#include "driver/core/hardware/commands/encoding.h"

namespace CORE {

inline constexpr uint32_t kOutputStreams = 4;
inline constexpr uint32_t kOutputBuffers = 4;

// 3DSTATE_STREAMOUT
struct StreamOutput {
    bool enabled = false;
    bool renderingDisabled = false;
    uint32_t renderedStream = 0;  // 3 also stands for none
    bool statistics = false;      // all but internal passes
    std::array<uint32_t, kOutputStreams> readLengths = {1, 1, 1, 1};
    std::array<uint32_t, kOutputBuffers> strides{};

    constexpr std::array<uint32_t, 5> Dwords() const {
        return {0x781E0003,
                Bit<31>(enabled) | Bit<30>(renderingDisabled) | Bits<28, 27>(renderedStream) | Bit<25>(statistics),
                Bits<28, 24>(readLengths[3] - 1) | Bits<20, 16>(readLengths[2] - 1) | Bits<12, 8>(readLengths[1] - 1) |
                    Bits<4, 0>(readLengths[0] - 1),
                Bits<27, 16>(strides[1]) | Bits<11, 0>(strides[0]), Bits<27, 16>(strides[3]) | Bits<11, 0>(strides[2])};
    }
};
static_assert(Encodes(StreamOutput{}, 0x781E0003, 0, 0, 0, 0));
inline constexpr StreamOutput kUnboundStreamOutput{.statistics = true};
static_assert(Encodes(kUnboundStreamOutput, 0x781E0003, 0x02000000, 0, 0, 0));

// 3DSTATE_SO_DECL_LIST: as many rows follow as the stream with the most declarations has.
struct StreamOutputDeclarations {
    uint32_t rows = 0;
    std::array<uint32_t, kOutputStreams> buffersOfStream{};  // one bit for each buffer that the stream writes
    std::array<uint32_t, kOutputStreams> counts{};           // declarations of each stream

    constexpr std::array<uint32_t, 3> Dwords() const {
        return {0x79170000 | Bits<8, 0>(2 * rows + 1),
                Bits<15, 12>(buffersOfStream[3]) | Bits<11, 8>(buffersOfStream[2]) | Bits<7, 4>(buffersOfStream[1]) |
                    Bits<3, 0>(buffersOfStream[0]),
                Bits<31, 24>(counts[3]) | Bits<23, 16>(counts[2]) | Bits<15, 8>(counts[1]) | Bits<7, 0>(counts[0])};
    }
};
static_assert(Encodes(StreamOutputDeclarations{2, {1, 0, 2}, {2, 0, 1}}, 0x79170005, 0x0201, 0x00010002));

struct StreamOutputDeclaration {
    uint32_t buffer = 0;
    bool hole = false;    // skips room in the buffer
    uint32_t source = 0;  // register of the vertex
    uint32_t components = 0;

    constexpr uint32_t Code() const {
        return Bits<13, 12>(buffer) | Bit<11>(hole) | Bits<9, 4>(source) | Bits<3, 0>(components);
    }
};

// One declaration of each stream.
struct StreamOutputRow {
    std::array<StreamOutputDeclaration, kOutputStreams> streams{};

    constexpr std::array<uint32_t, 2> Dwords() const {
        return {streams[1].Code() << 16 | streams[0].Code(), streams[3].Code() << 16 | streams[2].Code()};
    }
};
static_assert(Encodes(StreamOutputRow{{{{}, {1, true, 6, 0xF}}}}, 0x186F0000, 0));

// 3DSTATE_SO_BUFFER: one buffer. Below 4 bytes it is switched off.
struct StreamOutputBuffer {
    static constexpr uint32_t kAppend = 0xFFFFFFFF;

    uint32_t index = 0;
    uint8_t memoryControl = 0;
    GpuAddress address = 0;
    uint32_t size = 0;
    GpuAddress fillRecord = 0;  // where the GPU keeps how far the buffer is filled
    uint32_t startOffset = kAppend;

    constexpr std::array<uint32_t, 8> Dwords() const {
        const uint32_t identity = Bits<30, 29>(index) | Bits<28, 22>(memoryControl);
        if (size < 4) return {0x79180006, identity};
        return {0x79180006,   identity | 0x80300000, LowHalf(address),     HighHalf(address),
                size / 4 - 1, LowHalf(fillRecord),   HighHalf(fillRecord), startOffset};
    }
};
static_assert(Encodes(StreamOutputBuffer{1, 0x2, 0x1000, 3, 0x40}, 0x79180006, 0x20800000, 0, 0, 0, 0, 0, 0));
static_assert(Encodes(StreamOutputBuffer{1, 0x2, 0x1000, 64, 0x40, 8}, 0x79180006, 0xA0B00000, 0x1000, 0, 15, 0x40, 0,
                      8));

}  // namespace CORE
