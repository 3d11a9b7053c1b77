// The pixel stage: its attributes, its kernels and what they do. As they stand these are the clears among the internal
// passes; an unbound pixel shader has constants of its own.
#pragma once

#include "driver/core/hardware/commands/encoding.h"

namespace CORE {

// 3DSTATE_SBE: which part of the vertices reaches the pixel shader. Lengths and offsets count pairs of attributes.
struct AttributeSetup {
    uint32_t attributes = 2;
    uint32_t readLength = 1;
    uint32_t readOffset = 1;  // past header and position
    bool forceReadLength = false;
    bool forceReadOffset = false;
    bool swizzle = false;
    uint32_t primitiveIdComponents = 0;  // that replace those of an attribute
    uint32_t primitiveIdAttribute = 0;
    uint32_t constantAttributes = 0;                        // not interpolated, one bit each
    std::array<uint32_t, 2> activeComponents = {~0u, ~0u};  // PackElements<2>

    constexpr std::array<uint32_t, 6> Dwords() const {
        return {0x781F0004,
                Bit<29>(forceReadLength) | Bit<28>(forceReadOffset) | Bits<27, 22>(attributes) | Bit<21>(swizzle) |
                    Bits<19, 16>(primitiveIdComponents) | Bits<15, 11>(readLength) | Bits<10, 5>(readOffset) |
                    Bits<4, 0>(primitiveIdAttribute),
                0,
                constantAttributes,
                activeComponents[0],
                activeComponents[1]};
    }
};
static_assert(Encodes(AttributeSetup{}, 0x781F0004, 0x00800820, 0, 0, 0xFFFFFFFF, 0xFFFFFFFF));
inline constexpr AttributeSetup kUnboundAttributeSetup{
    .attributes = 0, .readLength = 0, .readOffset = 0, .activeComponents = {}};
static_assert(Encodes(kUnboundAttributeSetup, 0x781F0004, 0, 0, 0, 0, 0));

// 3DSTATE_SBE_SWIZ: the source of each of the first 16 attributes.
struct AttributeSwizzle {
    std::array<uint8_t, 16> sources = kInternalSources;

    constexpr std::array<uint32_t, 11> Dwords() const {
        return {0x78510009, Pair(0), Pair(1), Pair(2), Pair(3), Pair(4), Pair(5), Pair(6), Pair(7)};
    }

private:
    constexpr uint32_t Pair(uint32_t i) const { return Bits<20, 16>(sources[2 * i + 1]) | Bits<4, 0>(sources[2 * i]); }

