/*
 * Stores rendered pixels as PNG files in the folder from the options. WritePicture puts the path
 * together and WritePng converts the pixels and hands them to libpng. Neither creates a folder, so
 * CreatePictureFolder has to come first.
 */
#include "host/frames/pictures.h"

#include "host/kernel/default_adapter.h"

#include <png.h>

#include <stdexcept>
#include <vector>

namespace {

void WritePng(const std::filesystem::path& path, FrameSize size, std::span<const uint32_t> pixels) {
    // Widened to size_t before the product, which could otherwise wrap around in 32 bits and let a
    // wrong count pass.
    if (pixels.size() != size_t{size.width} * size.height)
        throw std::invalid_argument("a picture needs all its pixels");

    std::vector<uint8_t> rgb;
    rgb.reserve(pixels.size() * 3);
    // Red lies in the lowest byte: 0xFF332211 becomes 0x11, 0x22, 0x33.
    for (const uint32_t pixel : pixels)
        for (const int shift : {0, 8, 16}) rgb.push_back(static_cast<uint8_t>(pixel >> shift));

    png_image image{};
    image.version = PNG_IMAGE_VERSION;
    image.width = size.width;
    image.height = size.height;
    image.format = PNG_FORMAT_RGB;
    if (!png_image_write_to_file(&image, path.c_str(), 0, rgb.data(), 0, nullptr))
        throw std::runtime_error("Can't write " + path.string() + ": " + image.message);
}

}  // namespace

void CreatePictureFolder(const Options& options) {
    std::error_code error;
    // A folder that is already there is no error.
    std::filesystem::create_directories(options.folder, error);
    if (error) throw std::runtime_error("Can't create the folder " + options.folder.string() + ": " + error.message());
}

std::string WritePicture(const Options& options, Family family, std::string_view name, FrameSize size,
                         std::span<const uint32_t> pixels) {
    // The family is part of the name, so processes for different families don't overwrite each
    // other's pictures.
    const auto path = options.folder / std::string(host::NameOf(family)).append("-").append(name).append(".png");
    WritePng(path, size, pixels);
    return path.string();
}
