/*
 * Keeps track of which part of which constant buffer is bound to each slot, and turns that into
 * surface states and table entries. For graphics stages, binding only records the part and marks
 * the slot; for a draw, PrepareConstants deals with buffers that still wait for a write or a copy,
 * and PutConstantBuffers fills the table. Compute bindings are recorded for dispatches and write
 * their entries as soon as they run. Each buffer also knows the slots that it is bound to, so new
 * contents or its end reach them without a search, and both sides have to change together.
 */
#include "driver/core/bindings/constant_buffers.h"

#include "driver/core/bindings/bindings.h"
#include "driver/core/bindings/set_functions.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/resources/views/surface_states.h"

namespace CORE {
namespace {

constexpr uint32_t kConstantBytes = 16;
// Being the largest UINT, it also passes through std::min in PartOf as "all that is left".
constexpr UINT kWholeBuffer = 0xFFFFFFFF;

// --- what is bound where ---------------------------------------------------------------------------------------------

BoundConstants PartOf(D3D10DDI_HRESOURCE hBuffer, UINT firstConstant = 0, UINT constants = kWholeBuffer) {
    Resource* const buffer = ResourceFrom(hBuffer);
    if (!buffer) return {};
    const uint32_t all = buffer->desc.ByteSize() / kConstantBytes;
    // Clamps a range to the buffer. With 256 bytes there are 16 constants; a range of 16 from
    // constant 12 on becomes offset 192 and size 64. One that begins at or past the end gets size
    // 0, and later table entry 0.
    const uint32_t first = constants == kWholeBuffer ? 0 : std::min(firstConstant, all);
    return {{buffer}, first * kConstantBytes, std::min(constants, all - first) * kConstantBytes};
}

constexpr StateMask kConstantsOfOthers = ~(AllOf(StateGroup::VsConstants) | AllOf(StateGroup::PsConstants));

// Most constants only the CPU writes.
[[gnu::noinline]] bool IsLate(const Device& device, const Resource& buffer) {
    return IsPending(device, buffer.main.lastWriteFence);
}

// Whether anything has to happen before the CPU or the GPU reads what a buffer holds now.
bool IsUnready(const Device& device, const Resource& buffer) {
    // The fence is compared with 0 first, which spares most buffers the call that is kept out of
    // line.
    return (buffer.main.lastWriteFence != 0 && IsLate(device, buffer)) || buffer.waitingCopy;
}

void NoteUnready(Device& device, Stage stage, uint32_t slots) {
    // Both marks are needed: the stage's bit tells which stages to look at, the slots tell
    // PrepareStage which buffers.
    device.bindings.At(stage).unreadyConstants |= slots;
    device.bindings.unreadyStages |= MaskOf(stage);
}

// Binding a shader marks its constants anyway.
bool HasReader(const Device& device, Stage stage) {
    return stage == Stage::Compute || device.shaders.At(stage).shader;
}

template <Stage stage>
void Leave(const BoundConstants& bound, uint32_t slot) {
    Resource* const buffer = ResourceFrom(bound.hBuffer);
    if (!buffer) return;
    uint32_t& slots = buffer->boundCbSlots[static_cast<size_t>(stage)];
    slots &= ~(1u << slot);
    // A buffer can sit in several slots of a stage, so the stage's bit goes only with the last of
    // them. With slots 0 and 2 bound, leaving slot 2 keeps it.
    if (slots == 0) buffer->boundMask &= ~AllOf(TraitsOf(stage).constants);
}

template <Stage stage>
void Bind(Device& device, uint32_t slot, const BoundConstants& constants) {
    StageBindings& bindings = device.bindings.At(stage);
    // The old buffer is found through the slot, so it has to leave before the slot is overwritten.
    // If the same buffer is bound again, its bit is cleared here and set again below.
    Leave<stage>(bindings.constants[slot], slot);
    bindings.constants[slot] = constants;
    // Also marked when nothing is bound, since the table entry then has to become 0.
    bindings.changedConstants |= 1u << slot;
    if (HasReader(device, stage)) device.marks.cbRangesDirty |= MaskOf(stage);
    if (Resource* const buffer = ResourceFrom(constants.hBuffer)) {
        buffer->boundCbSlots[static_cast<size_t>(stage)] |= 1u << slot;
        buffer->boundMask |= AllOf(TraitsOf(stage).constants);
        if (IsUnready(device, *buffer)) NoteUnready(device, stage, 1u << slot);
    }
}

// --- what the GPU gets -----------------------------------------------------------------------------------------------

// A buffer has the surface state of all its constants ready.
[[gnu::noinline]] SurfaceState SurfaceOfPart(const Resource& buffer, uint32_t bytes) {
    SurfaceState state = DataBuffer(bytes, 0);
    // The rest of the state follows from the length; these fields belong to the buffer and are
    // taken over from its own state.
    state.Take<surface::kMemoryControl, surface::kBit31>(buffer.surfaceState);
    return state;
}

[[gnu::always_inline]] inline uint32_t PutSurfaceState(Device& device, const BoundConstants& bound) {
    Resource* const buffer = ResourceFrom(bound.hBuffer);
    // Entry 0 stands for no surface, so an empty range reads like an unbound slot.
    if (!buffer || bound.size == 0) return 0;
    ReferenceAllocation(device, buffer->main, false);
    FlushWrites(device, buffer->main);
    const GpuAddress address = AddressOf(buffer->main, buffer->currentOffset + uint64_t{bound.offset});
    // The size alone tells a part from the whole: PartOf never lets a range pass the end, so one
    // of full length begins at 0.
    if (bound.size != buffer->desc.ByteSize()) [[unlikely]]
        return AllocSurfaceState(device, SurfaceOfPart(*buffer, bound.size), address);
    return AllocSurfaceState(device, buffer->surfaceState, address);
}

template <Stage stage>
void BindAll(Device& device, uint32_t firstSlot, std::span<const D3D10DDI_HRESOURCE> buffers,
             const UINT* pFirstConstants, const UINT* pNumConstants) {
    // A range needs both arrays; with only one of them, whole buffers are bound.
    const bool hasRanges = pFirstConstants && pNumConstants;
    for (uint32_t i = 0; i < buffers.size(); ++i)
        Bind<stage>(device, firstSlot + i,
                    hasRanges ? PartOf(buffers[i], pFirstConstants[i], pNumConstants[i]) : PartOf(buffers[i]));
}

// The next draw does the rest.
template <Stage stage>
void SetConstantBuffers(Device& device, UINT firstSlot, UINT count, const D3D10DDI_HRESOURCE* phBuffers,
                        const UINT* pFirstConstants, const UINT* pNumConstants) {
    BindAll<stage>(device, firstSlot, WithinSlots(firstSlot, count, phBuffers, kConstantBufferSlots), pFirstConstants,
                   pNumConstants);
    device.marks.Sent(TraitsOf(stage).constants);
}

// Without ranges both arrays are empty.
void SetComputeConstants(Device& device, uint32_t firstSlot, std::span<const D3D10DDI_HRESOURCE> buffers,
                         std::span<const UINT> firstConstants, std::span<const UINT> constants) {
    const bool hasRanges = !firstConstants.empty();
    BindAll<Stage::Compute>(device, firstSlot, buffers, hasRanges ? firstConstants.data() : nullptr,
                            hasRanges ? constants.data() : nullptr);
    for (const D3D10DDI_HRESOURCE handle : buffers)
        if (Resource* const buffer = ResourceFrom(handle)) PrepareResourceForUse(device, *buffer);
    // Asks for the space of one surface state per buffer before the loop below allocates them.
    if (!BeginComputeCall(device, SurfacesNeed(buffers.size()))) return;
    const StageBindings& bindings = device.bindings.At(Stage::Compute);
    for (uint32_t slot = firstSlot; slot < firstSlot + buffers.size(); ++slot)
        SetTableEntry(device, Stage::Compute, kFirstConstantBufferIndex + slot,
                      PutSurfaceState(device, bindings.constants[slot]));
    device.marks.Sent(StateGroup::CsConstants);
}

template <class Visitor>
[[gnu::always_inline]] inline void ForEachSlot(uint32_t slots, Visitor visit) {
    // Visits the lowest slot first; 0b10100 gives 2, then 4. The mask is a copy, so a visitor may
    // set bits in the field that it came from, as PrepareStage does.
    for (; slots != 0; slots &= slots - 1) visit(static_cast<uint32_t>(std::countr_zero(slots)));
}

}  // namespace

// --- draws -----------------------------------------------------------------------------------------------------------

void NoteNewConstants(Device& device, const Resource& buffer) {
    // For a buffer whose contents now lie elsewhere or are owed a write: every graphics slot that
    // holds it counts as changed, so the next draw makes a new surface state from its current
    // offset.
    const auto note = [&](Stage stage) __attribute__((always_inline)) {
        const uint32_t slots = buffer.boundCbSlots[static_cast<size_t>(stage)];
        if (slots == 0) return;
        device.bindings.At(stage).changedConstants |= slots;
        if (HasReader(device, stage)) device.marks.cbRangesDirty |= MaskOf(stage);
        if (IsUnready(device, buffer)) [[unlikely]]
            NoteUnready(device, stage, slots);
    };
    note(Stage::Vertex);
    note(Stage::Pixel);
    // Buffers that only the vertex and pixel stages use skip the rest. Compute isn't among the
    // stages noted here; its bit goes into stateDirty with the others that draws don't handle.
    if (buffer.boundMask & kConstantsOfOthers) [[unlikely]] {
        device.marks.stateDirty |= buffer.boundMask & ~kConstantsOfDraws;
        for (const Stage stage : {Stage::Geometry, Stage::Hull, Stage::Domain}) note(stage);
    }
}

namespace {

HRESULT Prepare(Device& device, Resource& buffer, bool waits) {
    if (const HRESULT hr = PrepareResourceForUse(device, buffer); Failed(hr)) return hr;
    // The fence is looked at after the call above, with whatever value that left. Without a need
    // to wait, a pending write is no obstacle.
    if (!waits || !IsPending(device, buffer.main.lastWriteFence)) return S_OK;
    CpuMapping mapping;
    // Nothing is read through the mapping; locking it is what makes the CPU wait for the GPU's
    // write.
    const HRESULT hr = mapping.Lock(device, LockFlags::Read, buffer.main);
    if (Failed(hr)) ReportError(device, hr, ErrorSite::Memory);
    return hr;
}

uint32_t CopiedBytes(const PushedConstants& pushed, uint32_t slot) {
    return kVectorBytes *
           std::ranges::count_if(pushed.vectors, [=](PushedVector vector) { return vector.slot == slot; });
}

// What the program doesn't read may stay as it is. While the GPU has still to write some that are copied, the stage
// stays unready.
HRESULT PrepareStage(Device& device, Stage stage) {
    StageBindings& bindings = device.bindings.At(stage);
    // What may still be copied late, without the CPU waiting, shared by all slots of the stage.
    // With 64 bytes, slot 0 with 48 fits and leaves 16; slot 1 with 32 has to wait; slot 2 with 16
    // fits again.
    uint32_t bytesForGpu = MostLateBytes(device);
    // Where the GPU gathers constants, no slot counts as copied, so none makes the CPU wait.
    const uint32_t copied = device.traits.GathersConstants() ? 0 : bindings.pushed.VectorSlots();
    const uint32_t read = copied | bindings.usedConstants;
    HRESULT hr = S_OK;
    // Starts from an empty mask, to which the visitor returns the slots that are still unready.
    // Slots that are empty or ready by now simply drop out.
    ForEachSlot(std::exchange(bindings.unreadyConstants, 0), [&](uint32_t slot) {
        const uint32_t mask = 1u << slot;
        Resource* const buffer = ResourceFrom(bindings.constants[slot].hBuffer);
        if (!buffer || !IsUnready(device, *buffer)) return;
        const uint32_t bytes = copied & mask ? CopiedBytes(bindings.pushed, slot) : 0;
        const bool waits = bytes > bytesForGpu;
        if (!waits) bytesForGpu -= bytes;
        const HRESULT result = read & mask ? Prepare(device, *buffer, waits) : S_OK;
        // A failure doesn't end the loop, since the remaining slots have already been taken out of
        // the mask and would be forgotten.
        if (Failed(result)) hr = result;
        // The late copy holds only for this draw, so the stage has to be looked at again before
        // the next one.
        if (bytes != 0 && IsPending(device, buffer->main.lastWriteFence))
            device.bindings.unreadyStages |= MaskOf(stage);
        if (Failed(result) || IsUnready(device, *buffer)) bindings.unreadyConstants |= mask;  // for another program
    });
    return hr;
}

}  // namespace

HRESULT PrepareConstants(Device& device, StageMask stages) {
    HRESULT hr = S_OK;
    // Cleared before the loop, because PrepareStage sets the bit again for a stage with pending
    // copies.
    device.bindings.unreadyStages &= ~stages;
    ForEachStage(stages, [&](Stage stage) {
        if (const HRESULT failure = PrepareStage(device, stage); Failed(failure)) hr = failure;
    });
    // One failure marks all the stages asked for, including those that succeeded, so that a new
    // attempt looks at each again.
    if (Failed(hr)) device.bindings.unreadyStages |= stages;
    return hr;
}

SpaceNeed ConstantBufferNeed(const Device& device, Stage stage) {
    // Counts every slot that the program reads through the table, not just changed ones, so the
    // answer holds for as long as the program stays.
    return SurfacesNeed(std::popcount(device.bindings.At(stage).surfaceConstants));
}

void PutConstantBuffers(Device& device, Stage stage) {
    StageBindings& bindings = device.bindings.At(stage);
    // Changed slots that the program doesn't read through the table keep their mark for a later
    // program. With changed 0b0111 and read 0b0101, slots 0 and 2 are written and slot 1 stays
    // marked.
    const uint32_t due = bindings.changedConstants & bindings.surfaceConstants;
    bindings.changedConstants &= ~due;
    ForEachSlot(due, [&](uint32_t slot) {
        const uint32_t surface = PutSurfaceState(device, bindings.constants[slot]);
        bindings.table.SetInBlock<kFirstConstantBufferIndex>(slot, surface);
    });
    // The new offsets reach the GPU only with the table, so this has to run before the stage's
    // table is emitted.
    device.marks.bindingTableDirty |= MaskOf(stage);
}

// --- others who use them ---------------------------------------------------------------------------------------------

void LengthenComputeConstants(Device& device, uint32_t slot, uint32_t bytes) {
    // Works on a copy: the binding keeps its own size, so a second call starts from that again
    // instead of adding to the first.
    BoundConstants constants = device.bindings.At(Stage::Compute).constants[slot];
    constants.size += bytes;
    SetTableEntry(device, Stage::Compute, kFirstConstantBufferIndex + slot, PutSurfaceState(device, constants));
}

void ForgetConstantBuffer(Device& device, Resource& buffer) {
    // Bind sets a stage's bit along with the slot, and Leave clears it only with the last one, so
    // 0 means that no slot holds the buffer.
    if (buffer.boundMask == 0) return;
    for (uint32_t stage = 0; stage < kStages; ++stage) {
        // A reference, so that the loop also empties the buffer's own record of its slots.
        for (uint32_t& slots = buffer.boundCbSlots[stage]; slots != 0; slots &= slots - 1) {
            const uint32_t slot = std::countr_zero(slots);
            // The slot must not keep the handle: the next Bind would follow it in Leave to a
            // buffer that may be gone.
            device.bindings.stages[stage].constants[slot] = {};
            SetTableEntry(device, Stage(stage), kFirstConstantBufferIndex + slot, 0);
            device.marks.cbRangesDirty |= MaskOf(Stage(stage));
        }
    }
}

// Makes one entry point per graphics stage, with the stage fixed as a template argument.
#define SET_CONSTANT_BUFFERS(prefix, stage)                                                                         \
    void DDI_CALL prefix##SetConstantBuffers(D3D10DDI_HDEVICE hDevice, UINT startSlot, UINT count,                  \
                                             const D3D10DDI_HRESOURCE* phBuffers, const UINT* pFirstConstant,       \
                                             const UINT* pNumConstants) {                                           \
        SetConstantBuffers<stage>(DeviceFrom(hDevice), startSlot, count, phBuffers, pFirstConstant, pNumConstants); \
    }
