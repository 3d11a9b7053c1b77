// Whether draws and dispatches obey the application's predicate.
#pragma once

#include "driver/core/cmdbuf/batch_journal.h"

#include <utility>

namespace CORE {

// The GPU keeps the predicate from batch to batch. One that was set in a refused batch holds no more.
class Predicate final : BatchEffect {
public:
    operator bool() const { return isObeyed_; }

    void Set(BatchJournal& journal) {
        isObeyed_ = isSet_ = true;
        journal.Note(*this);
    }
    void Drop() { isObeyed_ = isSet_ = false; }

    // For ScopedPredicationOff. What the first answers goes to the second.
    bool Suspend() { return std::exchange(isObeyed_, false); }
    void Resume(bool wasObeyed) { isObeyed_ = wasObeyed && isSet_; }

private:
    void TakeBack() override { Drop(); }

    bool isObeyed_ = false;
    bool isSet_ = false;
};

}  // namespace CORE
