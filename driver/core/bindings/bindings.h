// What is bound to the stages, as far as it is more than commands in the batch.
#pragma once

#include "ddi/resource_records.h"
#include "driver/core/bindings/binding_table.h"
#include "driver/core/bindings/push_constants.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/hardware/records/sampler.h"
#include "driver/core/hardware/records/uav_parameters.h"

#include <bit>

namespace CORE {

class KnownBindings;
struct GpuAllocation;

inline constexpr uint32_t kConstantBufferSlots = 15;  // 14 of the application's
inline constexpr uint32_t kAllConstantSlots = (1u << kConstantBufferSlots) - 1;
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

using ViewSlots = std::array<uint32_t, kResourceSlots / 32>;  // one bit each

struct StageBindings {
    D3D10DDI_HSHADER shader;         // as the application has set it, whatever draws have made of it since,
    bool hasClassInstances = false;  // and whether with class instances, which only the runtime keeps

    BindingTable table;
    PushedConstants pushed;
    std::array<BoundConstants, kConstantBufferSlots + 1> constants;  // programs can name one more, which is never bound
    uint32_t usedConstants = kAllConstantSlots;                      // slots that the program reads,
    uint32_t surfaceConstants = kAllConstantSlots;                   // and those that it reads through the table
    uint32_t changedConstants = 0;  // slots, since a draw, or the choice of a compute program, has seen them

    bool LacksConstants() const { return changedConstants & surfaceConstants; }  // in the table

    uint32_t unreadyConstants = kAllConstantSlots;  // slots whose buffers may have something to wait for

    std::array<SamplerSlot, kSamplerSlots> samplers;
    uint32_t boundSamplers = 0;      // slots
    ViewSlots comparedViews{};       // on adapters that have to read them as depth
    bool watchesViews = false;       // as they are bound, for these two
    KnownBindings* known = nullptr;  // not null: wants to see samplers and views, since programs are chosen for them
};

// Memory that shaders write through views, by slot; only to compare.
struct UavMemory {
    uint64_t bound = 0;  // slots
    std::array<const GpuAllocation*, kUavSlots> memory;

    void Set(uint32_t slot, const GpuAllocation* written) {
        memory[slot] = written;
        bound &= ~(uint64_t{1} << slot);
        bound |= uint64_t{written != nullptr} << slot;
    }
    bool Has(const GpuAllocation& any) const {
        for (uint64_t left = bound; left != 0; left &= left - 1)
            if (memory[std::countr_zero(left)] == &any) return true;
        return false;
    }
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
    std::array<const GpuAllocation*, kTargetSlots + 2> memory{};  // of targets, depth and stencil, only to compare
    UavMemory uavs;                                               // of all graphics stages
};

struct Bindings {
    std::array<StageBindings, kStages> stages;
    BoundOutputs outputs;
    UavMemory computeUavs;  // while recorded dispatches run
    std::array<UavParameters, kUavSlots> uavParameters;
    uint32_t surfacePlace = 1;  // another one whenever the surface states in the batch are out of reach
    StageMask unreadyStages = kAllGraphicsStages;  // those that may read unready constants
    SpaceNeed needOfDraws;  // for what they bring of all this; empty until one works it out for its programs

    StageBindings& At(Stage stage) { return stages[static_cast<size_t>(stage)]; }
    const StageBindings& At(Stage stage) const { return stages[static_cast<size_t>(stage)]; }

    // Answers which stages have programs that brought surfaces of their own.
    StageMask LoseSurfaces();

    // What a refused batch was to write into constant buffers may be owed to them again.
    void DoubtConstants();
};

}  // namespace CORE
