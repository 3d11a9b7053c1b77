// Depth and stencil: the surfaces, the tests, and what the GPU does to whole surfaces. As they stand there is no
// surface and no test, as internal passes want it.
#pragma once

#include "driver/core/hardware/commands/encoding.h"
#include "driver/core/hardware/surface_format.h"

namespace CORE {

enum class DepthFormat : uint8_t { D32_FLOAT = 1, D24_UNORM_X8 = 3, D16_UNORM = 5 };

// 3DSTATE_DEPTH_BUFFER
struct DepthBuffer {
    SurfaceType type = SurfaceType::Null;
    DepthFormat format = DepthFormat::D32_FLOAT;
    bool depthWrite = false;
    bool stencilWrite = false;
    bool hierarchical = false;
    uint8_t memoryControl = 0;
    GpuAddress address = 0;
    uint32_t pitch = 1;
    uint32_t width = 1;
    uint32_t height = 1;
    uint32_t level = 0;
    uint32_t firstSlice = 0;
    uint32_t slices = 1;     // from the first one to the end of the resource
    uint32_t lastSlice = 0;  // of the view
    uint32_t sliceRows = 0;  // between slices
    uint32_t tiledResourceMode = 0;
    uint32_t mipTailStart = 0;  // of a tiled resource

    constexpr std::array<uint32_t, 8> Dwords() const {
        return {0x78050006,
                Bits<31, 29>(type) | Bit<28>(depthWrite) | Bit<27>(stencilWrite) | Bit<22>(hierarchical) |
                    Bits<20, 18>(format) | Bits<17, 0>(pitch - 1),
                LowHalf(address),
                HighHalf(address),
                Bits<31, 18>(height - 1) | Bits<17, 4>(width - 1) | Bits<3, 0>(level),
                Bits<31, 21>(slices - 1) | Bits<20, 10>(firstSlice) | Bits<6, 0>(memoryControl),
                Bits<31, 30>(tiledResourceMode) | Bits<29, 26>(mipTailStart),
                Bits<31, 21>(lastSlice) | Bits<14, 0>(sliceRows / 4)};
    }
};
static_assert(Encodes(DepthBuffer{}, 0x78050006, 0xE0040000, 0, 0, 0, 0, 0, 0));

// A surface beside the depth surface. Without an address there is none.
struct SurfaceBesideDepth {
    GpuAddress address = 0;
    uint8_t memoryControl = 0;
    uint32_t pitch = 0;
    uint32_t sliceRows = 0;  // between slices
};

// 3DSTATE_STENCIL_BUFFER
struct StencilBuffer {
    SurfaceBesideDepth surface{};

    constexpr std::array<uint32_t, 5> Dwords() const {
        if (surface.address == 0) return {0x78060003};
        return {0x78060003, Bit<31>(true) | Bits<28, 22>(surface.memoryControl) | Bits<16, 0>(surface.pitch - 1),
                LowHalf(surface.address), HighHalf(surface.address), Bits<14, 0>(surface.sliceRows / 4)};
    }
};
static_assert(Encodes(StencilBuffer{}, 0x78060003, 0, 0, 0, 0));
static_assert(Encodes(StencilBuffer{{0x1000, 0x2, 128, 64}}, 0x78060003, 0x8080007F, 0x1000, 0, 16));

// 3DSTATE_HIER_DEPTH_BUFFER
struct HierDepthBuffer {
    SurfaceBesideDepth surface{};

    constexpr std::array<uint32_t, 5> Dwords() const {
        if (surface.address == 0) return {0x78070003};
        return {0x78070003, Bits<31, 25>(surface.memoryControl) | Bits<16, 0>(surface.pitch - 1),
                LowHalf(surface.address), HighHalf(surface.address), Bits<14, 0>(surface.sliceRows / 4)};
    }
};
static_assert(Encodes(HierDepthBuffer{}, 0x78070003, 0, 0, 0, 0));

// 3DSTATE_CLEAR_PARAMS: the depth that cleared blocks of the hierarchical surface stand for.
struct ClearParams {
    float depth = 0;
    bool valid = false;

