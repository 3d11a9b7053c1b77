/*
 * Finds the surfaces, samplers and push constants of one stage. The constructors copy the push
 * constants at once, either from the stage's remembered commands or from the tables of compute
 * work. Surfaces and samplers are opened on first use and kept as long as the object lives, so a
 * table entry changed after that has no effect on it.
 */
#include "host/gpu/cores/stage_resources.h"

#include "host/gpu/surfaces/binding_table.h"

namespace host {
namespace {

// Unordered access views, and the first entries of each table: targets, or images that a compute kernel writes in turn
// with others.
bool IsWrittenEntry(uint32_t entry) {
    constexpr uint32_t kFirstSampled = 16, kFirst = 144, kEnd = 208;
    return entry < kFirstSampled || (entry >= kFirst && entry < kEnd);
}

// Bytes behind the last whole vector are left out: 40 bytes give 2 vectors.
void AppendVectors(const GpuContext& gpu, uint64_t address, uint32_t bytes, std::vector<Color>& vectors) {
    if (!bytes) return;
    const size_t before = vectors.size();
    vectors.resize(before + bytes / sizeof(Color));
    std::memcpy(&vectors[before], gpu.At(address, bytes).data(), bytes / sizeof(Color) * sizeof(Color));
}

// The second buffer holds what the GPU has gathered, when there is a pool for that.
std::vector<Color> ReadPushConstants(const GpuContext& gpu, isa::Stage stage) {
    constexpr uint32_t kRegisterBytes = 32;
    const CommandDwords command = gpu.RememberedOrZero(CommandsOf(stage).constants);
    std::vector<Color> vectors;
    for (uint32_t buffer = 0; buffer < 4; ++buffer) {
        // Each dword holds two counts of 16 bits: buffer 3 has the upper half of dword 2. The
        // buffers are joined without gaps, so after 2 registers in buffer 0, which are 4 vectors,
        // buffer 1 begins at vector 4.
        const uint32_t registers = command[1 + buffer / 2] >> buffer % 2 * 16 & 0xFFFF;
        const uint64_t base = buffer == 1 && gpu.gatherPool ? gpu.gatherPool : gpu.dynamicState;
        AppendVectors(gpu, base + AddressIn(command, 3 + 2 * buffer, 5), registers * kRegisterBytes, vectors);
    }
    return vectors;
}

}  // namespace

StageResources::StageResources(GpuContext& gpu, isa::Stage stage)
    : gpu_(gpu), stage_(stage), push_(ReadPushConstants(gpu, stage)) {}

// The Compute stage makes SurfaceAt and SamplerAt use these tables instead of remembered commands,
// so compute work needs this constructor.
StageResources::StageResources(GpuContext& gpu, const ComputeTables& tables)
    : gpu_(gpu), stage_(isa::Stage::Compute), compute_(tables) {
    AppendVectors(gpu, tables.constants, tables.constantBytes, push_);
}

// PushConstant returns zeros behind the end, which would hide a command that is too short.
void StageResources::CheckPushConstants(const isa::KernelHeader& kernel) const {
    if (kernel.pushVectors > push_.size())
        throw Refusal{"a kernel reads " + std::to_string(kernel.pushVectors) +
                      " vectors of push constants, its command has " + std::to_string(push_.size())};
}

SurfaceView& StageResources::SurfaceAt(uint32_t entry) {
    static SurfaceView nothing;
    // An entry outside the table reaches an empty view, whereas SamplerAt refuses such an index.
    if (entry >= kEntries) return nothing;
    SurfaceView*& view = byEntry_[entry];
    if (view) return *view;
    const uint32_t offset = stage_ == isa::Stage::Compute
                                ? gpu_.Load<uint32_t>(gpu_.surfaceState + compute_.surfaces + entry * 4) & ~63u
                                : BindingTableEntry(gpu_, stage_, entry);
    const auto use = IsWrittenEntry(entry) ? SurfaceView::Use::Written : SurfaceView::Use::Sampled;
    // The deque never moves its elements when it grows at the end, so the pointers in byEntry_
    // stay valid. Offset zero gets a default view, which is kept like the others.
    view = offset ? &surfaces_.emplace_back(gpu_, gpu_.surfaceState + offset, use) : &surfaces_.emplace_back();
    return *view;
}

const Sampler& StageResources::SamplerAt(uint32_t index) {
    static constexpr uint32_t kRecordBytes = 16;
    if (index >= kSamplers) throw Refusal{"a kernel uses sampler " + std::to_string(index) + ", which no table has"};
    std::optional<Sampler>& sampler = samplerAt_[index];
    if (!sampler) {
        const uint32_t table =
            stage_ == isa::Stage::Compute ? compute_.samplers : gpu_.Remembered(CommandsOf(stage_).samplers)[1];
        // Both kinds of table are offsets from the dynamic state; sampler 3 lies 48 bytes behind
        // the table's start.
        sampler.emplace(gpu_, gpu_.dynamicState + table + index * kRecordBytes);
    }
    return *sampler;
}

}  // namespace host
