/*
 * Keeps the map from numbers to objects under one mutex. Add also fills the object's Registration,
 * through which its destructor later finds and erases the map's entry.
 */
#include "driver/core/extensions/object_registry.h"

namespace CORE {

void Registration::LeaveRegistry() {
    {
        const std::scoped_lock lock(entry_->registry.mutex_);
        entry_->registry.objects_.erase(entry_->number);
    }
    entry_.reset();
}

bool ObjectRegistry::Add(uint64_t number, const void* object, Registration& registration) {
    const std::scoped_lock lock(mutex_);
    if (number == 0 || !objects_.emplace(number, object).second) return false;
    // Filled only after success, so a refused object doesn't erase the first one's entry.
    registration.entry_.emplace(Registration::Entry{*this, number});
    return true;
}

const void* ObjectRegistry::Find(uint64_t number) {
    const std::scoped_lock lock(mutex_);
    const auto found = objects_.find(number);
    return found == objects_.end() ? nullptr : found->second;
}

}  // namespace CORE
