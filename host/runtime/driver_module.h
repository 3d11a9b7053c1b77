// The driver's file, loaded once and kept: it lies beside the program.
#pragma once

#include "ddi/adapter_functions.h"
#include "platform/module.h"

namespace host {

inline constexpr char kDriverFile[] = "qmd10iumd32.dll";

// Refused when the file or the entry is missing.
const platform::Module& DriverModule();
PfnOpenAdapter DriverEntry();

}  // namespace host
