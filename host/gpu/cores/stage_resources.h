// What one stage's kernels reach beside their inputs: surfaces, samplers and push constants.
#pragma once

#include "host/gpu/surfaces/sampler.h"
#include "host/shader_code/instructions.h"

#include <deque>

namespace host {

class StageResources {
public:
    // Of a stage of the 3D pipeline, as its commands have set them.
    StageResources(GpuContext& gpu, isa::Stage stage);

    // Of compute work: tables as offsets in their heaps, and the constant data.
    struct ComputeTables {
        uint32_t surfaces, samplers;
        uint64_t constants;
        uint32_t constantBytes;
    };
    StageResources(GpuContext& gpu, const ComputeTables& tables);

    // Opened when the kernel first reaches them.
    SurfaceView& SurfaceAt(uint32_t entry);
    const Sampler& SamplerAt(uint32_t index);

    // Vectors of 16 bytes; zeros behind the last.
    Color PushConstant(uint32_t vector) const { return vector < push_.size() ? push_[vector] : Color{}; }
    Color Constant(uint32_t entry, uint32_t vector) { return SurfaceAt(entry).ConstantAt(vector); }
    // Refuses fewer than the kernel reads.
    void CheckPushConstants(const isa::KernelHeader& kernel) const;

    void SpendTime(uint64_t ticks) { gpu_.clock += ticks; }

private:
    GpuContext& gpu_;
    const isa::Stage stage_;
    ComputeTables compute_{};
    uint64_t samplers_ = 0;
    std::vector<Color> push_;

    static constexpr uint32_t kEntries = 256, kSamplers = 16;
    std::array<SurfaceView*, kEntries> byEntry_{};
    std::deque<SurfaceView> surfaces_;
    std::array<std::optional<Sampler>, kSamplers> samplerAt_;
};

}  // namespace host
