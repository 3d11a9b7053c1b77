/*
 * Sets hardware modes from within the batch and remembers them, so that a mode already in force
 * need not be written again. The constructor derives from the adapter's information what depends
 * on its units. The setters look at device.modes.lasting, record a change through the journal and
 * write it to the batch's stream. Internal passes stand between LeaveDrawModes and
 * RestoreDrawModes, and the answer of the first decides whether the second writes anything.
 */
#include "driver/core/cmdbuf/hardware_modes.h"

#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/device/device.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/hardware/commands/pipe_control.h"
#include "kernel_driver/adapter_fields.h"

#include <algorithm>

namespace CORE {
namespace {

constexpr uint32_t kNoDisplayPipe = 60;  // whichever shows the surface

// The place of each slice's hashed unit.
uint32_t HashingOfUnits(const AdapterInfo& info) {
    constexpr uint32_t kSlices = 3, kPlaces = 4, kHashedKind = 1, kHashedValue = 7;
    const auto slices = info.Get(adapter_info::kSlices);
    uint32_t hashing = 0;
    for (uint32_t slice = 0; slice < kSlices; ++slice) {
        // A slice that is off counts as having no units, and only the first four places are looked
        // at: of six units, those at places 0 to 3.
        const uint32_t units = slices[slice].enabled ? std::min(slices[slice].unitCount, kPlaces) : 0;
        for (uint32_t place = 0; place < units; ++place) {
            const AdapterSlice::Unit& unit = slices[slice].units[place];
            if (unit.kind == kHashedKind && unit.value == kHashedValue) hashing |= SliceHashingOfUnit(slice, place);
        }
    }
    return hashing;
}

// None where the halves of the render core have different numbers of units.
std::optional<ThreeDMode> ThreeDModeOf(const AdapterInfo& info) {
    constexpr uint32_t kHalves = 6, kFourSlices = 4;
    const uint32_t layout = info.Get(adapter_info::kSliceLayout);
    const auto units = info.Get(adapter_info::kSlices)[0].units;
    // Each half counts up to two units. With units at places 0, 2 and 4 but none at 6, the counts
    // are 2 and 1, so the layout of six gets no mode. A half that counts none doesn't rule the
    // mode out.
    const int first = (units[0].kind != 0) + (units[2].kind != 0);
    const int second = (units[4].kind != 0) + (units[6].kind != 0);
    if (layout == kHalves && first && second && first != second) return {};
    return ThreeDMode{
        .fourSlices = layout == kFourSlices,
        .severalUnits = info.Get(adapter_info::kUnitsPerSlice) > 1,
        .replaceAll = info.Has(adapter_info::kReplaceThreeDMode),
    };
}

LastingModes& ModesToChange(Device& device) {
    return device.modes.lasting.Change(device.commands.journal);
}

void LoadMode(Device& device, Register mode, uint32_t value) {
    // Work already in the pipeline has to finish under the old mode, so the stall comes before the
    // register changes.
    EmitBarrier(device, Barrier::CsStall);
    device.commands.stream.Write(MiLoadRegisterImm{mode, value});
}

}  // namespace

HardwareModes::HardwareModes(const AdapterInfo& info)
    : lasting(LastingModes{.threeDMode = kFamily == Family::Kin11 ? ThreeDModeOf(info) : std::nullopt}),
      unitHashing(kFamily == Family::Kin9 ? HashingOfUnits(info) : 0),
      contentOfDraws(kContentDraws | (info.Has(adapter_info::kSavesContextOfDraws) ? kContentContextSave : 0)) {}

void SetSliceHashing(Device& device, TileMode targetTiling) {
    const HardwareModes& modes = device.modes;
    if constexpr (kFamily == Family::Kin9) {
        const uint32_t tiling = targetTiling == TileMode::TileX ? 1 : targetTiling == TileMode::TileY ? 2 : 0;
        const uint32_t hashing = SliceHashingOfTiling(tiling) | modes.unitHashing;
        if (hashing == modes.lasting->sliceHashing) return;
        ModesToChange(device).sliceHashing = hashing;
        LoadMode(device, Register::SliceHashing, hashing);
    } else if (modes.lasting->threeDMode) {
        EmitBarrier(device, Barrier::FullCacheFlush);
        EmitBarrier(device, Barrier::CsStall);
        // The mode is written before reset empties it; after that, later calls find nothing to
        // write.
        device.commands.stream.Write(*modes.lasting->threeDMode);
        ModesToChange(device).threeDMode.reset();
    }
}

void WaitForFlip(Device& device) {
    if (!(device.commands.submitData.pipeline & kPipelineFlipWaits)) return;
    if (!device.modes.lasting->flipWaitArmed) return;
    // Each arming pays for one wait: the next call finds the flag off and returns.
    ModesToChange(device).flipWaitArmed = false;
    device.commands.stream.Write(MiWaitForFlip{kNoDisplayPipe});
}

void SetStencilOptimisation(Device& device, bool isOn) {
    if (device.modes.lasting->stencilOptimisation == isOn) return;
    ModesToChange(device).stencilOptimisation = isOn;
    ForceBarrier(device, Barrier::FullCacheFlush);
    ForceBarrier(device, Barrier::DepthStall);
    LoadMode(device, Register::StencilOptimisation, isOn ? kStencilOptimisationOn : kStencilOptimisationOff);
    ForceBarrier(device, Barrier::CsStall);
}

// The answer is true only if the bit was on and has been turned off here. RestoreDrawModes doesn't
// bring the stencil optimisation back.
bool LeaveDrawModes(Device& device) {
    SetStencilOptimisation(device, false);
    if (!device.modes.lasting->bit5Of7004) return false;
    ModesToChange(device).bit5Of7004 = false;
    LoadMode(device, Register::Reg7004, kBit5Of7004Off);
    return true;
}

void RestoreDrawModes(Device& device, bool bit5Of7004) {
    if (!bit5Of7004) return;
    ModesToChange(device).bit5Of7004 = true;
    LoadMode(device, Register::Reg7004, kBit5Of7004On);
}

}  // namespace CORE
