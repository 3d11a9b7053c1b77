// Hull stage, tessellator and domain stage: from patches to ordinary primitives.
#pragma once

#include "host/gpu/cores/stage_resources.h"
#include "host/gpu/pipeline/tessellator.h"
#include "host/gpu/pipeline/vertices.h"

namespace host {

class TessellationStages {
public:
    explicit TessellationStages(GpuContext& gpu);

    struct Result {
        VertexRows vertices;
        PrimitiveList list;
    };
    // `patch` is a place in a list of patches.
    Result Run(const PrimitiveList& patches, uint32_t patch);

private:
    void RunHull(const Slot* const* points, uint32_t slots, uint32_t id);
    void RunPhase(const isa::Phase& phase, uint32_t first, uint32_t lanes, uint32_t id);
    VertexRows RunDomain(const Tessellation& tessellation, uint32_t id);

    GpuContext& gpu_;
    const CommandDwords hull_, tessellator_, domain_;
    const Kernel hullKernel_, domainKernel_;
    StageResources hullResources_, domainResources_;
    StageWork work_;
    ShaderCore hullCore_, domainCore_;

    std::vector<Slot> patchSlots_;
    PatchRow patch_;
};

}  // namespace host
