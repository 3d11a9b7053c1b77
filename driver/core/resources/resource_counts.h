// What the device knows of its resources as a whole. They may be created on several threads.
#pragma once

#include "driver/common/ring_place.h"
#include "driver/common/spin_lock.h"
#include "driver/core/family.h"

#include <atomic>
#include <cstdint>
#include <vector>

namespace CORE {

struct Resource;

struct ResourceCounts {
    std::atomic<uint64_t> created = 0;           // in the device's life, also those whose creation failed later
    std::atomic<uint32_t> restrictedShared = 0;  // there now: shared, with restricted contents
    std::atomic<bool> hadSampledDepth = false;
    std::atomic<bool> hadCompressed = false;
    SpinLock identities;  // are rotating, or looked up for a view

    // For the thread that draws:
    RingPlace shownToOthers;               // SharedBlocks
    std::vector<Resource*> changedPlaces;  // those that `hasChangedPlaces`
};

// Is counted while it lives.
class Counted {
public:
    explicit Counted(std::atomic<uint32_t>& count) : count_(count) { ++count_; }
    ~Counted() { --count_; }
    Counted(const Counted&) = delete;
    Counted& operator=(const Counted&) = delete;

private:
    std::atomic<uint32_t>& count_;
};

}  // namespace CORE