    // Kin11 leaves the swizzle off in internal passes.
    static constexpr std::array<uint8_t, 16> kInternalSources =
        ByFamily<std::array<uint8_t, 16>>({0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15}, {});
};
static_assert(kFamily == Family::Kin11 || Encodes(AttributeSwizzle{}, 0x78510009, 0x00010000, 0x00030002, 0x00050004,
                                                  0x00070006, 0x00090008, 0x000B000A, 0x000D000C, 0x000F000E, 0, 0));
static_assert(kFamily == Family::Kin9 || Encodes(AttributeSwizzle{}, 0x78510009, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
inline constexpr AttributeSwizzle kUnboundAttributeSwizzle{.sources = {}};

// 3DSTATE_WM
inline constexpr uint32_t kPerspectivePixel = 1;  // the barycentric mode that copies and blits need

struct WmState {
    bool application = false;  // else an internal pass, or no pixel shader
    bool depthClear = false;
    uint32_t earlyDepth = 0;    // as in compiled programs
    uint32_t positionZw = 0;    // kPositionZw
    uint32_t barycentrics = 0;  // one bit for each of six modes

    constexpr std::array<uint32_t, 2> Dwords() const {
        return {0x78140000, Bit<31>(application) | Bit<30>(depthClear) | Bits<22, 21>(earlyDepth) |
                                Bits<18, 17>(positionZw) | Bits<16, 11>(barycentrics) | (application ? 0 : 0x280)};
    }
};
static_assert(Encodes(WmState{}, 0x78140000, 0x00000280));
static_assert(Encodes(WmState{.barycentrics = kPerspectivePixel}, 0x78140000, 0x00000A80));
inline constexpr std::array<uint8_t, 3> kPositionZw = {0, 2, 3};  // by the compiler's code

// 3DSTATE_PS
enum class FastClearResolve : uint8_t { None = 0, Partial = 1, Full = ByFamily(3, 2) };

struct PixelKernel {
    GpuAddress address = 0;  // relative to the instruction base, a multiple of 64
    uint32_t grfStart = 0;   // the register where its constants and attributes begin
};

struct PixelStage {
    // A single kernel always comes first. Of several, 8 lanes come first, then 32, then 16.
    std::array<PixelKernel, 3> kernels = {{{0, 6}}};
    uint32_t widths = WidthBit(Simd::k16);
    uint32_t lastThread = 0x3F;  // threads that may run at once, less one
    bool singleProgramFlow = true;
    bool vectorMask = false;
    bool keepDenormals = kFamily == Family::Kin9;
    GpuAddress scratch = 0;     // relative to the general-state base
    uint32_t scratchBytes = 0;  // per thread
    bool pushConstants = false;
    uint32_t positionOffset = 0;  // kPositionOffset
    bool fastClear = false;
    FastClearResolve resolve = FastClearResolve::None;

    static constexpr uint32_t WidthBit(Simd simd) { return 1u << static_cast<uint32_t>(simd); }

    constexpr std::array<uint32_t, 12> Dwords() const {
        return {0x7820000A,
                LowHalf(kernels[0].address),
                HighHalf(kernels[0].address),
                Bit<31>(singleProgramFlow) | Bit<30>(vectorMask) | Bit<26>(keepDenormals),
                (LowHalf(scratch) & ~0x3FFu) | Bits<3, 0>(ScratchCode(scratchBytes)),
                HighHalf(scratch),
                Bits<31, 23>(lastThread) | Bit<11>(pushConstants) | Bit<8>(fastClear) | Bits<7, 6>(resolve) |
                    Bits<4, 3>(positionOffset) | Bits<2, 0>(widths),
                Bits<22, 16>(kernels[0].grfStart) | Bits<14, 8>(kernels[1].grfStart) | Bits<6, 0>(kernels[2].grfStart),
                LowHalf(kernels[1].address),
                HighHalf(kernels[1].address),
                LowHalf(kernels[2].address),
                HighHalf(kernels[2].address)};
    }
};
static_assert(Encodes(PixelStage{}, 0x7820000A, 0, 0, ByFamily(0x84000000, 0x80000000), 0, 0, 0x1F800002, 0x00060000, 0,
                      0, 0, 0));
inline constexpr PixelStage kUnboundPixelStage{
    .kernels = {}, .widths = 0, .lastThread = 0, .singleProgramFlow = false, .keepDenormals = false};
static_assert(Encodes(kUnboundPixelStage, 0x7820000A, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0));
inline constexpr std::array<uint8_t, 4> kPositionOffset = {0, 0, 2, 3};  // by the compiler's code

// The stage of an internal pass, ready but for its kernel.
struct PixelStageWithKernel {
    const std::array<uint32_t, 12>& ready;
    PixelKernel kernel;
    Simd lanes;
    uint32_t lastThread = 0;  // 0: as it is ready
    bool pushConstants = false;

    constexpr std::array<uint32_t, 12> Dwords() const {
        uint32_t widths = ready[6], grfStarts = ready[7];
        if (lastThread) SetBits<31, 23>(widths, lastThread);
        SetBits<2, 0>(widths, PixelStage::WidthBit(lanes));
        widths |= Bit<11>(pushConstants);
        SetBits<22, 16>(grfStarts, kernel.grfStart);
        return {ready[0], LowHalf(kernel.address), HighHalf(kernel.address), ready[3], 0, 0, widths, grfStarts};
    }
};
static_assert(
    PixelStageWithKernel{PixelStage{}.Dwords(), {0x1'0000'0040, 7}, Simd::k8, 6, true}.Dwords() ==
    PixelStage{.kernels = {{{0x1'0000'0040, 7}}}, .widths = 1, .lastThread = 6, .pushConstants = true}.Dwords());

// 3DSTATE_PS_EXTRA: what the pixel shader does beside writing colours.
struct PixelStageExtra {
    bool valid = true;
    bool inputs = true;
    bool perSample = false;
    bool killsPixels = false;
    bool writesNoTarget = false;
    bool writesOutputMask = false;
    bool writesStencil = false;
    uint32_t depthMode = 0;  // how it computes depth
    bool readsDepth = false;
    bool readsW = false;
    bool pullsBarycentrics = false;
    bool accessesUav = false;
    uint32_t inputCoverage = 0;
    uint32_t compilerFlags = 0;  // Kin11: the compiled program's six flags, the first in bit 0
    bool small = false;          // Kin11: IsSmallKernel

    constexpr std::array<uint32_t, 2> Dwords() const {
        return {0x784F0000, Bit<31>(valid) | Bit<30>(writesNoTarget) | Bit<29>(writesOutputMask) |
                                Bit<28>(killsPixels) | Bits<27, 26>(depthMode) | Bit<24>(readsDepth) | Bit<23>(readsW) |
                                Bit<8>(inputs) | Bit<7>(writesOutputMask) | Bit<6>(perSample) | Bit<5>(writesStencil) |
                                Bit<3>(pullsBarycentrics) | Bit<2>(accessesUav) | Bits<1, 0>(inputCoverage) |
                                Kin11Bits()};
    }

private:
    constexpr uint32_t Kin11Bits() const {
        if constexpr (kFamily == Family::Kin9) return 0;
        return Bit<4>(compilerFlags & 1) | Bit<22>(compilerFlags & 2) | Bit<21>(compilerFlags & 4) |
               Bit<18>(compilerFlags & 8) | Bit<19>(compilerFlags & 16) | Bit<20>(compilerFlags & 32) | Bit<9>(small);
    }
};
static_assert(Encodes(PixelStageExtra{}, 0x784F0000, 0x80000100));
static_assert(Encodes(PixelStageExtra{.compilerFlags = 0b001011}, 0x784F0000, ByFamily(0x80000100, 0x80440110)));
inline constexpr PixelStageExtra kUnboundPixelStageExtra{.valid = false, .inputs = false};

// By the two size figures of a compiled kernel; 0 is no figure.
constexpr bool IsSmallKernel(uint32_t first, uint32_t second) {
    return (first > 0 && first <= 80) || (second > 0 && second <= 150);
}

// Coarse pixel shading (Kin11), on an application's request: a mode and its four parameters.
struct CoarsePixelShading {
    uint32_t mode = 0;
    std::array<float, 4> parameters{};

    constexpr std::array<uint32_t, 9> Dwords() const {
        const uint32_t enable = Bits<13, 12>(mode) | 0x800;
        if (mode == 0) return {0x78220007, enable};
        return {0x78220007, enable | Fixed(1) << 16 | Fixed(0), Fixed(3) << 16 | Fixed(2)};
    }

private:
    // The request comes from outside: what no integer can hold counts as 0.
    constexpr uint32_t Fixed(uint32_t i) const {
        const float scaled = parameters[i] * 128;
        return scaled > -0x1p31f && scaled < 0x1p31f ? Bits<10, 0>(static_cast<int32_t>(scaled)) : 0;
    }
};
static_assert(Encodes(CoarsePixelShading{1, {1, 2, 0.5, 4}}, 0x78220007, 0x01001880, 0x02000040, 0, 0, 0, 0, 0, 0));

}  // namespace CORE
