// The application's predicate, which the layer's own work must not obey.
#pragma once

#include "ddi/types.h"

struct ProfileDevice;

struct Predicate {
    D3D10DDI_HQUERY query;
    BOOL value;
};

// While this lives, nothing obeys it. What the application has asked for before is carried out first.
class PredicateOff {
public:
    explicit PredicateOff(const ProfileDevice& device);
    ~PredicateOff();
    PredicateOff(const PredicateOff&) = delete;

private:
    const ProfileDevice& device_;
};
