// By which name applications are known: a packaged one by its application user model id, others by their file.
#pragma once

#include "driver/applications/profile.h"

#include <string>

enum class Extension : bool { Dropped, Kept };  // of a file's name

// Empty where the system doesn't tell.
std::string ApplicationName(Extension extension = Extension::Dropped);

// Whether this process puts the desktop's windows together.
bool IsCompositor();

// Post-processing for single applications keeps out of the desktop's own processes, browsers and offices.
bool IsWorthEffect(Feature effect);
