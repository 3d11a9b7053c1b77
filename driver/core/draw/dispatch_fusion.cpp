/*
 * Finds runs of recorded dispatches that swap two images, and replaces a long enough run by one
 * walker. While calls are recorded, FindFusedDispatches offers the newest set or a fresh one, and
 * Join enters a dispatch into it. The count is final only at replay, so RunAsOne decides then;
 * BindForOthers makes the images and constants of the later dispatches reachable, and FuseProgram
 * describes the walker. A set lies in the recorder's memory and is gone after the replay.
 */
#include "driver/core/draw/dispatch_fusion.h"

#include "driver/core/bindings/constant_buffers.h"
#include "driver/core/bindings/set_functions.h"
#include "driver/core/bindings/unordered_access.h"
#include "driver/core/queries/queries.h"
#include "driver/core/shaders/shader_object.h"
#include "driver/core/shaders/stages/bound_compute.h"

namespace CORE {
namespace {

using Fusing = CompiledComputeProgram::Fusing;

constexpr uint32_t kGroupEdge = 16;      // lanes, of the groups of ordinary dispatches
constexpr uint32_t kLanesOfThread = 16;  // of fused ones
constexpr uint32_t kSharedPerLane = 64;  // bytes: enough for a texel of each image
constexpr uint32_t kConstantBytes = 16;

struct ImageSize {
    uint32_t width, height;
};
// In groups of 16 by 16 lanes these are 16 x 16, 32 x 16 and 32 x 32 groups, with a depth of 1.
constexpr ImageSize kSizes[] = {{256, 256}, {512, 256}, {512, 512}};

// --- what can be fused -----------------------------------------------------------------------------------------------

// The dispatch waits for it anyway.
const CompiledComputeProgram* FusableProgram(Device& device, D3D10DDI_HSHADER hShader) {
    const ShaderObject* const shader = ShaderFrom(hShader);
    if (!shader || device.tool) return nullptr;
    // Whether the program can be fused is known only from its compiled form, so this has to come
    // before the fields are read.
    WaitForCompileJob(device, *shader->program);
    if (!shader->program->IsDone() || !shader->program->program) return nullptr;
    const auto& program = shader->program->program.As<CompiledComputeProgram>();
    const bool hasGroups = program.lanesInGroup == kGroupEdge * kGroupEdge && !ScalesGroups(shader->program->program);
    return program.fusing != Fusing::No && hasGroups ? &program : nullptr;
}

const ImageSize* SizeFor(const std::array<uint32_t, 3>& groups) {
    const auto* const size = std::ranges::find_if(kSizes, [&](const ImageSize& one) {
        return groups[0] == one.width / kGroupEdge && groups[1] == one.height / kGroupEdge && groups[2] == 1;
    });
    return size == std::end(kSizes) ? nullptr : size;
}

// An image without further levels or slices, which a view shows whole.
bool IsImage(const View* view, const ImageSize& size) {
    const Resource* const resource = view ? ResourceFrom(view->hResource) : nullptr;
    if (!resource) return false;
    const ResourceDesc& desc = resource->desc;
    // The size must match exactly, since the walker's shape is later derived from it alone.
    return desc.dimension == D3D10DDIRESOURCE_TEXTURE2D && desc.mip0.TexelWidth == size.width &&
           desc.mip0.TexelHeight == size.height && desc.SubresourceCount() == 1 && desc.sampleCount == 1;
}

bool AreImages(const RecordedBindings& bindings, const ImageSize& size) {
    return std::ranges::all_of(bindings.read,
                               [&](auto view) { return IsImage(ViewFrom<ShaderResourceView>(view), size); }) &&
           std::ranges::all_of(bindings.written,
                               [&](auto view) { return IsImage(ViewFrom<UnorderedAccessView>(view), size); });
}

// --- what belongs together -------------------------------------------------------------------------------------------

// One dispatch reads what the other writes, and sees the same texels.
bool ReadsWhatIsWritten(const FusedDispatches::Images& reader, const FusedDispatches::Images& writer) {
    // The order counts: what is read at index 0 must be what the other writes at index 0. The
    // formats must agree too, or the same texels would be read as other values.
    for (size_t i = 0; i < reader.read.size(); ++i) {
        const View& read = *ViewFrom<ShaderResourceView>(reader.read[i]);
        const View& written = *ViewFrom<UnorderedAccessView>(writer.written[i]);
        if (read.hResource != written.hResource || read.format != written.format) return false;
    }
    return true;
}

uint32_t PositionOf(const BoundConstants& constants) {
    const Resource* const buffer = ResourceFrom(constants.hBuffer);
    // A slot without a buffer is always at 0, so two empty ones in a row give a step of 0 and
    // don't keep dispatches apart.
    return buffer ? buffer->ring.NewestOffset() + constants.offset : 0;
}

// The kernel finds the constants of every dispatch in one buffer, at equal distances.
bool ConstantsFollow(const FusedDispatches& fused, const RecordedBindings& now, const CompiledComputeProgram& program) {
    // Clears the lowest set bit in each turn, so a mask of 0b101 visits slots 0 and 2.
    for (uint32_t used = fused.constantBuffers; used != 0; used &= used - 1) {
        const uint32_t slot = std::countr_zero(used);
        const BoundConstants &before = fused.constants[slot], &constants = now.constants[slot];
        if (constants.hBuffer != before.hBuffer || constants.size != before.size) return false;
        const uint32_t position = PositionOf(constants), last = fused.positions[slot];
        // The difference wraps when the position went back, which the next line refuses. The
        // second dispatch sets the distance and later ones must keep it: positions 0, 256, 512 go
        // together, 0, 256, 768 don't.
        const uint32_t step = position - last;
        if (position < last || step % kConstantBytes != 0 || (fused.count > 1 && step != fused.steps[slot]))
            return false;
        // What lies behind the end of one dispatch's constants would be the next one's, and not 0.
        if (step != 0 && constants.size < program.fusedConstants[slot]) return false;
    }
    return true;
}

bool ImagesFollow(const FusedDispatches& fused, const FusedDispatches::Images& now) {
    // The count is also the index of the dispatch that wants to join. The third (2) must have the
    // images of the first, the fourth (3) those of the second. The second itself has nothing to be
    // compared with, so it must read what the first writes, and the reverse.
    if (fused.count > 1) return now == fused.images[fused.count % 2];
    return ReadsWhatIsWritten(now, fused.images[0]) && ReadsWhatIsWritten(fused.images[0], now);
}

bool CanJoin(const FusedDispatches& fused, const RecordedBindings& now, const ImageSize& size,
             const CompiledComputeProgram& program) {
    return fused.count < FusedDispatches::kMost && fused.shader == now.shader && fused.width == size.width &&
           fused.height == size.height && ImagesFollow(fused, {now.read, now.written}) &&
           ConstantsFollow(fused, now, program);
}

}  // namespace

FusedDispatches* FindFusedDispatches(Device& device, const std::array<uint32_t, 3>& groups) {
    // Comparing three numbers turns most other dispatches away before anything waits for a compile
    // job.
    const ImageSize* const size = SizeFor(groups);
    if (!size) [[likely]]
        return nullptr;
    CallRecorder& recorder = *device.recorder;
    const RecordedBindings& now = recorder.newest.bindings;
    const CompiledComputeProgram* const program = FusableProgram(device, now.shader);
    if (!program || !AreImages(now, *size)) return nullptr;
    FusedDispatches* fused = recorder.newest.fused;
    // A set that can't be joined is left as it is, and this dispatch may become the first of
    // another.
    if (fused && CanJoin(*fused, now, *size, *program)) return fused;
    fused = recorder.Create<FusedDispatches>();
    if (!fused) return nullptr;
    fused->shader = now.shader;
    fused->width = size->width;
    fused->height = size->height;
    fused->constantBuffers = program->usedConstantBuffers;
    return fused;
}

void Join(CallRecorder& recorder, FusedDispatches& fused) {
    const RecordedBindings& now = recorder.newest.bindings;
    // Two pairs are enough, as ImagesFollow has made sure that later dispatches repeat them in
    // turn.
    if (fused.count < fused.images.size()) fused.images[fused.count] = {now.read, now.written};
    for (uint32_t used = fused.constantBuffers; used != 0; used &= used - 1) {
        const uint32_t slot = std::countr_zero(used);
        const uint32_t position = PositionOf(now.constants[slot]);
        // Has to use the old position before the next line replaces it. The first dispatch has no
        // predecessor, so its steps stay 0.
        if (fused.count != 0) fused.steps[slot] = position - fused.positions[slot];
        fused.positions[slot] = position;
    }
    fused.constants = now.constants;
    ++fused.count;
    recorder.newest.fused = &fused;
}

// --- when they run ---------------------------------------------------------------------------------------------------

bool RunAsOne(const Device& device, const FusedDispatches& fused) {
    // While pipeline statistics are counted each dispatch has to run by itself, because one walker
    // would give other numbers.
    return fused.count >= FusedDispatches::kFewest && device.queries.Counting(Measure::Statistics) == 0;
}

void BindForOthers(Device& device, const FusedDispatches* fused) {
    if (!RunAsOne(device, *fused) || fused->isWritten) return;
    // The first dispatch has bound its own images already. Those that the second one writes are
    // added, and as each reads what the other writes, the kernel then reaches all four.
    BindComputeUavs(device, FusedThreadData::kOddImages, fused->images[1].written);
    if (!BeginComputeCall(device, SurfacesNeed(fused->steps.size()))) return;
    // The bound range covers the first dispatch's constants. Eight dispatches at a step of 256
    // bytes need 7 * 256 = 1792 more.
    for (uint32_t slot = 0; slot < fused->steps.size(); ++slot)
        if (fused->steps[slot] != 0) LengthenComputeConstants(device, slot, fused->steps[slot] * (fused->count - 1));
}

FusedProgram FuseProgram(const Device& device, const FusedDispatches& fused) {
    const PlacedProgram& placed = *device.compute.program;
    FusedProgram one{.compiled = placed.As<CompiledComputeProgram>()};
    // A group covers one whole line of the image. For 512 x 256, rows give 256 groups of 512 lanes
    // in 32 threads with 32768 shared bytes; otherwise it is 512 groups of 256 lanes in 16
    // threads.
    const bool keepsToRows = one.compiled.fusing == Fusing::Rows;
    const uint32_t lanes = keepsToRows ? fused.width : fused.height, groups = keepsToRows ? fused.height : fused.width;
    one.compiled.lanesInGroup = lanes;
    one.compiled.threadsInGroup = lanes / kLanesOfThread;
    one.compiled.sharedBytes = lanes * kSharedPerLane;
    one.compiled.usesBarrier = true;
    one.descriptor = DescriptorOf(device, one.compiled, AddressOf(*placed.memory, placed.offsets[1]));
    one.data = {.dispatches = fused.count, .groups = groups, .lanes = kLanesOfThread};
    // Nothing is lost in the division, since ConstantsFollow refuses steps that aren't multiples
    // of 16.
    for (size_t slot = 0; slot < fused.steps.size(); ++slot)
        one.data.constantSteps[slot] = fused.steps[slot] / kConstantBytes;
    one.groups = keepsToRows ? std::array{1u, groups, 1u} : std::array{groups, 1u, 1u};
    return one;
}

}  // namespace CORE
