// The adapters that this machine pretends to have: one of each render-core family.
#pragma once

#include "kernel_driver/adapter_info.h"

#include <array>
#include <string_view>

namespace host {

inline constexpr std::array kFamilies = {Family::Kin9, Family::Kin11};
std::string_view NameOf(Family family);

inline constexpr uint32_t kTimestampFrequency = 12'500'000;  // Hz, of the GPU's clock

// With this variable in the environment, every adapter has the driver queue calls for a thread of its own.
inline constexpr char kQueueCalls[] = "QUEUE_CALLS";

// What the kernel driver says of such an adapter: every interface version and pipeline level, no optional layers, and
// its companion libraries beside the driver.
AdapterInfo DefaultAdapterInfo(Family family);

}  // namespace host
