// The pixel shaders that the driver's own colour tables and filter come with: they read the picture from t0 and a table
// from t1, at the texture coordinates of a rectangle that covers the target.
#pragma once

#include <string>

namespace postfx {

// Looks colours up in a table. The constants lead from a colour to the texture coordinate of its entry: scale and
// offset.
std::string LookUpColors();

// Sharpens. The constants are the size of a pixel, that of two, and the weights of the middle and of each neighbour.
std::string FilterPicture();

// Both. The table's constants come last.
std::string FilterAndLookUp();

}  // namespace postfx
