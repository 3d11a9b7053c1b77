// The profile library's part in a device: memory, hooks and parameters.
#pragma once

#include "ddi/adapter_functions.h"

struct Adapter;
struct ProfileDevice;

// Bytes that a library takes behind the layer's own part of a device.
SIZE_T LibraryBytes(const Adapter& adapter);

// Brings the library and a new device together.
void JoinLibrary(ProfileDevice& device, Adapter& adapter);
