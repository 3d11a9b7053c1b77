/*
 * Copies single vectors out of bound constant buffers into a pool in GPU memory, for the stages
 * whose gathering is due. The results lie one after another in the order of the entries.
 */
#include "host/gpu/pipeline/constant_gathering.h"

#include "host/gpu/surfaces/binding_table.h"
#include "host/gpu/surfaces/surface_view.h"

#include <utility>

namespace host {
namespace {

Color VectorOf(GpuContext& gpu, isa::Stage stage, uint32_t buffers, uint16_t entry) {
    constexpr uint32_t kFirstBuffer = 208;  // of a binding table
    const uint32_t slot = Bits(entry, 3, 0);
    // A buffer that is masked out or unbound gives an empty vector, which still takes its place in
    // the pool, so later ones don't move.
    if (!(buffers >> slot & 1)) return {};
    const uint32_t state = BindingTableEntry(gpu, stage, kFirstBuffer + slot);
    if (!state) return {};
    // Entry 0x0123 means buffer 3, vector 0x12 = 18.
    return SurfaceView(gpu, gpu.surfaceState + state, SurfaceView::Use::Sampled).ConstantAt(Bits(entry, 15, 4));
}

}  // namespace

void GatherConstants(GpuContext& gpu) {
    // The order must match that of gpu.gatherings, which is read by the same index.
    constexpr std::array kStages = {isa::Stage::Vertex, isa::Stage::Geometry, isa::Stage::Hull, isa::Stage::Domain,
                                    isa::Stage::Pixel};
    for (size_t i = 0; i < kStages.size(); ++i) {
        ConstantGathering& gathering = gpu.gatherings[i];
        // Clears the request as it is read, so it is served once.
        if (!std::exchange(gathering.isDue, false)) continue;
        if (!gpu.gatherPool) throw Refusal{"constants are gathered without a pool to write them to"};
        uint64_t next = gpu.gatherPool + gathering.poolOffset;
        for (const uint16_t entry : gathering.entries) {
            gpu.Store(next, VectorOf(gpu, kStages[i], gathering.buffers, entry));
            next += sizeof(Color);
        }
    }
}

}  // namespace host
