/*
 * Gathers the covered 2x2 quads of primitives into a batch of lanes, runs the pixel kernel on it
 * and writes what survives the depth and stencil test. Begin stores a primitive and has to come
 * before the Add calls for its quads. A full batch flushes itself; a last, partly filled one waits
 * for a call of Flush. Flush tests early if it may, then shades and merges. Pixels refer to
 * primitives_ by place, and these to attributes_, so neither may be cut back while a pixel that
 * uses it is waiting.
 */
#include "host/gpu/pipeline/pixel_stage.h"

#include "host/gpu/pipeline/stage_memory.h"
#include "host/gpu/pipeline/vertex_output.h"

#include <algorithm>
#include <cmath>

namespace host {
namespace {

using isa::Interpolation;
using isa::SystemValue;

// With several kernels, those of 8, 32 and 16 lanes have places of their own. All do the same work.
uint64_t KernelAddress(CommandDwords stage) {
    // Bits 0, 1 and 2 stand for 8, 16 and 32 lanes. A lone kernel, or one of 8 lanes, sits at
    // dword 1; 16 and 32 together, widths 6, lead to dword 8.
    const uint32_t widths = Bits(stage[6], 2, 0);
    if (!widths) throw Refusal{"the pixel stage is on without a kernel"};
    const bool isFirst = std::has_single_bit(widths) || widths & 1;
    return AddressIn(stage, isFirst ? 1 : 8, 6);
}

// Of the widest, which does most of the work.
uint32_t ThreadLanes(CommandDwords stage) {
    // Widths 1 give 4 << 1 = 8 lanes, widths 3 give 16 and widths 7 give 32.
    return 4u << std::bit_width(Bits(stage[6], 2, 0));
}

bool IsPerspective(Interpolation mode) {
    return mode <= Interpolation::PerspectiveSample;
}

}  // namespace

// samples_ is worked out from forcedSamples_ and sampleMask_ from samples_, so their declarations
// must keep that order. A forced count is its exponent plus one, with 0 for none: 3 makes 1 << 2 =
// 4 samples and a mask of at most 15.
PixelStage::PixelStage(GpuContext& gpu)
    : gpu_(gpu),
      stage_(gpu.Remembered(code::kPs)),
      extra_(gpu.Remembered(code::kPsExtra)),
      setup_(gpu.Remembered(code::kSbe)),
      depthTest_(gpu),
      forcedSamples_(Bits(gpu.Remembered(code::kRaster)[1], 20, 18)),
      samples_(1u << (forcedSamples_ ? forcedSamples_ - 1 : Bits(gpu.RememberedOrZero(code::kMultisample)[1], 3, 1))),
      sampleMask_(gpu.Remembered(code::kSampleMask)[1] & ((1u << samples_) - 1)) {
    const uint32_t* pattern = samples_ > 1 ? &gpu.Remembered(code::kSamplePattern)[1] : kStandardPattern.data();
    for (uint32_t sample = 0; sample < samples_; ++sample) {
        const uint8_t place = SampleCode(pattern, samples_, sample);
        // A code holds x and y in sixteenths of a pixel, four bits each; positions_ holds 256ths.
        // Code 0x4C becomes 64 and 192, a quarter and three quarters of the pixel.
        positions_[sample] = {(place >> 4) * 16, (place & 15) * 16};
    }
    // Without a kernel the optional members stay empty, and Flush goes no further than the depth
    // test.
    if (!Bits(extra_[1], 31, 31)) return;

    kernel_ = LoadKernel(gpu, gpu.instructions + KernelAddress(stage_), isa::Stage::Pixel);
    targets_.emplace(gpu, kernel_->header.writtenTargets);
    resources_.emplace(gpu, isa::Stage::Pixel);
    resources_->CheckPushConstants(kernel_->header);
    CheckScratch(gpu, *kernel_, stage_, 4);
    const bool writesTargets = !Bits(extra_[1], 30, 30) && !targets_->IsEmpty();
    if (writesTargets && !Bits(gpu.Remembered(code::kPsBlend)[1], 30, 30))
        throw Refusal{"3DSTATE_PS_BLEND says that no target is written, but one is bound"};
    core_.emplace(*kernel_, *resources_, *this);
    core_->threadLanes = ThreadLanes(stage_);
    const CommandDwords wm = gpu.Remembered(code::kWm);
    countsInvocations_ = Bits(wm[1], 31, 31);
    perSample_ = Bits(extra_[1], 6, 6);
    // Whatever only the kernel can tell keeps the test waiting for it, unless it asks for the test first.
    constexpr uint32_t kBeforeKernel = 2, kWaits = 1u << 28 | 3u << 26 | 1u << 7 | 1u << 5 | 1u << 2;
    // Mode 2 tests before the kernel, and 1 and 3 after it. Mode 0 tests early unless a bit of
    // kWaits is set or alpha decides the coverage. Among those bits are the ones by which Merge
    // takes depth (27 and 26), stencil (5) and coverage (7) from the kernel.
    const uint32_t early = Bits(wm[1], 22, 21);
    testsEarly_ = early == kBeforeKernel || (early == 0 && !(extra_[1] & kWaits) && !targets_->CoversByAlpha());
    const bool isForced = Bits(setup_[1], 28, 28);
    attributeOffset_ = isForced ? Bits(setup_[1], 10, 5) * 2 : LastVertexOutput(gpu).firstAttribute;
}

// --- collecting quads ------------------------------------------------------------------------------------------------

void PixelStage::Begin(const InterpolatedTriangle& triangle, const PrimitiveFacts& facts) {
    // Primitives without pixels that still wait are forgotten.
    const size_t waiting = lanes_ ? pixels_[lanes_ - 1].primitive + size_t{1} : 0;
    // Pixels are queued in the order of primitives, so the last one names the highest primitive in
    // use. If that is 2, waiting is 3, and entries from 3 on go together with their attributes.
    // Otherwise a run of primitives without pixels would pile up.
    if (waiting < primitives_.size()) {
        attributes_.resize(primitives_[waiting].firstAttribute);
        primitives_.resize(waiting);
    }
    primitives_.push_back({triangle, facts, attributes_.size()});
    if (kernel_) AddAttributes(triangle, facts);
}

// Copied, since vertices live no longer than their primitive.
void PixelStage::AddAttributes(const InterpolatedTriangle& triangle, const PrimitiveFacts& facts) {
    const CommandDwords swizzle = gpu_.RememberedOrZero(code::kSwizzle);
    const bool isSwizzled = Bits(setup_[1], 21, 21);
    for (uint32_t i = 0; i < kernel_->header.inputs; ++i) {
        // Each dword from 1 on describes two attributes: number 5 finds its source in the upper
        // half of dword 3. From 16 on an attribute is its own source.
        const uint32_t source = isSwizzled && i < 16 ? swizzle[1 + i / 2] >> i % 2 * 16 & 0x1F : i;
        const uint32_t slot = attributeOffset_ + source;
        const bool isWritten = slot < facts.slots;  // else it is 0
        Attribute attribute{.isConstant = (setup_[3] >> i & 1) != 0 || !isWritten};
        if (attribute.isConstant) {
            attribute.constant = isWritten ? facts.leading[slot] : Slot{};
        } else {
            // Kept as the first corner and the differences to it, so that two weights suffice:
            // start + second * toSecond + third * toThird.
            for (int c = 0; c < 4; ++c) {
                const auto at = [&](int corner) { return NumberIn(triangle.vertices[corner][slot][c]); };
                attribute.corners[0][c] = at(0);
                attribute.corners[1][c] = at(1) - at(0);
                attribute.corners[2][c] = at(2) - at(0);
            }
        }
        const uint32_t replaced = Bits(setup_[1], 4, 0) == i ? Bits(setup_[1], 19, 16) : 0;
        for (int c = 0; c < 4; ++c) {
            if (!(replaced >> c & 1)) continue;
            attribute.constant[c] = facts.id;
            attribute.isConstant = true;
        }
        attributes_.push_back(attribute);
    }
}

void PixelStage::Add(int32_t x, int32_t y, const std::array<uint32_t, 4>& coverage) {
    std::array<uint32_t, 4> covered;
    uint32_t any = 0;
    for (int i = 0; i < 4; ++i) any |= covered[i] = coverage[i] & sampleMask_;
    if (!any) return;
    if (!perSample_) return AddQuad(x, y, covered, kAllSamples);
    // Each sample covered anywhere in the quad gets a quad of its own. Coverage 1, 3, 0, 0 gives
    // sample 0 with 1, 1, 0, 0 and sample 1 with 0, 2, 0, 0.
    ForEachBit(any, [&](uint32_t sample) {
        std::array<uint32_t, 4> one;
        for (int i = 0; i < 4; ++i) one[i] = covered[i] & 1u << sample;
        AddQuad(x, y, one, sample);
    });
}

void PixelStage::AddQuad(int32_t x, int32_t y, const std::array<uint32_t, 4>& coverage, uint32_t sample) {
    const auto primitive = static_cast<uint32_t>(primitives_.size() - 1);
    // Uncovered pixels take a lane as well, so a quad stays whole. Room is checked only after four
    // lanes are stored, so kLanes has to be a multiple of four.
    for (int i = 0; i < 4; ++i) pixels_[lanes_++] = {x + i % 2, y + i / 2, coverage[i], primitive, sample};
    if (lanes_ < kLanes) return;
    // The primitive goes on, the ones before are done.
    const Primitive current = primitives_.back();
    Flush();
    // No pixel waits after the flush, so places may change. The current primitive is the last one,
    // so its attributes reach to the end of attributes_; they move to the front and firstAttribute
    // becomes 0.
    if (primitives_.size() > 1) {
        std::vector<Attribute> kept(attributes_.begin() + static_cast<ptrdiff_t>(current.firstAttribute),
                                    attributes_.end());
        attributes_ = std::move(kept);
        primitives_ = {current};
        primitives_[0].firstAttribute = 0;
    }
}

void PixelStage::Flush() {
    if (!lanes_) return;
    // Without a kernel Merge is not reached, so this is the only test that runs.
    if (testsEarly_ || !kernel_) TestEarly();
    if (kernel_) {
        constexpr int kOptimisesStencil = 5;
        const bool testsFirst = gpu_.registers.Get(reg::kStencilOptimisation) >> kOptimisesStencil & 1;
        const uint64_t before = gpu_.clock;
        Shade();
        // When the test rejects everything that the kernel offered, and the register bit is set,
        // the time it took is taken back, as though the test had come first.
        if (!Merge() && testsFirst) gpu_.clock = before;
    }
    lanes_ = 0;
}

// --- places ----------------------------------------------------------------------------------------------------------

SamplePosition PixelStage::SampleFromCentre(uint32_t sample) const {
    const auto [x, y] = positions_[sample];
    return {static_cast<float>(x) / 256 - 0.5f, static_cast<float>(y) / 256 - 0.5f};
}

// The centre where the whole pixel is covered, else a covered sample.
SamplePosition PixelStage::CentroidOf(const Pixel& pixel) const {
    const uint32_t all = (1u << samples_) - 1;
    // Uncovered pixels use the centre too. With four samples, coverage 12 picks sample 2, the
    // lowest one covered.
    if (pixel.coverage == 0 || pixel.coverage == all) return {};
    return SampleFromCentre(std::countr_zero(pixel.coverage));
}

SamplePosition PixelStage::PlaceOf(const Pixel& pixel, Interpolation mode) const {
    const bool atCentroid = mode == Interpolation::PerspectiveCentroid || mode == Interpolation::LinearCentroid;
    const bool atSample = mode == Interpolation::PerspectiveSample || mode == Interpolation::LinearSample;
    if (atCentroid) return CentroidOf(pixel);
    if (!atSample || pixel.sample == kAllSamples) return {};
    return SampleFromCentre(pixel.sample);
}

PixelStage::Weights PixelStage::WeightsAt(const Pixel& pixel, SamplePosition place, bool perspective) const {
    const InterpolatedTriangle& triangle = primitives_[pixel.primitive].triangle;
    const float x = static_cast<float>(pixel.x) + 0.5f + place.x, y = static_cast<float>(pixel.y) + 0.5f + place.y;
    const float second = triangle.weights[0].At(x, y), third = triangle.weights[1].At(x, y);
    if (!perspective) return {second, third};
    // For perspective, each weight is scaled by its corner's reciprocal w and divided by the sum.
    // With second 0.5, third 0 and reciprocals 1 and 0.5, the sum is 0.75 and second becomes 0.25
    // / 0.75, a third, so the nearer first corner gains.
    const auto& w = triangle.reciprocalW;
    const float sum = (1 - second - third) * w[0] + second * w[1] + third * w[2];
    return {second * w[1] / sum, third * w[2] / sum};
}

float PixelStage::DepthAt(const Pixel& pixel, uint32_t sample) const {
    const auto& [triangle, facts, first] = primitives_[pixel.primitive];
    const auto [second, third] = WeightsAt(pixel, SampleFromCentre(sample), false);
    const auto& z = triangle.depth;
    const float depth = z[0] + second * (z[1] - z[0]) + third * (z[2] - z[0]) + facts.depthOffset;
    return std::min(std::max(depth, facts.minimumDepth), facts.maximumDepth);
}

// --- a batch of quads ------------------------------------------------------------------------------------------------

void PixelStage::TestEarly() {
    for (uint32_t lane = 0; lane < lanes_; ++lane) {
        Pixel& pixel = pixels_[lane];
        const PrimitiveFacts& facts = primitives_[pixel.primitive].facts;
        // Failing samples leave pixel.coverage, so the kernel and Merge see only the survivors.
        ForEachBit(pixel.coverage, [&](uint32_t sample) {
            if (!depthTest_.Run(facts.slice, pixel.x, pixel.y, sample, DepthAt(pixel, sample), facts.isFront))
                pixel.coverage &= ~(1u << sample);
        });
        gpu_.depthCount += std::popcount(pixel.coverage);
    }
}

void PixelStage::Shade() {
    LaneMask covered = 0;
    for (uint32_t lane = 0; lane < lanes_; ++lane)
        if (pixels_[lane].coverage) covered |= 1u << lane;
    if (!covered) return;
    if (countsInvocations_) gpu_.registers.Count(reg::kPixelInvocations, std::popcount(covered));
    SetSystemValues();
    SetAttributes();
    core_->Start(FirstLanes(lanes_), covered);
    core_->Run();
}

void PixelStage::SetSystemValues() {
    constexpr uint32_t kAtSample = 3;
    const bool positionAtSample = Bits(stage_[6], 4, 3) == kAtSample;
    for (uint32_t lane = 0; lane < lanes_; ++lane) {
        const Pixel& pixel = pixels_[lane];
        const auto& [triangle, facts, first] = primitives_[pixel.primitive];
        // Depth and w are taken at the sample being shaded, or at the centre for a whole pixel; x
        // and y follow the sample only if the command asks for it.
        const SamplePosition place = PlaceOf(pixel, Interpolation::LinearSample);
        const SamplePosition shown = positionAtSample ? place : SamplePosition{};
        const auto [second, third] = WeightsAt(pixel, place, false);
        const auto& [z, w] = std::pair(triangle.depth, triangle.reciprocalW);
        LaneRegister& position = core_->System(SystemValue::Position);
        position[0].Set(lane, static_cast<float>(pixel.x) + 0.5f + shown.x);
        position[1].Set(lane, static_cast<float>(pixel.y) + 0.5f + shown.y);
        position[2].Set(lane, z[0] + second * (z[1] - z[0]) + third * (z[2] - z[0]) + facts.depthOffset);
        position[3].Set(lane, 1 / (w[0] + second * (w[1] - w[0]) + third * (w[2] - w[0])));
        core_->System(SystemValue::FrontFacing)[0][lane] = facts.isFront ? ~0u : 0;
        core_->System(SystemValue::SampleIndex)[0][lane] = pixel.sample == kAllSamples ? 0 : pixel.sample;
        core_->System(SystemValue::Coverage)[0][lane] = pixel.coverage;
    }
}

void PixelStage::SetAttributes() {
    constexpr size_t kModes = 8;
    std::array<std::array<Weights, kLanes>, kModes> weights;
    uint32_t known = 0;
    for (uint32_t i = 0; i < kernel_->header.inputs; ++i) {
        const Interpolation mode = kernel_->header.attributes[i];
        const auto number = static_cast<size_t>(mode) % kModes;
        if (mode == Interpolation::None) continue;
        // Weights depend on the mode and not on the attribute, so the bits of known let each mode
        // be worked out once per batch.
        if (!(known >> number & 1) && mode != Interpolation::Constant) {
            for (uint32_t lane = 0; lane < lanes_; ++lane)
                weights[number][lane] = WeightsAt(pixels_[lane], PlaceOf(pixels_[lane], mode), IsPerspective(mode));
            known |= 1u << number;
        }
        LaneRegister& input = core_->Input(i);
        for (uint32_t lane = 0; lane < lanes_; ++lane) {
            const Attribute& attribute = attributes_[primitives_[pixels_[lane].primitive].firstAttribute + i];
            if (attribute.isConstant) {
                input.Set(lane, attribute.constant);
                continue;
            }
            const auto [second, third] = mode == Interpolation::Constant ? Weights{} : weights[number][lane];
            const auto& [start, toSecond, toThird] = attribute.corners;
            for (int c = 0; c < 4; ++c) input[c].Set(lane, start[c] + second * toSecond[c] + third * toThird[c]);
        }
    }
}

// Evaluates an attribute at a place that the kernel picks while it runs, so the weights from
// SetAttributes cannot be reused. An index beyond the inputs leaves result as it was.
void PixelStage::Interpolate(uint32_t index, Place place, const LaneRegister& where, LaneRegister& result) {
    if (index >= kernel_->header.inputs) return;
    for (uint32_t lane = 0; lane < lanes_; ++lane) {
        const Pixel& pixel = pixels_[lane];
        const Attribute& attribute = attributes_[primitives_[pixel.primitive].firstAttribute + index];
        if (attribute.isConstant) {
            result.Set(lane, attribute.constant);
            continue;
        }
        SamplePosition at;
        if (place == Place::Centroid) {
            at = CentroidOf(pixel);
        } else if (place == Place::Sample) {
            at = SampleFromCentre(std::min(where[0][lane], samples_ - 1));
        } else {
            // The low four bits are a signed number of sixteenths: 7 is 0.4375, 8 is -0.5 and 15
            // is -0.0625.
            const auto sixteenths = [&](int c) {
                return static_cast<float>(static_cast<int32_t>(where[c][lane] << 28) >> 28) / 16;
            };
            at = {sixteenths(0), sixteenths(1)};
        }
        const auto [second, third] = WeightsAt(pixel, at, IsPerspective(kernel_->header.attributes[index]));
        const auto& [start, toSecond, toThird] = attribute.corners;
        for (int c = 0; c < 4; ++c) result[c].Set(lane, start[c] + second * toSecond[c] + third * toThird[c]);
    }
}

// --- results ---------------------------------------------------------------------------------------------------------

// The samples that the kernel leaves of a pixel.
uint32_t PixelStage::OutputCoverage(uint32_t lane) {
    const Pixel& pixel = pixels_[lane];
    if (core_->Discarded() >> lane & 1) return 0;
    uint32_t coverage = pixel.coverage;
    if (Bits(extra_[1], 7, 7)) {  // alpha has no say then
        coverage &= core_->Output(0)[2][lane];
    } else if (targets_->CoversByAlpha()) {
        const float alpha = core_->Output(1)[3].Number(lane);
        // Alpha 0.6 of 4 samples is 2.4, rounded to 2, so the mask is 3. A negative alpha or NaN
        // leaves none.
        const float count = std::nearbyint((alpha > 0 ? std::min(alpha, 1.0f) : 0) * static_cast<float>(samples_));
        coverage &= (1u << static_cast<uint32_t>(count)) - 1;
    }
    return coverage;
}

// Whether any pixel needed the kernel: not those that the depth or stencil test rejects whatever it does.
bool PixelStage::Merge() {
    bool isAnyNeeded = false;
    const bool computesDepth = Bits(extra_[1], 27, 26), computesStencil = Bits(extra_[1], 5, 5);
    const bool writesTargets = !Bits(extra_[1], 30, 30);
    // Output 0 carries depth, stencil and coverage, so colours start at 1, and the limit keeps the
    // loop below within kCount targets.
    const uint32_t outputs = std::min<uint32_t>(kernel_->header.outputs, RenderTargets::kCount + 1);
    for (uint32_t lane = 0; lane < lanes_; ++lane) {
        const Pixel& pixel = pixels_[lane];
        if (!pixel.coverage) continue;
        const PrimitiveFacts& facts = primitives_[pixel.primitive].facts;
        const uint32_t offered = OutputCoverage(lane);
        uint32_t coverage = offered;
        if (!testsEarly_) {
            std::optional<uint8_t> reference;
            if (computesStencil) reference = static_cast<uint8_t>(core_->Output(0)[1][lane]);
            ForEachBit(coverage, [&](uint32_t sample) {
                const float depth =
                    computesDepth ? std::clamp(core_->Output(0)[0].Number(lane), facts.minimumDepth, facts.maximumDepth)
                                  : DepthAt(pixel, sample);
                if (!depthTest_.Run(facts.slice, pixel.x, pixel.y, sample, depth, facts.isFront, reference))
                    coverage &= ~(1u << sample);
            });
            gpu_.depthCount += std::popcount(coverage);
        }
        // Samples offered but all rejected are the one case that does not count. A pixel that the
        // kernel emptied does, since its result depended on the kernel.
        isAnyNeeded |= coverage || !offered;
        if (!coverage || !writesTargets) continue;
        RenderTargets::Colors colors{};
        for (uint32_t i = 1; i < outputs; ++i) colors[i - 1] = core_->Output(i).Of(lane);
        // With a forced count, samples_ serves coverage alone; whatever survives is written as
        // sample 0.
        targets_->Write(facts.slice, pixel.x, pixel.y, forcedSamples_ ? 1 : coverage, colors);
    }
    return isAnyNeeded;
}

}  // namespace host
