/*
 * Makes the ready commands of pixel programs, derives the wish for a variant from the pipeline's
 * state and counts the threads that need scratch memory. A program can have kernels of three
 * widths, kept as bits 0 to 2 for 8, 16 and 32 lanes, and PlaceOf decides which place in the
 * commands each gets. NotePixel passes facts about the bound program to the rest of the pipeline;
 * FitPixel goes the other way, from culling and blending to the program.
 */
#include "driver/core/device/device.h"
#include "driver/core/hardware/commands/pixel_stage.h"
#include "driver/core/shaders/stages/stage_parts.h"
#include "driver/core/shaders/widths.h"
#include "driver/core/state/blend_analysis.h"
#include "driver/core/state/pipeline_facts.h"
#include "kernel_driver/adapter_fields.h"

#include <bit>

namespace CORE {
namespace {

// --- commands --------------------------------------------------------------------------------------------------------

uint32_t LastPixelThread(const Device& device, const CompiledProgram& program) {
    if constexpr (kFamily == Family::Kin9) return program.maximumThreads;
    // The number of the last thread and not their count: 64 becomes 32 threads and so 31. The
    // lower bound of 1 keeps 0 or 1 from wrapping below zero.
    return std::max(device.info.Get(adapter_info::kPixelThreads) / 2, 1u) - 1;
}

// A single kernel comes first. Of several, 8 lanes come first, then 32, then 16.
uint32_t PlaceOf(uint32_t width, uint32_t widths) {
    constexpr std::array<uint8_t, 3> kPlaces = {0, 2, 1};
    // The place depends on what else is there. With 8 and 16 lanes (0b011), 16 lanes go to place 2
    // and place 1 stays empty; 16 lanes alone (0b010) go to place 0.
    return std::has_single_bit(widths) ? 0 : kPlaces[width];
}

std::array<PixelKernel, 3> KernelsOf(const PlacedProgram& placed, uint32_t widths, uint32_t entry) {
    // Places without a kernel keep their zeros. The entry is added to the offset of each kernel,
    // so it has to suit every width of the program.
    std::array<PixelKernel, 3> kernels{};
    for (uint32_t width = 0; width < kernels.size(); ++width)
        if (widths >> width & 1)
            kernels[PlaceOf(width, widths)] = {AddressOf(*placed.memory, placed.offsets[width] + entry),
                                               placed.compiled->kernels[width].grfStart};
    return kernels;
}

uint32_t PixelKernelAt(const PlacedProgram& placed, uint32_t width) {
    constexpr std::array<uint32_t, 3> kDwords = {1, 8, 10};
    // Has to use the same widths as StageOf, or PlaceOf would name another place than the one
    // written. With 0b110, 32 lanes are at place 1 and so dword 8, and 16 lanes at place 2 and
    // dword 10. A width that isn't there gives 0.
    const uint32_t widths = KernelWidths(*placed.compiled) & placed.widths;
    return widths >> width & 1 ? kDwords[PlaceOf(width, widths)] : 0;
}

bool EntersLate(const Device& device) {
    return kFamily == Family::Kin9 && device.info.Has(adapter_info::kEntersPixelsLate);
}

PixelStage StageOf(const Device& device, const PlacedProgram& placed) {
    const auto& program = placed.As<CompiledPixelProgram>();
    // Only widths that were compiled and are also enabled for this placed program get a kernel.
    const uint32_t widths = KernelWidths(program) & placed.widths;
    return {.kernels = KernelsOf(placed, widths, EntersLate(device) ? program.secondEntry : 0),
            .widths = widths,
            .lastThread = LastPixelThread(device, program),
            .singleProgramFlow = kSingleProgramFlow[program.programFlow],
            .vectorMask = program.vectorMask,
            .keepDenormals = false,
            .scratchBytes = program.scratchPerThread,
            .pushConstants = !program.pushed.empty() || !program.immediateConstants.empty() ||
                             program.wantsSampleCount || program.usesUavTable || PixelsNeedConstants(device),
            .positionOffset = kPositionOffset[program.positionOffset]};
}

// Follows the compiled program, except that adapters which enter pixels late have killsPixels set
// even if the program discards nothing. Each entry of moreFlags becomes the bit of its index.
PixelStageExtra ExtraOf(const Device& device, const CompiledPixelProgram& program) {
    uint32_t flags = 0;
    for (size_t i = 0; i < program.moreFlags.size(); ++i) flags |= uint32_t{program.moreFlags[i]} << i;
    return {.inputs = program.attributeCount != 0,
            .perSample = program.perSample,
            .killsPixels = program.discards || EntersLate(device),
            .writesNoTarget = program.writtenTargets == 0,
            .writesOutputMask = program.writesCoverage,
            .writesStencil = program.writesStencil,
            .depthMode = program.computedDepth,
            .readsDepth = program.readsDepth,
            .readsW = program.readsW,
            .pullsBarycentrics = program.pullsBarycentrics,
            .accessesUav = program.accessesUavs,
            .inputCoverage = program.inputCoverage,
            .compilerFlags = flags,
            .small = IsSmallKernel(program.sizeFigures[0], program.sizeFigures[1])};
}

// Inputs are read in pairs, rounded up: 5 attributes give a read length of 3. Bit i of the
// constant mask stands for attribute i, and the primitive ID's fields stay 0 unless the program
// overrides it.
AttributeSetup SetupOf(const CompiledPixelProgram& program) {
    uint32_t constant = 0;
    for (uint32_t i = 0; i < program.attributeCount; ++i) constant |= uint32_t{program.attributes[i].constant} << i;
    const bool replaces = program.overridesPrimitiveId;
    return {.attributes = program.attributeCount,
            .readLength = (program.attributeCount + 1) / 2,
            .swizzle = true,
            .primitiveIdComponents = replaces ? program.primitiveIdComponents : 0,
            .primitiveIdAttribute = replaces ? program.primitiveIdAttribute : 0,
            .constantAttributes = constant};
}

AttributeSwizzle SwizzleOf(const CompiledPixelProgram& program) {
    AttributeSwizzle swizzle;
    // Fills every source that the command has, including those beyond attributeCount.
    for (size_t i = 0; i < swizzle.sources.size(); ++i) swizzle.sources[i] = program.attributes[i].source;
    return swizzle;
}

void PreparePixel(const Device& device, const PlacedProgram& placed, CommandWriter commands) {
    const auto& program = placed.As<CompiledPixelProgram>();
    commands.Write(StageOf(device, placed), ExtraOf(device, program),
                   WmState{.application = true,
                           .earlyDepth = program.earlyDepthStencil,
                           .positionZw = kPositionZw[program.positionZw],
                           .barycentrics = program.barycentricModes},
                   SetupOf(program), SwizzleOf(program));
}
constexpr auto kWithoutPixel =
    Join(kUnboundPixelStage, kUnboundPixelStageExtra, WmState{}, kUnboundAttributeSetup, kUnboundAttributeSwizzle);

// --- variants --------------------------------------------------------------------------------------------------------

void NotePixel(Device& device, const CompiledProgram* program) {
    constexpr uint32_t kModesWithPerspective = 3;
    const auto* const pixel = static_cast<const CompiledPixelProgram*>(program);
    StateMask& stateDirty = device.marks.stateDirty;
    // The lowest three modes are those with perspective, so anything left after the shift is
    // linear: 0b001001 leaves 1, while 0b000111 leaves 0.
    device.facts.interpolatesLinearly.Set(stateDirty, pixel && pixel->barycentricModes >> kModesWithPerspective);
    device.facts.pixelOutputs.Set(stateDirty, pixel ? static_cast<uint8_t>(pixel->writtenTargets) : 0);
    device.facts.dropsPixels = pixel && (pixel->discards || pixel->writesCoverage);
    device.facts.pixelsDependOnCulling = pixel && pixel->dependsOnRasterizer;
    // Writing views without any target is a case of its own, because some adapters need their
    // blending set up differently for it. Without a program, this and the facts above fall back to
    // false or 0.
    const bool writesViewsAlone = pixel && pixel->writtenTargets == 0 && pixel->writesUavs;
    device.facts.blendsWithoutTargets.Set(stateDirty,
                                          writesViewsAlone && device.info.Has(adapter_info::kBlendsWithoutTargets));
}

// Pixels that blending won't show can be left out, unless leaving them out changes more than colours.
void FitBlending(const Device& device, const CompiledPixelProgram& program, VariantWish& wish) {
    if (device.facts.boundTargets == 0 || program.discards || program.earlyDepthStencil == 1) return;
    const bool shadesHidden = device.info.Has(adapter_info::kShadesHiddenByAlpha);
    for (uint32_t i = 0; i < kRenderTargets; ++i) {
        const auto reduction = BlendReduction{device.facts.blendReductions.Get()[i]};
        const bool isWritten = program.writtenTargets >> i & 1;
        // A target that is passed over in this loop keeps its class in the options and adds
        // nothing to the key, so it asks for no variant.
        if (reduction == BlendReduction::ReplacesAtAlphaOne) continue;
        if (reduction == BlendReduction::KeepsAtAlphaZeroReplacesAtOne && shadesHidden) continue;
        // A target that the program doesn't write matters only with KeepsAtBlack.
        if (!isWritten && reduction != BlendReduction::KeepsAtBlack) continue;
        wish.options.targetClasses[i] = static_cast<uint32_t>(reduction);
        // Each target has 4 bits of the key: class 3 for target 2 adds 0x300. A class above 15
        // would run into the bits of the next target.
        wish.key.targetClasses |= wish.options.targetClasses[i] << 4 * i;
    }
}

void FitPixel(const Device& device, const CompiledProgram& program, VariantWish& wish) {
    const auto& pixel = static_cast<const CompiledPixelProgram&>(program);
    // Only programs that depend on the rasterizer are compiled for a cull mode. The key holds the
    // mode's own value and the options its distance from None; without culling both stay
    // untouched.
    if (pixel.dependsOnRasterizer && device.facts.cull != CullMode::None) {
        wish.key.sampleMode = static_cast<uint16_t>(device.facts.cull.Get());
        wish.options.sampleMode = wish.key.sampleMode - static_cast<uint32_t>(CullMode::None);
    }
    if constexpr (kFamily == Family::Kin9) FitBlending(device, pixel, wish);
}

// --- scratch memory --------------------------------------------------------------------------------------------------

// Each thread finds its memory by its place in the render core, so that all places count and not just busy ones.
uint64_t Threads(const Device& device, const CompiledProgram& program) {
    const AdapterInfo& info = device.info;
    // The last thread's number plus one is the count. It is widened first, so that the products
    // below are worked out in 64 bits.
    const uint64_t threads = uint64_t{LastPixelThread(device, program)} + 1;
    if constexpr (kFamily == Family::Kin11) {
        // A factor of 0 counts as 1, or no scratch memory at all would be asked for.
        const auto factors = info.Get(adapter_info::kScratchFactors);
        return threads * std::max(factors[0], 1u) * std::max(factors[1], 1u);
    }
    constexpr uint32_t kMostUnitsOfSlice = 4;
    uint32_t slices = 0, units = 0;
    for (const AdapterSlice& slice : info.Get(adapter_info::kSlices)) {
        if (!slice.enabled) continue;
        ++slices;
        // The adapter's count is limited to the length of the slice's own list of units.
        units += std::min<uint32_t>(slice.unitCount, slice.units.size());
    }
    // The larger figure wins. Two slices with 3 units each count as 8 and not 6, because places of
    // missing units count too; one slice with 6 units counts as 6. If no slice is enabled, 1 keeps
    // the result above zero.
    return threads * std::max({slices * kMostUnitsOfSlice, units, 1u});
}

}  // namespace

// StageOf uses this to switch push constants on even for a program that has none.
bool PixelsNeedConstants(const Device& device) {
    return kFamily == Family::Kin9 && device.info.Has(adapter_info::kNoEmptyPixelConstants);
}

// Takes PixelKernelAt where other stages have KernelAt with fixed dwords, since a pixel kernel's
// dword depends on which widths are present.
const StageParts kPixelParts = {kWithoutPixel, 4, PixelKernelAt, PreparePixel, NotePixel, FitPixel, Threads};

}  // namespace CORE
