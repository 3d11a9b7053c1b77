/*
 * Keeps compute calls in one block of memory and runs them later, group by group, a group being
 * state calls with a dispatch at the end. BeginGroup opens a group, Append links calls into the
 * newest one, and Replay runs the groups in order and empties the recorder. State belongs to a
 * batch: when that is lost midway, SetState sends the state of the earlier groups again, without
 * their dispatches and without what FindReplaced marked.
 */
#include "driver/core/cmdbuf/call_recorder.h"

#include "driver/common/exceptions.h"
#include "driver/core/cmdbuf/space.h"

#include <algorithm>
#include <bitset>

namespace CORE {
namespace {

using Slots = std::bitset<kResourceSlots>;

// An empty range gives no bits. For begin 2 and end 5, the shift right leaves three ones and the
// shift left makes them 11100, slots 2 to 4.
Slots SlotsIn(const SlotRange& range) {
    return Slots().set() >> (kResourceSlots - (range.end - range.begin)) << range.begin;
}

}  // namespace

bool CallRecorder::BeginGroup() {
    if (mode_ == Mode::Replaying || groupCount_ == kMostGroups || kCapacity - used_ <= kRoomForGroup) return false;
    if (!memory_) memory_ = std::make_unique_for_overwrite<std::byte[]>(kCapacity);
    groups_[groupCount_++] = {};
    Enter(Mode::Recording);
    return true;
}

std::byte* CallRecorder::Take(size_t bytes) {
    if (bytes > kCapacity - used_) return nullptr;
    return memory_.get() + std::exchange(used_, used_ + bytes);
}

void CallRecorder::Append(Call& call) {
    Group& group = groups_[groupCount_ - 1];
    (group.first ? group.last->next : group.first) = &call;
    call.previous = group.last;
    group.last = &call;
}

void CallRecorder::Replay(Device& device) {
    // In this mode RecordOrRun runs its body at once and BeginGroup refuses, so nothing that a
    // replayed call does is recorded again.
    Enter(Mode::Replaying);
    statePlace_ = {};
    for (uint32_t group = 0; group < groupCount_ && !device.removed; ++group) RunGroup(device, group);
    Enter(Mode::Idle);
    device.bindings.computeUavs.bound = 0;
    groupCount_ = 0;
    used_ = 0;
    newest = {};
    if (!device.removed && Succeeded(EnsureSpace(device, {.commands = kPipelineSwitchBytes})))
        ReturnTo3DPipeline(device);
}

// Goes backwards, so that each call finds what the later ones of its kind set.
void CallRecorder::FindReplaced(uint32_t group) {
    struct Setter {
        decltype(Call::run) run = nullptr;
        Slots slots;
    };
    constexpr size_t kMostSetters = 8;
    std::array<Setter, kMostSetters> setters;
    for (uint32_t left = group + 1; left-- > 0;) {
        for (Call* call = groups_[left].last; call; call = call->previous) {
            if (call->slots.end == 0) continue;
            const auto isSame = [&](const Setter& setter) { return !setter.run || setter.run == call->run; };
            // Either the entry of the same function or the first free one. The result isn't
            // checked, so at most kMostSetters different functions may note slots.
            Setter& setter = *std::ranges::find_if(setters, isSame);
            const Slots slots = SlotsIn(call->slots);
            call->isReplaced = (slots & ~setter.slots).none();
            setter.run = call->run;
            setter.slots |= slots;
        }
    }
}

bool CallRecorder::SetState(Device& device, uint32_t group) {
    const StatePlace place = PlaceOfState(device);
    if (statePlace_ != place) {
        groupsWithState_ = 0;
        if (group != 0) FindReplaced(group);
    }
    statePlace_ = place;
    // If groups 0 to 2 ran in the old batch and group 3 meets a new one, this goes through 0 to 3;
    // in the same batch, through 3 alone.
    for (; groupsWithState_ <= group; ++groupsWithState_) {
        const auto [first, last] = groups_[groupsWithState_];
        for (Call* call = first; call != last; call = call->next) {
            if (call->isDone || call->isReplaced) continue;
            // Set before the call runs, so that a restart doesn't repeat the work even when this
            // very call takes the batch away.
            call->isDone = call->kind == CallKind::Work;
            call->run(device, *call);
            if (restart_ || PlaceOfState(device) != place) return false;
        }
    }
    return true;
}

// Whoever has it run, to destroy something for one, goes on whatever happens here.
void CallRecorder::RunGroup(Device& device, uint32_t group) try {
    static constexpr uint32_t kMostRuns = 8;
    const Call* const dispatch = groups_[group].last;
    if (!dispatch) return;

    for (uint32_t run = 0; run < kMostRuns; ++run) {
        restart_ = false;
        if (SetState(device, group)) {
            dispatch->run(device, *dispatch);
            if (!restart_) return;
        }
        statePlace_ = {};
    }
    ReportError(device, E_OUTOFMEMORY, ErrorSite::Replay);
} catch (...) {
    statePlace_ = {};
    ReportError(device, ResultOfException(), ErrorSite::Replay);
}

}  // namespace CORE
