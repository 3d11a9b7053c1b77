// The runtime's dispatches. They are recorded, with the state that each needs, and run in a row as soon as anything
// else needs the command buffer.
#include "driver/core/bindings/bindings.h"
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/compute_call.h"
#include "driver/core/cmdbuf/submission_log.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/draw/multi_draws.h"
#include "driver/core/hardware/commands/compute.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/shaders/shader_object.h"
#include "driver/core/stage_traits.h"

namespace CORE {
namespace {

constexpr uint32_t kRecordAlignment = 64;
constexpr uint32_t kPredicateBytes =
    2 * SizeOf<MiStoreRegisterMem> + 8 * SizeOf<MiLoadRegisterMem> + 4 * SizeOf<MiLoadRegisterImm, MiPredicate>;
constexpr uint32_t kOwnBytes = kPipelineSwitchBytes + 4 * kBarrierBytes + kPredicateBytes +
                               SizeOf<MediaVfeState, MediaInterfaceDescriptorLoad, GpgpuWalker, MediaStateFlush>;

// --- what the walker needs -------------------------------------------------------------------------------------------

const CompiledComputeProgram& ProgramOf(const Device& device) {
    return device.compute.program->As<CompiledComputeProgram>();
}

SpaceNeed NeedOf(const Device& device) {
    SpaceNeed need{.commands = kOwnBytes,
                   .dynamic = static_cast<uint32_t>(ProgramOf(device).threadData.size()) + 3 * kRecordAlignment};
    need += device.bindings.At(Stage::Compute).table.Need(device, Stage::Compute);
    return need;
}

uint32_t PutDescriptor(Device& device) {
    constexpr uint32_t kSamplersAt = 3, kBindingTableAt = 4;
    auto descriptor = device.compute.commands.descriptor;
    descriptor[kSamplersAt] = device.compute.samplerTable;
    descriptor[kBindingTableAt] = device.compute.bindingTable;
    const HeapSpace space = device.commands.dynamicHeap.Take(sizeof descriptor, kRecordAlignment);
    StoreDwords(reinterpret_cast<uint32_t*>(space.cpu), descriptor);
    return space.offset;
}

// The thread set-up waits for all threads before, so that each dispatch sees what the ones before have written.
void WriteState(Device& device) {
    CommandBuffer& commands = device.commands;
    BoundCompute& compute = device.compute;
    PlacedProgram& program = *compute.program;
    ReferenceAllocation(device, *program.memory, false);
    if (program.compiled->scratchPerThread) ReferenceAllocation(device, compute.shader->scratch.memory, true);

    if (device.marks.bindingTableDirty & MaskOf(Stage::Compute)) {
        compute.bindingTable = device.bindings.At(Stage::Compute).table.WriteForCompute(device);
        device.marks.bindingTableDirty &= ~MaskOf(Stage::Compute);
    }
    EmitBarrier(device, Barrier::CsStall);
    commands.stream.WriteReady(compute.commands.threads);
    commands.stream.Write(MediaInterfaceDescriptorLoad{.offset = PutDescriptor(device)});
    commands.computeStateLost = false;
}

// Once a batch for each program that is bound.
uint32_t PutConstants(Device& device, std::span<const std::byte> data) {
    BoundCompute& compute = device.compute;
    if (data.empty() || compute.constantsBatch == device.commands.batchFence) return compute.constants;
    const HeapSpace space = device.commands.dynamicHeap.Take(static_cast<uint32_t>(data.size()), kRecordAlignment);
    std::memcpy(space.cpu, data.data(), data.size());
    compute.constantsBatch = device.commands.batchFence;
    return compute.constants = space.offset;
}

// Says whether the walker may be written. A recorded dispatch runs again when making room has lost its state.
bool PrepareDispatch(Device& device) {
    if (!device.compute.program) return false;
    const CompiledComputeProgram& program = ProgramOf(device);
    if (program.width > static_cast<uint32_t>(Simd::k32)) {
        WriteSwTagEvent(device, DriverEvent::InvalidSimdSize);
        return false;
    }
    if (!BeginComputeCall(device, NeedOf(device))) return false;
    device.commands.computeSharedMemory = program.sharedBytes != 0 || program.usesBarrier;
    SwitchPipeline(device);
    WriteState(device);
    return true;
}

void WriteWalker(Device& device, GpgpuWalker walker) {
    const CompiledComputeProgram& program = ProgramOf(device);
    walker.simd = Simd{static_cast<uint8_t>(program.width)};
    walker.lanesPerGroup = program.lanesInGroup;
    walker.constantsSize = static_cast<uint32_t>(program.threadData.size());
    walker.constantsOffset = PutConstants(device, program.threadData);
    device.commands.stream.Write(walker);
    ForgetBarriers(device);
    if (kFamily == Family::Kin9 && device.adapter.info.Has(adapter_info::kPreemptAfterCompute))
        device.commands.stream.Write(MediaStateFlush{});

    // The thread set-up took the place of the constants of drawing.
    device.marks.cbRangesDirty |= kAllGraphicsStages;
    device.marks.driverConstantsDirty |= kAllGraphicsStages;
}

// --- recorded bodies -------------------------------------------------------------------------------------------------

void RunDispatch(Device& device, uint32_t x, uint32_t y, uint32_t z) {
    if (!PrepareDispatch(device)) return;
    const CompiledComputeProgram& program = ProgramOf(device);
    if (program.groupScaleX && program.groupScaleY) {
        x *= program.groupScaleX;
        y *= program.groupScaleY;
    }
    if (program.swapsGroups) std::swap(x, y);
    WriteWalker(device, {.groups = {x, y, z}, .predicated = device.predicationEnabled});
}

constexpr std::array kGroupCounts = {Register::DispatchX, Register::DispatchY, Register::DispatchZ};

// The predicate holds while no count is 0, and the application's own holds too. What that was comes back afterwards.
void GuardEmptyGroups(Device& device, const BufferRest& counts) {
    CommandStream& stream = device.commands.stream;
    const GpuAllocation& saved = device.commands.markers;
    stream.Write(MiStoreRegisterMem{Register::PredicateResult, AddressOf(saved, PredicateMarker),
                                    IsGlobalAddress(device, MemoryUsage::RegisterStore)});
    const auto clear = [&](Register source) {
        stream.Write(MiLoadRegisterImm{source, 0}, MiLoadRegisterImm{UpperHalf(source), 0});
    };
    clear(Register::PredicateSource0);
    clear(Register::PredicateSource1);
    // Until the last step it says the opposite: that something keeps the dispatch off.
    if (device.predicationEnabled)
        stream.Write(MiPredicate{PredicateLoad::TakeInverted, PredicateCombine::And, PredicateCompare::SourcesEqual});
    else
        stream.Write(MiLoadRegisterImm{Register::PredicateResult, 0});
    for (uint32_t i = 0; i < kGroupCounts.size(); ++i) {
        const bool isLast = i + 1 == kGroupCounts.size();
        stream.Write(MiLoadRegisterMem{Register::PredicateSource0, AddressOf(*counts.memory, counts.offset) + 4 * i,
                                       IsGlobalAddress(device, MemoryUsage::RegisterLoad)},
                     MiPredicate{isLast ? PredicateLoad::TakeInverted : PredicateLoad::Take, PredicateCombine::Or,
                                 PredicateCompare::SourcesEqual});
    }
}

void RestorePredicate(Device& device) {
    device.commands.stream.Write(MiLoadRegisterMem{Register::PredicateResult,
                                                   AddressOf(device.commands.markers, PredicateMarker),
                                                   IsGlobalAddress(device, MemoryUsage::RegisterLoad)});
}

void RunIndirectDispatch(Device& device, D3D10DDI_HRESOURCE hArguments, uint32_t offset) {
    if (!RestOf(device, hArguments, offset).Has(sizeof(uint32_t) * kGroupCounts.size())) return;
    if (!PrepareDispatch(device)) return;
    const CompiledComputeProgram& program = ProgramOf(device);
    if (program.groupScaleX && program.groupScaleY)  // nobody can scale what the GPU reads
        return WriteSwTagEvent(device, DriverEvent::MissingWidthVariant);

    const BufferRest counts = RestOf(device, hArguments, offset);
    std::array registers = kGroupCounts;
    if (program.swapsGroups) std::swap(registers[0], registers[1]);
    const bool isGuarded = device.adapter.info.Has(adapter_info::kDispatchesEmptyGroups);
    LoadArguments(device, counts, registers);
    if (isGuarded) GuardEmptyGroups(device, counts);
    WriteWalker(device, {.groupsFromRegisters = true, .predicated = isGuarded || device.predicationEnabled});
    if (isGuarded) RestorePredicate(device);
}

// --- recording -------------------------------------------------------------------------------------------------------

// The calls that bring the state are the first that are recorded, and come again for what has changed since.
void RecordState(Device& device) {
    const bool isNew = !device.recorder || !device.recorder->IsRecording();
    if (isNew) {
        if (!device.recorder) device.recorder = std::make_unique<CallRecorder>();
        device.recorder->BeginGroup();
    }
    const StageTraits& traits = TraitsOf(Stage::Compute);
    for (const StateGroup group : {traits.shader, traits.samplers, traits.constants, traits.resources, traits.uavs}) {
        if (!isNew && !(device.marks.stateDirty & MaskOf(group))) continue;
        ResendState(device, group);
        device.marks.stateDirty &= ~MaskOf(group);
    }
}

template <auto body, class... Arguments>
void RecordDispatch(Device& device, Arguments... arguments) {
    while (true) {
        RecordState(device);
        if (device.recorder->IsRecording() && device.recorder->Record<body>(CallKind::Work, arguments...)) break;
        device.recorder->Replay(device);
    }
    if (!device.recorder->BeginGroup()) device.recorder->Replay(device);
}

}  // namespace

void DDI_CALL Dispatch(D3D10DDI_HDEVICE hDevice, UINT x, UINT y, UINT z) {
    if (x != 0 && y != 0 && z != 0) RecordDispatch<RunDispatch>(DeviceFrom(hDevice), x, y, z);
}

void DDI_CALL DispatchIndirect(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hArgsBuffer, UINT byteOffset) {
    RecordDispatch<RunIndirectDispatch>(DeviceFrom(hDevice), hArgsBuffer, byteOffset);
}

}  // namespace CORE
