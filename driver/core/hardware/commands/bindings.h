// Binding tables and samplers of the graphics stages.
#pragma once

#include "driver/core/hardware/commands/encoding.h"

namespace CORE {

// What lies where in the 256 entries of a stage's binding table.
inline constexpr uint32_t kNullTargetIndex = 0;      // or the system routine's data
inline constexpr uint32_t kFirstTargetIndex = 1;     // 8 render targets
inline constexpr uint32_t kFirstResourceIndex = 16;  // 128 shader resources
inline constexpr uint32_t kFirstUavIndex = 144;      // 64 unordered-access views
inline constexpr uint32_t kFirstConstantBufferIndex = 208;
inline constexpr uint32_t kImmediateConstantsIndex = 223;
inline constexpr uint32_t kInterfaceDataIndex = 225;
inline constexpr uint32_t kToolBufferIndex = 237;  // and two more, each for another kernel

// Where a table may begin in its heap, and how it is named.
inline constexpr uint32_t kTableReach = ByFamily(0x10000, 0x80000);
constexpr uint32_t TablePointer(uint32_t offset) {
    return ByFamily(offset, offset / 8);
}

// 3DSTATE_BINDING_TABLE_POINTERS_*
struct BindingTablePointers {
    Stage stage{};
    uint32_t offset = 0;  // in the surface-state heap, or in the binding-table pool
    bool fromPool = false;

    constexpr std::array<uint32_t, 2> Dwords() const {
        return {HeaderFor<StageOpcodes{0x2A, 0x26, 0x29, 0x27, 0x28}>(stage, 0x78000000), Pointer() & 0xFFE0};
    }

private:
    constexpr uint32_t Pointer() const {
        return kFamily == Family::Kin9 && fromPool ? offset / 2 : TablePointer(offset);
    }
};
static_assert(Encodes(BindingTablePointers{Stage::Pixel, 0x1200, true}, 0x782A0000, ByFamily(0x900, 0x240)));
static_assert(Encodes(BindingTablePointers{Stage::Vertex}, 0x78260000, 0));
static_assert(Encodes(BindingTablePointers{Stage::Geometry}, 0x78290000, 0));
static_assert(Encodes(BindingTablePointers{Stage::Hull}, 0x78270000, 0));
static_assert(Encodes(BindingTablePointers{Stage::Domain}, 0x78280000, 0));

// 3DSTATE_SAMPLER_STATE_POINTERS_*
struct SamplerStatePointers {
    Stage stage{};
    uint32_t offset = 0;  // in the dynamic-state heap

    constexpr std::array<uint32_t, 2> Dwords() const {
        return {HeaderFor<StageOpcodes{0x2F, 0x2B, 0x2E, 0x2C, 0x2D}>(stage, 0x78000000), offset & ~0x1Fu};
    }
};
static_assert(Encodes(SamplerStatePointers{Stage::Pixel}, 0x782F0000, 0));
static_assert(Encodes(SamplerStatePointers{Stage::Vertex}, 0x782B0000, 0));
static_assert(Encodes(SamplerStatePointers{Stage::Geometry}, 0x782E0000, 0));
static_assert(Encodes(SamplerStatePointers{Stage::Hull}, 0x782C0000, 0));
static_assert(Encodes(SamplerStatePointers{Stage::Domain}, 0x782D0000, 0));

// 3DSTATE_MONOFILTER_SIZE: the size of the filter for text.
struct MonofilterSize {
    uint32_t width = 0;
    uint32_t height = 0;

    constexpr std::array<uint32_t, 2> Dwords() const { return {0x79110000, Bits<5, 3>(width) | Bits<2, 0>(height)}; }
};

// 3DSTATE_BINDING_TABLE_EDIT_*: changes entries of a hardware binding table; `count` edits follow.
struct BindingTableEdits {
    Stage stage{};
    uint32_t count = 0;
    uint32_t clearedBlocks = 0;  // one bit for each 16 entries, emptied before the edits

    constexpr std::array<uint32_t, 2> Dwords() const {
        return {HeaderFor<StageOpcodes{0x47, 0x43, 0x44, 0x45, 0x46}>(stage, 0x78000000) | Bits<8, 0>(count),
                Bits<31, 16>(clearedBlocks) | 3};
    }
};
inline constexpr uint32_t kAllBlocks = 0xFFFF;
static_assert(Encodes(BindingTableEdits{Stage::Pixel, 0, kAllBlocks}, 0x78470000, 0xFFFF0003));
static_assert(Encodes(BindingTableEdits{Stage::Vertex, 0x100}, 0x78430100, 3));
static_assert(Encodes(BindingTableEdits{Stage::Geometry}, 0x78440000, 3));
static_assert(Encodes(BindingTableEdits{Stage::Hull}, 0x78450000, 3));
static_assert(Encodes(BindingTableEdits{Stage::Domain}, 0x78460000, 3));

struct BindingTableEdit {
    uint32_t index = 0;
    uint32_t surfaceState = 0;  // offset in the surface-state heap, a multiple of 64; 0 unbinds

    constexpr std::array<uint32_t, 1> Dwords() const { return {Bits<23, 16>(index) | Bits<15, 0>(surfaceState / 64)}; }
};
static_assert(Encodes(BindingTableEdit{kFirstResourceIndex, 0x1240}, 0x00100049));

}  // namespace CORE
