// Lets the driver and its shader compiler run out of heap, and nobody else.
#pragma once

#include <cstdint>

class HeapFailure {
public:
    ~HeapFailure();
    HeapFailure(const HeapFailure&) = delete;

    bool HasStruck() const;
    uint32_t Allocations() const;  // so far, failed ones included

protected:
    HeapFailure(uint32_t nth, bool lasts);
};

// While this lives, their nth allocation and all after it fail.
struct DriverHeapEnds : HeapFailure {
    explicit DriverHeapEnds(uint32_t nth = 1) : HeapFailure(nth, true) {}
};

// The nth fails alone, as a large one does where small ones still find room.
struct DriverAllocationFails : HeapFailure {
    explicit DriverAllocationFails(uint32_t nth) : HeapFailure(nth, false) {}
};

// The same for what the driver does on this thread alone.
struct ThreadsAllocationFails {
    explicit ThreadsAllocationFails(uint32_t nth);
    ~ThreadsAllocationFails();
    ThreadsAllocationFails(const ThreadsAllocationFails&) = delete;
};
