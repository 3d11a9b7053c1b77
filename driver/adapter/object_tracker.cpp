/*
 * Keeps a ring of an adapter's live objects and reports them to trace sessions. Track and Untrack
 * change the ring under lock_ and write an event only while enabled_ is set. OnControl switches
 * enabled_, or walks the ring under the same lock when a session asks for the present state.
 */
#include "driver/adapter/object_tracker.h"

#include "driver/adapter/tracing.h"

#include <mutex>

namespace {

constexpr platform::Guid kTrackerProvider = {
    0xA688EE40, 0xD8D9, 0x4736, {0xB6, 0xF9, 0x6B, 0x74, 0x93, 0x5B, 0xA3, 0xB1}};

constexpr platform::EventDescriptor TrackerEvent(uint16_t id, uint8_t opcode) {
    return {.id = id,
            .version = 0,
            .channel = tracing::kChannel,
            .level = 0,
            .opcode = opcode,
            .task = 1,
            .keyword = tracing::kChannelKeyword | 1};
}
constexpr platform::EventDescriptor kTracked = TrackerEvent(1, 1);
constexpr platform::EventDescriptor kStillThere = TrackerEvent(2, 3);
constexpr platform::EventDescriptor kUntracked = TrackerEvent(3, 2);

void WriteObject(platform::ProviderHandle provider, const platform::EventDescriptor& event,
                 const TrackedObject& object) {
    // Fields without a value are still written, as zeros, so that the others keep their positions.
    // The event has 8 bytes for detail, hence the wider copy.
    const uint64_t none = 0, detail = object.detail;
    const platform::EventData fields[] = {
        {&none, sizeof none},  // a number of the creator's own
        {&object.handle, sizeof object.handle},
        {&none, sizeof none},  // a second handle
        {&detail, sizeof detail},
        {&none, sizeof(uint32_t)},
        {&object.kind, sizeof object.kind},
    };
    platform::WriteEvent(provider, event, fields);
}

}  // namespace

// provider_ is declared last, so the lock, the ring and enabled_ are ready if OnControl is called
// during registration.
ObjectTracker::ObjectTracker() : provider_(platform::RegisterProvider(kTrackerProvider, OnControl, this)) {}

// No lock is held: a callback that still runs may be waiting for it.
ObjectTracker::~ObjectTracker() {
    // Must happen before the members go, because OnControl reaches them through its context
    // pointer.
    platform::UnregisterProvider(provider_);
}

void ObjectTracker::Track(TrackedObject& object) {
    const std::scoped_lock lock(lock_);
    object.EnterBefore(objects_);
    if (enabled_) WriteObject(provider_, kTracked, object);
}

void ObjectTracker::Untrack(TrackedObject& object) {
    const std::scoped_lock lock(lock_);
    // An object that was never tracked is alone, and no departure is reported for it. The test has
    // to precede Leave, which takes the object out of the ring.
    if (enabled_ && !object.IsAlone()) WriteObject(provider_, kUntracked, object);
    object.Leave();
}

void ObjectTracker::OnControl(platform::TraceControl control, uint8_t, uint64_t, uint64_t, void* context) {
    auto& tracker = *static_cast<ObjectTracker*>(context);
    if (control != platform::TraceControl::CaptureState) {
        tracker.enabled_ = control == platform::TraceControl::Enable;
        return;
    }
    const std::scoped_lock lock(tracker.lock_);
    // objects_ is the ring's fixed start and no TrackedObject, so the walk ends there before the
    // cast.
    for (RingPlace* place = tracker.objects_.next; place != &tracker.objects_; place = place->next)
        WriteObject(tracker.provider_, kStillThere, static_cast<TrackedObject&>(*place));
}
