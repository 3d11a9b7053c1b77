// Filtered reads of textures, as a sampler's record describes them.
#pragma once

#include "host/gpu/surfaces/surface_view.h"

namespace host {

enum class Reduction : uint8_t { Standard, Comparison, Minimum, Maximum };

struct Sampler {
    Sampler() = default;
    Sampler(const GpuContext& gpu, uint64_t recordAddress);

    bool disabled = false;
    bool minifiesLinearly = false, magnifiesLinearly = false, isAnisotropic = false;
    uint32_t mipFilter = 0;
    float lodBias = 0, minimumLod = 0, maximumLod = 14;
    uint32_t comparison = 0;
    std::array<uint8_t, 3> addressModes{};
    Reduction reduction = Reduction::Standard;
    uint32_t mostAnisotropy = 1;  // samples along the longer side
    Color border{};
};

// What an instruction asks of a texture, for one lane. Coordinates are the instruction's: normalised, then the index of
// an array or the direction of a cube.
struct TextureLookup {
    uint32_t dimensions = 2;  // of the texture itself: 1 to 3
    bool isCube = false, isArray = false;
    std::array<float, 4> at{};
    std::array<int8_t, 3> offset{};
    float minimumLod = 0;  // the instruction's own
    bool compares = false;
    float reference = 0;
};

// How the coordinates change from pixel to pixel.
struct Gradients {
    std::array<float, 3> x{}, y{};
};

// The level of detail and how far its footprint reaches along the longer side.
struct Footprint {
    float lod = 0;                 // before clamping
    float samples = 1;             // of an anisotropic filter
    std::array<float, 3> along{};  // the longer side, in normalised coordinates
};
Footprint FootprintOf(const Sampler& sampler, const SurfaceView& texture, const TextureLookup& lookup,
                      const Gradients& gradients);

float ClampedLod(const Sampler& sampler, const SurfaceView& texture, const TextureLookup& lookup, float lod);

Color SampleTexture(const Sampler& sampler, SurfaceView& texture, const TextureLookup& lookup,
                    const Footprint& footprint);

// One component of the four texels that a bilinear filter would mix: lower left, lower right, upper right, upper left.
Color GatherTexels(const Sampler& sampler, SurfaceView& texture, const TextureLookup& lookup, uint32_t component);

}  // namespace host
