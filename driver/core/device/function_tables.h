// The runtime's tables of device and DXGI functions: what this core writes there.
#pragma once

#include "driver/core/family.h"

namespace CORE {

struct RuntimeLink;

// Whether an interface version is one that the tables are made for.
bool HasFunctionTables(uint32_t interfaceVersion);

// Both write only the entries that the runtime's interface version has.
void InstallFunctions(const RuntimeLink& runtime);

// The GPU is gone: what would need it does nothing from now on, writes zeros where it has outputs, and says that the
// device was removed where it has a result.
void InstallRemovedFunctions(const RuntimeLink& runtime);

}  // namespace CORE
