#include "driver/adapter/object_tracker.h"

#include "driver/adapter/tracing.h"

#include <new>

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
    const platform::EventData fields[] = {
        {&object.id, sizeof object.id},
        {&object.handle, sizeof object.handle},
        {&object.secondHandle, sizeof object.secondHandle},
        {&object.detail, sizeof object.detail},
        {&object.reserved, sizeof object.reserved},
        {&object.kind, sizeof object.kind},
    };
    platform::WriteEvent(provider, event, fields);
}

}  // namespace

ObjectTracker::ObjectTracker() : provider_(platform::RegisterProvider(kTrackerProvider, OnControl, this)) {}

// No lock is held: a callback that still runs may be waiting for it.
ObjectTracker::~ObjectTracker() {
    platform::UnregisterProvider(provider_);
}

void ObjectTracker::Track(uint64_t key, const TrackedObject& object) try {
    const std::scoped_lock lock(mutex_);
    objects_.insert_or_assign(key, object);
    if (enabled_) WriteObject(provider_, kTracked, object);
} catch (const std::bad_alloc&) {
    // The object is worth more than being known.
}

void ObjectTracker::Untrack(uint64_t key) {
    const std::scoped_lock lock(mutex_);
    const auto found = objects_.find(key);
    if (found == objects_.end()) return;
    if (enabled_) WriteObject(provider_, kUntracked, found->second);
    objects_.erase(found);
}

void ObjectTracker::OnControl(platform::TraceControl control, uint8_t, uint64_t, uint64_t, void* context) {
    auto& tracker = *static_cast<ObjectTracker*>(context);
    if (control != platform::TraceControl::CaptureState) {
        tracker.enabled_ = control == platform::TraceControl::Enable;
        return;
    }
    const std::scoped_lock lock(tracker.mutex_);
    for (const auto& [key, object] : tracker.objects_) WriteObject(tracker.provider_, kStillThere, object);
}
