/*
 * Gives pixel kernels their view of a pass: surfaces by binding table entry, push constants,
 * interpolated attributes, and texels to read and write. PassPixel reaches surfaces through the
 * PassSurfaces of its PassRectangle, which opens an image at first use and keeps it. Colours
 * travel as four raw dwords, with floats kept as bits: DecodeTexel and Selected make them on the
 * way in, EncodeTexel takes them on the way out.
 */
#include "host/gpu/passes/pass_pixel.h"

#include "host/gpu/commands/state_codes.h"

#include <bit>
#include <cmath>

namespace host {

// --- surfaces --------------------------------------------------------------------------------------------------------

const Surface& PassSurfaces::At(uint32_t entry) {
    constexpr uint32_t kWidestBuffer = 16384;
    // Entries go from 0 to 15; at() throws above that. A surface is looked up once and then kept,
    // so later calls for the entry get the same one.
    std::optional<Surface>& surface = surfaces_.at(entry);
    if (!surface) {
        surface = BoundSurface(gpu_, entry);
        if (surface->type == SurfaceType::Buffer && surface->shape.width > kWidestBuffer)
            throw Refusal{"an internal pass has a buffer of " + std::to_string(surface->shape.width) +
                          " elements; a surface has at most 16384 side by side"};
    }
    return *surface;
}

SurfaceImage& PassSurfaces::Target(uint32_t entry, uint32_t slice) {
    const Surface& surface = At(entry);
    if (slice >= surface.sliceCount)
        throw Refusal{"slice " + std::to_string(slice) + " lies behind the view's last one"};
    // In a view that starts at slice 4, slice 1 is the surface's slice 5.
    return Open(entry, surface.mip, surface.firstSlice + slice, SurfaceImage::Use::Drawn);
}

SurfaceImage& PassSurfaces::Source(uint32_t entry, uint32_t mip, uint32_t slice) {
    const Surface& surface = At(entry);
    return Open(entry, surface.firstMip + mip, surface.firstSlice + slice, SurfaceImage::Use::Copied);
}

SurfaceImage& PassSurfaces::Open(uint32_t entry, uint32_t mip, uint32_t slice, SurfaceImage::Use use) {
    // The use is part of the key: a surface that is both read and drawn to is opened twice.
    for (Opened& opened : opened_)
        if (opened.entry == entry && opened.mip == mip && opened.slice == slice && opened.use == use)
            return opened.image;
    // Callers may still hold references to earlier images. A deque leaves its elements in place
    // when it grows at the end; a vector could move them.
    return opened_.emplace_back(entry, mip, slice, use, SurfaceImage(gpu_, At(entry), mip, slice, use)).image;
}

// --- what the vertices and the pass carry ----------------------------------------------------------------------------

const Color& PassRectangle::CommonAttribute(uint32_t attribute) const {
    const Color& first = AttributeOf(corners[0], attribute);
    for (const Vertex& corner : corners)
        if (AttributeOf(corner, attribute) != first) throw Refusal{"the corners of a clear carry different colours"};
    return first;
}

uint32_t PassRectangle::Constant(uint32_t index) const {
    constexpr uint32_t kRegisterDwords = 8;
    const CommandDwords constants = gpu.Remembered(code::kConstantsPs);
    if (!Bits(gpu.Remembered(code::kPs)[6], 11, 11))
        throw Refusal{"a kernel reads constants, but 3DSTATE_PS says that it has none"};
    // A length of 2 registers allows the indices 0 to 15.
    if (index >= Bits(constants[1], 15, 0) * kRegisterDwords)
        throw Refusal{"the pass has no constant " + std::to_string(index)};
    return gpu.Load<uint32_t>(gpu.dynamicState + (constants[3] & ~31u) + index * sizeof(uint32_t));
}

PassPixel::Numbers PassPixel::Attribute(uint32_t attribute) const {
    if (!pass_.interpolates) throw Refusal{"a kernel reads an attribute that 3DSTATE_WM doesn't have interpolated"};
    const auto number = [&](int corner, int component) {
        return std::bit_cast<float>(pass_.AttributeOf(pass_.corners[corner], attribute)[component]);
    };
    const auto position = [&](int corner, int component) {
        return std::bit_cast<float>(pass_.corners[corner].slots[1][component]);
    };
    // Corner 1, left bottom, is the origin; corner 0 gives the change across and corner 2 the
    // change upwards. The corners are those before clipping, so a cut area doesn't shift the
    // attributes.
    const float left = position(1, 0), right = position(0, 0), top = position(2, 1), bottom = position(1, 1);
    // Pixel 1 between the edges 0 and 4 has its centre at 1.5, so across is 0.375, and an
    // attribute that runs from 0 to 8 becomes 3.
    const float across = (static_cast<float>(x_) + 0.5f - left) / (right - left);
    const float up = (bottom - static_cast<float>(y_) - 0.5f) / (bottom - top);
    Numbers numbers;
    for (int i = 0; i < 4; ++i)
        numbers[i] = number(1, i) + (number(0, i) - number(1, i)) * across + (number(2, i) - number(1, i)) * up;
    return numbers;
}

PassPixel::Texel2D PassPixel::TexelAt(uint32_t attribute) const {
    const Numbers numbers = Attribute(attribute);
    // Floor, since a cast alone would bring -0.5 to texel 0 instead of -1.
    return {static_cast<int32_t>(std::floor(numbers[0])), static_cast<int32_t>(std::floor(numbers[1]))};
}

uint32_t PassPixel::ComponentsOf(uint32_t entry) const {
    const auto& channels = pass_.surfaces.At(entry).format->channels;
    return static_cast<uint32_t>(std::ranges::count_if(channels, [](Channel channel) { return channel.bits != 0; }));
}

bool PassPixel::HoldsIntegers(uint32_t entry) const {
    const Encoding encoding = pass_.surfaces.At(entry).format->encoding;
    return encoding == Encoding::Uint || encoding == Encoding::Sint;
}

// --- texels ----------------------------------------------------------------------------------------------------------

namespace {

Color Selected(const Surface& surface, const Color& color) {
    constexpr uint32_t kOne = 1, kRed = 4;
    const bool isInteger = surface.format->encoding == Encoding::Uint || surface.format->encoding == Encoding::Sint;
    Color selected{};
    for (int i = 0; i < 4; ++i) {
        // Three bits a component, red's at 11 to 9. Values from 4 to 7 take a channel of the
        // texel, so 6 takes color[2]; 1 gives a one, and the rest leave zero.
        const uint32_t source = surface.channelSources >> (9 - 3 * i) & 7;
        if (source >= kRed) selected[i] = color[source - kRed];
        if (source == kOne) selected[i] = isInteger ? 1 : std::bit_cast<uint32_t>(1.0f);
    }
    return selected;
}

}  // namespace

Color PassPixel::Fetch(uint32_t entry, int32_t x, int32_t y, uint32_t slice, uint32_t sample) const {
    const Surface& surface = pass_.surfaces.At(entry);
    if (surface.type == SurfaceType::Null) return {};
    const SurfaceImage& image = pass_.surfaces.Source(entry, 0, slice);
    // These zeros skip the channel selection, so alpha is zero as well.
    if (!image.Has(x, y) || sample >= surface.shape.sampleCount) return {};
    return Selected(surface, DecodeTexel(*surface.format, image.Read(x, y, sample)));
}

bool PassPixel::IsCleared(uint32_t entry, int32_t x, int32_t y) const {
    const SurfaceImage& image = pass_.surfaces.Source(entry, 0, 0);
    return image.Has(x, y) && image.IsCleared(x, y);
}

Color PassPixel::Filter(uint32_t entry, float u, float v, uint32_t slice) const {
    constexpr uint32_t kLinear = 1;
    const CommandDwords pointer = pass_.gpu.Remembered(code::kSamplersPs);
    const auto sampler = pass_.gpu.Load<uint32_t>(pass_.gpu.dynamicState + pointer[1]);
    const PixelRectangle extent = pass_.surfaces.Source(entry, 0, slice).Extent();
    const auto fetch = [&](float x, float y) {
        // Clamped, so neighbours beyond the edge repeat the last texel instead of giving Fetch's
        // zeros.
        return Fetch(entry, std::clamp(static_cast<int32_t>(x), 0, extent.right - 1),
                     std::clamp(static_cast<int32_t>(y), 0, extent.bottom - 1), slice);
    };
    if (Bits(sampler, 16, 14) != kLinear) return fetch(std::floor(u), std::floor(v));

    // Texel centres lie at halves: u = 2.75 gives left 2 and across 0.25, so three quarters of
    // texel 2 and one quarter of texel 3.
    const float left = std::floor(u - 0.5f), top = std::floor(v - 0.5f);
    const float across = u - 0.5f - left, down = v - 0.5f - top;
    const std::array<Color, 4> texels = {fetch(left, top), fetch(left + 1, top), fetch(left, top + 1),
                                         fetch(left + 1, top + 1)};
    Color filtered;
    for (int i = 0; i < 4; ++i) {
        // Takes the components as floats, so linear filtering needs a format that doesn't hold
        // integers.
        const auto at = [&](int texel) { return std::bit_cast<float>(texels[texel][i]); };
        const float upper = std::lerp(at(0), at(1), across), lower = std::lerp(at(2), at(3), across);
        filtered[i] = std::bit_cast<uint32_t>(std::lerp(upper, lower, down));
    }
    return filtered;
}

void PassPixel::Write(uint32_t entry, const Color& color) {
    const Surface& surface = pass_.surfaces.At(entry);
    if (surface.type == SurfaceType::Null) return;
    SurfaceImage& image = pass_.surfaces.Target(entry, pass_.slice);
    // DrawPass cuts the area to the clip area, not to this target's extent, so pixels outside the
    // image are dropped here.
    if (!image.Has(x_, y_)) return;
    const Texel texel = EncodeTexel(*surface.format, color);
    // Tests whether a sample is given, not its number: sample 0 is written alone too.
    if (sample_) return image.Write(x_, y_, *sample_, texel);
    for (uint32_t sample = 0; sample < surface.shape.sampleCount; ++sample) image.Write(x_, y_, sample, texel);
}

}  // namespace host
