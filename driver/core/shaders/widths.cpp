/*
 * Matches the kernels that pixel and compute programs contain with the lane widths the profiler
 * chooses. While a shader is bound, AskForWidth adds a width that its own program lacks to the
 * wish for a variant. ChangeWidth then narrows the program about to run, records its mode and
 * gives up a mode that compiling didn't yield. Both work on the ShaderModes in shader.tuned, which
 * must exist by then and whose chosen mode must be set first.
 */
#include "driver/core/shaders/widths.h"

#include "driver/core/cmdbuf/submission_log.h"
#include "driver/core/device/device.h"
#include "driver/core/shaders/stages/stage_parts.h"

#include <algorithm>

namespace CORE {
namespace {

using Profiler::kModes;
using Profiler::kNoMode;
using Profiler::ShaderModes;

// By mode.
using Widths = std::array<uint32_t, kModes>;
constexpr Widths kPixelWidths = {kAllLanes, kLanes8 | kLanes16, kLanes8};
constexpr Widths kComputeWidths = {kLanes32, kLanes16, kLanes8};

constexpr const Widths& ModesOf(Stage stage) {
    return stage == Stage::Pixel ? kPixelWidths : kComputeWidths;
}

// Narrower pixel kernels lie beside the wide ones.
bool HasMode(const ShaderObject& shader, uint32_t mode) {
    // The mode indexes the table, so it must be below kModes. A pixel program with the 8-lane
    // kernel alone lacks mode 1, which needs 8 and 16.
    const uint32_t wanted = ModesOf(shader.stage)[mode];
    return (KernelWidths(*shader.program->program.compiled) & wanted) == wanted;
}

// Tells whoever reads the log of a crash which width runs.
void LogWidth(const Device& device, const ShaderObject& shader, const PlacedProgram& program) {
    struct VariantsRecord {
        DDI_ALIGN8 uint64_t address;
        uint32_t size;
        uint8_t naturalMode, currentMode, lowestMode;
        LogRecordKind kind = LogRecordKind::ShaderVariants;
    };
    // 8 + 4 + 3 + 1 bytes fill the record without padding.
    static_assert(sizeof(VariantsRecord) == 16);
    const ShaderModes& width = shader.tuned->width;
    device.commands.log->Append(
        VariantsRecord{program.memory->gpuAddress, static_cast<uint32_t>(program.memory->surfaceSize),
                       static_cast<uint8_t>(width.natural), static_cast<uint8_t>(width.running),
                       shader.stage == Stage::Pixel ? static_cast<uint8_t>(program.widthMode) : uint8_t{0xFF}});
}

// Whether a program for this mode was compiled, and has come out in another width or not at all.
bool IsMissing(const ShaderObject& shader, uint32_t mode) {
    // While a variant is pending the mode may still arrive, so it isn't missing yet.
    const VariantSet& variants = shader.variants;
    return mode != kNoMode && shader.tuned->width.running != mode &&
           variants.wantedKey.widths == ModesOf(shader.stage)[mode] && !variants.isPending;
}

void GiveUpMode(Device& device, ShaderModes& width, uint32_t mode) {
    // One bit for each mode; leaving early here writes the event once for a mode, not at each
    // binding.
    if (width.unusable >> mode & 1) return;
    width.unusable |= 1u << mode;
    WriteSwTagEvent(device, DriverEvent::MissingWidthVariant);
}

}  // namespace

uint32_t KernelWidths(const CompiledProgram& program) {
    if (program.stage == static_cast<uint32_t>(Stage::Compute))
        return 1u << static_cast<const CompiledComputeProgram&>(program).width;
    uint32_t widths = 0;
    // Bit i stands for kernel slot i: slots 0 and 2 filled give 1 | 4 = 5.
    for (size_t i = 0; i < program.kernels.size(); ++i) widths |= uint32_t{bool(program.kernels[i])} << i;
    return widths;
}

uint32_t WidthModeOf(const PlacedProgram& program) {
    const Widths& modes = ModesOf(Stage{static_cast<uint8_t>(program.compiled->stage)});
    const uint32_t widths = KernelWidths(*program.compiled) & program.widths;
    // The set must match exactly: 8 and 16 lanes are mode 1, but 8 and 32 are no mode.
    return static_cast<uint32_t>(std::ranges::find(modes, widths) - modes.begin());  // kNoMode if it is none
}

void NoteNaturalWidth(ShaderObject& shader) {
    if (!shader.tuned || !shader.program->program || !shader.program->IsThorough()) return;
    ShaderModes& width = shader.tuned->width;
    width.natural = shader.program->program.widthMode;
    // Makes HasItsWidth fail, so that the next binding weighs the width again.
    width.rightFor = ShaderModes::kLooksAgain;
}

bool MayChangeWidth(const ShaderObject& shader) {
    const Profiler::ShaderRecord* const record = shader.tuned ? shader.tuned->width.record : nullptr;
    if (!record || !shader.program->program) return false;
    const bool isDecided = record->isDecided;
    if (shader.stage == Stage::Pixel && !isDecided) {
        // Until the profiler decides, a pixel shader is worth compiling again only if its widths
        // aren't fixed and the widest set isn't there yet.
        const bool isFixed = shader.program->program.As<CompiledPixelProgram>().fixedWidths;
        return !isFixed && !HasMode(shader, Profiler::k32Lanes);
    }
    return !isDecided || !(HasMode(shader, record->mode) || shader.variants.currentKey.widths);
}

// --- binding -------------------------------------------------------------------------------------------------------

void AskForWidth(const ShaderObject& shader, VariantWish& wish) {
    const ShaderModes& width = shader.tuned->width;
    const uint32_t wanted = width.chosen;
    // Without the test for unusable modes, each binding would ask again for a width that compiling
    // has failed to give.
    if (width.unusable >> wanted & 1 || HasMode(shader, wanted)) return;
    wish.key.widths = wish.options.widths = ModesOf(shader.stage)[wanted];
    wish.options.compilerNote = width.record->compilerNote;
}

bool ChangeWidth(Device& device, ShaderObject& shader, PlacedProgram& program) {
    ShaderModes& width = shader.tuned->width;
    const uint32_t wanted = width.chosen, before = program.widths, ranBefore = width.running;
    if (shader.stage == Stage::Pixel) {
        const uint32_t allowed = wanted == kNoMode ? kAllLanes : kPixelWidths[wanted];
        // A program with none of the allowed kernels keeps them all, as otherwise nothing could
        // run: 16 and 32 lanes under mode 2 stay as they are.
        program.widths = KernelWidths(*program.compiled) & allowed ? allowed : kAllLanes;
        program.widthMode = WidthModeOf(program);
        if (program.widths != before) PrepareCommands(device, program);
        width.record->compilerNote |= program.As<CompiledPixelProgram>().compilerNote;
    }
    // Must come before LogWidth and IsMissing, which read the running mode.
    width.running = program.widthMode;
    if (ranBefore != width.running && ranBefore != kNoMode) LogWidth(device, shader, program);
    if (IsMissing(shader, wanted)) GiveUpMode(device, width, wanted);
    // False for compute programs, whose mask isn't touched here.
    return program.widths != before;
}

}  // namespace CORE
