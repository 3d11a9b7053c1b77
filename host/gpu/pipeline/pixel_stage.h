// The pixel stage: tests depth, runs the kernel on quads of pixels, and hands their colours to the targets.
#pragma once

#include "host/gpu/cores/stage_resources.h"
#include "host/gpu/pipeline/depth_test.h"
#include "host/gpu/pipeline/render_targets.h"
#include "host/gpu/pipeline/sample_positions.h"
#include "host/gpu/pipeline/vertices.h"

namespace host {

// What all pixels of a primitive share beside its corners.
struct PrimitiveFacts {
    const Slot* leading = nullptr;  // the vertex whose constant attributes count
    uint32_t slots = 0;             // of each vertex
    uint32_t id = 0;
    uint32_t slice = 0;  // of the targets
    bool isFront = true;
    float depthOffset = 0;
    float minimumDepth = 0, maximumDepth = 1;
};

// Something that is linear over the screen, in pixels.
struct Plane {
    double x = 0, y = 0, start = 0;

    float At(float px, float py) const { return static_cast<float>(start + x * px + y * py); }
};

// A triangle for interpolation. Lines and points are triangles that change along one direction or none.
struct InterpolatedTriangle {
    std::array<const Slot*, 3> vertices{};
    std::array<Plane, 2> weights;  // of the second and the third vertex
    std::array<float, 3> reciprocalW{};
    std::array<float, 3> depth{};
};

class PixelStage final : public StageWork {
public:
    explicit PixelStage(GpuContext& gpu);

    uint32_t Samples() const { return samples_; }
    // From a pixel's corner, in 1/256 of it.
    struct Offset {
        int32_t x, y;
    };
    Offset SampleAt(uint32_t sample) const { return positions_[sample]; }

    float DepthStepNear(float depth) const { return depthTest_.StepNear(depth); }

    // A primitive, then its quads.
    void Begin(const InterpolatedTriangle& triangle, const PrimitiveFacts& facts);
    // Coverage of the upper left, upper right, lower left and lower right pixel: a bit a sample. x and y are even.
    void Add(int32_t x, int32_t y, const std::array<uint32_t, 4>& coverage);
    // Pixels may wait for others until this.
    void Finish() { Flush(); }

private:
    struct Attribute {
        std::array<std::array<float, 4>, 3> corners;  // the first, and how the others differ from it
        bool isConstant;
        Slot constant;
    };
    struct Primitive {
        InterpolatedTriangle triangle;
        PrimitiveFacts facts;
        size_t firstAttribute;
    };
    struct Pixel {
        int32_t x, y;
        uint32_t coverage;
        uint32_t primitive;
        uint32_t sample;  // the only one it is run for, or kAllSamples
    };
    static constexpr uint32_t kAllSamples = ~0u;

    struct Weights {
        float second, third;
    };

    void AddAttributes(const InterpolatedTriangle& triangle, const PrimitiveFacts& facts);
    void AddQuad(int32_t x, int32_t y, const std::array<uint32_t, 4>& coverage, uint32_t sample);
    void Flush();
    void TestEarly();
    void Shade();
    void SetSystemValues();
    void SetAttributes();
    bool Merge();
    uint32_t OutputCoverage(uint32_t lane);

    SamplePosition SampleFromCentre(uint32_t sample) const;
    SamplePosition CentroidOf(const Pixel& pixel) const;
    SamplePosition PlaceOf(const Pixel& pixel, isa::Interpolation mode) const;
    Weights WeightsAt(const Pixel& pixel, SamplePosition place, bool perspective) const;
    float DepthAt(const Pixel& pixel, uint32_t sample) const;
    void Interpolate(uint32_t attribute, Place place, const LaneRegister& where, LaneRegister& result) override;
    uint32_t TargetSamples() const override { return samples_; }

    GpuContext& gpu_;
    const CommandDwords stage_, extra_, setup_;
    std::optional<Kernel> kernel_;
    std::optional<StageResources> resources_;
    std::optional<ShaderCore> core_;
    std::optional<RenderTargets> targets_;  // without a kernel nobody writes them
    DepthTest depthTest_;

    // log2 + 1 of the samples that the rasterizer takes although targets have one; 0: as many as they have.
    const uint32_t forcedSamples_;
    const uint32_t samples_;
    std::array<Offset, kMostSamples> positions_{};
    const uint32_t sampleMask_;
    uint32_t attributeOffset_ = 0;  // slots of a vertex before the first attribute
    bool testsEarly_ = false;
    bool perSample_ = false;

    std::vector<Primitive> primitives_;
    std::vector<Attribute> attributes_;
    std::array<Pixel, kLanes> pixels_{};
    uint32_t lanes_ = 0;
    bool countsInvocations_ = false;
};

}  // namespace host
