// Objects that an application has named by a number of its own.
#pragma once

#include "driver/core/family.h"

#include <cstdint>
#include <map>
#include <mutex>
#include <optional>

namespace CORE {

class ObjectRegistry;

// An object's entry, which leaves the registry with the object. Most objects have none, and copies of one never do.
class Registration {
public:
    Registration() = default;
    Registration(const Registration&) {}
    Registration& operator=(const Registration&) { return *this; }
    ~Registration() { Leave(); }

    // Others may have the number then. On any thread.
    void Leave() {
        if (entry_) [[unlikely]]
            LeaveRegistry();
    }

private:
    friend ObjectRegistry;
    struct Entry {
        ObjectRegistry& registry;
        uint64_t number;
    };
    void LeaveRegistry();

    std::optional<Entry> entry_;
};

// For all threads that create objects.
class ObjectRegistry {
public:
    // False when the number is 0 or taken: it stays with the first object.
    bool Add(uint64_t number, const void* object, Registration& registration);

    // Null when no object has the number. No request names one by it yet.
    const void* Find(uint64_t number);

private:
    friend Registration;

    std::mutex mutex_;
    std::map<uint64_t, const void*> objects_;
};

}  // namespace CORE
