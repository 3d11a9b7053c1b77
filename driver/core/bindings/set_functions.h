// What the set functions of this folder share. A set function for a range of slots binds at once: room, surface states,
// table entries. It has nothing to do while the next draw has all slots of its group sent anyway.
#pragma once

#include "driver/core/bindings/bindings.h"
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/compute_call.h"
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/resources/views/views.h"
#include "driver/core/stage_traits.h"

#include <algorithm>
#include <span>

namespace CORE {

// Leaves the work to the next draw if that has to do it anyway. While compute work is recorded it always is, so that
// the recording goes on. State of the compute stage is set only when that is replayed.
[[gnu::always_inline]] inline bool LeaveToDraw(Device& device, StateGroup group) {
    StateMarks& marks = device.marks;
    if (marks.refreshActive || group >= StateGroup::CsSamplers) return false;
    if (IsRecordingCalls(device)) marks.stateDirty |= AllOf(group);
    return IsAnyMarked(marks.stateDirty, AllOf(group));
}

// Room for what follows. Without any, the next draw tries again. Making room, and getting resources ready before, may
// lose what was sent, and then the draw has it all sent.
[[gnu::always_inline]] inline bool MakeRoomToBind(Device& device, StateGroup group, const SpaceNeed& need) {
    if (group >= StateGroup::CsSamplers) return BeginComputeCall(device, need);
    StateMarks& marks = device.marks;
    if (Failed(BeginGraphicsCall(device, need))) {
        marks.stateDirty |= AllOf(group);
        return false;
    }
    return marks.refreshActive || !IsAnyMarked(marks.stateDirty, AllOf(group));
}

// For surfaces that are read, and what their reading has to wait for.
inline SpaceNeed SurfacesNeed(size_t surfaces) {
    return {.commands = 3 * kBarrierBytes, .surfaces = static_cast<uint32_t>((surfaces + 1) * sizeof(SurfaceState))};
}

// A view whose resource is gone is as good as none.
template <class ViewType>
ViewType* LivingView(auto handle) {
    ViewType* const view = ViewFrom<ViewType>(handle);
    return view && ResourceFrom(view->hResource) ? view : nullptr;
}

template <class Handle>
inline constexpr std::array<Handle, kResourceSlots> kNothing{};

// The slots of a call that exist. Without an array all of them are emptied.
template <class Handle>
std::span<const Handle> WithinSlots(uint32_t first, uint32_t count, const Handle* handles, uint32_t slots) {
    if (first >= slots) return {};
    if (!handles) [[unlikely]]
        handles = kNothing<Handle>.data();
    return {handles, std::min(count, slots - first)};
}

// Entry points are the same for all graphics stages.
#define GRAPHICS_STAGES(ENTRY) \
    ENTRY(Ps, Stage::Pixel)    \
    ENTRY(Vs, Stage::Vertex)   \
    ENTRY(Gs, Stage::Geometry) \
    ENTRY(Hs, Stage::Hull)     \
    ENTRY(Ds, Stage::Domain)

}  // namespace CORE
