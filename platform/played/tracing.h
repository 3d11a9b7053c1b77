// A tracing session: it enables providers, and keeps what they write.
#pragma once

#include "platform/tracing.h"

#include <vector>

namespace platform {

struct RecordedEvent {
    Guid provider;
    EventDescriptor event;
    std::vector<std::vector<std::byte>> fields;
};

// Applies to the providers registered now and to those that register later.
void EnableProvider(const Guid& provider, uint8_t level, uint64_t matchAny, uint64_t matchAll = 0);
void DisableProvider(const Guid& provider);
void CaptureProviderState(const Guid& provider);

// Takes what was recorded since the last call.
std::vector<RecordedEvent> TakeRecordedEvents();

}  // namespace platform
