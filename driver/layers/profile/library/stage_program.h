// Settings for the compilation of shaders that the profile library has for this process. They come as a little program.
#pragma once

#include "driver/applications/stage_settings.h"

struct LibraryProfile;

// The driver's own where the library has none. Null is no library.
StageSettings FindStageSettings(const LibraryProfile* library, std::string_view application);
