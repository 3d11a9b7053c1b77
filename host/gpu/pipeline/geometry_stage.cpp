/*
 * Runs a geometry kernel over a list of primitives, once for every instance of each, and assembles
 * the emitted vertices into four new lists, one per stream. Run cuts the work into batches of
 * lanes, and RunLanes loads the inputs and drives the core. While the core runs, Emit and Cut fill
 * emitted_ by lane and stream; RunLanes then appends that to all_ in lane order, so the output
 * keeps the order of primitives and instances.
 */
#include "host/gpu/pipeline/geometry_stage.h"

#include "host/gpu/commands/state_codes.h"
#include "host/gpu/pipeline/input_assembly.h"
#include "host/gpu/pipeline/stage_memory.h"

#include <algorithm>

namespace host {

// Members are initialised in the order they are declared, so command_ has to stay ahead of
// kernel_, and both kernel_ and resources_ ahead of core_, which is built from them.
GeometryStage::GeometryStage(GpuContext& gpu)
    : gpu_(gpu),
      command_(gpu.Remembered(code::kGs)),
      kernel_(LoadKernel(gpu, gpu.instructions + AddressIn(command_, 1, 6), isa::Stage::Geometry)),
      resources_(gpu, isa::Stage::Geometry),
      core_(kernel_, resources_, *this),
      instances_(Bits(command_[7], 19, 15) + 1),
      firstSlot_(Bits(command_[6], 9, 4) * 2) {
    resources_.CheckPushConstants(kernel_.header);
    CheckVertexSpace(gpu, isa::Stage::Geometry, uint32_t{kernel_.header.outputVertices} * kernel_.header.outputs);
    CheckScratch(gpu, kernel_, command_, 4);
}

uint32_t GeometryStage::Topology() const {
    return Bits(command_[6], 22, 17);
}

std::array<GeometryStage::Stream, kStreams> GeometryStage::Run(const PrimitiveList& primitives) {
    const uint32_t expected = Bits(command_[3], 5, 0);
    if (expected != primitives.verticesEach)
        throw Refusal{"the geometry kernel takes primitives of " + std::to_string(expected) + " vertices, not of " +
                      std::to_string(primitives.verticesEach)};
    const uint32_t runs = primitives.Count() * instances_;
    for (uint32_t first = 0; first < runs; first += kLanes) RunLanes(primitives, first, std::min(runs - first, kLanes));

    std::array<Stream, kStreams> streams;
    uint32_t count = 0;
    for (uint32_t i = 0; i < kStreams; ++i) {
        auto& [slots, order] = all_[i];
        streams[i].vertices = VertexRows(std::move(slots), kernel_.header.outputs);
        // The rows are already in their final stream when Assemble runs, since its list takes
        // pointers to them.
        streams[i].list = Assemble(Topology(), order, streams[i].vertices);
        count += streams[i].list.Count();
        all_[i] = {};
    }
    if (Bits(command_[7], 10, 10)) {
        gpu_.registers.Count(reg::kGeometryInvocations, runs);
        gpu_.registers.Count(reg::kGeometryPrimitives, count);
    }
    return streams;
}

// A lane for each instance of each primitive.
void GeometryStage::RunLanes(const PrimitiveList& primitives, uint32_t first, uint32_t lanes) {
    std::array<std::array<const Slot*, 6>, kLanes> rows{};
    core_.vertices.fill({});  // those of the last time are gone, and lanes that are off read, too
    for (uint32_t lane = 0; lane < lanes; ++lane) {
        // Runs count instances fastest: with 3 instances, run 7 is instance 1 of primitive 2.
        const uint32_t primitive = (first + lane) / instances_;
        for (uint32_t i = 0; i < primitives.verticesEach; ++i) rows[lane][i] = primitives.At(primitive)[i] + firstSlot_;
        // Slots before firstSlot_ are hidden from the kernel; the comparison keeps the unsigned
        // difference from wrapping when there are fewer.
        core_.vertices[lane] = {rows[lane].data(), primitives.verticesEach,
                                primitives.slots > firstSlot_ ? primitives.slots - firstSlot_ : 0};
        core_.System(isa::SystemValue::PrimitiveId)[0][lane] = primitives.ids[primitive];
        core_.System(isa::SystemValue::InstanceId)[0][lane] = (first + lane) % instances_;
    }
    vertexCount_.fill(0);
    core_.Start(FirstLanes(lanes), FirstLanes(lanes));
    core_.Run();

    for (uint32_t lane = 0; lane < lanes; ++lane) {
        for (uint32_t i = 0; i < kStreams; ++i) {
            auto& [slots, order] = emitted_[lane][i];
            // A lane numbers its vertices from 0, so they shift by those already gathered: after
            // 6, its 0 1 2 become 6 7 8. The closing cut keeps a strip from running on into the
            // next lane's.
            const auto before = static_cast<uint32_t>(all_[i].slots.size() / kernel_.header.outputs);
            for (const uint32_t vertex : order)
                all_[i].order.push_back(vertex == VertexOrder::kCut ? vertex : before + vertex);
            if (!order.empty()) all_[i].order.push_back(VertexOrder::kCut);
            all_[i].slots.insert(all_[i].slots.end(), slots.begin(), slots.end());
            slots.clear();
            order.clear();
        }
    }
}

// Vertices beyond the most that the kernel announces are lost.
void GeometryStage::Emit(LaneMask lanes, uint32_t stream) {
    ForEachBit(lanes, [&](uint32_t lane) {
        // One count serves the lane's four streams together. With a limit of 4 the fifth vertex
        // finds 4 there and is dropped.
        if (vertexCount_[lane]++ >= kernel_.header.outputVertices) return;
        auto& [slots, order] = emitted_[lane][stream % kStreams];
        order.push_back(static_cast<uint32_t>(slots.size() / kernel_.header.outputs));
        for (uint32_t slot = 0; slot < kernel_.header.outputs; ++slot) slots.push_back(core_.Output(slot).Of(lane));
    });
}

void GeometryStage::Cut(LaneMask lanes, uint32_t stream) {
    ForEachBit(lanes, [&](uint32_t lane) { emitted_[lane][stream % kStreams].order.push_back(VertexOrder::kCut); });
}

}  // namespace host
