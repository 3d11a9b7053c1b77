#include "driver/adapter/tracing.h"

namespace {

constexpr uint8_t kChannel = 16;
constexpr uint64_t kChannelKeyword = uint64_t{1} << 63;  // every event of the channel has it

// --- the driver's events -------------------------------------------------------------------------------------------

constexpr platform::Guid kDriverProvider = {
    0xAD367E62, 0x97EF, 0x4B20, {0x82, 0x35, 0xE8, 0xAB, 0x49, 0xDB, 0x0C, 0x23}};

enum Level : uint8_t { kCritical = 1, kError = 2 };
constexpr uint64_t kDiagnostic = kChannelKeyword | 0x100000;
constexpr uint16_t kDiagnosticTask = 21;

// In the order of TraceClass.
struct ClassInfo {
    uint8_t level;
    uint64_t keyword;
};
constexpr ClassInfo kClasses[] = {{kCritical, kDiagnostic}, {kError, kDiagnostic}};

struct DriverProvider {
    std::mutex mutex;
    uint32_t uses = 0;
    std::atomic<platform::ProviderHandle> handle = 0;
};
constinit DriverProvider driverProvider;

void OnDriverControl(platform::TraceControl control, uint8_t level, uint64_t matchAny, uint64_t matchAll, void*) {
    if (control == platform::TraceControl::CaptureState) return;
    uint32_t wanted = 0;
    for (uint32_t bit = 0; control == platform::TraceControl::Enable && bit < std::size(kClasses); ++bit) {
        const ClassInfo& info = kClasses[bit];
        const bool levelMatches = level == 0 || info.level <= level;
        const bool keywordMatches = (info.keyword & matchAny) != 0 && (info.keyword & matchAll) == matchAll;
        wanted |= uint32_t{levelMatches && keywordMatches} << bit;
    }
    tracing::wantedClasses = wanted;
}

}  // namespace

void tracing::Write(uint16_t id, TraceClass wanted, uint8_t opcode, std::span<const platform::EventData> fields) {
    const ClassInfo& info = kClasses[static_cast<uint32_t>(wanted)];
    const platform::EventDescriptor descriptor{.id = id,
                                               .version = 0,
                                               .channel = kChannel,
                                               .level = info.level,
                                               .opcode = opcode,
                                               .task = kDiagnosticTask,
                                               .keyword = info.keyword};
    platform::WriteEvent(driverProvider.handle, descriptor, fields);
}

DriverProviderUse::DriverProviderUse() {
    const std::scoped_lock lock(driverProvider.mutex);
    if (driverProvider.uses++ == 0)
        driverProvider.handle = platform::RegisterProvider(kDriverProvider, OnDriverControl, nullptr);
}

DriverProviderUse::~DriverProviderUse() {
    const std::scoped_lock lock(driverProvider.mutex);
    if (--driverProvider.uses != 0) return;
    platform::UnregisterProvider(driverProvider.handle.exchange(0));
    tracing::wantedClasses = 0;
}

// --- live objects --------------------------------------------------------------------------------------------------

namespace {

constexpr platform::Guid kTrackerProvider = {
    0xA688EE40, 0xD8D9, 0x4736, {0xB6, 0xF9, 0x6B, 0x74, 0x93, 0x5B, 0xA3, 0xB1}};

constexpr platform::EventDescriptor TrackerEvent(uint16_t id, uint8_t opcode) {
    return {.id = id,
            .version = 0,
            .channel = kChannel,
            .level = 0,
            .opcode = opcode,
            .task = 1,
            .keyword = kChannelKeyword | 1};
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

void ObjectTracker::Track(uint64_t key, const TrackedObject& object) {
    const std::scoped_lock lock(mutex_);
    objects_.insert_or_assign(key, object);
    if (enabled_) WriteObject(provider_, kTracked, object);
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
