/*
 * Writes the colours of pixels into the bound targets. The constructor reads the blend and surface
 * state once and keeps only targets that are written and have a component to take. For each pixel,
 * Write goes through these: a colour that needs nothing from the stored texel is encoded once for
 * all samples, otherwise Combined blends, applies the bitwise operation and masks for each sample.
 * Images are opened when a slice is first written and are kept with their target.
 */
#include "host/gpu/pipeline/render_targets.h"

#include "host/gpu/commands/state_codes.h"
#include "host/gpu/cores/lanes.h"
#include "host/gpu/surfaces/binding_table.h"

#include <algorithm>
#include <bit>

namespace host {
namespace {

using Numbers = std::array<float, 4>;

// The numbers are those of the blend state's function fields, so they cannot be reordered.
enum Function : uint32_t { kAdd = 0, kSubtract = 1, kSubtractSource = 2, kMinimum = 3, kMaximum = 4 };

// Colours carry their components as raw 32 bits; this reads them as floats without converting, and
// ColorOf goes the other way.
Numbers NumbersOf(const Color& color) {
    Numbers numbers;
    for (int i = 0; i < 4; ++i) numbers[i] = std::bit_cast<float>(color[i]);
    return numbers;
}

Color ColorOf(const Numbers& numbers) {
    Color color;
    for (int i = 0; i < 4; ++i) color[i] = std::bit_cast<uint32_t>(numbers[i]);
    return color;
}

// To what the format can hold. Not a number becomes the least.
Numbers Clamped(const Numbers& color, Encoding encoding) {
    if (encoding != Encoding::Unorm && encoding != Encoding::Srgb && encoding != Encoding::Snorm) return color;
    const float least = encoding == Encoding::Snorm ? -1 : 0;
    Numbers clamped;
    // A comparison with not a number is false, which selects the least. For Snorm, -1.5 becomes -1
    // and 1.2 becomes 1.
    for (int i = 0; i < 4; ++i) clamped[i] = color[i] > least ? std::min(color[i], 1.0f) : least;
    return clamped;
}

// What the factors choose from, for one component.
struct Factors {
    // References only, so the four colours must outlive this.
    const Numbers &source, &second, &before, &constant;

