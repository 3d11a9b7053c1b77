// What is to be done differently for single applications. Each is a flag of the adapter's facts. Those that the driver
// reads, where they apply, have names in adapter_fields.h; the others are for companion libraries.
#pragma once

#include "kernel_driver/adapter_info.h"

#include <string_view>

// Sets the flags for an application on this adapter's product; those that the kernel driver has set stay.
void SetWorkarounds(AdapterInfo& info, std::string_view application);
