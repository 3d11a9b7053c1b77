// Every command once, so that each family proves its encodings and lengths.
#include "driver/core/cmdbuf/command_stream.h"
#include "driver/core/cmdbuf/commands/bindings.h"
#include "driver/core/cmdbuf/commands/compute.h"
#include "driver/core/cmdbuf/commands/mi.h"
#include "driver/core/cmdbuf/commands/pipe_control.h"
#include "driver/core/cmdbuf/commands/pipeline.h"

namespace CORE {
namespace {

// The dwords that a header announces: this is how the GPU finds the next command.
constexpr uint32_t AnnouncedDwords(uint32_t header) {
    const bool commandStreamer = GetBits<31, 29>(header) == 0;
    if (commandStreamer && GetBits<28, 23>(header) < 0x10) return 1;
    if (!commandStreamer && GetBits<28, 27>(header) == 1) return 1;
    return GetBits<7, 0>(header) + 2;
}

template <Encodable... Commands>
consteval bool LengthsFit() {
    return ((AnnouncedDwords(Commands{}.Dwords()[0]) == Commands{}.Dwords().size()) && ...);
}

static_assert(LengthsFit<MiNoop, MiSetPredicate, MiWaitForFlip, MiArbCheck, MiRsControl, MiBatchBufferEnd,
                         MiBatchBufferStart, MiPredicate, MiStoreQword, MiStoreDwords, MiLoadRegisterImm,
                         MiStoreRegisterMem, MiLoadRegisterMem, MiCopyMemMem>());
static_assert(LengthsFit<PipeControl, PipelineSelect, StateBaseAddress, StateSip, GpgpuCsrBaseAddress,
                         BindingTablePoolAlloc, GatherPoolAlloc, PushConstantAlloc, ThreeDMode>());
static_assert(LengthsFit<BindingTablePointers, SamplerStatePointers, BindingTableEdits>());
static_assert(LengthsFit<MediaVfeState, MediaInterfaceDescriptorLoad, MediaStateFlush, GpgpuWalker>());

}  // namespace
}  // namespace CORE
