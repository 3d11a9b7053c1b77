/*
 * Plays both sides of event tracing within one process: providers register and write, sessions
 * enable them and collect the events. One mutex guards all the state, but it is released while a
 * provider's callback runs, so that the callback can trace. The lists may change in that gap, so
 * handles and copies are carried across it instead of iterators. Events of a provider without a
 * session are dropped.
 */
#include "platform/played/tracing.h"

#include <algorithm>
#include <condition_variable>
#include <mutex>
#include <utility>

namespace platform {
namespace {

struct Provider {
    ProviderHandle handle;
    Guid guid;
    EnableCallback callback;
    void* context;
    uint32_t running = 0;  // callbacks under way
};

// There is at most one for each guid, as enabling removes the earlier one.
struct Session {
    Guid guid;
    uint8_t level;
    uint64_t matchAny, matchAll;
};

struct Tracing {
    std::mutex mutex;
    std::condition_variable callbackEnded;
    // Handles are not used again, so an old one finds nothing; 0 stays free for "not registered".
    ProviderHandle nextHandle = 1;
    std::vector<Provider> providers;
    std::vector<Session> sessions;
    std::vector<RecordedEvent> recorded;

    auto Find(ProviderHandle handle) { return std::ranges::find(providers, handle, &Provider::handle); }
};

// It lives for ever: a program's global objects may still trace.
Tracing& TheTracing() {
    static Tracing& tracing = *new Tracing;
    return tracing;
}

// Runs one provider's callback outside the lock; unregistering waits until it has ended.
void Call(std::unique_lock<std::mutex>& lock, ProviderHandle handle, TraceControl control, const Session& session) {
    auto& tracing = TheTracing();
    const auto provider = tracing.Find(handle);
    // The provider may have gone while CallAll ran the callback of another.
    if (provider == tracing.providers.end() || !provider->callback) return;
    const Provider called = *provider;
    // Keeps the entry in the list while the lock is open, so the search afterwards must find it.
    provider->running++;
    lock.unlock();
    called.callback(control, session.level, session.matchAny, session.matchAll, called.context);
    lock.lock();
    // Searched anew, since a registration in the meantime may have moved the vector's elements.
    tracing.Find(handle)->running--;
    tracing.callbackEnded.notify_all();
}

void CallAll(const Session& session, TraceControl control) {
    auto& tracing = TheTracing();
    std::unique_lock lock(tracing.mutex);
    // Enabling replaces the session and disabling removes it; capturing state leaves it alone.
    std::erase_if(tracing.sessions, [&](const Session& other) {
        return other.guid == session.guid && control != TraceControl::CaptureState;
    });
    if (control == TraceControl::Enable) tracing.sessions.push_back(session);
    // Collected first because Call opens the lock. A provider that registers meanwhile finds the
    // session by itself.
    std::vector<ProviderHandle> handles;
    for (const Provider& provider : tracing.providers)
        if (provider.guid == session.guid) handles.push_back(provider.handle);
    for (const ProviderHandle handle : handles) Call(lock, handle, control, session);
}

}  // namespace

ProviderHandle RegisterProvider(const Guid& guid, EnableCallback callback, void* context) {
    auto& tracing = TheTracing();
    std::unique_lock lock(tracing.mutex);
    const ProviderHandle handle = tracing.nextHandle++;
    tracing.providers.push_back({handle, guid, callback, context});
    const auto session = std::ranges::find(tracing.sessions, guid, &Session::guid);
    // The session is copied, as it may be removed during the callback. The callback runs before
    // the caller has its handle.
    if (session != tracing.sessions.end()) Call(lock, handle, TraceControl::Enable, Session(*session));
    return handle;
}

void UnregisterProvider(ProviderHandle handle) {
    auto& tracing = TheTracing();
    std::unique_lock lock(tracing.mutex);
    // An unknown handle passes at once. A callback must not unregister its own provider, as it
    // would wait for itself. The lock is held from here to the removal, so no new callback starts
    // between.
    tracing.callbackEnded.wait(lock, [&] {
        const auto provider = tracing.Find(handle);
        return provider == tracing.providers.end() || provider->running == 0;
    });
    std::erase_if(tracing.providers, [&](const Provider& provider) { return provider.handle == handle; });
}

uint32_t WriteEvent(ProviderHandle handle, const EventDescriptor& event, std::span<const EventData> fields) {
    constexpr uint32_t kInvalidHandle = 6;
    auto& tracing = TheTracing();
    const std::scoped_lock lock(tracing.mutex);
    const auto provider = tracing.Find(handle);
    if (provider == tracing.providers.end()) return kInvalidHandle;
    // Only the guid counts here; level and masks are just handed to the callback.
    if (std::ranges::find(tracing.sessions, provider->guid, &Session::guid) == tracing.sessions.end()) return 0;
    RecordedEvent record{provider->guid, event, {}};
    for (const EventData& field : fields) {
        const auto* bytes = static_cast<const std::byte*>(field.data);
        // Copies the bytes, so the caller's may go after the return.
        record.fields.emplace_back(bytes, bytes + field.size);
    }
    tracing.recorded.push_back(std::move(record));
    return 0;
}

void EnableProvider(const Guid& provider, uint8_t level, uint64_t matchAny, uint64_t matchAll) {
    CallAll({provider, level, matchAny, matchAll}, TraceControl::Enable);
}
void DisableProvider(const Guid& provider) {
    CallAll({provider, 0, 0, 0}, TraceControl::Disable);
}
void CaptureProviderState(const Guid& provider) {
    CallAll({provider, 0, 0, 0}, TraceControl::CaptureState);
}

std::vector<RecordedEvent> TakeRecordedEvents() {
    const std::scoped_lock lock(TheTracing().mutex);
    return std::exchange(TheTracing().recorded, {});
}

}  // namespace platform
