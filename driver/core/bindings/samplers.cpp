// How shaders sample textures. A stage has one table of samplers, which is always written whole.
#include "driver/common/round_up.h"
#include "driver/core/bindings/bindings.h"
#include "driver/core/bindings/set_functions.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/shaders/stages/bound_compute.h"
#include "driver/core/shaders/stages/known_bindings.h"
#include "driver/core/state/state_objects.h"

namespace CORE {
namespace {

constexpr uint32_t kSamplersInGroup = 4;  // tables grow in these
constexpr uint32_t kTableAlignment = 32;
constexpr uint32_t kBorderAlignment = 64;
// The worst case, with every slot bound and using a border colour. The first 32 bytes cover
// aligning the table. Each colour takes 16 bytes, and twice 64 leaves room for it and for the gap
// before it.
constexpr SpaceNeed kSamplersNeed{
    .commands = SizeOf<SamplerStatePointers>,
    .dynamic = kTableAlignment + kSamplerSlots * (sizeof(SamplerRecord::Ready) + 2 * kBorderAlignment)};

// A null sampler gives an empty slot, which WriteTable fills with UnboundSampler. Otherwise the
// slot gets its own record, which ForIntegers can change in a copy.
SamplerSlot SlotWith(const SamplerState* sampler) {
    if (!sampler) return {};
    return {sampler->record, sampler->borderColor, sampler->usesBorder, true};
}

using SamplerSlots = decltype(StageBindings::samplers);

// Up to the highest in use: a call that sets one slot keeps the others.
std::span<const SamplerSlot> TableOf(const SamplerSlots& samplers, uint32_t boundSlots) {
    // The bit width is the highest bound slot plus one. With slots 0 and 5 bound the mask is 0x21,
    // the width 6 and the table 8 entries long. With nothing bound it still has 4, so a table is
    // never empty.
    const auto count = static_cast<uint32_t>(std::bit_width(boundSlots));
    return {samplers.data(), RoundUp(std::max(count, 1u), kSamplersInGroup)};
}

// The border colour lies in the same heap.
SamplerRecord::Ready RecordFor(StateHeap& heap, const SamplerSlot& sampler) {
    // Each table has its colours at new offsets, so the offset goes into a copy of the record and
    // not into the slot.
    SamplerRecord::Ready record = sampler.record;
    if (!sampler.usesBorder) return record;
    const HeapSpace border = heap.Take(sizeof sampler.borderColor, kBorderAlignment);
    StoreDwords(reinterpret_cast<uint32_t*>(border.cpu), std::bit_cast<std::array<uint32_t, 4>>(sampler.borderColor));
    SamplerRecord::SetBorderColor(record, border.offset);
    return record;
}

uint32_t WriteTable(StateHeap& heap, Stage stage, std::span<const SamplerSlot> samplers) {
    const auto bytes = static_cast<uint32_t>(samplers.size() * sizeof(SamplerRecord::Ready));
    // The whole table is taken before the loop, because RecordFor takes border colours from the
    // same heap and would otherwise put them between the entries.
    const HeapSpace table = heap.Take(bytes, kTableAlignment);
    auto* next = reinterpret_cast<uint32_t*>(table.cpu);
    for (const SamplerSlot& sampler : samplers) {
        const SamplerRecord::Ready record = sampler.isBound ? RecordFor(heap, sampler) : UnboundSampler(stage);
        StoreDwords(std::exchange(next, next + record.size()), record);
    }
    return table.offset;
}

using Samplers = std::span<const D3D10DDI_HSAMPLER>;

StageBindings& Bind(Device& device, Stage stage, uint32_t firstSlot, Samplers samplers) {
    StageBindings& bindings = device.bindings.At(stage);
    for (uint32_t i = 0, slot = firstSlot; i < samplers.size(); ++i, ++slot) {
        bindings.samplers[slot] = SlotWith(SamplerFrom(samplers[i]));
        // Clearing the bit first lets a null sampler unbind its slot: the line after it then adds
        // a zero. Callers have cut the range to the slots that exist, so the shift stays in range.
        bindings.boundSamplers &= ~(1u << slot);
        bindings.boundSamplers |= uint32_t{bindings.samplers[slot].isBound} << slot;
    }
    return bindings;
}

void SetSamplers(Device& device, Stage stage, uint32_t firstSlot, Samplers samplers) {
    const StageBindings& bindings = Bind(device, stage, firstSlot, samplers);
    // Bind has already noted the samplers, so they stay in the bindings even if nothing can be
    // sent now. The table is written from all slots, not just those of this call.
    if (Failed(BeginGraphicsCall(device, kSamplersNeed))) return;
    const uint32_t table =
        WriteTable(device.commands.dynamicHeap, stage, TableOf(bindings.samplers, bindings.boundSamplers));
    device.commands.stream.Write(SamplerStatePointers{stage, table});
    NoteSent(device, TraitsOf(stage).samplers);
    if (bindings.known) [[unlikely]]
        NoteSamplers(device, stage);
}

void SetComputeSamplers(Device& device, uint32_t firstSlot, Samplers samplers) {
    const StageBindings& bindings = Bind(device, Stage::Compute, firstSlot, samplers);
    // This reads the samplers back from the bindings, so Bind has to come first.
    WriteComputeSamplers(device);
    if (bindings.known) NoteSamplers(device, Stage::Compute);
}

// A linear filter makes nothing of integers.
SamplerSlots ForIntegers(SamplerSlots samplers) {
    // The slots are passed by value, so the bindings keep the filters that were asked for and get
    // them back once no integer view is left. If this slot is unbound the change has no effect,
    // since WriteTable then ignores the record.
    constexpr uint32_t kUsedForIntegers = 12;  // by the application that needs this
    SamplerRecord::Ready& record = samplers[kUsedForIntegers].record;
    SetBits<21, 20>(record[0], static_cast<uint32_t>(MipFilter::Point));
    SetBits<19, 14>(record[0], static_cast<uint32_t>(TexelFilter::Point));
    return samplers;
}

}  // namespace

// Runs when samplers are set, and also when NoteIntegers sees the first integer view come or the
// last one go. It sends no command: the offset of the table is left in device.compute. Without
// room the former offset stays there.
void WriteComputeSamplers(Device& device) {
    if (!BeginComputeCall(device, kSamplersNeed)) return;
    const StageBindings& bindings = device.bindings.At(Stage::Compute);
    const auto write = [&](const SamplerSlots& samplers) {
        device.compute.samplerTable =
            WriteTable(device.commands.dynamicHeap, Stage::Compute, TableOf(samplers, bindings.boundSamplers));
    };
    device.compute.integers.none() ? write(bindings.samplers) : write(ForIntegers(bindings.samplers));
}

#define SET_SAMPLERS(prefix, stage)                                                                                   \
    void DDI_CALL prefix##SetSamplers(D3D10DDI_HDEVICE hDevice, UINT startSlot, UINT count,                           \
                                      const D3D10DDI_HSAMPLER* phSamplers) {                                          \
        SetSamplers(DeviceFrom(hDevice), stage, startSlot, WithinSlots(startSlot, count, phSamplers, kSamplerSlots)); \
    }
GRAPHICS_STAGES(SET_SAMPLERS)

void DDI_CALL CsSetSamplers(D3D10DDI_HDEVICE hDevice, UINT startSlot, UINT count, const D3D10DDI_HSAMPLER* phSamplers) {
    // Unlike the graphics stages, compute goes through RecordForDispatch, so the slots may change
    // only when recorded work is replayed.
    RecordForDispatch<SetComputeSamplers>(DeviceFrom(hDevice), startSlot,
                                          WithinSlots(startSlot, count, phSamplers, kSamplerSlots));
}

}  // namespace CORE
