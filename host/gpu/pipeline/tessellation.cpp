/*
 * Takes one patch at a time through the hull kernel, the tessellator and the domain kernel, and
 * returns the new vertices with the primitives made of them. The constructor loads both kernels
 * and checks their state once; Run then does the work for each patch. The stages meet in
 * patchSlots_: RunHull fills it, Run reads the tessellation factors from its first two slots, and
 * RunDomain hands it to the domain kernel. Since this buffer and both cores are used again for
 * each patch, one Run has to end before the next begins.
 */
#include "host/gpu/pipeline/tessellation.h"

#include "host/gpu/commands/state_codes.h"
#include "host/gpu/pipeline/stage_memory.h"

#include <algorithm>

namespace host {
namespace {

using isa::SystemValue;

}  // namespace

// Members are built in the order of their declaration, and this relies on it: commands give the
// kernels' addresses, and the cores take kernels, resources and work_. Moving a field in the class
// can break that.
TessellationStages::TessellationStages(GpuContext& gpu)
    : gpu_(gpu),
      hull_(gpu.Remembered(code::kHs)),
      tessellator_(gpu.Remembered(code::kTe)),
      domain_(gpu.Remembered(code::kDs)),
      hullKernel_(LoadKernel(gpu, gpu.instructions + AddressIn(hull_, 3, 6), isa::Stage::Hull)),
      domainKernel_(LoadKernel(gpu, gpu.instructions + AddressIn(domain_, 1, 6), isa::Stage::Domain)),
      hullResources_(gpu, isa::Stage::Hull),
      domainResources_(gpu, isa::Stage::Domain),
      hullCore_(hullKernel_, hullResources_, work_),
      domainCore_(domainKernel_, domainResources_, work_) {
    hullResources_.CheckPushConstants(hullKernel_.header);
    domainResources_.CheckPushConstants(domainKernel_.header);
    if (!Bits(tessellator_[1], 0, 0) || !Bits(domain_[7], 0, 0))
        throw Refusal{"a hull kernel needs the tessellator and a domain kernel"};
    const isa::KernelHeader& header = hullKernel_.header;
    // Patch constants come first, then the outputs of one control point after another: 2 patch
    // slots and 3 points of 4 slots make 14.
    patchSlots_.resize(header.patch + size_t{header.outputVertices} * header.outputs);
    CheckVertexSpace(gpu, isa::Stage::Hull, static_cast<uint32_t>(patchSlots_.size()));
    CheckVertexSpace(gpu, isa::Stage::Domain, domainKernel_.header.outputs);
    CheckScratch(gpu, hullKernel_, hull_, 5);
    CheckScratch(gpu, domainKernel_, domain_, 4);
    // Keeps a pointer into patchSlots_, so the vector must not change its size after this.
    patch_ = {patchSlots_.data(), header.patch, header.outputs, header.outputVertices};
}

TessellationStages::Result TessellationStages::Run(const PrimitiveList& patches, uint32_t patch) {
    // A kernel may read fewer control points than the patch has, but more would run past its row
    // of pointers.
    if (hullKernel_.header.inputVertices > patches.verticesEach)
        throw Refusal{"the hull kernel reads " + std::to_string(hullKernel_.header.inputVertices) +
                      " control points of patches with " + std::to_string(patches.verticesEach)};
    const uint32_t id = patches.ids[patch];
    RunHull(patches.At(patch), patches.slots, id);

    const auto output = static_cast<PatchOutput>(Bits(tessellator_[1], 9, 8));
    const auto partitioning = static_cast<Partitioning>(Bits(tessellator_[1], 13, 12));
    TessellationFactors factors;
    // RunHull has to come first, as the factors are its output: slot 0 holds those of the edges,
    // the first half of slot 1 those of the inside.
    for (int i = 0; i < 4; ++i) factors.edges[i] = NumberIn(patch_.slots[0][i]);
    for (int i = 0; i < 2; ++i) factors.inside[i] = NumberIn(patch_.slots[1][i]);
    // The command has two upper limits for the factors: dword 2 for fractional odd, dword 3 for
    // the other two partitionings.
    const float most = NumberIn(tessellator_[partitioning == Partitioning::FractionalOdd ? 2 : 3]);
    const Tessellation tessellation =
        Tessellate(static_cast<PatchDomain>(Bits(tessellator_[1], 5, 4)), partitioning, output, most, factors);

    // The domain kernel runs once for each point, not for each index, so triangles that share a
    // corner share its vertex.
    Result result{RunDomain(tessellation, id),
                  {.verticesEach = output == PatchOutput::Points  ? 1u
                                   : output == PatchOutput::Lines ? 2u
                                                                  : 3u,
                   .slots = domainKernel_.header.outputs}};
    // The list refers to rows of result.vertices, so the two have to be kept together.
    for (const uint32_t index : tessellation.indices) result.list.vertices.push_back(result.vertices[index]);
    // All primitives of a patch carry its id: 12 indices in triangles give 4 entries. A patch that
    // was cut to nothing gives none.
    result.list.ids.assign(tessellation.indices.size() / result.list.verticesEach, id);
    return result;
}

// --- hull ------------------------------------------------------------------------------------------------------------

void TessellationStages::RunHull(const Slot* const* points, uint32_t slots, uint32_t id) {
    const isa::KernelHeader& header = hullKernel_.header;
    // Clears what the last patch left, so that an output which the kernel doesn't write can't show
    // old values.
    std::ranges::fill(patchSlots_, Slot{});
    // The field counts pairs of slots: 2 makes the kernel's inputs begin at slot 4 of each control
    // point.
    const uint32_t firstSlot = Bits(hull_[7], 9, 4) * 2;
    std::array<const Slot*, 32> rows{};
    for (uint32_t i = 0; i < header.inputVertices; ++i) rows[i] = points[i] + firstSlot;
    // Of 6 slots, 2 are left behind a firstSlot of 4. With a firstSlot of 8 the count is 0, where
    // the plain unsigned difference would wrap to a huge number.
    hullCore_.vertices.fill({rows.data(), header.inputVertices, slots > firstSlot ? slots - firstSlot : 0});
    hullCore_.patch = patch_;

    // Without a phase of their own, control points pass through.
    const bool writesPoints = !hullKernel_.phases.empty() && hullKernel_.phases[0].writesControlPoints;
    if (!writesPoints) {
        // Just the points and slots that both sides have are copied; further outputs stay cleared.
        for (uint32_t i = 0; i < std::min(header.inputVertices, header.outputVertices); ++i)
            std::copy_n(rows[i], std::min(header.inputs, header.outputs),
                        patch_.slots + header.patch + size_t{i} * header.outputs);
    }
    // Phases run in their order, and a long one in batches: if kLanes were 8, a phase of 10 lanes
    // would run as 8 and then 2.
    for (const isa::Phase& phase : hullKernel_.phases)
        for (uint32_t first = 0; first < phase.lanes; first += kLanes)
            RunPhase(phase, first, std::min(phase.lanes - first, kLanes), id);
    // Counts the patch once, however many phases and batches it took.
    if (Bits(hull_[2], 29, 29)) gpu_.registers.Count(reg::kHullInvocations, 1);
}

void TessellationStages::RunPhase(const isa::Phase& phase, uint32_t first, uint32_t lanes, uint32_t id) {
    for (uint32_t lane = 0; lane < lanes; ++lane) {
        hullCore_.System(SystemValue::PrimitiveId)[0][lane] = id;
        // Both ids count through the whole phase, not the batch, so lane 1 of a batch that begins
        // at 8 is number 9.
        hullCore_.System(SystemValue::InstanceId)[0][lane] = first + lane;
        hullCore_.System(SystemValue::ControlPointId)[0][lane] = first + lane;
    }
    hullCore_.Start(FirstLanes(lanes), FirstLanes(lanes), phase.start);
    hullCore_.Run();
    // The core's outputs are gathered for control points alone. What other phases produce reaches
    // the patch through hullCore_.patch.
    if (!phase.writesControlPoints) return;
    for (uint32_t lane = 0; lane < lanes; ++lane) {
        // Uses the layout from the constructor: with 2 patch slots and 4 slots a point, point 5
        // begins at slot 2 + 5 * 4 = 22.
        Slot* const point = patch_.slots + patch_.patchSlots + size_t{first + lane} * patch_.pointSlots;
        for (uint32_t slot = 0; slot < patch_.pointSlots; ++slot) point[slot] = hullCore_.Output(slot).Of(lane);
    }
}

// --- domain ----------------------------------------------------------------------------------------------------------

VertexRows TessellationStages::RunDomain(const Tessellation& tessellation, uint32_t id) {
    // The hull's control points become the domain kernel's input vertices without a copy: the rows
    // point into patchSlots_.
    std::array<const Slot*, 32> rows{};
    for (uint32_t i = 0; i < patch_.points; ++i)
        rows[i] = patch_.slots + patch_.patchSlots + size_t{i} * patch_.pointSlots;
    domainCore_.vertices.fill({rows.data(), patch_.points, patch_.pointSlots});
    domainCore_.patch = patch_;

    const auto count = static_cast<uint32_t>(tessellation.points.size());
    VertexRows vertices(count, domainKernel_.header.outputs);
    for (uint32_t first = 0; first < count; first += kLanes) {
        const uint32_t lanes = std::min(count - first, kLanes);
        for (uint32_t lane = 0; lane < lanes; ++lane) {
            for (int i = 0; i < 3; ++i)
                domainCore_.System(SystemValue::DomainLocation)[i].Set(lane, tessellation.points[first + lane][i]);
            domainCore_.System(SystemValue::PrimitiveId)[0][lane] = id;
        }
        domainCore_.Start(FirstLanes(lanes), FirstLanes(lanes));
        domainCore_.Run();
        // Has to happen before the next batch starts, as that runs on the same core and overwrites
        // its outputs.
        vertices.Take(domainCore_, first, lanes);
    }
    if (Bits(domain_[7], 10, 10)) gpu_.registers.Count(reg::kDomainInvocations, count);
    return vertices;
}

}  // namespace host
