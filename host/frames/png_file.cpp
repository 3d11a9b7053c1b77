/*
 * Writes one picture to a PNG file through libpng, after dropping alpha and checking that the
 * number of pixels fits the size.
 */
#include "host/frames/png_file.h"

#include <png.h>

#include <stdexcept>
#include <vector>

void WritePng(const std::filesystem::path& path, uint32_t width, uint32_t height, std::span<const uint32_t> pixels) {
    if (pixels.size() != size_t{width} * height) throw std::invalid_argument("a picture needs all its pixels");

    std::vector<uint8_t> rgb;
    rgb.reserve(pixels.size() * 3);
    // The lowest byte of a pixel is red, so the shifts 0, 8 and 16 give the order R, G, B.
    for (const uint32_t pixel : pixels)
        for (const int shift : {0, 8, 16}) rgb.push_back(static_cast<uint8_t>(pixel >> shift));

    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = width;
    image.height = height;
    image.format = PNG_FORMAT_RGB;
    if (!png_image_write_to_file(&image, path.c_str(), 0, rgb.data(), 0, nullptr))
        throw std::runtime_error("Can't write " + path.string() + ": " + image.message);
}
