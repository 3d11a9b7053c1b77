// The GPU registers that batches read and write, with the values that they take.
#pragma once

#include "driver/core/hardware/commands/encoding.h"

namespace CORE {

enum class Register : uint32_t {
    MediaReset = 0x2248,  // kMediaReset around dummy media state and wide dispatches

    // Statistics, 64 bits each.
    CsInvocations = 0x2290,
    HsInvocations = 0x2300,
    DsInvocations = 0x2308,
    IaVertices = 0x2310,
    IaPrimitives = 0x2318,
    VsInvocations = 0x2320,
    GsInvocations = 0x2328,
    GsPrimitives = 0x2330,
    ClipInvocations = 0x2338,
    ClipPrimitives = 0x2340,
    PsInvocations = 0x2348,
    CpsInvocations = 0x2478,    // Kin11
    StreamPrimitives = 0x5200,  // written ones; the first of four streams, see OfStream
    StreamStorageNeeded = 0x5240,

    // Predicate: two 64-bit sources and the result in bit 0.
    PredicateSource0 = 0x2400,
    PredicateSource1 = 0x2408,
    PredicateResult = 0x2418,

    // Arguments of the next primitive or dispatch that takes them from registers.
    DrawAutoVertices = 0x2420,
    StartVertex = 0x2430,
    VertexCount = 0x2434,
    InstanceCount = 0x2438,
    StartInstance = 0x243C,
    BaseVertex = 0x2440,
    DispatchX = 0x2500,
    DispatchY = 0x2504,
    DispatchZ = 0x2508,

    DispatchControl = 0x2600,  // Kin9
    QueryReadBack = 0x2630,

    StencilOptimisation = 0x7000,  // Kin9, masked
    Reg7004 = 0x7004,              // masked
    SliceHashing = 0x7008,         // Kin9, masked
    Reg7300 = 0x7300,              // Kin11, masked
    Reg7308 = 0x7308,              // Kin11, masked
    L3Partition = 0x7034,
    L3Second = 0xB0A4,
    PipelineMode = ByFamily(0x7304, 0xE48C),  // masked
    BeforeGpgpu = 0xE660,                     // Kin11
};

// A 64-bit register is stored and loaded in two halves.
constexpr Register UpperHalf(Register low) {
    return Register{static_cast<uint32_t>(low) + 4};
}
constexpr Register OfStream(Register first, uint32_t stream) {
    return Register{static_cast<uint32_t>(first) + 8 * stream};
}

// In a masked register the upper half of the value chooses which bits of the lower half take effect.
constexpr uint32_t Masked(uint32_t mask, uint32_t bits) {
    return mask << 16 | bits;
}

inline constexpr uint32_t kMediaReset = 0x100;
inline constexpr uint32_t kStencilOptimisationOn = Masked(0x20, 0x20);
inline constexpr uint32_t kStencilOptimisationOff = Masked(0x20, 0);
inline constexpr uint32_t kStart7004 = Masked(0x10, 0x2990);
inline constexpr uint32_t kStart7004WithBit6 = Masked(0x50, 0x29D0);
inline constexpr uint32_t kBit5Of7004On = Masked(0x20, 0x29A0);
inline constexpr uint32_t kBit5Of7004Off = Masked(0x20, 0x2980);
inline constexpr uint32_t kStart7300 = Masked(0x20, 0x20);
inline constexpr uint32_t kStart7308 = Masked(0x1000, 0x1000);
inline constexpr uint32_t kPipelineMode3D = ByFamily(Masked(0xFFFF, 0), Masked(0xC, 0));
inline constexpr uint32_t kPipelineModeGpgpu = ByFamily(Masked(0xFFFF, 0x1111), Masked(0xC, 0x8));

// Kin9's Register::SliceHashing joins a part for the target's tiling (0, 1 or 2) with one for each of the first three
// units that has a place in the adapter's table.
constexpr uint32_t SliceHashingOfTiling(uint32_t tiling) {
    return Masked(0x1B00, Bits<9, 8>(tiling));
}
constexpr uint32_t SliceHashingOfUnit(uint32_t unit, uint32_t place) {
    return Masked(3, 3 - place) << 2 * unit;
}
static_assert((SliceHashingOfTiling(2) | SliceHashingOfUnit(1, 2)) == 0x1B0C0204);

// The L3 cache is divided anew for each pipeline: Register::L3Partition takes these, L3Second always the same.
inline constexpr uint32_t kL3Second = ByFamily(0x00000300, 0x0000000C);  // Kin9: product family 24 alone has it
inline constexpr uint32_t kL3GpgpuBit9 = 0x200;                          // Kin9: set unless the adapter forbids it

constexpr uint32_t L3PartitionFor3D(uint32_t configuration) {
    if constexpr (kFamily == Family::Kin11) return 0x80000640;
    return configuration == 3 ? 0x54000054 : 0x60000060;
}

constexpr uint32_t L3PartitionForGpgpu(bool sharedMemory) {
    if constexpr (kFamily == Family::Kin11) return 0x80000640 | 0x300;
    return (sharedMemory ? 0x60000021 : 0x60000060) | 0x100;
}

}  // namespace CORE
