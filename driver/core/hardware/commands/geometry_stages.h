// The programmable stages before the rasterizer, and their room for vertex data. As they stand they are what internal
// passes write; what an application leaves unbound has constants of its own.
#pragma once

#include "driver/core/hardware/commands/encoding.h"
#include "driver/core/hardware/commands/primitive.h"

namespace CORE {

// What every stage takes from its compiled program.
struct StageProgram {
    bool enabled = false;
    bool statistics = false;  // counts its invocations: all but internal passes
    bool accessesUav = false;
    GpuAddress kernel = 0;      // relative to the instruction base, a multiple of 64
    GpuAddress scratch = 0;     // relative to the general-state base
    uint32_t scratchBytes = 0;  // per thread
    uint32_t lastThread = 0;    // threads that may run at once, less one
    uint32_t grfStart = 0;      // the register where vertex data begins
    uint32_t urbReadLength = 0;
    uint32_t urbReadOffset = 0;

    constexpr uint32_t ScratchDword() const {
        return (LowHalf(scratch) & ~0x3FFu) | Bits<3, 0>(ScratchCode(scratchBytes));
    }
};

// What the stage hands on to the clipper and the pixel stage.
struct StageOutput {
    uint32_t readLength = 0;
    uint32_t readOffset = 0;
    uint32_t clipMask = 0;
    uint32_t cullMask = 0;

    constexpr uint32_t Dword() const {
        return Bits<26, 21>(readOffset) | Bits<20, 16>(readLength) | Bits<15, 8>(clipMask) | Bits<7, 0>(cullMask);
    }
};

// The compiler's dispatch codes, as these stages and the pixel and compute stages write them.
inline constexpr std::array<bool, 6> kSingleProgramFlow = {false, true, false, false, true, false};

// 3DSTATE_VS
struct VertexStage {
    StageProgram program{.urbReadLength = 1};
    StageOutput output{.readLength = 1, .readOffset = 1};
    bool singleVertexDispatch = false;    // Kin9
    bool singleInstanceDispatch = false;  // Kin11
    bool simd8 = kFamily == Family::Kin11;

    constexpr std::array<uint32_t, 9> Dwords() const {
        return {
            0x78100007,
            LowHalf(program.kernel),
            HighHalf(program.kernel),
            Bit<31>(kFamily == Family::Kin9 && singleVertexDispatch) | Bit<12>(program.accessesUav),
            program.ScratchDword(),
            HighHalf(program.scratch),
            Bits<24, 20>(program.grfStart) | Bits<16, 11>(program.urbReadLength) | Bits<9, 4>(program.urbReadOffset),
            Bits<31, ByFamily(23, 22)>(program.lastThread) | Bit<10>(program.statistics) |
                Bit<9>(kFamily == Family::Kin11 && singleInstanceDispatch) | Bit<2>(simd8) | Bit<0>(program.enabled),
            output.Dword()};
    }
};
static_assert(Encodes(VertexStage{}, 0x78100007, 0, 0, 0, 0, 0, 0x00000800, ByFamily(0, 4), 0x00210000));

// 3DSTATE_HS
struct HullStage {
    StageProgram program{};
    uint32_t dispatchMode = ByFamily(0, 2);  // kHullDispatchMode
    uint32_t instances = 1;
    bool singleProgramFlow = false;
    bool vertexHandles = false;
    bool primitiveId = false;

    constexpr std::array<uint32_t, 9> Dwords() const {
        return {0x781B0007,
                0,
                Bit<31>(program.enabled) | Bit<29>(program.statistics) | Bits<16, 8>(program.lastThread) |
                    Bits<3, 0>(instances - 1),
                LowHalf(program.kernel),
                HighHalf(program.kernel),
                program.ScratchDword(),
                HighHalf(program.scratch),
                Bit<28>(program.grfStart & 0x20) | Bit<27>(singleProgramFlow) | Bit<25>(program.accessesUav) |
                    Bit<24>(vertexHandles) | Bits<23, 19>(program.grfStart) | Bits<18, 17>(dispatchMode) |
                    Bits<16, 11>(program.urbReadLength) | Bits<9, 4>(program.urbReadOffset) | Bit<0>(primitiveId),
                0};
    }
};
static_assert(Encodes(HullStage{}, 0x781B0007, 0, 0, 0, 0, 0, 0, ByFamily(0, 0x00040000), 0));
inline constexpr std::array<uint8_t, 5> kHullDispatchMode = {0, ByFamily(1, 0), 2, 0, 0};  // by the compiler's code
inline constexpr HullStage kUnboundHullStage{.program = {.statistics = true, .urbReadLength = 1}, .dispatchMode = 0};
static_assert(Encodes(kUnboundHullStage, 0x781B0007, 0, 0x20000000, 0, 0, 0, 0, 0x00000800, 0));

// 3DSTATE_TE
struct Tessellator {
    bool enabled = false;
    uint32_t domain = 0;        // quad, triangle, isoline
    uint32_t output = 0;        // point, line, clockwise triangle, counter-clockwise triangle
    uint32_t partitioning = 0;  // kPartitioning

