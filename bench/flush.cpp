// A flush against copying the bytes that it submits. The kernel driver's part is in it, but no GPU.
#include "driver/core/cmdbuf/space.h"

#include "bench/ratio.h"
#include "driver/core/hardware/commands/primitive.h"
#include "host/runtime/device.h"

#include <cstring>
#include <vector>

namespace CORE {
namespace {

void Flush(benchmark::State& state) {
    host::Adapter adapter{kFamily};
    adapter.kernel.SkipBatches();
    host::Device device{adapter};
    Device& core = DeviceFrom(device.tables.hDevice);

    const std::vector<uint32_t> contents(state.range(0) / sizeof(uint32_t));
    uint32_t submitted = 0;
    const auto flush = [&] {
        EnsureSpace(core, {.commands = static_cast<uint32_t>(state.range(0))});
        core.commands.stream.WriteReady(contents);
        submitted = core.commands.stream.Offset();
        FlushDevice(core);
    };
    flush();
    std::vector<std::byte> from(submitted), to(submitted);
    CompareWithLimit(state, flush, [&] { std::memcpy(to.data(), from.data(), from.size()); });
    state.SetBytesProcessed(state.iterations() * submitted);
}
BENCHMARK(Flush)->Arg(64)->Arg(24 << 10)->UseManualTime();

}  // namespace
}  // namespace CORE