    float operator()(uint32_t code, int component) const {
        // This bit asks for 1 minus the factor: 0x13 is 1 - source alpha, and 0x11 is 1 - 1, which
        // makes zero.
        constexpr uint32_t kInverse = 0x10;
        const float factor = Plain(code & ~kInverse, component);
        return code & kInverse ? 1 - factor : factor;
    }

private:
    float Plain(uint32_t code, int component) const {
        switch (code) {
            case 1:
                return 1;
            case 2:
                return source[component];
            case 3:
                return source[3];
            case 4:
                return before[3];
            case 5:
                return before[component];
            case 6:
                // Source alpha, but no more than the target has left: 0.7 over a stored alpha of
                // 0.6 gives 0.4.
                return component == 3 ? 1 : std::min(source[3], 1 - before[3]);
            case 7:
                return constant[component];
            case 8:
                return constant[3];
            case 9:
                return second[component];
            case 10:
                return second[3];
            default:
                throw Refusal{"a blend state has factor " + Hex(code) + ", which is none"};
        }
    }
};

// Minimum and maximum ignore the factors. Blended still works these out first, so an unknown
// factor code throws even then.
float Joined(uint32_t function, float source, float sourceFactor, float before, float beforeFactor) {
    switch (function) {
        case kAdd:
            return source * sourceFactor + before * beforeFactor;
        case kSubtract:
            return source * sourceFactor - before * beforeFactor;
        case kSubtractSource:
            return before * beforeFactor - source * sourceFactor;
        case kMinimum:
            return std::min(source, before);
        case kMaximum:
            return std::max(source, before);
        default:
            throw Refusal{"a blend state has function " + std::to_string(function) + ", which is none"};
    }
}

// Bit 3 of the operation: source and target set; 2: source alone; 1: target alone; 0: neither.
uint32_t Combine(uint32_t operation, uint32_t source, uint32_t before) {
    // Operation 6 is exclusive or: source 1100 and before 1010 give 0110. 12 yields the source and
    // 10 keeps the target.
    uint32_t result = 0;
    if (operation & 8) result |= source & before;
    if (operation & 4) result |= source & ~before;
    if (operation & 2) result |= ~source & before;
    if (operation & 1) result |= ~source & ~before;
    return result;
}

// The bits of a texel that hold these components.
Texel BitsOf(const SurfaceFormat& format, uint32_t components) {
    Texel bits{};
    uint32_t at = 0;
    for (const auto [component, count] : format.channels) {
        // Channels follow one another from the lowest bit, and skipped ones still advance the
        // position. Four channels of 8 bits for components 0 to 3, with components = 0101 in
        // binary, give 0x00FF00FF. A chosen channel needs 1 to 32 bits within one word.
        if (component != Channel::kNone && components >> component & 1) bits[at / 32] |= ~0u >> (32 - count) << at % 32;
        at += count;
    }
    return bits;
}

bool IsInteger(const SurfaceFormat& format) {
    return format.encoding == Encoding::Uint || format.encoding == Encoding::Sint;
}

}  // namespace

RenderTargets::RenderTargets(GpuContext& gpu, uint32_t written) : gpu_(gpu) {
    const uint64_t heap = gpu.dynamicState;
    // The low 6 bits of the pointer are not part of the address. One common word is followed by
    // two for each target.
    const auto state = gpu.Load<std::array<uint32_t, 17>>(heap + (gpu.Remembered(code::kBlend)[1] & ~0x3Fu));
    const auto colorCalc = gpu.Load<std::array<uint32_t, 6>>(heap + (gpu.Remembered(code::kColorCalc)[1] & ~0x3Fu));
    factor_ = {colorCalc[2], colorCalc[3], colorCalc[4], colorCalc[5]};
    coversByAlpha_ = Bits(state[0], 31, 31) && written & 1;
    for (uint32_t i = 0; i < kCount; ++i) {
        // Entry 0 of the binding table is passed over: target 0 has entry 1. An offset of 0 leaves
        // the target out.
        const uint32_t offset = written >> i & 1 ? BindingTableEntry(gpu, isa::Stage::Pixel, 1 + i) : 0;
        if (!offset) continue;
        Target target{
            .index = i, .surface = ReadSurfaceState(gpu, gpu.surfaceState + offset), .blend = ReadBlend(state, i)};
        if (target.surface.type == SurfaceType::Null || !target.blend.written) continue;
        target.writtenBits = BitsOf(*target.surface.format, target.blend.written);
        // Integer texels are not floats to be multiplied by factors, so blending is off for them
        // whatever the state says. The bitwise operation still applies.
        if (IsInteger(*target.surface.format)) target.blend.enabled = false;
        targets_.push_back(std::move(target));
    }
}

RenderTargets::Blend RenderTargets::ReadBlend(const std::array<uint32_t, 17>& state, uint32_t target) const {
    const uint32_t first = state[1 + 2 * target], second = state[2 + 2 * target];
    const uint32_t omitted = Bits(first, 3, 0);  // alpha, red, green, blue from the highest bit down
    const bool isIndependent = Bits(state[0], 30, 30);
    // The state names what to omit, while written names what to keep, with red in bit 0 and alpha
    // in bit 3: omitted = 8 gives 7, all but alpha.
    Blend blend{
        .enabled = Bits(first, 31, 31) != 0,
        .clamps = Bits(second, 1, 1) != 0,
        .colorSource = Bits(first, 30, 26),
        .colorTarget = Bits(first, 25, 21),
        .colorFunction = Bits(first, 20, 18),
        .alphaSource = Bits(first, 17, 13),
        .alphaTarget = Bits(first, 12, 8),
        .alphaFunction = Bits(first, 7, 5),
        .written =
            (omitted & 4 ? 0u : 1u) | (omitted & 2 ? 0u : 2u) | (omitted & 1 ? 0u : 4u) | (omitted & 8 ? 0u : 8u),
        .combines = Bits(second, 31, 31) != 0,
        .operation = Bits(second, 30, 27),
    };
    // Copying the codes is enough, because Factors picks by component: a factor of source colour
    // means source alpha when used for alpha.
    if (!isIndependent) {
        blend.alphaSource = blend.colorSource;
        blend.alphaTarget = blend.colorTarget;
        blend.alphaFunction = blend.colorFunction;
    }
    return blend;
}

SurfaceImage& RenderTargets::ImageOf(Target& target, uint32_t slice) {
    // The key is the slice counted from the surface's first: with firstSlice 4, slice 2 opens
    // slice 6 of the surface.
    const auto found = target.images.find(slice);
    if (found != target.images.end()) return found->second;
    return target.images
        .try_emplace(slice, gpu_, target.surface, target.surface.mip, target.surface.firstSlice + slice,
                     SurfaceImage::Use::Drawn)
        .first->second;
}

void RenderTargets::Write(uint32_t slice, uint32_t x, uint32_t y, uint32_t coverage, const Colors& colors) {
    for (Target& target : targets_) {
        // A slice past the surface's last falls back to the first.
        SurfaceImage& image = ImageOf(target, slice < target.surface.sliceCount ? slice : 0);
        if (!image.Has(static_cast<int32_t>(x), static_cast<int32_t>(y))) continue;
        // Every target takes its second source from colour 1, whatever its own index.
        const Color &source = colors[target.index], &second = colors[1];
        const bool readsItself = target.ReadsItself();
        const Texel plain = readsItself ? Texel{} : EncodeTexel(*target.surface.format, source);
        // Coverage bits beyond the target's samples are dropped: 10110 in binary on 4 samples
        // leaves samples 1 and 2.
        ForEachBit(coverage & ((1u << target.surface.shape.sampleCount) - 1), [&](uint32_t sample) {
            image.Write(x, y, sample, readsItself ? Combined(target, source, second, image.Read(x, y, sample)) : plain);
        });
    }
}

Texel RenderTargets::Combined(const Target& target, const Color& source, const Color& second,
                              const Texel& before) const {
    const SurfaceFormat& format = *target.surface.format;
    Texel result;
    if (target.blend.enabled) {
        const auto given = [&](const Color& color) {
            // Only what comes from outside is clamped; the stored colour was decoded from the
            // format itself.
            return target.blend.clamps ? Clamped(NumbersOf(color), format.encoding) : NumbersOf(color);
        };
        const Numbers stored = NumbersOf(DecodeTexel(format, before));
        result =
            EncodeTexel(format, ColorOf(Blended(target.blend, given(source), given(second), stored, given(factor_))));
    } else {
        result = EncodeTexel(format, source);
    }
    for (int i = 0; i < 4; ++i) {
        if (target.blend.combines) result[i] = Combine(target.blend.operation, result[i], before[i]);
        // Masking comes last, on encoded bits, so omitted components keep their exact bits: before
        // 0x11223344, result 0xAABBCCDD and mask 0x00FFFFFF give 0x11BBCCDD.
        result[i] = (result[i] & target.writtenBits[i]) | (before[i] & ~target.writtenBits[i]);
    }
    return result;
}

RenderTargets::Numbers RenderTargets::Blended(const Blend& blend, const Numbers& source, const Numbers& second,
                                              const Numbers& before, const Numbers& constant) {
    const Factors factor{source, second, before, constant};
    Numbers result;
    for (int i = 0; i < 4; ++i) {
        const bool isAlpha = i == 3;
        // With source alpha 0.25 and factors 3 and 0x13, a source of 1 over 0.2 becomes 1 * 0.25 +
        // 0.2 * 0.75 = 0.4. Unknown codes throw here, at the first blended sample, as ReadBlend
        // does not check them.
        result[i] = Joined(isAlpha ? blend.alphaFunction : blend.colorFunction, source[i],
                           factor(isAlpha ? blend.alphaSource : blend.colorSource, i), before[i],
                           factor(isAlpha ? blend.alphaTarget : blend.colorTarget, i));
    }
    return result;
}

}  // namespace host
