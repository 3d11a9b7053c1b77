/*
 * Runs the vertex kernel over the indices of one instance and returns a row of output slots for
 * each index. The constructor reads the remembered command once, loads the kernel and checks what
 * it needs; Run then goes through the indices batch by batch: fill the inputs from the vertex
 * buffers, start the core, copy its outputs. One core serves the whole call, so the inputs must be
 * set before each start and the outputs taken before the next batch.
 */
#include "host/gpu/pipeline/vertex_stage.h"

#include "host/gpu/commands/state_codes.h"
#include "host/gpu/pipeline/stage_memory.h"

#include <algorithm>

namespace host {

VertexStage::VertexStage(GpuContext& gpu)
    : gpu_(gpu),
      fetch_(gpu),
      command_(gpu.Remembered(code::kVs)),
      kernel_(LoadKernel(gpu, gpu.instructions + AddressIn(command_, 1, 6), isa::Stage::Vertex)),
      resources_(gpu, isa::Stage::Vertex) {
    resources_.CheckPushConstants(kernel_.header);
    CheckVertexSpace(gpu, isa::Stage::Vertex, kernel_.header.outputs);
    CheckScratch(gpu, kernel_, command_, 4);
}

VertexRows VertexStage::Run(const std::vector<uint32_t>& indices, uint32_t instance, const DrawCounts& counts) {
    const auto count = static_cast<uint32_t>(indices.size());
    const auto fetch = [&](uint32_t element, uint32_t vertex) {
        const uint32_t index = indices[vertex];
        // The sum is made in 64 bits, so it doesn't wrap at 32.
        const int64_t row = counts.indexed ? int64_t{index} + counts.baseVertex : int64_t{index} + counts.start;
        return fetch_.Fetch(element, {row, index, instance, counts.startInstance});
    };

    StageWork work;
    ShaderCore core(kernel_, resources_, work);
    const uint32_t firstElement = Bits(command_[6], 9, 4) * 2;
    if (firstElement + kernel_.header.inputs > fetch_.Elements())
        throw Refusal{"the vertex kernel reads " + std::to_string(kernel_.header.inputs) + " elements of " +
                      std::to_string(fetch_.Elements())};
    VertexRows rows(count, kernel_.header.outputs);
    for (uint32_t first = 0; first < count; first += kLanes) {
        // The last batch may be short: 3 vertices beyond a multiple of kLanes fill, start and take
        // 3 lanes.
        const uint32_t lanes = std::min(count - first, kLanes);
        for (uint32_t element = 0; element < kernel_.header.inputs; ++element)
            for (uint32_t lane = 0; lane < lanes; ++lane)
                core.Input(element).Set(lane, fetch(firstElement + element, first + lane));
        core.Start(FirstLanes(lanes), FirstLanes(lanes));
        core.Run();
        rows.Take(core, first, lanes);
    }
    if (Bits(command_[7], 10, 10)) gpu_.registers.Count(reg::kVertexInvocations, count);
    return rows;
}

}  // namespace host
