// What is bound to the stages, as far as it is more than commands in the batch.
#pragma once

#include "ddi/resource_records.h"
#include "driver/core/bindings/binding_table.h"
#include "driver/core/bindings/push_constants.h"
#include "driver/core/hardware/records/sampler.h"
#include "driver/core/hardware/records/uav_parameters.h"

namespace CORE {

class KnownBindings;
struct GpuAllocation;

inline constexpr uint32_t kConstantBufferSlots = 15;  // 14 of the application's
inline constexpr uint32_t kResourceSlots = 128;
inline constexpr uint32_t kSamplerSlots = 16;
inline constexpr uint32_t kUavSlots = 64;
inline constexpr uint32_t kTargetSlots = 8;

// A part of a constant buffer, as shaders of the stage see it.
struct BoundConstants {
    D3D10DDI_HRESOURCE hBuffer;
    uint32_t offset = 0;
    uint32_t size = 0;  // bytes; nothing can be read behind
};

// A copy, since the sampler may be destroyed before the next draw replaces it.
struct SamplerSlot {
    SamplerRecord::Ready record{};
    std::array<float, 4> borderColor{};
    bool usesBorder = false;
    bool isBound = false;
};

struct StageBindings {
    BindingTable table;
    PushedConstants pushed;
    std::array<BoundConstants, kConstantBufferSlots> constants;
    std::array<SamplerSlot, kSamplerSlots> samplers;
    uint32_t changedConstants = 0;  // slots, since whoever chooses the compute program has looked
    KnownBindings* known = nullptr;  // not null: programs are chosen for the samplers and views, so it wants to see them
};

struct BoundOutputs {
    // Where the samples lie, as the batch has it.
    struct Pattern {
        uint64_t batch = 0;
        bool isCentre = false;
        friend bool operator==(const Pattern&, const Pattern&) = default;
    };

    uint32_t samples = 1;
    Pattern pattern;
    bool hasDepthStencil = false;
    std::array<const GpuAllocation*, kTargetSlots + 1> memory{};  // of the targets and of depth, only to compare
    uint64_t uavs = 0;  // one bit for each slot, which all graphics stages share
};

struct Bindings {
    std::array<StageBindings, kStages> stages;
    BoundOutputs outputs;
    std::array<UavParameters, kUavSlots> uavParameters;

    StageBindings& At(Stage stage) { return stages[static_cast<size_t>(stage)]; }
    const StageBindings& At(Stage stage) const { return stages[static_cast<size_t>(stage)]; }
};

}  // namespace CORE
