// How many units the render core has, where compute work has to know. Adapters that say nothing have 0.
#pragma once

#include "kernel_driver/adapter_fields.h"

namespace adapter_info {

inline constexpr AdapterField<uint32_t> kExecutionUnits{1497};
inline constexpr AdapterField<uint32_t> kHardwareThreads{1501};
inline constexpr AdapterField<uint32_t> kSliceCount{1505};
inline constexpr AdapterField<uint32_t> kSubsliceCount{1509};
inline constexpr AdapterField<uint32_t> kSavedThreadsMegabytes{1589};  // Kin11: that a system routine may need
inline constexpr AdapterField<uint32_t> kUnitsPerSubslice{1593};
inline constexpr AdapterField<uint32_t> kSubslicePlaces{1601};  // Kin11: with those that this adapter lacks

// Kin9: the least shared memory that a thread group may have. The second counts when both are set.
inline constexpr AdapterBit kSharedMemoryFrom16K{828, 1};
inline constexpr AdapterBit kSharedMemoryFrom8K{828, 2};
inline constexpr AdapterBit kRaisesSharedMemory{608, 1};
inline constexpr AdapterBit kResetsForWideDispatches{kMoreFreeFlags, 16};  // of 32 lanes
inline constexpr AdapterBit kControlsDispatches{kMoreFreeFlags, 17};       // Kin9: by a register around each

}  // namespace adapter_info
