// Blending: how the colours of a pixel reach the targets.
#pragma once

#include "host/gpu/surfaces/surface_image.h"

#include <map>

namespace host {

class RenderTargets {
public:
    RenderTargets(GpuContext& gpu, uint32_t written);  // mask of those that the kernel writes

    static constexpr uint32_t kCount = 8;
    using Colors = std::array<Color, kCount>;  // of the kernel's outputs, by target

    bool IsEmpty() const { return targets_.empty(); }
    bool CoversByAlpha() const { return coversByAlpha_; }
    void Write(uint32_t slice, uint32_t x, uint32_t y, uint32_t coverage, const Colors& colors);

private:
    struct Blend {
        bool enabled = false;
        bool clamps = false;  // what it mixes, to what the target can hold
        uint32_t colorSource = 0, colorTarget = 0, colorFunction = 0;
        uint32_t alphaSource = 0, alphaTarget = 0, alphaFunction = 0;
        uint32_t written = 0xF;  // components
        bool combines = false;   // by a logic operation
        uint32_t operation = 0;
    };
    struct Target {
        uint32_t index;
        Surface surface;
        Blend blend;
        Texel writtenBits;
        std::map<uint32_t, SurfaceImage> images;  // by slice

        bool ReadsItself() const { return blend.enabled || blend.combines || blend.written != 0xF; }
    };
    using Numbers = std::array<float, 4>;

    Blend ReadBlend(const std::array<uint32_t, 17>& state, uint32_t target) const;
    SurfaceImage& ImageOf(Target& target, uint32_t slice);
    Texel Combined(const Target& target, const Color& source, const Color& second, const Texel& before) const;
    static Numbers Blended(const Blend& blend, const Numbers& source, const Numbers& second, const Numbers& before,
                           const Numbers& constant);

    GpuContext& gpu_;
    std::vector<Target> targets_;
    Color factor_{};
    bool coversByAlpha_ = false;
};

}  // namespace host
