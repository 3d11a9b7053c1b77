// The vertex stage: fetches a vertex's elements and runs the kernel on them.
#pragma once

#include "host/gpu/cores/stage_resources.h"
#include "host/gpu/pipeline/draw.h"
#include "host/gpu/pipeline/vertex_fetch.h"
#include "host/gpu/pipeline/vertices.h"

namespace host {

class VertexStage {
public:
    explicit VertexStage(GpuContext& gpu);

    // The vertices of one instance.
    VertexRows Run(const std::vector<uint32_t>& indices, uint32_t instance, const DrawCounts& counts);

private:
    GpuContext& gpu_;
    const VertexFetch fetch_;
    const CommandDwords command_;
    const Kernel kernel_;
    StageResources resources_;
};

}  // namespace host
