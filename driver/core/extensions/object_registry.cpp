#include "driver/core/extensions/object_registry.h"

namespace CORE {

void Registration::Leave() {
    const std::scoped_lock lock(registry_->mutex_);
    registry_->objects_.erase(number_);
}

bool ObjectRegistry::Add(uint64_t number, const void* object, Registration& registration) {
    const std::scoped_lock lock(mutex_);
    if (number == 0 || !objects_.emplace(number, object).second) return false;
    registration.registry_ = this;
    registration.number_ = number;
    return true;
}

const void* ObjectRegistry::Find(uint64_t number) {
    const std::scoped_lock lock(mutex_);
    const auto found = objects_.find(number);
    return found == objects_.end() ? nullptr : found->second;
}

}  // namespace CORE
