/*
 * Runs texture loads, samples, gathers and level of detail queries. ReadTexture picks the function
 * by op for each active lane, and the result passes through the swizzle of SurfaceStep::Set. All
 * but loads gather their coordinates in a TextureLookup; where the level depends on gradients,
 * FootprintOf derives it from them. Gradients may come from neighbouring lanes, so the coordinates
 * of a whole quad must be filled in even where the mask leaves lanes out.
 */
#include "host/gpu/cores/memory_access.h"
#include "host/gpu/cores/stage_resources.h"

#include <bit>
#include <cmath>

namespace host {
namespace {

using isa::Dimension;
using isa::Op;

// The layer of an array isn't among the dimensions, and a cube counts the two of a face.
struct DimensionShape {
    uint8_t dimensions;
    bool isArray, isCube;
};

// Indexed by Dimension, so the rows must keep its order. A dimension added without a row at the
// end would silently get a shape of zeros.
constexpr std::array<DimensionShape, static_cast<size_t>(Dimension::Count)> kShapes = {{
    {0, false, false},  // none
    {1, false, false},  // buffer
    {1, false, false},
    {1, true, false},
    {2, false, false},
    {2, true, false},
    {2, false, false},  // multisampled
    {2, true, false},
    {3, false, false},
    {2, false, true},
    {2, true, true},
}};

const DimensionShape& ShapeOf(const SurfaceStep& step) {
    return kShapes[static_cast<size_t>(step.instruction.surface.dimension)];
}

// A cube is looked up by a direction of three numbers. An array's layer is left out, since it has
// no gradient.
uint32_t Coordinates(const DimensionShape& shape) {
    return shape.isCube ? 3 : shape.dimensions;
}

TextureLookup LookupOf(const SurfaceStep& step, uint32_t lane) {
    const DimensionShape& shape = ShapeOf(step);
    TextureLookup lookup{shape.dimensions, shape.isCube, shape.isArray};
    for (uint32_t i = 0; i < 4; ++i) lookup.at[i] = step.from[0][i]->Number(lane);
    lookup.offset = step.instruction.offset;
    // The fourth source is optional; without it the lookup keeps its default minimum.
    if (step.instruction.from[3]) lookup.minimumLod = step.from[3][0]->Number(lane);
    return lookup;
}

// The difference to the neighbours of the quad.
Gradients QuadGradients(const SurfaceStep& step, uint32_t lane) {
    Gradients gradients;
    for (uint32_t i = 0; i < Coordinates(ShapeOf(step)); ++i) {
        const Lanes& at = *step.from[0][i];
        // Four lanes in a row form a quad, and all of them get the same gradients: for lanes 4 to
        // 7, x is lane 5 minus lane 4 and y is lane 6 minus lane 4.
        const uint32_t quad = lane & ~3u;
        gradients.x[i] = at.Number(quad + 1) - at.Number(quad);
        gradients.y[i] = at.Number(quad + 2) - at.Number(quad);
    }
    return gradients;
}

Gradients GivenGradients(const SurfaceStep& step, uint32_t lane) {
    Gradients gradients;
    for (uint32_t i = 0; i < 3; ++i) {
        gradients.x[i] = step.from[1][i]->Number(lane);
        gradients.y[i] = step.from[2][i]->Number(lane);
    }
    return gradients;
}

Color Sampled(const SurfaceStep& step, const Sampler& sampler, SurfaceView& texture, uint32_t lane) {
    TextureLookup lookup = LookupOf(step, lane);
    // One source with three meanings: the reference of a comparison, the level of SampleLevel or
    // the bias of SampleBias. Other ops leave it unused.
    const float argument = step.from[1][0]->Number(lane);
    const Op op = step.instruction.op;
    if (op == Op::SampleCompare || op == Op::SampleCompareLevelZero) {
        lookup.compares = true;
        lookup.reference = argument;
    }
    // A level that is given needs no gradients, but the sampler's bias still counts.
    if (op == Op::SampleLevel) return SampleTexture(sampler, texture, lookup, {.lod = argument + sampler.lodBias});
    if (op == Op::SampleCompareLevelZero) return SampleTexture(sampler, texture, lookup, {});
    Footprint footprint = FootprintOf(
        sampler, texture, lookup, op == Op::SampleGradient ? GivenGradients(step, lane) : QuadGradients(step, lane));
    // Biases add up: a level of 2.5 with a sampler bias of -0.5 and an argument of 1 gives 3.
    footprint.lod += sampler.lodBias + (op == Op::SampleBias ? argument : 0);
    return SampleTexture(sampler, texture, lookup, footprint);
}

Color Gathered(const SurfaceStep& step, const Sampler& sampler, SurfaceView& texture, uint32_t lane) {
    TextureLookup lookup = LookupOf(step, lane);
    if (step.instruction.from[1]) {
        // Offsets from a register replace those of the instruction. Only the low six bits count,
        // with their sign: 0x1F is 31, 0x20 is -32 and 0x3F is -1.
        for (uint32_t i = 0; i < 2; ++i)
            lookup.offset[i] = static_cast<int8_t>(static_cast<int32_t>((*step.from[1][i])[lane] << 26) >> 26);
    }
    lookup.compares = step.instruction.op == Op::GatherCompare;
    // The reference is in source 2 here, not in source 1 as for samples, because source 1 may hold
    // the offsets.
    if (lookup.compares) lookup.reference = step.from[2][0]->Number(lane);
    return GatherTexels(sampler, texture, lookup, step.instruction.detail);
}

Color LevelOfDetail(const SurfaceStep& step, const Sampler& sampler, const SurfaceView& texture, uint32_t lane) {
    if (texture.IsNull()) return {};
    const TextureLookup lookup = LookupOf(step, lane);
    const float lod = FootprintOf(sampler, texture, lookup, QuadGradients(step, lane)).lod + sampler.lodBias;
    // The first component is the clamped level, the second the level before clamping; both include
    // the sampler's bias.
    return {std::bit_cast<uint32_t>(ClampedLod(sampler, texture, lookup, lod)), std::bit_cast<uint32_t>(lod)};
}

// Integer coordinates; the level stands in w.
Color Loaded(const SurfaceStep& step, SurfaceView& texture, uint32_t lane) {
    const DimensionShape& shape = ShapeOf(step);
    const Color at = step.From(0, lane);
    const bool isBuffer = step.instruction.surface.dimension == Dimension::Buffer;
    const bool isMultisampled = step.instruction.surface.dimension == Dimension::Texture2DMultisampled ||
                                step.instruction.surface.dimension == Dimension::Texture2DMultisampledArray;
    std::array<int32_t, 3> texel{};
    for (uint32_t i = 0; i < 3; ++i) {
        const bool isOffset = i < shape.dimensions && !isBuffer;
        // Added as unsigned numbers, so that overflow wraps instead of being undefined: 5 with an
        // offset of -2 gives 3. Layers and buffer indices get no offset.
        texel[i] = static_cast<int32_t>(at[i] + (isOffset ? static_cast<uint32_t>(step.instruction.offset[i]) : 0));
    }
    SurfaceView::Place place{.x = texel[0]};
    if (shape.dimensions > 1) place.y = texel[1];
    if (shape.dimensions > 2) place.z = texel[2];
    // The layer follows the last coordinate: the second number for a 1D array, the third for a 2D
    // array.
    if (shape.isArray) place.z = texel[shape.dimensions];
    if (!isBuffer && !isMultisampled) place.level = at[3];
    if (isMultisampled) place.sample = (*step.from[1][0])[lane];
    // Levels below the view's minimum read as zeros.
    if (place.level < static_cast<uint32_t>(texture.MinimumLod())) return {};
    return texture.Read(place);
}

bool IsSampling(Op op) {
    return op >= Op::Sample && op <= Op::SampleCompareLevelZero;
}

}  // namespace

bool ReadTexture(StageResources& resources, const SurfaceStep& step) {
    const Op op = step.instruction.op;
    // Loads with another access are left for ReachMemory.
    const bool isLoad = op == Op::Load && step.instruction.surface.access == isa::Access::Texture;
    if (!isLoad && (op < Op::Sample || op > Op::GatherCompare)) return false;
    ForEachBit(step.lanes, [&](uint32_t lane) {
        SurfaceView& texture = resources.SurfaceAt(step.entry[lane]);
        if (isLoad) return step.Set(lane, Loaded(step, texture, lane));
        // Looked up only after loads have returned: they use no sampler, and SamplerAt could
        // refuse a meaningless index.
        const Sampler& sampler = resources.SamplerAt(step.sampler[lane]);
        step.Set(lane, IsSampling(op)            ? Sampled(step, sampler, texture, lane)
                       : op == Op::LevelOfDetail ? LevelOfDetail(step, sampler, texture, lane)
                                                 : Gathered(step, sampler, texture, lane));
    });
    // All textures lie in mapped memory: what doesn't is refused.
    for (Lanes& component : step.second.components) component.Fill(~0u);
    return true;
}

}  // namespace host
