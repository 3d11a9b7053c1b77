// What a batch sets up before any work: the pipeline, the bases of all offsets, the pools and the room for constants.
#pragma once

#include "driver/core/hardware/commands/encoding.h"

#include <algorithm>

namespace CORE {

enum class Pipeline : uint8_t { ThreeD = 0, Gpgpu = 2 };

// PIPELINE_SELECT
struct PipelineSelect {
    Pipeline pipeline = Pipeline::ThreeD;

    constexpr std::array<uint32_t, 1> Dwords() const {
        return {ByFamily(0x69041310u, 0x69040300u) | Bits<1, 0>(pipeline)};  // Kin9 keeps the sampler's clock running
    }
};
static_assert(Encodes(PipelineSelect{Pipeline::Gpgpu}, ByFamily(0x69041312, 0x69040302)));

// One base of STATE_BASE_ADDRESS. The memory control counts even where the address is left as it was.
struct StateBase {
    GpuAddress address = 0;
    uint8_t memoryControl = 0;
    bool modify = false;

    constexpr uint32_t LowDword() const {
        return (LowHalf(address) & ~0xFFFu) | Bits<10, 4>(memoryControl) | Bit<0>(modify);
    }
};

// STATE_BASE_ADDRESS
struct StateBaseAddress {
    StateBase general{};       // scratch
    StateBase surfaceState{};  // binding tables and surface states
    StateBase dynamicState{};
    StateBase indirectObject{};
    StateBase instruction{};
    uint8_t statelessMemoryControl = 0;
    // Bytes from each base that may be reached; 0 leaves the limit as it was.
    uint64_t generalSize = 0;
    uint64_t dynamicStateSize = 0;
    uint64_t indirectObjectSize = 0;
    uint64_t instructionSize = 0;

    static constexpr uint32_t kDwords = ByFamily(19, 22);  // Kin11 knows bases for bindless samplers too

    constexpr std::array<uint32_t, kDwords> Dwords() const {
        return {0x61010000 + kDwords - 2,  general.LowDword(),
                HighHalf(general.address), Bits<22, 16>(statelessMemoryControl),
                surfaceState.LowDword(),   HighHalf(surfaceState.address),
                dynamicState.LowDword(),   HighHalf(dynamicState.address),
                indirectObject.LowDword(), HighHalf(indirectObject.address),
                instruction.LowDword(),    HighHalf(instruction.address),
                Limit(generalSize),        Limit(dynamicStateSize),
                Limit(indirectObjectSize), Limit(instructionSize)};
    }

private:
    static constexpr uint32_t Limit(uint64_t size) {
        const uint64_t pages = std::min<uint64_t>((size + 0xFFF) >> 12, 0xFFFFF);
        return Bits<31, 12>(pages) | Bit<0>(size != 0);
    }
};
static_assert(StateBaseAddress{}.Dwords()[0] == ByFamily(0x61010011, 0x61010014));
static_assert(StateBaseAddress{.surfaceState = {0x4'0001'0000, 0x2, true}}.Dwords()[4] == 0x00010021);
static_assert(StateBaseAddress{.instructionSize = 1ull << 32}.Dwords()[15] == 0xFFFFF001);

// STATE_SIP: the routine that a kernel enters on an exception.
struct StateSip {
    GpuAddress address = 0;

    constexpr std::array<uint32_t, 3> Dwords() const { return {0x61020001, LowHalf(address), HighHalf(address)}; }
};

// GPGPU_CSR_BASE_ADDRESS: where preempted compute work is saved.
struct GpgpuCsrBaseAddress {
    GpuAddress address = 0;

    constexpr std::array<uint32_t, 3> Dwords() const { return {0x61040001, LowHalf(address), HighHalf(address)}; }
};

// The pools of the resource streamer. Without a size they are switched off.
template <uint32_t Header>
struct PoolAlloc {
    GpuAddress address = 0;
    uint32_t size = 0;
    uint8_t memoryControl = 0;

    constexpr std::array<uint32_t, 4> Dwords() const {
        return {Header, (LowHalf(address) & ~0xFFFu) | Bit<11>(size != 0) | Bits<6, 0>(memoryControl),
                HighHalf(address), size & ~0xFFFu};
    }
};
using BindingTablePoolAlloc = PoolAlloc<0x79190002>;  // 3DSTATE_BINDING_TABLE_POOL_ALLOC
using GatherPoolAlloc = PoolAlloc<0x791A0002>;        // 3DSTATE_GATHER_POOL_ALLOC
static_assert(Encodes(GatherPoolAlloc{}, 0x791A0002, 0, 0, 0));
static_assert(Encodes(BindingTablePoolAlloc{0x4'0002'0000, 0x20000, 0x3}, 0x79190002, 0x00020803, 4, 0x20000));

// 3DSTATE_PUSH_CONSTANT_ALLOC_*: a stage's share of the 32 KiB for push constants, in KiB.
struct PushConstantAlloc {
    Stage stage{};
    uint32_t offset = 0;
    uint32_t size = 0;

    constexpr std::array<uint32_t, 2> Dwords() const {
        return {HeaderFor<StageOpcodes{0x16, 0x12, 0x15, 0x13, 0x14}>(stage, 0x79000000),
                Bits<20, 16>(offset) | Bits<5, 0>(size)};
    }
};
static_assert(Encodes(PushConstantAlloc{Stage::Pixel}, 0x79160000, 0));
static_assert(Encodes(PushConstantAlloc{Stage::Vertex}, 0x79120000, 0));
static_assert(Encodes(PushConstantAlloc{Stage::Geometry}, 0x79150000, 0));
static_assert(Encodes(PushConstantAlloc{Stage::Hull}, 0x79130000, 0));
static_assert(Encodes(PushConstantAlloc{Stage::Domain, 24, 8}, 0x79140000, 0x00180008));

// 3DSTATE_3D_MODE (Kin11): slice hashing, by the adapter's layout of them.
struct ThreeDMode {
    bool fourSlices = false;
    bool severalUnits = false;  // in each of the four
    bool replaceAll = false;    // the bits that have no name too

    constexpr std::array<uint32_t, 2> Dwords() const {
        return {0x791E0000, Bits<31, 16>(replaceAll ? 0xFFFF : 0x000F) | Bits<3, 2>(fourSlices ? 3 : 0) |
                                Bits<1, 0>(fourSlices && severalUnits ? 3 : 0)};
    }
};
static_assert(Encodes(ThreeDMode{true, true}, 0x791E0000, 0x000F000F));

}  // namespace CORE
