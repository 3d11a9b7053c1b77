// What each command pays for the memory that it names, against reading the fence that says whether anything is to do.
#include "driver/core/device/device.h"
#include "driver/core/memory/gpu_access.h"

#include "bench/ratio.h"
#include "driver/adapter/adapter.h"
#include "host/runtime/device.h"

#include <vector>

namespace CORE {
namespace {

constexpr size_t kAllocations = 1000;

struct GpuMemory {
    GpuMemory() {
        adapter.kernel.SkipBatches();
        for (GpuAllocation& one : allocations) {
            CreateInternalAllocation(core, AllocationKind::DataBlob, 4096, one);
            ReferenceAllocation(core, one, false);
        }
    }

    void ReferenceAll() {
        for (GpuAllocation& one : allocations) ReferenceAllocation(core, one, false);
    }
    void ReadFences() const {
        for (const GpuAllocation& one : allocations) benchmark::DoNotOptimize(uint64_t{one.lastUseFence});
    }

    host::Adapter adapter{kFamily};
    host::Device device{adapter};
    Device& core = DeviceFrom(device.tables.hDevice);
    std::vector<GpuAllocation> allocations{kAllocations};
};

void ReferenceWhatTheBatchUses(benchmark::State& state) {
    GpuMemory memory;
    CompareWithLimit(state, [&] { memory.ReferenceAll(); }, [&] { memory.ReadFences(); });
}
BENCHMARK(ReferenceWhatTheBatchUses)->UseManualTime();

void ReferenceInEveryBatch(benchmark::State& state) {
    GpuMemory memory;
    const auto reference = [&] {
        ++memory.core.commands.batchFence;
        memory.ReferenceAll();
    };
    CompareWithLimit(state, reference, [&] { memory.ReadFences(); });
}
BENCHMARK(ReferenceInEveryBatch)->UseManualTime();

// Fresh memory for contents that every batch replaces while the GPU still reads the last ones, against submitting the
// batch alone.
void RenameInEveryBatch(benchmark::State& state) {
    GpuMemory memory;
    memory.adapter.kernel.SetGpuPace(host::Pace::Late);
    GpuAllocation& renamed = memory.allocations[0];
    const auto rename = [&] {
        ReferenceAllocation(memory.core, renamed, false);
        FlushCommandBuffer(memory.core, FlushFlags::EvenEmpty);
        RenameAllocation(memory.core, renamed);
    };
    CompareWithLimit(state, rename, [&] { FlushCommandBuffer(memory.core, FlushFlags::EvenEmpty); });
}
BENCHMARK(RenameInEveryBatch)->UseManualTime();

}  // namespace
}  // namespace CORE
