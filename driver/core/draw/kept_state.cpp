/*
 * Keeps the commands of state groups and the records that they point to, so that a lost group can
 * be copied back instead of being sent anew. Send lets the live function write into scratch
 * arrays, and Keep packs the result in the order of the groups. PutBack has to follow before the
 * state is in the batch: it places the records in the heap of that batch, through WriteRecords,
 * and then writes the groups that are due. The commands for inner stages and vertex space are
 * captured the same way, but hold no pointers to be moved.
 */
#include "driver/core/draw/kept_state.h"

#include "driver/common/round_up.h"
#include "driver/core/bindings/bindings.h"
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/hardware/commands/constants.h"
#include "driver/core/hardware/commands/raster.h"
#include "driver/core/hardware/commands/state_pointers.h"
#include "driver/core/hardware/commands/stream_output.h"
#include "driver/core/hardware/commands/vertex_input.h"
#include "driver/core/hardware/records/viewport.h"
#include "driver/core/shaders/stages/program_choice.h"
#include "driver/core/stage_traits.h"
#include "driver/core/state/element_layout.h"
#include "driver/core/state/pipeline_facts.h"
#include "driver/core/state/state_objects.h"
#include "kernel_driver/adapter_fields.h"

#include <bit>
#include <span>

namespace CORE {
namespace {

constexpr size_t kPointerDwords = 2;

// How many commands of a group point to records. They come first.
uint32_t PointersOf(StateGroup group) {
    // These counts have to match what the set functions write, pointers first. One too many and
    // Keep would add an offset to a dword that is none; one too few and a pointer would go on
    // naming the old place.
    constexpr StateMask kOne = MaskOf({StateGroup::Scissors, StateGroup::PsSamplers, StateGroup::VsSamplers,
                                       StateGroup::GsSamplers, StateGroup::DepthStencil});
    constexpr StateMask kTwo = MaskOf({StateGroup::Viewports, StateGroup::Blend});
    return (MaskOf(group) & kOne) ? 1 : (MaskOf(group) & kTwo) ? 2 : 0;
}

// Border colours are records that other records point to.
bool HasBorders(const Device& device, StateGroup group) {
    const auto traits = std::ranges::find(kStageTraits, group, &StageTraits::samplers);
    // For a group that is no stage's samplers the search reaches the end and the answer is false.
    // The position in kStageTraits also serves as index of the bound stages, so both need the same
    // order.
    return traits != kStageTraits.end() &&
           std::ranges::any_of(device.bindings.stages[traits - kStageTraits.begin()].samplers,
                               &SamplerSlot::usesBorder);
}

// Some adapters want other groups again after depth-stencil state.
bool CanKeep(const Device& device, StateGroup group) {
    // Only pointers within commands are adjusted when records move. One that lies inside a record,
    // as for border colours, would keep its old offset.
    return !HasBorders(device, group) &&
           !(group == StateGroup::DepthStencil && device.info.Has(adapter_info::kResendsDepthRange));
}

// What the groups write at the most, each in its set function.
constexpr uint32_t kMostCommandBytes =
    SizeOf<VertexElements> + kVertexRegisters * SizeOf<VertexElement, VfInstancing> +
    SizeOf<VfTopology, ClipState, SetupState, RasterState> + 3 * SizeOf<SamplerStatePointers> +
    SizeOf<ScissorPointer, SfClipViewportPointer, CcViewportPointer, ExtraState> +
    SizeOf<ColorCalcPointer, BlendPointer, PixelStageBlend, SampleMask> + SizeOf<ColorCalcPointer, DepthStencilTests>;

constexpr uint32_t Aligned(size_t bytes) {
    return RoundUp(static_cast<uint32_t>(bytes), kStateAlignment);
}
// Each record is rounded up by itself, because padding between them takes room too. The colour
// calc record counts twice, like its pointer command above.
constexpr uint32_t kMostRecordBytes =
    3 * Aligned(kSamplerSlots * sizeof(SamplerRecord::Ready)) + Aligned(kMostViewports * SizeOf<ScissorRecord>) +
    Aligned(kMostViewports * SizeOf<SfClipViewport>) + Aligned(kMostViewports * SizeOf<CcViewport>) +
    Aligned(sizeof(BlendRecord::Ready)) + 2 * Aligned(SizeOf<ColorCalcRecord>);

}  // namespace

// The function must not flush, so that all that might make it do so comes first.
template <class Function>
KeptState::Written KeptState::Capture(CommandBuffer& commands, Function write) {
    // Both start at offset 0, so that the pointers written count from the first captured record.
    // Keep relies on this when it adds the real place.
    CommandStream stream(written_.data(), sizeof written_, 0);
    StateHeap records{.cpu = writtenRecords_.data(), .size = sizeof writtenRecords_};
    std::swap(commands.stream, stream);
    std::swap(commands.dynamicHeap, records);
    write();
    // After the swap back, the locals hold what the function wrote, and their fill levels are the
    // sizes returned.
    std::swap(commands.stream, stream);
    std::swap(commands.dynamicHeap, records);
    return {stream.Offset() / sizeof(uint32_t), RoundUp(records.used, kStateAlignment)};
}

void KeptState::Send(Device& device, StateGroup group) {
    CommandBuffer& commands = device.commands;
    if (!CanKeep(device, group)) return device.live.Send(device, group);
    if (Failed(BeginGraphicsCall(device, {}))) return;
    if (!commands.MayReferToMore()) return device.live.Send(device, group);
    const Written written = Capture(commands, [&] { device.live.Send(device, group); });
    // A group still marked is taken as not sent: the capture is dropped and the earlier piece
    // stays.
    if (device.marks.stateDirty & MaskOf(group)) return;
    if (!CanKeep(device, group)) return device.live.Send(device, group);  // with what is bound only now
    Keep(group, written);
    // The commands went to the scratch array and not to the batch, so the group counts as kept and
    // lost at once, which is what makes PutBack write it.
    device.live.sent.kept |= MaskOf(group);
    device.live.sent.lost |= MaskOf(group);
    device.marks.stateDirty |= MaskOf(kKeptGroup);
}

// Takes the place of what was kept before. What lies behind moves, so that there is never a gap.
void KeptState::Keep(StateGroup group, const Written& written) {
    static_assert(kMostCommandBytes <= kCommandBytes && kMostRecordBytes <= kRecordBytes);
    Piece& kept = pieces_[static_cast<size_t>(group)];
    // A copy, since the loop below changes the last piece. Its ends are the totals, as the pieces
    // lie without gaps.
    const Piece all = pieces_.back();
    // May wrap, on purpose: if a piece from 20 to 30 shrinks to 6 dwords, this is 2^32 - 4, and 30
    // plus that gives 26 again.
    const uint32_t moreDwords = written.dwords - (kept.end - kept.begin);
    const uint32_t moreBytes = written.recordBytes - (kept.recordsEnd - kept.records);
    // What lies behind has to move before the new piece is copied in, or a longer one would
    // overwrite its neighbour. Source and target may overlap.
    std::memmove(&commands_[kept.end + moreDwords], &commands_[kept.end], (all.end - kept.end) * sizeof commands_[0]);
    std::memmove(&records_[kept.recordsEnd + moreBytes], &records_[kept.recordsEnd], all.recordsEnd - kept.recordsEnd);
    std::copy_n(written_.data(), written.dwords, &commands_[kept.begin]);
    std::copy_n(writtenRecords_.data(), written.recordBytes, &records_[kept.records]);

    pointerCount_ = 0;
    uint32_t dwords = 0, bytes = 0;
    for (size_t i = 0; i < pieces_.size(); ++i) {
        Piece& piece = pieces_[i];
        const uint32_t ownDwords = &piece == &kept ? written.dwords : piece.end - piece.begin;
        const uint32_t ownBytes = &piece == &kept ? written.recordBytes : piece.recordsEnd - piece.records;
        // New pointers count from 0 and need the whole place; older ones already contain it and
        // need only the shift. With recordsAt_ at 4096, a piece whose records go from 128 to 192
        // has its pointer raised by 64, from 4224 to 4288.
        const uint32_t moved = &piece == &kept ? recordsAt_ + bytes : bytes - piece.records;
        piece = {dwords, dwords + ownDwords, bytes, bytes + ownBytes};
        for (uint32_t pointer = 0; ownDwords != 0 && pointer < PointersOf(StateGroup(i)); ++pointer) {
            // The offset is the second dword of a pointer command: for a piece at dword 10 they
            // lie at 11 and 13.
            const uint32_t at = dwords + pointer * kPointerDwords + 1;
            commands_[at] += moved;
            pointers_[pointerCount_++] = static_cast<uint16_t>(at);
        }
        dwords += ownDwords;
        bytes += ownBytes;
    }
    const auto mask = static_cast<uint32_t>(MaskOf(group));
    // A group that wrote nothing must not stay in the mask, which names the pieces that PutBack
    // writes.
    groups_ = written.dwords ? groups_ | mask : groups_ & ~mask;
    // Makes the next PutBack write the records again, even within the same batch.
    recordsBatch_ = 0;
}

void KeptState::WriteRecords(CommandBuffer& commands) {
    const uint32_t bytes = pieces_.back().recordsEnd;
    const HeapSpace space = commands.dynamicHeap.Take(bytes, kStateAlignment);
    CopyDwords(reinterpret_cast<uint32_t*>(space.cpu), reinterpret_cast<const uint32_t*>(records_.data()),
               bytes / sizeof(uint32_t));
    // Unsigned again: from 4096 to 1024 a pointer of 4288 becomes 1216.
    const uint32_t moved = space.offset - std::exchange(recordsAt_, space.offset);
    for (uint32_t i = 0; i < pointerCount_; ++i) commands_[pointers_[i]] += moved;
    recordsBatch_ = commands.batchFence;
}

void KeptState::PutBack(Device& device) {
    CommandBuffer& commands = device.commands;
    SentState& sent = device.live.sent;
    const Piece& all = pieces_.back();
    // The additional alignment covers the padding that the heap may need before the records.
    const SpaceNeed need{.commands = kCommandBytes, .dynamic = all.recordsEnd + kStateAlignment};
    if (Failed(BeginGraphicsCall(device, need))) return;
    // Compared only after BeginGraphicsCall, which may have begun another batch. Within one batch
    // the records are written once and shared until Keep changes them.
    if (recordsBatch_ != commands.batchFence) WriteRecords(commands);

    // Groups marked dirty are left out, as their copy is outdated. Kept 0b111, lost 0b110 and
    // dirty 0b100 leave 0b010.
    const uint32_t due = sent.kept & sent.lost & ~device.marks.stateDirty;
    const auto write = [&](uint32_t begin, uint32_t end) {
        commands.stream.WriteReady(std::span(&commands_[begin], end - begin));
    };
    // When every group with commands is due, one copy does for all, since the pieces adjoin.
    if ((due & groups_) == groups_) {
        write(0, all.end);
    } else {
        for (uint32_t left = due & groups_; left != 0; left &= left - 1) {
            const Piece& piece = pieces_[std::countr_zero(left)];
            write(piece.begin, piece.end);
        }
    }
    // Includes due groups without commands, for which there was nothing to write. Those left out
    // as dirty stay lost.
    sent.lost &= ~due;
    device.marks.stateDirty &= ~MaskOf(kKeptGroup);
}

// --- what depends on the programs alone ------------------------------------------------------------------------------

void KeptState::LeaveOutStages(Device& device) {
    static_assert(SizeOf<GeometryStage, StreamOutput, HullStage, Tessellator, DomainStage> +
                      3 * SizeOf<PushConstants> <=
                  sizeof stagesLeftOut_);
    // Captured by the first call and reused from then on.
    if (stagesLeftOutDwords_ == 0) {
        const auto leaveOut = [&] { ForEachStage(kInnerStages, [&](Stage stage) { LeaveOutStage(device, stage); }); };
        stagesLeftOutDwords_ = Capture(device.commands, leaveOut).dwords;
        std::copy_n(written_.data(), stagesLeftOutDwords_, stagesLeftOut_.data());
    }
    device.commands.stream.WriteReady(std::span(stagesLeftOut_).first(stagesLeftOutDwords_));
    StateMarks& marks = device.marks;
    marks.stageDirty &= ~kInnerStages;
    // Where constants are gathered, the constant marks of the inner stages have to stay.
    if (device.traits.GathersConstants()) return;
    marks.cbRangesDirty &= ~kInnerStages;
    marks.driverConstantsDirty &= ~kInnerStages;
}

void KeptState::DivideVertexSpace(Device& device) {
    uint32_t changed = 0;
    for (uint32_t i = 0; i < kGraphicsStages; ++i) {
        const uint32_t slots = device.shaders.stages[i].vertexSlots;
        // Compares and remembers in one step. The loop doesn't stop at the first difference, or
        // later stages would keep old slots.
        changed |= std::exchange(vertexSlots_[i], slots) ^ slots;
    }
    if (changed) {
        // The qualifier is needed: without it the name would find this member function.
        Capture(device.commands, [&] { CORE::DivideVertexSpace(device); });
        std::copy_n(written_.data(), vertexSpace_.size(), vertexSpace_.data());
    }
    device.commands.stream.WriteReady(vertexSpace_);
    device.marks.urbDirty = 0;
}

}  // namespace CORE
