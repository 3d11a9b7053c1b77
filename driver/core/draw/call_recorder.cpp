#include "driver/core/draw/call_recorder.h"

#include "driver/core/cmdbuf/commands/mi.h"
#include "driver/core/cmdbuf/space.h"

namespace CORE {

bool CallRecorder::BeginGroup() {
    if (mode_ == Mode::Replaying || groupCount_ == kMostGroups || kCapacity - used_ <= kRoomForGroup) return false;
    if (!memory_) memory_ = std::make_unique_for_overwrite<std::byte[]>(kCapacity);
    groups_[groupCount_++] = {};
    mode_ = Mode::Recording;
    return true;
}

std::byte* CallRecorder::Take(size_t bytes) {
    if (bytes > kCapacity - used_) return nullptr;
    return memory_.get() + std::exchange(used_, used_ + bytes);
}

void CallRecorder::Append(Call& call) {
    Group& group = groups_[groupCount_ - 1];
    (group.first ? group.last->next : group.first) = &call;
    group.last = &call;
}

void CallRecorder::Replay(Device& device) {
    // Also when a call throws: what it leaves is never run again.
    struct End {
        CallRecorder& recorder;
        ~End() {
            recorder.mode_ = Mode::Idle;
            recorder.groupCount_ = 0;
            recorder.used_ = 0;
        }
    };
    {
        const End end{*this};
        mode_ = Mode::Replaying;
        for (const Group& group : std::span(groups_).first(groupCount_)) RunGroup(device, group);
    }
    if (Succeeded(EnsureSpace(device, {.commands = kPipelineSwitchBytes}))) ReturnTo3DPipeline(device);
}

// The state goes with its batch, so after a flush the group begins again. Its last call is the dispatch, and runs once.
void CallRecorder::RunGroup(Device& device, const Group& group) {
    static constexpr uint32_t kMostRuns = 8;
    if (!group.first) return;

    for (uint32_t run = 0; run < kMostRuns; ++run) {
        CommandBuffer& commands = device.commands;
        // A batch that holds something is submitted for certain, and gives way to a larger one.
        if (run > 0 && commands.stream.Room() >= sizeof(uint32_t)) commands.stream.Write(MiNoop{});

        restart_ = false;
        const uint64_t batch = commands.batchFence;
        const auto isWhole = [&] { return commands.batchFence == batch && !restart_; };

        const Call* call = group.first;
        for (; call != group.last && isWhole(); call = call->next) call->run(device, *call);
        if (isWhole()) return call->run(device, *call);
    }
    ReportError(device, E_OUTOFMEMORY, ErrorSite::Replay);
}

}  // namespace CORE
