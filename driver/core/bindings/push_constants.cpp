/*
 * Fills the registers that a stage's program finds its constants in. A PushConstants command names
 * up to three buffers here: what the CPU copies, what the GPU gathers, and the rows that describe
 * unordered-access views. EmitPushConstants has a short way for programs that want copied vectors
 * alone, and EmitAllKinds does the rest. If the GPU has yet to write a source, EmitLateConstants
 * also queues GPU copies to the place that the CPU fills. All take space without asking, so
 * PushConstantNeed has to cover them.
 */
#include "driver/core/bindings/push_constants.h"

#include "driver/common/round_up.h"
#include "driver/core/bindings/bindings.h"
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/hardware/commands/constants.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/hardware/records/uav_parameters.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/resources/resource.h"

#include <algorithm>
#include <bit>
#include <cstring>

namespace CORE {
namespace {

constexpr uint32_t kGatherAlignment = 64;

// Rounds up to whole registers of 8 dwords: 48 bytes take 2.
constexpr uint32_t RegistersFor(size_t bytes) {
    return static_cast<uint32_t>((bytes + kConstantRegisterBytes - 1) / kConstantRegisterBytes);
}
uint32_t VectorRegisters(const PushedConstants& pushed) {
    return RegistersFor(pushed.VectorBytes());
}
// The sample count fills a register by itself, so the flag adds 1.
uint32_t OwnRegisters(const PushedConstants& pushed) {
    return pushed.hasSampleCount + RegistersFor(pushed.own.size_bytes());
}
// Rows lie close together, and just the end of the table is rounded up to a register.
uint32_t TableBytes(const PushedConstants& pushed) {
    if (pushed.describedUavs == 0) return 0;
    constexpr uint32_t kRow = SizeOf<UavParameters>;
    return RegistersFor(std::popcount(pushed.describedUavs) * kRow) * kConstantRegisterBytes;
}

// --- copied by the CPU -----------------------------------------------------------------------------------------------

// Whole vectors.
[[gnu::always_inline]] inline void CopyVectors(std::byte* to, const std::byte* from, uint32_t bytes) {
    // The size has to be a multiple of kVectorBytes. Otherwise the second loop would step past 0,
    // wrap and run on.
    for (; bytes >= kLineBytes; bytes -= kLineBytes, to += kLineBytes, from += kLineBytes)
        CopyLine(to, reinterpret_cast<const uint32_t*>(from));
    for (; bytes != 0; bytes -= kVectorBytes, to += kVectorBytes, from += kVectorBytes) Copy16Bytes(to, from);
}

// A piece of 64 bytes at offset 96 of 128 bound bytes has 32 there. The comparison comes first
// because the difference would wrap for a piece that starts behind the end.
uint32_t BytesThere(const ConstantPiece& piece, const BoundConstants& bound) {
    return piece.offset < bound.size ? std::min(piece.size, bound.size - piece.offset) : 0;
}

// What is not bound, or lies behind the end, is 0.
[[gnu::noinline]] void CopyWhatIsThere(Device& device, std::byte* to, const ConstantPiece& piece,
                                       const BoundConstants& bound) {
    CpuMapping mapping;
    Resource* const buffer = ResourceFrom(bound.hBuffer);
    uint32_t there = buffer ? BytesThere(piece, bound) : 0;
    // IgnoreSync means that this doesn't wait for the GPU. Contents that are still to be written
    // must have been waited for in PrepareConstants, or come through late copies.
    const HRESULT hr =
        there ? mapping.Lock(device, LockFlags::Read | LockFlags::IgnoreSync, buffer->main) : HRESULT{S_OK};
    // A failed lock counts as nothing there, so the whole piece becomes 0 and the registers never
    // hold leftovers of the heap.
    if (Failed(hr)) there = 0;
    if (there != 0) CopyVectors(to, mapping.Bytes() + buffer->currentOffset + bound.offset + piece.offset, there);
    std::memset(to + there, 0, piece.size - there);
    if (Failed(hr)) ReportError(device, hr, ErrorSite::Memory);
}

[[gnu::always_inline]] inline void CopyPieces(Device& device, const StageBindings& bindings, std::byte* to) {
    // The pieces lie one behind the other in the registers, in the order of this list.
    for (const ConstantPiece& piece : bindings.pushed.pieces->pieces) {
        const BoundConstants& bound = bindings.constants[piece.slot];
        const Resource* const buffer = ResourceFrom(bound.hBuffer);
        // The short way needs memory that the CPU can already reach and a piece that lies wholly
        // within what is bound.
        if (buffer && buffer->main.cpuAddress && piece.offset + piece.size <= bound.size) [[likely]]
            CopyVectors(to, buffer->main.cpuAddress + buffer->currentOffset + bound.offset + piece.offset, piece.size);
        else
            CopyWhatIsThere(device, to, piece, bound);
        // Advances by the full size even if part of the piece was missing, since the program
        // expects the next one at its fixed place.
        to += piece.size;
    }
}

// --- gathered by the GPU ---------------------------------------------------------------------------------------------

// The streamer may have read ahead what this batch writes.
void RestartStreamer(Device& device, const StageBindings& bindings, uint32_t slots) {
    if constexpr (kFamily != Family::Kin9) return;
    bool isWritten = false;
    for (; slots != 0; slots &= slots - 1) {
        const Resource* const buffer = ResourceFrom(bindings.constants[std::countr_zero(slots)].hBuffer);
        // Equal fences mean that the buffer was written in the batch that is being recorded.
        isWritten |= buffer && buffer->main.lastWriteFence == device.commands.batchFence;
    }
    if (!isWritten) return;
    // The stall lets those writes finish before the streamer is turned off and on again.
    EmitBarrier(device, Barrier::CsStall);
    device.commands.stream.Write(MiRsControl{false}, MiRsControl{true});
}

PushConstants::Buffer Gather(Device& device, Stage stage, const StageBindings& bindings) {
    CommandBuffer& commands = device.commands;
    const std::span<const PushedVector> vectors = bindings.pushed.vectors;
    if (vectors.empty()) {
        // The stage still gets its command, which says that there is nothing to gather.
        commands.stream.Write(GatherConstants{stage});
        return {};
    }
    const uint32_t slots = bindings.pushed.VectorSlots();
    const uint32_t registers = VectorRegisters(bindings.pushed);
    // This offset is within the gather pool and not the dynamic heap, and the same one goes to
    // both the gather and the PushConstants command.
    const uint32_t place = commands.gatherPool.Take(registers * kConstantRegisterBytes, kGatherAlignment).offset;
    RestartStreamer(device, bindings, slots);
    commands.stream.Write(GatherConstants{stage, static_cast<uint32_t>(vectors.size()), slots, place});
    // Entries go in pairs. Three vectors make two writes, the second filled up with a default
    // vector.
    for (size_t i = 0; i < vectors.size(); i += 2) {
        const PushedVector second = i + 1 < vectors.size() ? vectors[i + 1] : PushedVector{};
        commands.stream.Write(GatherEntries{std::bit_cast<uint16_t>(vectors[i]), std::bit_cast<uint16_t>(second)});
    }
    return {place, registers};
}

// --- one stage -------------------------------------------------------------------------------------------------------

// All that the CPU copies lies in one piece.
PushConstants::Buffer CopyConstants(Device& device, const StageBindings& bindings, bool withVectors) {
    // The layout is the sample count, then the program's own constants, then the vectors.
    // EmitLateConstants computes the place of the vectors from this order, so the two must change
    // together.
    const PushedConstants& pushed = bindings.pushed;
    const uint32_t registers = OwnRegisters(pushed) + (withVectors ? VectorRegisters(pushed) : 0);
    if (registers == 0) return {};
    const HeapSpace space =
        device.commands.dynamicHeap.Take(registers * kConstantRegisterBytes, kConstantRegisterBytes);
    auto* next = reinterpret_cast<uint32_t*>(space.cpu);
    // The count is the first dword and the other seven are 0.
    const std::array<uint32_t, 8> samples{device.bindings.outputs.samples};
    if (pushed.hasSampleCount) StoreDwords(std::exchange(next, next + samples.size()), samples);
    CopyDwords(next, pushed.own.data(), pushed.own.size());
    // Moves on by whole registers, not by what was copied: 5 own dwords advance by 8.
    next += RegistersFor(pushed.own.size_bytes()) * kConstantRegisterBytes / sizeof *next;
    if (withVectors && pushed.pieces) CopyPieces(device, bindings, reinterpret_cast<std::byte*>(next));
    return {space.offset, registers};
}

PushConstants::Buffer DescribeUavs(Device& device, const PushedConstants& pushed) {
    const uint32_t bytes = TableBytes(pushed);
    if (bytes == 0) return {};
    const HeapSpace space = device.commands.dynamicHeap.Take(bytes, kConstantRegisterBytes);
    auto* next = reinterpret_cast<uint32_t*>(space.cpu);
    // Rows follow the slots upwards without gaps: bits 0 and 3 give slot 0 as the first row and
    // slot 3 as the second.
    for (uint64_t left = pushed.describedUavs; left != 0; left &= left - 1) {
        const auto row = device.bindings.uavParameters[std::countr_zero(left)].Dwords();
        StoreDwords(std::exchange(next, next + row.size()), row);
    }
    return {space.offset, bytes / kConstantRegisterBytes};
}

// Some pixel programs hang without any constants.
PushConstants::Buffer OneEmptyRegister(Device& device) {
    const HeapSpace space = device.commands.dynamicHeap.Take(kConstantRegisterBytes, kConstantRegisterBytes);
    StoreDwords(reinterpret_cast<uint32_t*>(space.cpu), std::array<uint32_t, 8>{});
    return {space.offset, 1};
}

// The three buffers have fixed places in the command. Vectors go to the first or the second,
// depending on whether the device gathers, and never to both.
[[gnu::noinline]] void EmitAllKinds(Device& device, Stage stage) {
    const StageBindings& bindings = device.bindings.At(stage);
    const bool isGathered = device.traits.GathersConstants();
    PushConstants constants{.stage = stage, .memoryControl = MemoryControl(device, MemoryUsage::PushConstants)};
    constants.buffers[0] = CopyConstants(device, bindings, !isGathered);
    if (isGathered) constants.buffers[1] = Gather(device, stage, bindings);
    constants.buffers[2] = DescribeUavs(device, bindings.pushed);
    // The rows of views don't count here: a program that needs constants gets the empty register
    // even if it has such rows.
    const bool isEmpty = constants.buffers[0].registers + constants.buffers[1].registers == 0;
    if (isEmpty && bindings.pushed.needsAny) constants.buffers[0] = OneEmptyRegister(device);
    device.commands.stream.Write(constants);
}

// --- copied by the GPU -----------------------------------------------------------------------------------------------

constexpr uint32_t kMostLateDwords = 32;
constexpr std::array<uint32_t, 512> kLateRoom{};  // commands that do nothing, until copies take their place
// The most copies of one stage must fit into a fresh room, as CopyLateVectors makes one room at
// most and then writes them all.
static_assert(kMostLateDwords * SizeOf<MiCopyMemMem> <= sizeof kLateRoom);
static_assert(sizeof kLateRoom + 3 * kBarrierBytes <= kLateConstantBytes);

void MakeLateRoom(Device& device) {
    CommandBuffer& commands = device.commands;
    LateCopies& copies = commands.lateCopies;
    // The first room of all doesn't count, since none was full before it.
    copies.timesFull += copies.stream.base != nullptr;
    // The copies' stream points at the very commands written next. Copies overwrite them later,
    // and so run at this place, ahead of the draws that are recorded behind it.
    copies.stream = {commands.stream.next, sizeof kLateRoom, 0};
    commands.stream.WriteReady(kLateRoom);
    // Has to stand behind the room, so that the caches are dropped after the copies have run. It
    // is written before any copy is known.
    ForceBarrier(device, Barrier::ReadCacheInvalidate);
}

// The vectors will lie from `to` on.
void CopyLateVectors(Device& device, const StageBindings& bindings, GpuAddress to) {
    const bool isGlobal = IsGlobalAddress(device, MemoryUsage::MemoryCopy);
    // The array isn't checked for its end. A stage may come here only if its pending bytes stay
    // within kMostLateDwords dwords.
    std::array<MiCopyMemMem, kMostLateDwords> copies;
    uint32_t count = 0;
    for (const ConstantPiece& piece : bindings.pushed.pieces->pieces) {
        const BoundConstants& bound = bindings.constants[piece.slot];
        Resource* const buffer = ResourceFrom(bound.hBuffer);
        // Other pieces have their contents already, and the copy of the CPU suffices for them.
        if (buffer && IsPending(device, buffer->main.lastWriteFence)) {
            ReferenceAllocation(device, buffer->main, false);
            FlushWrites(device, buffer->main);
            const GpuAddress from = AddressOf(buffer->main, buffer->currentOffset + bound.offset + piece.offset);
            // One command copies one dword, so a piece of 48 bytes takes 12. What lies behind the
            // bound size is left to the zeros of the CPU.
            for (uint32_t byte = 0; byte < BytesThere(piece, bound); byte += sizeof(uint32_t))
                copies[count++] = {to + byte, from + byte, isGlobal};
        }
        to += piece.size;
    }
    CommandStream& stream = device.commands.lateCopies.stream;
    // The old room is given up even if it has some space left, which keeps the copies of a stage
    // together.
    if (stream.Room() < count * SizeOf<MiCopyMemMem>) MakeLateRoom(device);
    for (const MiCopyMemMem& copy : std::span(copies).first(count)) stream.Write(copy);
}

}  // namespace

// To wait once is cheaper than very many copies.
uint32_t MostLateBytes(const Device& device) {
    // The answer is 128 bytes until rooms have been full 16 times, then 0, so that nothing pending
    // is little enough.
    constexpr uint32_t kOftenFull = 16;
    return device.commands.lateCopies.timesFull < kOftenFull ? kMostLateDwords * sizeof(uint32_t) : 0;
}

// The CPU copies old contents to the same place before the GPU runs.
void EmitLateConstants(Device& device, Stage stage) {
    const StageBindings& bindings = device.bindings.At(stage);
    const StateHeap& heap = device.commands.dynamicHeap;
    // Foretells where CopyConstants will take its space. With 100 bytes used that is 128, and one
    // own register puts the vectors at 160. Nothing may take from the dynamic heap between here
    // and EmitAllKinds, or the copies would hit something else.
    const uint32_t begin = RoundUp(heap.used, kConstantRegisterBytes);
    CopyLateVectors(device, bindings, heap.Address(begin + OwnRegisters(bindings.pushed) * kConstantRegisterBytes));
    EmitAllKinds(device, stage);
}

// Most programs want nothing but vectors.
template <Stage stage>
void EmitPushConstants(Device& device) {
    const StageBindings& bindings = device.bindings.At(stage);
    const uint32_t registers = VectorRegisters(bindings.pushed);
    if (!bindings.pushed.areOnlyCopied) return EmitAllKinds(device, stage);
    CommandBuffer& commands = device.commands;
    // A stage without constants gets the command with no buffers, in place of what it had.
    if (registers == 0)
        return commands.stream.Write(PushConstants{stage, MemoryControl(device, MemoryUsage::PushConstants)});
    const HeapSpace space = commands.dynamicHeap.Take(registers * kConstantRegisterBytes, kConstantRegisterBytes);
    CopyPieces(device, bindings, space.cpu);
    commands.stream.Write(PushConstants{
        stage, MemoryControl(device, MemoryUsage::PushConstants), {PushConstants::Buffer{space.offset, registers}}});
}

// The template is defined in this source file, so the graphics stages that draws use are
// instantiated here for callers elsewhere.
template void EmitPushConstants<Stage::Pixel>(Device&);
template void EmitPushConstants<Stage::Vertex>(Device&);
template void EmitPushConstants<Stage::Geometry>(Device&);
template void EmitPushConstants<Stage::Hull>(Device&);
template void EmitPushConstants<Stage::Domain>(Device&);

SpaceNeed PushConstantNeed(const Device& device, Stage stage) {
    constexpr uint32_t kFixedCommands =
        SizeOf<PushConstants, GatherConstants, GatherEntries, MiRsControl, MiRsControl> + kBarrierBytes;
    const PushedConstants& pushed = device.bindings.At(stage).pushed;
    // The extra registers leave room for the alignment of what is taken and for OneEmptyRegister.
    const uint32_t own = (OwnRegisters(pushed) + 4) * kConstantRegisterBytes + TableBytes(pushed);
    const uint32_t vectors = VectorRegisters(pushed) * kConstantRegisterBytes + kGatherAlignment;
    // A vector takes 2 bytes of commands. The one GatherEntries among the fixed commands covers
    // the filler of an odd count.
    return {.commands = kFixedCommands + static_cast<uint32_t>(pushed.vectors.size_bytes()),
            .dynamic = own + vectors,
            .gathered = device.traits.GathersConstants() ? vectors : 0};
}

}  // namespace CORE
