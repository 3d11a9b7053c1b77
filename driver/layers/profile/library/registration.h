// Whoever installs a profile library registers it with the user, once for each application and with everything
// encrypted. The machine says with which key, and who may publish such a library; otherwise none is loaded:
//
//     HKEY_LOCAL_MACHINE\SOFTWARE\KALVO\Display\ProfileLibrary             "Key", 32 bytes
//     HKEY_LOCAL_MACHINE\SOFTWARE\KALVO\Display\ProfileLibrary\Publishers  a text each, as their signatures name them
#pragma once

#include "platform/module.h"

#include <string>

// The running executable as the library knows it: in lower case, without folder and extension.
std::string ExecutableName();

enum class GpuKind : uint8_t { Integrated, Discrete };

// The library that is registered for this process, as it was checked. Empty where there is none.
platform::Module LoadRegisteredLibrary(GpuKind gpu);
