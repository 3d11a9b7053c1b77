#include "driver/core/bindings/constant_buffers.h"

#include "driver/core/bindings/bindings.h"
#include "driver/core/bindings/set_functions.h"
#include "driver/core/bindings/surface_states.h"
#include "driver/core/device/entry_points.h"

namespace CORE {
namespace {

constexpr uint32_t kConstantBytes = 16;
constexpr UINT kWholeBuffer = 0xFFFFFFFF;

// --- what is bound where ---------------------------------------------------------------------------------------------

BoundConstants PartOf(D3D10DDI_HRESOURCE hBuffer, UINT firstConstant = 0, UINT constants = kWholeBuffer) {
    const Resource* const buffer = ResourceFrom(hBuffer);
    if (!buffer) return {};
    const uint32_t all = buffer->desc.ByteSize() / kConstantBytes;
    const uint32_t first = constants == kWholeBuffer ? 0 : std::min(firstConstant, all);
    return {hBuffer, first * kConstantBytes, std::min(constants, all - first) * kConstantBytes};
}

template <Stage stage>
void Leave(const BoundConstants& bound, uint32_t slot) {
    Resource* const buffer = ResourceFrom(bound.hBuffer);
    if (!buffer) return;
    uint32_t& slots = buffer->boundCbSlots[static_cast<size_t>(stage)];
    slots &= ~(1u << slot);
    if (slots == 0) buffer->boundMask &= ~AllOf(TraitsOf(stage).constants);
}

template <Stage stage>
void Bind(Device& device, uint32_t slot, const BoundConstants& constants) {
    StageBindings& bindings = device.bindings.At(stage);
    Leave<stage>(bindings.constants[slot], slot);
    bindings.constants[slot] = constants;
    bindings.changedConstants |= 1u << slot;
    device.marks.cbRangesDirty |= MaskOf(stage);
    if (Resource* const buffer = ResourceFrom(constants.hBuffer)) {
        buffer->boundCbSlots[static_cast<size_t>(stage)] |= 1u << slot;
        buffer->boundMask |= AllOf(TraitsOf(stage).constants);
    }
}

// --- what the GPU gets -----------------------------------------------------------------------------------------------

[[gnu::always_inline]] inline uint32_t PutSurfaceState(Device& device, const BoundConstants& bound) {
    Resource* const buffer = ResourceFrom(bound.hBuffer);
    if (!buffer || bound.size == 0) return 0;
    SurfaceState state = DataBuffer(bound.size, MemoryControl(device, buffer->main));
    if constexpr (kFamily == Family::Kin11) state.Set<surface::kBit31>(1);
    RelocateSurfaceState(device, state, buffer->main, uint64_t{buffer->currentOffset} + bound.offset, false);
    FlushWrites(device, buffer->main);
    return AllocSurfaceState(device, state);
}

template <Stage stage>
void SetConstantBuffers(Device& device, UINT firstSlot, UINT count, const D3D10DDI_HRESOURCE* phBuffers,
                        const UINT* pFirstConstants, const UINT* pNumConstants) {
    constexpr StateGroup group = TraitsOf(stage).constants;
    const auto buffers = WithinSlots(firstSlot, count, phBuffers, kConstantBufferSlots);
    const bool hasRanges = pFirstConstants && pNumConstants;
    for (uint32_t i = 0; i < buffers.size(); ++i)
        Bind<stage>(device, firstSlot + i,
                    hasRanges ? PartOf(buffers[i], pFirstConstants[i], pNumConstants[i]) : PartOf(buffers[i]));
    if (LeaveToDraw(device, group)) return;

    for (const D3D10DDI_HRESOURCE handle : buffers)
        if (Resource* const buffer = ResourceFrom(handle)) PrepareResourceForUse(device, *buffer);
    if (!MakeRoomToBind(device, group, SurfacesNeed(buffers.size()))) return;
    for (uint32_t slot = firstSlot; slot < firstSlot + buffers.size(); ++slot) {
        const uint32_t surface = PutSurfaceState(device, device.bindings.At(stage).constants[slot]);
        SetTableEntry(device, stage, kFirstConstantBufferIndex + slot, surface);
    }
    device.marks.Sent(group);
}

// Without ranges both arrays are empty.
void SetComputeConstants(Device& device, uint32_t firstSlot, std::span<const D3D10DDI_HRESOURCE> buffers,
                         std::span<const UINT> firstConstants, std::span<const UINT> constants) {
    const bool hasRanges = !firstConstants.empty();
    SetConstantBuffers<Stage::Compute>(device, firstSlot, static_cast<UINT>(buffers.size()), buffers.data(),
                                       hasRanges ? firstConstants.data() : nullptr,
                                       hasRanges ? constants.data() : nullptr);
}

}  // namespace

void LengthenComputeConstants(Device& device, uint32_t slot, uint32_t bytes) {
    BoundConstants constants = device.bindings.At(Stage::Compute).constants[slot];
    constants.size += bytes;
    SetTableEntry(device, Stage::Compute, kFirstConstantBufferIndex + slot, PutSurfaceState(device, constants));
}

void ForgetConstantBuffer(Device& device, Resource& buffer) {
    for (uint32_t stage = 0; stage < kStages; ++stage) {
        for (uint32_t& slots = buffer.boundCbSlots[stage]; slots != 0; slots &= slots - 1) {
            const uint32_t slot = std::countr_zero(slots);
            device.bindings.stages[stage].constants[slot] = {};
            SetTableEntry(device, Stage(stage), kFirstConstantBufferIndex + slot, 0);
            device.marks.cbRangesDirty |= MaskOf(Stage(stage));
        }
    }
}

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
    const size_t ranges = hasRanges ? buffers.size() : 0;
    RecordedBindings* const now = RecordForDispatch<SetComputeConstants>(
        DeviceFrom(hDevice), startSlot, buffers, std::span(pFirstConstant, ranges), std::span(pNumConstants, ranges));
    if (!now) return;
    for (uint32_t i = 0, slot = startSlot; i < buffers.size() && slot < now->constants.size(); ++i, ++slot)
        now->constants[slot] = hasRanges ? PartOf(buffers[i], pFirstConstant[i], pNumConstants[i]) : PartOf(buffers[i]);
}

}  // namespace CORE
