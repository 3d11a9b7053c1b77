// Compute work waits until anything else needs the command buffer. Dispatches, and the calls that belong to them, are
// recorded from the first dispatch on and then run in their order, so that a run of them switches pipelines once.
//
//     void SetSamplers(Device& device, uint32_t firstSlot, std::span<const D3D10DDI_HSAMPLER> samplers);
//     RecordOrRun<SetSamplers>(device, startSlot, std::span(phSamplers, count));
//     RecordOrRun<EndQuery, CallKind::Work>(device, hQuery);
#pragma once

#include "driver/common/made_objects.h"
#include "driver/core/cmdbuf/recorded_bindings.h"
#include "driver/core/cmdbuf/state_place.h"

#include <atomic>
#include <cstddef>
#include <memory>
#include <new>
#include <span>
#include <tuple>

namespace CORE {

struct FusedDispatches;

// State is set again when a flush takes it away. Work is done once.
enum class CallKind : uint8_t { State, Work };

// Those that a call sets.
struct SlotRange {
    uint32_t begin = 0, end = 0;
};

class CallRecorder {
public:
    bool IsRecording() const { return mode_.load(std::memory_order_relaxed) == Mode::Recording; }
    // Whether no call waits or runs. For any thread, which sees then what the calls have done.
    bool IsIdle() const { return mode_.load(std::memory_order_acquire) == Mode::Idle; }

    // The calls from here on belong to one dispatch, and the last of them is the dispatch. Begins to record when
    // nothing is recorded yet. False when there is no room for another group: replay those that wait.
    bool BeginGroup();

    // Keeps a call with copies of its arguments and of the arrays that they span. False when there is no room.
    template <auto body, class... Arguments>
    bool Record(CallKind kind, Arguments... arguments);

    // Of the call that was recorded last. Once later ones have set the same, it needn't be made again.
    void NoteSlots(const SlotRange& slots) { groups_[groupCount_ - 1].last->slots = slots; }

    // For a call that is being replayed: what was set so far is lost and has to be set again. A dispatch that asks for
    // it runs again too. After a flush nobody needs to ask.
    void RestartGroup() { restart_ = true; }

    // Runs everything that waits, and ends the recording.
    void Replay(Device& device);

    void ReleaseMemory() { memory_.reset(); }

    // Something that recorded calls share. It lives until they have run; null when there is no room.
    template <class Object>
    Object* Create();

    // Of what is recorded now.
    struct Newest {
        RecordedBindings bindings;
        FusedDispatches* fused = nullptr;  // that the next dispatch may join; none after other work
    };
    Newest newest;

private:
    enum class Mode : uint8_t { Idle, Recording, Replaying };

    struct Call {
        void (*run)(Device& device, const Call& call);
        CallKind kind;
        bool isDone = false;  // work alone
        bool isReplaced = false;
        SlotRange slots{};
        Call* next = nullptr;
        Call* previous = nullptr;
    };
    template <auto body, class... Arguments>
    struct CallOf : Call {
        std::tuple<Arguments...> arguments;
    };
    struct Group {
        Call* first = nullptr;
        Call* last = nullptr;
    };

    static constexpr uint32_t kCapacity = 0x80000;
    static constexpr uint32_t kRoomForGroup = 0x4000;
    static constexpr size_t kMostGroups = 64;

    template <class Value>
    static size_t ArrayBytes(const Value&) {
        return 0;
    }
    template <class Element>
    static size_t ArrayBytes(std::span<const Element> array) {
        return AlignedSize(array.size_bytes());
    }