    constexpr std::array<uint32_t, 3> Dwords() const { return {0x78040001, FloatBits(depth), Bit<0>(valid)}; }
};

// By the runtime's comparisons.
inline constexpr std::array<uint8_t, 9> kComparison = {
    // clang-format off
    1,  // unused
    1,  // never
    2,  // less
    3,  // equal
    4,  // less or equal
    5,  // greater
    6,  // not equal
    7,  // greater or equal
    0,  // always
    // clang-format on
};

// By the runtime's stencil operations.
inline constexpr std::array<uint8_t, 9> kStencilOperation = {
    // clang-format off
    0,  // unused
    0,  // keep
    1,  // zero
    2,  // replace
    3,  // increment, saturated
    4,  // decrement, saturated
    7,  // invert
    5,  // increment
    6,  // decrement
    // clang-format on
};

struct StencilFace {
    uint32_t function = 0;  // kComparison
    uint32_t onFail = 0;    // kStencilOperation, here and below
    uint32_t onDepthFail = 0;
    uint32_t onPass = 0;
    uint32_t testMask = 0;
    uint32_t writeMask = 0;
    uint32_t reference = 0;
};

// 3DSTATE_WM_DEPTH_STENCIL
struct DepthStencilTests {
    bool depthTest = false;
    bool depthWrite = false;
    uint32_t depthFunction = 0;  // kComparison
    bool stencilTest = false;
    bool stencilWrite = false;
    bool doubleSided = false;
    StencilFace front{};
    StencilFace back{};

    using Ready = std::array<uint32_t, 4>;

    constexpr Ready Dwords() const {
        return {0x784E0002,
                Bits<31, 29>(front.onFail) | Bits<28, 26>(front.onDepthFail) | Bits<25, 23>(front.onPass) |
                    Bits<22, 20>(back.function) | Bits<19, 17>(back.onFail) | Bits<16, 14>(back.onDepthFail) |
                    Bits<13, 11>(back.onPass) | Bits<10, 8>(front.function) | Bits<7, 5>(depthFunction) |
                    Bit<4>(doubleSided) | Bit<3>(stencilTest) | Bit<2>(stencilWrite) | Bit<1>(depthTest) |
                    Bit<0>(depthWrite),
                Bits<31, 24>(front.testMask) | Bits<23, 16>(front.writeMask) | Bits<15, 8>(back.testMask) |
                    Bits<7, 0>(back.writeMask),
                Bits<15, 8>(front.reference) | Bits<7, 0>(back.reference)};
    }

    // What changes when a state object is bound, in the dwords that it has ready.
    static constexpr void SetReference(Ready& ready, uint8_t reference) { ready[3] = reference * 0x0101u; }
    static constexpr void DropStencilWrites(Ready& ready) { SetBits<2, 2>(ready[1], 0); }
};
static_assert(Encodes(DepthStencilTests{}, 0x784E0002, 0, 0, 0));
static_assert(Encodes(DepthStencilTests{.depthWrite = true,
                                        .stencilTest = true,
                                        .stencilWrite = true,
                                        .front = {.onPass = 2, .writeMask = 0xFF, .reference = 0x5A}},
                      0x784E0002, 0x0100000D, 0x00FF0000, 0x00005A00));  // the clear by drawing

// 3DSTATE_WM_HZ_OP: clears or resolves a rectangle of one slice by way of the hierarchical surface. As it stands it
// ends a sequence of them.
struct WmHzOp {
    bool clearDepth = false;
    bool clearStencil = false;
    bool resolveDepth = false;
    bool resolveHierarchical = false;
    bool fullSurface = false;  // only for a depth clear without rectangles
    uint32_t stencil = 0;
    uint32_t samples = 1;
    uint32_t left = 0;
    uint32_t top = 0;
    uint32_t right = 0;
    uint32_t bottom = 0;

    constexpr std::array<uint32_t, 5> Dwords() const {
        return {0x78520003,
                Bit<31>(clearStencil) | Bit<30>(clearDepth) | Bit<28>(resolveDepth) | Bit<27>(resolveHierarchical) |
                    Bit<25>(fullSurface) | Bits<23, 16>(stencil) | Bits<15, 13>(SampleCode(samples)),
                top << 16 | left, bottom << 16 | right, 0xFFFF};
    }
};
static_assert(Encodes(WmHzOp{}, 0x78520003, 0, 0, 0, 0x0000FFFF));
static_assert(Encodes(WmHzOp{.clearDepth = true, .fullSurface = true, .right = 64, .bottom = 32}, 0x78520003,
                      0x42000000, 0, 0x00200040, 0xFFFF));

}  // namespace CORE