    constexpr std::array<uint32_t, 4> Dwords() const {
        return {0x781C0002, Bits<13, 12>(partitioning) | Bits<9, 8>(output) | Bits<5, 4>(domain) | Bit<0>(enabled),
                FloatBits(63), FloatBits(64)};  // the largest odd and even factors
    }
};
static_assert(Encodes(Tessellator{}, 0x781C0002, 0, 0x427C0000, 0x42800000));
inline constexpr std::array<uint8_t, 4> kPartitioning = {0, 0, 1, 2};  // by the compiler's code: integer, odd, even

// 3DSTATE_DS
struct DomainStage {
    StageProgram program{};
    StageOutput output{};
    GpuAddress secondKernel = 0;
    uint32_t dispatchMode = ByFamily(0, 1);
    bool computeW = false;
    bool cacheDisable = false;

    constexpr std::array<uint32_t, 11> Dwords() const {
        return {
            0x781D0009,
            LowHalf(program.kernel),
            HighHalf(program.kernel),
            Bit<14>(program.accessesUav),
            program.ScratchDword(),
            HighHalf(program.scratch),
            Bits<24, 20>(program.grfStart) | Bits<17, 11>(program.urbReadLength) | Bits<9, 4>(program.urbReadOffset),
            Bits<ByFamily(29, 30), 21>(program.lastThread) | Bit<10>(program.statistics) | Bits<4, 3>(dispatchMode) |
                Bit<2>(computeW) | Bit<1>(cacheDisable) | Bit<0>(program.enabled),
            output.Dword(),
            LowHalf(secondKernel),
            HighHalf(secondKernel)};
    }
};
static_assert(Encodes(DomainStage{}, 0x781D0009, 0, 0, 0, 0, 0, 0, ByFamily(0, 8), 0, 0, 0));
inline constexpr std::array<uint8_t, 3> kDomainDispatchMode = {ByFamily(0, 1), 1, 2};  // by the compiler's code
inline constexpr DomainStage kUnboundDomainStage{.program = {.statistics = true, .urbReadLength = 1},
                                                 .dispatchMode = 0};
static_assert(Encodes(kUnboundDomainStage, 0x781D0009, 0, 0, 0, 0, 0, 0x00000800, 0x00000400, 0, 0, 0));

// 3DSTATE_GS
struct GeometryStage {
    StageProgram program{};
    StageOutput output{};
    uint32_t dispatchMode = ByFamily(0, 3);  // kGeometryDispatchMode
    uint32_t instances = 1;
    uint32_t expectedVertices = 0;
    uint32_t outputTopology = kPointList;
    uint32_t outputVertexSize = 1;
    uint32_t controlDataHeaderSize = 0;
    bool controlDataFormat = false;
    uint32_t defaultStream = 0;
    bool staticOutput = false;
    uint32_t staticVertices = 0;
    bool singleProgramFlow = false;
    bool vertexHandles = false;
    bool primitiveId = false;
    bool discardAdjacency = false;

    constexpr std::array<uint32_t, 10> Dwords() const {
        return {0x78110008,
                LowHalf(program.kernel),
                HighHalf(program.kernel),
                Bit<31>(singleProgramFlow) | Bit<12>(program.accessesUav) | Bits<5, 0>(expectedVertices),
                program.ScratchDword(),
                HighHalf(program.scratch),
                Bits<30, 29>(program.grfStart >> 4) | Bits<28, 23>(outputVertexSize - 1) |
                    Bits<22, 17>(outputTopology) | Bits<16, 11>(program.urbReadLength) | Bit<10>(vertexHandles) |
                    Bits<9, 4>(program.urbReadOffset) | Bits<3, 0>(program.grfStart),
                Bits<23, 20>(controlDataHeaderSize) | Bits<19, 15>(instances - 1) | Bits<14, 13>(defaultStream) |
                    Bits<12, 11>(dispatchMode) | Bit<10>(program.statistics) | Bit<4>(primitiveId) | Bit<3>(true) |
                    Bit<1>(discardAdjacency) | Bit<0>(program.enabled),
                Bit<31>(controlDataFormat) | Bit<30>(staticOutput) | Bits<26, 16>(staticVertices) |
                    Bits<8, 0>(program.lastThread),
                output.Dword()};
    }
};
static_assert(Encodes(GeometryStage{}, 0x78110008, 0, 0, 0, 0, 0, 0x00020000, ByFamily(0x0008, 0x1808), 0, 0));
inline constexpr std::array<uint8_t, 4> kGeometryDispatchMode = {0, ByFamily(1, 0), ByFamily(2, 0), 3};
inline constexpr GeometryStage kUnboundGeometryStage{.program = {.statistics = true}, .dispatchMode = 0};
static_assert(Encodes(kUnboundGeometryStage, 0x78110008, 0, 0, 0, 0, 0, 0x00020000, 0x00000408, 0, 0));

// 3DSTATE_URB_*: a stage's share of the room for vertex data. The push constants lie before all of them.
struct UrbAllocation {
    Stage stage{};
    uint32_t start = 0;      // in 8 KiB
    uint32_t entrySize = 1;  // in 64 bytes
    uint32_t entries = 0;    // a multiple of 8; 0 for an unused stage, but never for vertices

    constexpr std::array<uint32_t, 2> Dwords() const {
        return {HeaderFor<StageOpcodes{0, 0x30, 0x33, 0x31, 0x32}>(stage, 0x78000000),
                Bits<31, 25>(start) | Bits<24, 16>(entrySize - 1) | Bits<15, 0>(entries)};
    }
};
static_assert(Encodes(UrbAllocation{Stage::Domain, 4, 2, 64}, 0x78320000, 0x08010040));

}  // namespace CORE