    // What a handle leads to may be released before the call runs.
    template <class Value>
    static Value Keep(const Value& value) {
        if constexpr (requires { LastingHandle(value); })
            return LastingHandle(value);
        else
            return value;
    }
    template <class Value>
    static Value Keep(const Value& value, std::byte*&) {
        return Keep(value);
    }
    template <class Element>
    static std::span<const Element> Keep(std::span<const Element> array, std::byte*& place) {
        auto* const copy = reinterpret_cast<Element*>(place);
        for (size_t i = 0; i < array.size(); ++i) new (&copy[i]) Element(Keep(array[i]));
        place += AlignedSize(array.size_bytes());
        return {copy, array.size()};
    }

    static constexpr size_t AlignedSize(size_t bytes) { return (bytes + 7) & ~size_t{7}; }
    // Release: whoever finds it idle sees what the calls have done.
    void Enter(Mode mode) { mode_.store(mode, std::memory_order_release); }
    std::byte* Take(size_t bytes);
    void Append(Call& call);
    void RunGroup(Device& device, uint32_t group);
    // State goes with its batch. Sets that of all groups up to this one, as far as the batch hasn't it; false when that
    // took the batch away.
    bool SetState(Device& device, uint32_t group);
    // Of the state up to this group, since a batch may have no room for all that was ever set.
    void FindReplaced(uint32_t group);

    std::atomic<Mode> mode_ = Mode::Idle;
    bool restart_ = false;
    StatePlace statePlace_{};       // has
    uint32_t groupsWithState_ = 0;  // the state of so many groups
    uint32_t groupCount_ = 0;
    size_t used_ = 0;
    std::array<Group, kMostGroups> groups_;
    std::unique_ptr<std::byte[]> memory_;
};

// --- for device functions ------------------------------------------------------------------------------------------

inline bool IsRecordingCalls(const Device& device) {
    return device.recorder && device.recorder->IsRecording();
}

// The recorded work comes before what follows. Device functions that are behind it have had it run
// (function_tables.cpp); draws ask for it, and whoever else gets at the batch without such a function before him.
inline void ReplayRecordedCalls(Device& device) {
    if (IsRecordingCalls(device)) [[unlikely]]
        device.recorder->Replay(device);
}

// While calls are recorded; for RecordOrRun alone.
template <auto body, CallKind kind, class... Arguments>
[[gnu::noinline]] void RecordOrReplay(Device& device, Arguments... arguments) {
    if (device.recorder->Record<body>(kind, arguments...)) return;
    device.recorder->Replay(device);
    body(device, arguments...);
}

// For what belongs to compute work. The body gets its arguments by value, and arrays as spans of constants.
template <auto body, CallKind kind = CallKind::State, class... Arguments>
void RecordOrRun(Device& device, Arguments... arguments) {
    if (IsRecordingCalls(device)) [[unlikely]]
        return RecordOrReplay<body, kind>(device, arguments...);
    body(device, arguments...);
}

// --- recording -----------------------------------------------------------------------------------------------------

template <class Object>
Object* CallRecorder::Create() {
    static_assert(std::is_trivially_destructible_v<Object> && alignof(Object) <= 8);
    std::byte* const place = Take(AlignedSize(sizeof(Object)));
    return place ? new (place) Object : nullptr;
}

template <auto body, class... Arguments>
bool CallRecorder::Record(CallKind kind, Arguments... arguments) {
    using Recorded = CallOf<body, Arguments...>;
    static_assert(std::is_trivially_destructible_v<Recorded>, "recorded calls are forgotten, not destroyed");

    std::byte* const place = Take((AlignedSize(sizeof(Recorded)) + ... + ArrayBytes(arguments)));
    if (!place) return false;

    const auto run = [](Device& device, const Call& call) {
        std::apply([&](const auto&... kept) { body(device, kept...); }, static_cast<const Recorded&>(call).arguments);
    };
    if (kind == CallKind::Work) newest.fused = nullptr;
    [[maybe_unused]] std::byte* arrays = place + AlignedSize(sizeof(Recorded));
    Append(*new (place) Recorded{{run, kind}, std::tuple<Arguments...>{Keep(arguments, arrays)...}});
    return true;
}

}  // namespace CORE
