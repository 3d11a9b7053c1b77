// Lets the driver run out of heap, and nobody else.
#pragma once

#include <cstdint>

// While this lives, the driver's nth allocation and all after it fail.
class DriverHeapEnds {
public:
    explicit DriverHeapEnds(uint32_t nth = 1);
    ~DriverHeapEnds();
    DriverHeapEnds(const DriverHeapEnds&) = delete;

    bool HasStruck() const;
};
