// The runtime's dispatches. They are recorded, with the state that each needs, and run in a row as soon as anything
// else needs the command buffer.
#include "driver/core/bindings/bindings.h"
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/compute_call.h"
#include "driver/core/cmdbuf/submission_log.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/draw/argument_records.h"
#include "driver/core/draw/dispatch_fusion.h"
#include "driver/core/draw/multi_draws.h"
#include "driver/core/draw/validation.h"
#include "driver/core/extensions/draw_requests.h"
#include "driver/core/hardware/commands/compute.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/shaders/shader_object.h"
#include "driver/core/shaders/stages/bound_compute.h"
#include "driver/core/shaders/stages/compute_binding.h"
#include "driver/core/stage_traits.h"
#include "kernel_driver/adapter_fields.h"
#include "kernel_driver/render_units.h"

namespace CORE {
namespace {

constexpr uint32_t kRecordAlignment = 64;
// Covers GuardEmptyGroups, RestorePredicate and the loads of the arguments, which together make
// one store and seven loads besides the immediates and predicates. A command added there needs its
// room here.
constexpr uint32_t kPredicateBytes =
    2 * SizeOf<MiStoreRegisterMem> + 8 * SizeOf<MiLoadRegisterMem> + 4 * SizeOf<MiLoadRegisterImm, MiPredicate>;
// Reserved in one piece before the first command, as a flush between the state and the walker
// would leave the walker in a batch without its state.
constexpr uint32_t kDispatchBytes =
    kPipelineSwitchBytes + 7 * kBarrierBytes + kPredicateBytes + 4 * SizeOf<MiLoadRegisterImm> +
    SizeOf<MediaVfeState, MediaInterfaceDescriptorLoad, GpgpuWalker, MediaStateFlush, MiArbCheck> + kProfiledCallBytes;

// --- what the walker needs -------------------------------------------------------------------------------------------

const CompiledComputeProgram& ProgramOf(const Device& device) {
    return device.compute.program->As<CompiledComputeProgram>();
}

SpaceNeed NeedOf(const Device& device) {
    // The three extra records hold the descriptor and the gaps of alignment. The descriptor takes
    // 32 bytes, and aligning it and the constants to 64 costs up to 63 each: 158 bytes at most, of
    // 192.
    SpaceNeed need{.commands = kDispatchBytes,
                   .dynamic = static_cast<uint32_t>(ProgramOf(device).threadData.size()) + 3 * kRecordAlignment};
    need += device.bindings.At(Stage::Compute).table.Need(device, Stage::Compute);
    return need;
}

// Works on a copy, because the two tables' places change from batch to batch while the program's
// own descriptor is used again.
uint32_t PutDescriptor(Device& device, std::array<uint32_t, 8> descriptor) {
    constexpr uint32_t kSamplersAt = 3, kBindingTableAt = 4;
    descriptor[kSamplersAt] = device.compute.samplerTable;
    descriptor[kBindingTableAt] = TablePointer(device.compute.bindingTable);
    const HeapSpace space = device.commands.dynamicHeap.Take(sizeof descriptor, kRecordAlignment);
    StoreDwords(reinterpret_cast<uint32_t*>(space.cpu), descriptor);
    return space.offset;
}

// The thread set-up waits for all threads before, so that each dispatch sees what the ones before have written.
void WriteState(Device& device, const std::array<uint32_t, 8>& descriptor) {
    CommandBuffer& commands = device.commands;
    BoundCompute& compute = device.compute;
    PlacedProgram& program = *compute.program;
    ReferenceAllocation(device, *program.memory, false);
    if (program.compiled->scratchPerThread) ReferenceAllocation(device, compute.shader->scratch, true);

    // The table is written before the descriptor, which carries its address. An unchanged one is
    // not written again, and compute.bindingTable still names it.
    if (device.marks.bindingTableDirty & MaskOf(Stage::Compute)) {
        compute.bindingTable = device.bindings.At(Stage::Compute).table.WriteForCompute(device);
        device.marks.bindingTableDirty &= ~MaskOf(Stage::Compute);
    }
    EmitBarrier(device, Barrier::CsStall);
    commands.stream.WriteReady(compute.commands.threads);
    commands.stream.Write(MediaInterfaceDescriptorLoad{.offset = PutDescriptor(device, descriptor)});
    // Only now does this batch hold all that a walker relies on.
    commands.computeStateLost = false;
}

// Once a batch for each program that is bound.
uint32_t PutConstants(Device& device, std::span<const std::byte> data) {
    BoundCompute& compute = device.compute;
    // The batch's fence tells whether the copy is still in the current heap; a new batch has
    // another fence and gets a new copy. Without data the old offset is returned, which does no
    // harm as the walker's constantsSize is then 0.
    if (data.empty() || compute.constantsBatch == device.commands.batchFence) return compute.constants;
    const HeapSpace space = device.commands.dynamicHeap.Take(static_cast<uint32_t>(data.size()), kRecordAlignment);
    std::memcpy(space.cpu, data.data(), data.size());
    compute.constantsBatch = device.commands.batchFence;
    return compute.constants = space.offset;
}

// Other than those, they serve once.
uint32_t PutFusedConstants(Device& device, const FusedProgram& program) {
    const std::span<const std::byte> data = program.compiled.threadData;
    const HeapSpace space = device.commands.dynamicHeap.Take(static_cast<uint32_t>(data.size()), kRecordAlignment);
    // The fused dispatch's data takes the place of the first bytes, and what follows them in the
    // program's thread data is kept. So the thread data must be longer than FusedThreadData.
    std::memcpy(space.cpu, &program.data, sizeof program.data);
    std::memcpy(space.cpu + sizeof program.data, &data[sizeof program.data], data.size() - sizeof program.data);
    return space.offset;
}

// The GPU keeps the tables of draws itself on some adapters, so that a window may be larger than a descriptor reaches.
// Then the table goes into a new one, with all that it names.
bool ReachesTable(Device& device, const SpaceNeed& need) {
    // Only a table that is still to be written matters. The check counts what this dispatch will
    // add, so that the table's end is within reach too, not just its start.
    const bool isNew = device.marks.bindingTableDirty & MaskOf(Stage::Compute);
    if (!isNew || device.commands.surfaceHeap.used + need.surfaces <= kTableReach) [[likely]]
        return true;
    if (Succeeded(RenewSurfaceHeap(device))) device.recorder->RestartGroup();
    return false;
}

// Says whether the walker may be written. A recorded dispatch runs again when making room has lost its state.
bool PrepareDispatch(Device& device, const CompiledComputeProgram& program, const std::array<uint32_t, 8>& descriptor) {
    if (program.width > static_cast<uint32_t>(Simd::k32)) {
        WriteSwTagEvent(device, DriverEvent::InvalidSimdSize);
        return false;
    }
    // The order matters: room first, because making it may begin another batch, then the pipeline,
    // because the media commands of WriteState belong to the compute one, and the state last.
    const SpaceNeed need = NeedOf(device);
    if (!ReachesTable(device, need) || !BeginComputeCall(device, need)) return false;
    device.commands.computeSharedMemory = program.sharedBytes != 0 || program.usesBarrier;
    SwitchPipeline(device);
    WriteState(device, descriptor);
    return true;
}
bool PrepareDispatch(Device& device, bool areGroupsCountedByGpu) {
    const BoundCompute& compute = device.compute;
    // Both fittings may leave another program bound. As compute is a reference, the last line sees
    // the program and descriptor that they leave, or a null program that stops the dispatch.
    if (compute.canVary && !FitComputeProgram(device)) return false;
    if (compute.program && compute.shader->unscaled && !FitToGroups(device, areGroupsCountedByGpu)) return false;
    return compute.program && PrepareDispatch(device, ProgramOf(device), compute.commands.descriptor);
}

// Some adapters want registers to be set for the time of a walker.
struct WalkerRegister {
    AdapterBit flag;
    Register target;
    uint32_t during, afterwards;
    bool onlyWide;  // for threads of 32 lanes, which have to be waited for
};
constexpr WalkerRegister kWalkerRegisters[] = {
    {adapter_info::kResetsForWideDispatches, Register::MediaReset, 0, kMediaReset, true},
    {adapter_info::kControlsDispatches, Register::DispatchControl, ~0u, 0, false},
};

// Called once before and once after a walker, with the member that holds the value for that
// moment. Both calls need the same width, or a register set for wide threads would not be put
// back.
void SetWalkerRegisters(Device& device, uint32_t width, uint32_t WalkerRegister::* value) {
    for (const WalkerRegister& one : kWalkerRegisters) {
        if (!device.info.Has(one.flag) || (one.onlyWide && Simd{static_cast<uint8_t>(width)} != Simd::k32)) continue;
        if (kFamily == Family::Kin11 && one.target == Register::DispatchControl) continue;
        // Before the walker this waits for earlier threads, and after it for the walker's own, so
        // the register never changes under running ones.
        if (one.onlyWide) EmitBarrier(device, Barrier::CsStall);
        device.commands.stream.Write(MiLoadRegisterImm{one.target, one.*value});
    }
}

// Between dispatches, once their threads are done.
void AllowInterruption(Device& device) {
    if (kFamily != Family::Kin9 || !device.info.Has(adapter_info::kPreemptAfterCompute)) return;
    EmitBarrier(device, Barrier::CsStall);
    // The arbitration check comes last, as it is where the command streamer may turn to other
    // work.
    device.commands.stream.Write(MediaStateFlush{}, MiArbCheck{});
}

// The common end of all dispatches. The caller gives the groups, the predication and the
// constants' place, and the program fills in the rest. PrepareDispatch must have said yes just
// before.
void WriteWalker(Device& device, const CompiledComputeProgram& program, GpgpuWalker walker) {
    walker.simd = Simd{static_cast<uint8_t>(program.width)};
    walker.lanesPerGroup = program.lanesInGroup;
    walker.constantsSize = static_cast<uint32_t>(program.threadData.size());
    SetWalkerRegisters(device, program.width, &WalkerRegister::during);
    {
        // The braces end the profiled call right behind the walker, so that the stalls and
        // register writes that follow don't count towards it.
        const ProfiledCall call(device, Stage::Compute);
        device.commands.stream.Write(walker);
    }
    // Earlier barriers say nothing about the threads that have just been started, so later work
    // must wait anew.
    ForgetBarriers(device);
    SetWalkerRegisters(device, program.width, &WalkerRegister::afterwards);
    AllowInterruption(device);
    device.marks.LoseConstants();
}

// --- recorded bodies -------------------------------------------------------------------------------------------------

void RunDispatch(Device& device, uint32_t x, uint32_t y, uint32_t z) {
    if (!PrepareDispatch(device, false)) return;
    const CompiledComputeProgram& program = ProgramOf(device);
    // Looked at after PrepareDispatch, which may have chosen the program. Scaling comes before the
    // swap because the factors belong to the application's axes: 4 x 6 groups with factors 2 and 1
    // become 8 x 6, and swapped 6 x 8.
    if (ScalesGroups(*device.compute.program)) {
        x *= program.groupScaleX;
        y *= program.groupScaleY;
    }
    if (program.swapsGroups) std::swap(x, y);
    WriteWalker(device, program,
                {.groups = {x, y, z},
                 .predicated = device.predicationEnabled,
                 .constantsOffset = PutConstants(device, program.threadData)});
}

// The first of them runs for all, unless that has failed, or another program was chosen meanwhile.
void RunFusable(Device& device, FusedDispatches* fused, bool isFirst, uint32_t x, uint32_t y) {
    if (fused->isWritten) return;
    // The depth of 1 given to RunDispatch loses nothing, since only dispatches of that depth are
    // ever fused. The count is read at replay, when all that could join have done so.
    if (!isFirst || !RunAsOne(device, *fused) || !device.compute.program ||
        ProgramOf(device).fusing == CompiledComputeProgram::Fusing::No)
        return RunDispatch(device, x, y, 1);

    const FusedProgram one = FuseProgram(device, *fused);
    if (!PrepareDispatch(device, one.compiled, one.descriptor)) return;
    WriteWalker(device, one.compiled,
                {.groups = one.groups,
                 .predicated = device.predicationEnabled,
                 .constantsOffset = PutFusedConstants(device, one)});
    // Set only once the walker is written. If preparing fails it stays false, and each of the
    // later dispatches runs by itself.
    fused->isWritten = true;
}

constexpr std::array kGroupCounts = {Register::DispatchX, Register::DispatchY, Register::DispatchZ};

// The predicate holds while no count is 0, and the application's own holds too. What that was comes back afterwards.
void GuardEmptyGroups(Device& device, const BufferRest& counts) {
    CommandStream& stream = device.commands.stream;
    const GpuAllocation& saved = device.commands.markers;
    // Saved first, because every step below changes the result.
    stream.Write(MiStoreRegisterMem{Register::PredicateResult, AddressOf(saved, PredicateMarker),
                                    IsGlobalAddress(device, MemoryUsage::RegisterStore)});
    // Source 1 stays 0 throughout. The loads below fill only the lower 32 bits of source 0, so a
    // stale upper half would make a count of 0 look like another number.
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
    // Each step ORs in whether a count equals 0, and the last one inverts the sum. Counts of 4, 0,
    // 2 without predication give 0, then 1, then 1 inverted to 0: the walker is skipped. With 4,
    // 1, 2 it stays 0 until it is inverted to 1, and the walker runs.
    for (uint32_t i = 0; i < kGroupCounts.size(); ++i) {
        const bool isLast = i + 1 == kGroupCounts.size();
        stream.Write(MiLoadRegisterMem{Register::PredicateSource0, AddressOf(*counts.memory, counts.offset) + 4 * i,
                                       IsGlobalAddress(device, MemoryUsage::RegisterLoad)},
                     MiPredicate{isLast ? PredicateLoad::TakeInverted : PredicateLoad::Take, PredicateCombine::Or,
                                 PredicateCompare::SourcesEqual});
    }
}

// Belongs behind the walker and in the same batch as GuardEmptyGroups. Without it, later
// predicated commands would follow this dispatch's counts and not the application's condition.
void RestorePredicate(Device& device) {
    device.commands.stream.Write(MiLoadRegisterMem{Register::PredicateResult,
                                                   AddressOf(device.commands.markers, PredicateMarker),
                                                   IsGlobalAddress(device, MemoryUsage::RegisterLoad)});
}

void RunIndirectDispatch(Device& device, D3D10DDI_HRESOURCE hArguments, uint32_t offset) {
    // A record of three dwords that isn't wholly in the buffer dispatches nothing, and is found
    // out before any state is written.
    if (!RestOf(device, hArguments, offset).Has(sizeof(uint32_t) * kGroupCounts.size())) return;
    if (!PrepareDispatch(device, true)) return;
    const CompiledComputeProgram& program = ProgramOf(device);
    if (ScalesGroups(*device.compute.program))  // nobody can scale what the GPU reads
        return WriteSwTagEvent(device, DriverEvent::MissingWidthVariant);

    const BufferRest counts = RestOf(device, hArguments, offset);
    std::array registers = kGroupCounts;
    // The registers are swapped and not the record: its first dword then goes to DispatchY.
    // GuardEmptyGroups may still read the record in order, as it only asks whether any count is 0.
    if (program.swapsGroups) std::swap(registers[0], registers[1]);
    const bool isGuarded = device.info.Has(adapter_info::kDispatchesEmptyGroups);
    LoadArguments(device, counts, registers);
    if (isGuarded) GuardEmptyGroups(device, counts);
    // With the guard the walker is predicated even if the application set no predicate, since the
    // counts are part of the result then.
    WriteWalker(device, program,
                {.groupsFromRegisters = true,
                 .predicated = isGuarded || device.predicationEnabled,
                 .constantsOffset = PutConstants(device, program.threadData)});
    if (isGuarded) RestorePredicate(device);
}

// --- recording -------------------------------------------------------------------------------------------------------

// The calls that bring the state are the first that are recorded, and come again for what has changed since.
void RecordState(Device& device) {
    // A recording that begins can't count on state from earlier ones, so all five groups are sent.
    // Within one, only groups marked dirty are. RecordDispatch checks afterwards whether the
    // recording has really begun.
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

bool RecordWork(Device& device, const std::array<uint32_t, 3>& groups) {
    CallRecorder& recorder = *device.recorder;
    const auto [x, y, z] = groups;
    FusedDispatches* const fused = FindFusedDispatches(device, groups);
    if (!fused) return recorder.Record<RunDispatch>(CallKind::Work, x, y, z);
    // Taken before Join raises the count. The first dispatch also records BindForOthers ahead of
    // itself, which sees the final count at replay. If the work then finds no room, that call is
    // left with a count of 0 and does nothing.
    const bool isFirst = fused->count == 0;
    if (isFirst && !recorder.Record<BindForOthers>(CallKind::State, fused)) return false;
    if (!recorder.Record<RunFusable>(CallKind::Work, fused, isFirst, x, y)) return false;
    Join(recorder, *fused);
    return true;
}
// Never fused, as the CPU doesn't know the group counts.
bool RecordWork(Device& device, D3D10DDI_HRESOURCE hArguments, uint32_t offset) {
    return device.recorder->Record<RunIndirectDispatch>(CallKind::Work, hArguments, offset);
}

// What is recorded may have to run before there is room for more, and anything that the runtime does meanwhile may ask
// for it too.
template <class... Arguments>
void RecordDispatch(Device& device, const Arguments&... arguments) {
    constexpr uint32_t kMostRounds = 8;
    if (device.draws.hasRequests) [[unlikely]]
        CarryOutDrawRequests(device);
    // A round that finds no room replays what is there, which empties the recorder. The next one
    // begins a new recording with the full state, so more than two rounds are needed only if
    // something gets in between.
    for (uint32_t round = 0; round < kMostRounds; ++round) {
        RecordState(device);
        if (device.recorder->IsRecording() && RecordWork(device, arguments...)) {
            // Opens the group of the next dispatch at once. If there is no room for one, all that
            // is recorded runs now, this dispatch included.
            if (device.recorder->BeginGroup()) return;
            device.recorder->Replay(device);
            return LookAfterBatch(device);
        }
        device.recorder->Replay(device);
    }
    ReportError(device, E_OUTOFMEMORY, ErrorSite::Replay);
}

}  // namespace

void DDI_CALL Dispatch(D3D10DDI_HDEVICE hDevice, UINT x, UINT y, UINT z) {
    // A count of 0 does no work, so not even the state is recorded. For indirect dispatches only
    // the GPU can tell.
    if (x != 0 && y != 0 && z != 0) RecordDispatch(DeviceFrom(hDevice), std::array<uint32_t, 3>{x, y, z});
}

void DDI_CALL DispatchIndirect(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hArgsBuffer, UINT byteOffset) {
    RecordDispatch(DeviceFrom(hDevice), hArgsBuffer, byteOffset);
}

}  // namespace CORE
