/*
 * Registers the driver as an event provider and writes its events. DriverProviderUse counts its
 * holders, so the first registers and the last unregisters. OnDriverControl turns a session's
 * level and keywords into wantedClasses, which Trace tests before it calls Write.
 */
#include "driver/adapter/tracing.h"

#include <mutex>

namespace {

constexpr platform::Guid kDriverProvider = {
    0xAD367E62, 0x97EF, 0x4B20, {0x82, 0x35, 0xE8, 0xAB, 0x49, 0xDB, 0x0C, 0x23}};

enum Level : uint8_t { kCritical = 1, kError = 2 };
constexpr uint64_t kDiagnostic = tracing::kChannelKeyword | 0x100000;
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
    // The loop runs only for Enable; any other control that gets here leaves wanted at 0 and turns
    // all classes off.
    for (uint32_t bit = 0; control == platform::TraceControl::Enable && bit < std::size(kClasses); ++bit) {
        const ClassInfo& info = kClasses[bit];
        // Smaller numbers are more severe: level 1 admits kCritical but not kError, and level 0
        // admits both.
        const bool levelMatches = level == 0 || info.level <= level;
        // One bit of matchAny is enough, but matchAll must be there in full.
        const bool keywordMatches = (info.keyword & matchAny) != 0 && (info.keyword & matchAll) == matchAll;
        wanted |= uint32_t{levelMatches && keywordMatches} << bit;
    }
    // Stored once when complete, so Trace can't see a half-built set. Bit n stands for
    // kClasses[n]: 1 is critical only, 3 is both.
    tracing::wantedClasses = wanted;
}

}  // namespace

void tracing::Write(uint16_t id, TraceClass wanted, uint8_t opcode, std::span<const platform::EventData> fields) {
    const ClassInfo& info = kClasses[static_cast<uint32_t>(wanted)];
    const platform::EventDescriptor descriptor{.id = id,
                                               .version = 0,
                                               .channel = tracing::kChannel,
                                               .level = info.level,
                                               .opcode = opcode,
                                               .task = kDiagnosticTask,
                                               .keyword = info.keyword};
    platform::WriteEvent(driverProvider.handle, descriptor, fields);
}

DriverProviderUse::DriverProviderUse() {
    const std::scoped_lock lock(driverProvider.mutex);
    // OnDriverControl may be called during registration; it takes no lock, so holding the mutex
    // here can't block it.
    if (driverProvider.uses++ == 0)
        driverProvider.handle = platform::RegisterProvider(kDriverProvider, OnDriverControl, nullptr);
}

DriverProviderUse::~DriverProviderUse() {
    const std::scoped_lock lock(driverProvider.mutex);
    if (--driverProvider.uses != 0) return;
    platform::UnregisterProvider(driverProvider.handle.exchange(0));
    // Cleared after unregistering, since a control call in between could otherwise set bits that
    // nobody would clear.
    tracing::wantedClasses = 0;
}
