// Pictures for people to look at.
#pragma once

#include "host/frames/options.h"

#include <span>
#include <string>
#include <string_view>

// Throws when there can be none, as the next function does when the file can't be written.
void CreatePictureFolder(const Options& options);

// Writes rows of R8G8B8A8 pixels without gaps, and returns where. Alpha is left out, as a display does.
std::string WritePicture(const Options& options, Family family, std::string_view name, FrameSize size,
                         std::span<const uint32_t> pixels);