GRAPHICS_STAGES(SET_CONSTANT_BUFFERS)

void DDI_CALL CsSetConstantBuffers(D3D10DDI_HDEVICE hDevice, UINT startSlot, UINT count,
                                   const D3D10DDI_HRESOURCE* phBuffers, const UINT* pFirstConstant,
                                   const UINT* pNumConstants) {
    const auto buffers = WithinSlots(startSlot, count, phBuffers, kConstantBufferSlots);
    const bool hasRanges = pFirstConstant && pNumConstants;
    // Without ranges the spans get length 0, by which SetComputeConstants recognises that whole
    // buffers are meant.
    const size_t ranges = hasRanges ? buffers.size() : 0;
    RecordedBindings* const now = RecordForDispatch<SetComputeConstants>(
        DeviceFrom(hDevice), startSlot, buffers, std::span(pFirstConstant, ranges), std::span(pNumConstants, ranges));
    if (!now) return;
    // Brings the recorded view of the bindings up to date with the same parts that
    // SetComputeConstants will work out when it runs. The second condition keeps the slot within
    // that array.
    for (uint32_t i = 0, slot = startSlot; i < buffers.size() && slot < now->constants.size(); ++i, ++slot)
        now->constants[slot] = hasRanges ? PartOf(buffers[i], pFirstConstant[i], pNumConstants[i]) : PartOf(buffers[i]);
}

}  // namespace CORE
