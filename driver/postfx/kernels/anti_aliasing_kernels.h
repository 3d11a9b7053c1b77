// The compute shaders that smooth edges. They look for steps in the edges of a picture, where a slanted line crosses
// from one row or column of pixels to the next, and blend the pixels beside the line as far as the line would cover
// them.
#pragma once

#include <cstdint>
#include <string>

namespace postfx {

// What the shaders pass to each other through the control buffer: the place of each number in bytes.
struct AaControl {
    static constexpr uint32_t kGroups = 0;  // three numbers, for an indirect dispatch
    static constexpr uint32_t kCount = 12;  // of what that dispatch goes through
    static constexpr uint32_t kCorners = 16, kQuads = 32, kItems = 48;
    static constexpr uint32_t kBytes = 64;
};

// Colours on their way from one shader to the next.
enum class ColorRange : uint8_t { UpToTwo, Float };

enum class ColorStore : uint8_t {
    Plain,
    Srgb,  // the view that is written doesn't encode
    Float,
    Packed,  // R10G10B10A2 in one number
};

// Finds edges and, among them, corners. 14 x 14 blocks of 2 x 2 pixels a group.
inline constexpr uint32_t kAaPixelsPerGroup = 28;
std::string FindEdges();

// Group (1, 0, 0) sets up the next dispatch to go through all corners, group (0, 1, 0) through all quads.
std::string CountWork();

// Follows the lines that meet in a step, and lists what each pixel beside them is blended to.
std::string BlendLines(ColorRange range);

// Writes the blended pixels.
std::string StoreColors(ColorStore store);

}  // namespace postfx
