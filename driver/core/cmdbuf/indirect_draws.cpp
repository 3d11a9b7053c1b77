/*
 * Turns draws with arguments in GPU memory into primitives that the GPU writes for itself.
 * PrepareIndirectDraws reserves an area for the primitives and adds a dispatch to a second-level
 * batch; RunIndirectDraws jumps to the area prepared last. The helper in the command buffer
 * carries the memory, the area's place and the uploaded kernel from call to call. Several
 * dispatches may share one jump, and their batch stays open until EndIndirectDraws ends it, which
 * has to happen before the device's own batch is submitted.
 */
#include "driver/core/cmdbuf/indirect_draws.h"

#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/batch_memory.h"
#include "driver/core/cmdbuf/hardware_modes.h"
#include "driver/core/hardware/commands/compute.h"
#include "driver/core/hardware/commands/constants.h"
#include "driver/core/hardware/records/interface_descriptor.h"
#include "driver/core/memory/gpu_access.h"
#include "kernel_driver/builtin_kernels.h"

#include <bit>

namespace CORE {
namespace {

constexpr uint32_t kDispatchBytes = 220;  // more than one dispatch takes
static_assert(SizeOf<MediaVfeState, MediaInterfaceDescriptorLoad, GpgpuWalker, MediaStateFlush> <= kDispatchBytes);

constexpr uint32_t kRecordAlignment = 64;
constexpr std::array<uint32_t, 16> kKernel = {static_cast<uint32_t>(KernelNumber::IndirectDraw)};

using ArgumentDwords = std::array<uint32_t, sizeof(IndirectDrawArguments) / sizeof(uint32_t)>;

uint32_t RecordDwords(const IndirectDraws& draws) {
    return draws.primitive.indexed ? 5 : 4;
}

// Draws whose record lies whole in the buffer.
uint32_t DrawsThatFit(const IndirectDraws& draws) {
    const uint32_t recordBytes = RecordDwords(draws) * sizeof(uint32_t);
    if (draws.countInMemory.memory && !draws.countInMemory.Has(sizeof(uint32_t))) return 0;
    if (!draws.arguments.Has(recordBytes) || draws.stride % sizeof(uint32_t) != 0) return 0;
    // Without a stride every draw reads the same record, which is known to fit; this also keeps
    // the division below from dividing by zero.
    if (draws.stride == 0) return draws.drawCount;
    // Has made sure that this can't go below zero. With a size of 100, an offset of 20, and
    // records and stride of 20 bytes, the rest is 60, so 60 / 20 + 1 = 4 draws fit, the last at
    // 80.
    const uint64_t rest = draws.arguments.size - draws.arguments.offset - recordBytes;
    return static_cast<uint32_t>(std::min<uint64_t>(rest / draws.stride + 1, draws.drawCount));
}

bool IsWrittenInBatch(const Device& device, const GpuAllocation* memory) {
    // A fence at or past the batch's own means that the write belongs to the batch still being
    // filled.
    return memory && memory->lastWriteFence >= device.commands.batchFence;
}

// --- memory --------------------------------------------------------------------------------------------------------

// None serves twice, so frames with many draws take large pieces.
uint32_t SizeAfter(const GpuAllocation& memory) {
    // A size of 0 gives 10240 bytes; after that it doubles, to 20480, 40960 and so on, up to 1
    // MiB.
    constexpr uint64_t kFirstSize = 10240, kMostBytes = 1 << 20;
    return static_cast<uint32_t>(std::clamp(2 * memory.surfaceSize, kFirstSize, kMostBytes));
}

void UploadKernel(StateHeap& heap, IndirectDrawHelper& helper) {
    if (helper.kernel != 0) return;
    const HeapSpace space = heap.Take(sizeof kKernel, kRecordAlignment);
    StoreDwords(reinterpret_cast<uint32_t*>(space.cpu), kKernel);
    helper.kernel = space.offset;
}

// Until the kernel has filled the area, it draws nothing: not even when the kernel never runs.
HRESULT ReservePrimitives(Device& device, IndirectDrawHelper& helper, uint64_t bytes) {
    if (bytes > helper.primitiveMemory.surfaceSize - helper.primitivesUsed) {
        const uint64_t size = std::max<uint64_t>(bytes, SizeAfter(helper.primitiveMemory));
        const HRESULT hr = CreateHeapMemory(device, AllocationKind::CommandBuffer, size, helper.primitiveMemory);
        if (Failed(hr)) return hr;
        helper.primitivesUsed = 0;
    }
    helper.preparedAt = std::exchange(helper.primitivesUsed, helper.primitivesUsed + static_cast<uint32_t>(bytes));
    auto* const area = reinterpret_cast<uint32_t*>(helper.primitiveMemory.cpuAddress + helper.preparedAt);
    StoreDwords(area, MiBatchBufferEnd{}.Dwords());
    // This end stops the GPU after the last primitive, once the area is filled. The one at the
    // front stops it at once as long as no primitive has taken its place. With no draws both are
    // the same dword.
    StoreDwords(area + bytes / sizeof(uint32_t) - 1, MiBatchBufferEnd{}.Dwords());
    return S_OK;
}

// --- the dispatch --------------------------------------------------------------------------------------------------

HRESULT StartDispatches(Device& device, IndirectDrawHelper& helper) {
    CommandStream& dispatches = helper.dispatches;
    // The open batch gets its end while dispatches still points to the old memory, which the next
    // lines may replace.
    EndIndirectDraws(device);
    if (dispatches.Room() < kDispatchBytes) {
        const uint32_t size = SizeAfter(helper.dispatchMemory);
        const HRESULT hr = CreateHeapMemory(device, AllocationKind::CommandBuffer, size, helper.dispatchMemory);
        if (Failed(hr)) return hr;
        auto* const start = reinterpret_cast<uint32_t*>(helper.dispatchMemory.cpuAddress);
        dispatches = {start, size, SizeOf<MiBatchBufferEnd>};
    }
    SwitchPipeline(device);
    // Arguments and counts that earlier work wrote have to leave the caches before the kernel
    // reads them.
    EmitBarrier(device, Barrier::FullCacheFlush);
    EmitBarrier(device, Barrier::ReadCacheInvalidate);
    ReferenceAllocation(device, helper.dispatchMemory, false);
    // The jump goes to where the next dispatch will be written, so dispatches that join later run
    // from here too.
    device.commands.stream.Write(MiBatchBufferStart{AddressOf(helper.dispatchMemory, dispatches.Offset())});
    device.commands.doneBarriers = MayJoinDispatch;
    // The helper's dispatch brings its own thread set-up, descriptor and constants, so those of
    // other dispatches have to be sent again.
    device.commands.computeStateLost = true;
    device.marks.LoseConstants();
    helper.isOpen = true;
    return S_OK;
}

void WriteDispatch(Device& device, IndirectDrawHelper& helper, const IndirectDraws& draws, uint32_t drawCount) {
    CommandBuffer& commands = device.commands;
    const GpuAllocation* const count = draws.countInMemory.memory;
    const IndirectDrawArguments arguments{
        .arguments = AddressOf(*draws.arguments.memory, draws.arguments.offset),
        .count = count ? AddressOf(*count, draws.countInMemory.offset) : 0,
        .output = AddressOf(helper.primitiveMemory, helper.preparedAt),
        .countFromBuffer = count != nullptr,
        .drawCount = drawCount,
        .stride = draws.stride,
        .recordDwords = RecordDwords(draws),
        .indexed = draws.primitive.indexed,
        .primitiveHeader = draws.primitive.Dwords()[0],
    };
    const HeapSpace constants = commands.dynamicHeap.Take(kRecordAlignment, kRecordAlignment);
    StoreDwords(reinterpret_cast<uint32_t*>(constants.cpu), std::bit_cast<ArgumentDwords>(arguments));

    const InterfaceDescriptor descriptor{.kernel = commands.instructionHeap.Address(helper.kernel),
                                         .constantReadLength = kRecordAlignment / kConstantRegisterBytes};
    const HeapSpace described = commands.dynamicHeap.Take(sizeof descriptor.Dwords(), kRecordAlignment);
    StoreDwords(reinterpret_cast<uint32_t*>(described.cpu), descriptor.Dwords());

    // Rounded up, so that a part of a group still gets one: with 16 draws to a group, 17 draws
    // would take (17 + 15) / 16 = 2 groups.
    const uint32_t groups = (drawCount + kIndirectDrawsPerGroup - 1) / kIndirectDrawsPerGroup;
    helper.dispatches.Write(MediaVfeState{}, MediaInterfaceDescriptorLoad{.offset = described.offset},
                            GpgpuWalker{.simd = Simd::k16,
                                        .lanesPerGroup = kIndirectDrawsPerGroup,
                                        .groups = {groups, 1, 1},
                                        .constantsSize = kRecordAlignment,
                                        .constantsOffset = constants.offset},
                            MediaStateFlush{});
}

HRESULT Prepare(Device& device, const IndirectDraws& draws) {
    CommandBuffer& commands = device.commands;
    if (!commands.indirectDraws) commands.indirectDraws = std::make_unique<IndirectDrawHelper>();
    IndirectDrawHelper& helper = *commands.indirectDraws;
    UploadKernel(commands.instructionHeap, helper);

    const uint32_t drawCount = DrawsThatFit(draws);
    const uint64_t bytes = uint64_t{drawCount} * SizeOf<Primitive> + SizeOf<MiBatchBufferEnd>;
    if (const HRESULT hr = ReservePrimitives(device, helper, bytes); Failed(hr)) return hr;
    // The area reserved above already ends at its first command, so RunIndirectDraws can jump to
    // it without a dispatch.
    if (drawCount == 0) return S_OK;

    // Then the GPU needn't change pipelines again.
    const bool joins =
        helper.isOpen && commands.doneBarriers & MayJoinDispatch && helper.dispatches.Room() >= kDispatchBytes &&
        !IsWrittenInBatch(device, draws.arguments.memory) && !IsWrittenInBatch(device, draws.countInMemory.memory);
    // A joined dispatch runs at the earlier jump, ahead of what the device's batch has been given
    // since. Arguments or a count written in this batch might be read too early there, so they get
    // a new jump behind new barriers.
    if (!joins) {
        if (const HRESULT hr = StartDispatches(device, helper); Failed(hr)) return hr;
    }
    ReferenceAllocation(device, *draws.arguments.memory, false);
    if (draws.countInMemory.memory) ReferenceAllocation(device, *draws.countInMemory.memory, false);
    ReferenceAllocation(device, helper.primitiveMemory, true);
    WriteDispatch(device, helper, draws, drawCount);
    return S_OK;
}

}  // namespace

HRESULT PrepareIndirectDraws(Device& device, const IndirectDraws& draws) {
    constexpr SpaceNeed kNeed{.commands = kPipelineSwitchBytes + 2 * kBarrierBytes + SizeOf<MiBatchBufferStart>,
                              .dynamic = 3 * kRecordAlignment,
                              .kernels = sizeof kKernel + kRecordAlignment};
    // Prepare writes to the stream and takes from the heaps without asking, so the room has to be
    // there beforehand.
    if (const HRESULT hr = EnsureSpace(device, kNeed); Failed(hr)) return hr;
    const HRESULT hr = Prepare(device, draws);
    if (Failed(hr)) ReportError(device, hr, ErrorSite::SecondLevelBatch);
    return hr;
}

// Needs a PrepareIndirectDraws that has succeeded: it creates the helper and sets the area to jump
// to.
void RunIndirectDraws(Device& device) {
    CommandBuffer& commands = device.commands;
    IndirectDrawHelper& helper = *commands.indirectDraws;
    ReferenceAllocation(device, helper.primitiveMemory, false);
    commands.stream.Write(MiBatchBufferStart{AddressOf(helper.primitiveMemory, helper.preparedAt)});
    commands.submitData.content |= device.modes.contentOfDraws;
    // After these draws earlier barriers no longer count as done, but a dispatch that could join
    // before still can.
    commands.doneBarriers &= MayJoinDispatch;
}

void EndIndirectDraws(Device& device) {
    IndirectDrawHelper* const helper = device.commands.indirectDraws.get();
    // Clearing isOpen in the same step makes a second call do nothing, so the batch gets one end.
    if (helper && std::exchange(helper->isOpen, false)) helper->dispatches.Write(MiBatchBufferEnd{});
}

}  // namespace CORE
