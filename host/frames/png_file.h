// Pictures for people to look at.
#pragma once

#include <cstdint>
#include <filesystem>
#include <span>

// Writes rows of R8G8B8A8 pixels without gaps. Alpha is left out, as a display does. Throws when the file can't be
// written.
void WritePng(const std::filesystem::path& path, uint32_t width, uint32_t height, std::span<const uint32_t> pixels);
