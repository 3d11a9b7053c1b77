/*
 * Has shaders compiled for other lane widths and switches between the results. Compiling starts a
 * job and clears info.ready; describing sets it again once no job is pending and records what came
 * out; selecting then changes currentMode and marks the stage dirty. ChosenWidth returns the
 * variant that fits this state, or null for the shader's own program. Pixel shaders have a single
 * variant whose widths are narrowed by the mode, while compute shaders keep a variant for each
 * mode in its own place.
 */
#include "driver/core/shaders/width_variants.h"

#include "driver/core/cmdbuf/submission_log.h"
#include "driver/core/device/device.h"
#include "driver/core/shaders/compiler/shader_compiler.h"

#include <algorithm>

namespace CORE {
namespace {

// Of the event trace; the fourth is one of the submission log's own.
constexpr DriverEvent kNoSuchWidth{10}, kPixelShaderRefused{11}, kNoComputeShader{13};

// A pixel mode is a set of widths and each set contains the next, so a program made for one mode
// can also serve the later ones. A compute mode is exactly one width.
constexpr std::array<uint32_t, kWidthModes> kPixelWidths = {kLanes8 | kLanes16 | kLanes32, kLanes8 | kLanes16, kLanes8};
constexpr std::array<uint32_t, kWidthModes> kComputeWidths = {kLanes32, kLanes16, kLanes8};

uint32_t WidthsIn(const PlacedProgram& program) {
    if (Stage{static_cast<uint8_t>(program.compiled->stage)} == Stage::Compute)
        return 1u << program.As<CompiledComputeProgram>().width;
    const auto& kernels = program.compiled->kernels;
    return (kernels[0] ? kLanes8 : 0u) | (kernels[1] ? kLanes16 : 0u) | (kernels[2] ? kLanes32 : 0u);
}

uint32_t ModeOf(const std::array<uint32_t, kWidthModes>& modes, const PlacedProgram& program) {
    // The whole set has to match. Kernels for 8 and 16 lanes are pixel mode 1, but those for 8 and
    // 32 without 16 are none of the modes.
    const auto found = std::ranges::find(modes, WidthsIn(program));
    return static_cast<uint32_t>(found - modes.begin());  // kOtherMode if it is none
}

// From the first question on. Null while the shader has no program.
WidthVariants* WidthsOf(ShaderObject* shader, const std::array<uint32_t, kWidthModes>& modes) {
    // The job has to be done before its program is looked at.
    if (!shader || !shader->program->IsDone() || !shader->program->program) return nullptr;
    if (!shader->widths) {
        shader->widths = std::make_unique<WidthVariants>();
        SimdShaderInfo& info = shader->widths->info;
        info.key = shader->program->Key();
        // Until something else is compiled, the shader's own program sets the bounds. A pixel
        // program with 8 lanes alone starts at mode 2, and modes 0 and 1 count as missing.
        info.naturalMode = info.currentMode = info.lowestMode = ModeOf(modes, shader->program->program);
        if (info.naturalMode < kWidthModes) info.compiledMask = 1u << info.naturalMode;
    }
    return shader->widths.get();
}

void Start(Device& device, ShaderObject& shader, WidthVariants& widths, uint32_t place, const CompileOptions& options) {
    // Nothing can be compiled without the source, and ready keeps its value.
    if (!shader.source) return;
    widths.info.ready = false;
    // Callers come here only while the place is empty, since storing a new variant destroys the
    // one before. It has to be stored before the job starts, which works on the stored object.
    widths.variants[place] = std::make_unique<ShaderVariant>(shader, options);
    StartCompileJob(device, *widths.variants[place]);
}

// Tells whoever reads the log of a crash which widths there were.
void LogVariants(Device& device, const SimdShaderInfo& info, const PlacedProgram& program, uint8_t lowestMode) {
    struct VariantsRecord {
        DDI_ALIGN8 uint64_t address;
        uint32_t size;
        uint8_t naturalMode, currentMode, lowestMode;
        LogRecordKind kind = LogRecordKind::ShaderVariants;
    };
    // 8 + 4 + 3 bytes and one for the kind leave no padding in the record.
    static_assert(sizeof(VariantsRecord) == 16);
    device.commands.log->Append(
        VariantsRecord{program.memory->gpuAddress, static_cast<uint32_t>(program.memory->surfaceSize),
                       static_cast<uint8_t>(info.naturalMode), static_cast<uint8_t>(info.currentMode), lowestMode});
}

bool IsAnyPending(const WidthVariants& widths) {
    return std::ranges::any_of(widths.variants, [](const auto& variant) { return variant && variant->IsPending(); });
}

}  // namespace

ShaderVariant* ChosenWidth(const WidthVariants& widths, Stage stage) {
    const SimdShaderInfo& info = widths.info;
    // Ruling out kOtherMode also keeps the index below within the array.
    if (info.currentMode == kOtherMode || !info.ready) return nullptr;
    // The place of a compute shader's natural mode stays empty, so that mode gives null and the
    // shader's own program runs.
    ShaderVariant* const variant = widths.variants[stage == Stage::Pixel ? 0 : info.currentMode].get();
    return variant && variant->IsDone() ? variant : nullptr;
}

// --- pixel shaders ---------------------------------------------------------------------------------------------------

namespace {

// Lets as many lanes run as the mode wants.
void ApplyMode(Device& device, PlacedProgram& program, uint32_t mode) {
    // kOtherMode has no entry in kPixelWidths, so the program keeps the commands it has.
    if (mode == kOtherMode) return;
    // Set before the commands are prepared again, so that they can take it into account.
    program.widths = kPixelWidths[mode];
    PrepareCommands(device, program);
}

}  // namespace

void RecompilePixelShader(Device& device, ShaderObject* shader, uint32_t mode, bool profilerFlag) {
    WidthVariants* const widths = WidthsOf(shader, kPixelWidths);
    if (mode >= kWidthModes) return WriteSwTagEvent(device, kNoSuchWidth);
    // Refused once there is a variant, and for modes above the natural one, whose widths the
    // shader's own program already has. From natural mode 1, modes 0 and 1 can be asked for.
    if (!widths || widths->variants[0] || mode > widths->info.naturalMode)
        return WriteSwTagEvent(device, kPixelShaderRefused);
    if (shader->program->program.As<CompiledPixelProgram>().fixedWidths) return;
    // Every mode is below kOtherMode, so SelectPixelShaderVariant refuses them all until
    // DescribePixelShader has read the finished variant.
    widths->info.lowestMode = kOtherMode;
    Start(device, *shader, *widths, 0, {.widths = kPixelWidths[mode], .profilerFlag = profilerFlag});
}

SimdShaderInfo* DescribePixelShader(Device& device, ShaderObject* shader) {
    WidthVariants* const widths = WidthsOf(shader, kPixelWidths);
    if (!widths) return nullptr;
    SimdShaderInfo& info = widths->info;
    // While a job is pending, the caller gets the info with ready still false and can ask again.
    // Later calls return what was found the first time.
    if (info.ready || IsAnyPending(*widths)) return &info;
    info.ready = true;
    ShaderVariant* const variant = widths->variants[0].get();
    // A variant that didn't get done still leaves ready set, so the caller doesn't wait for it
    // forever.
    if (!variant || !variant->IsDone()) return &info;
    // The new program may have more widths than the current mode wants. In mode 1, one with 8, 16
    // and 32 lanes is held to 8 and 16.
    ApplyMode(device, variant->program, info.currentMode);
    // Taken from the kernels and not from program.widths, so the narrowing just done doesn't hide
    // a mode.
    info.lowestMode = ModeOf(kPixelWidths, variant->program);
    info.profilerFlag = variant->program.As<CompiledPixelProgram>().profilerFlag;
    LogVariants(device, info, variant->program, static_cast<uint8_t>(info.lowestMode));
    return &info;
}

bool SelectPixelShaderVariant(Device& device, ShaderObject* shader, uint32_t mode) {
    WidthVariants* const widths = WidthsOf(shader, kPixelWidths);
    if (!widths || mode >= kWidthModes || mode == widths->info.currentMode) return false;
    // If the lowest mode is 1, modes 1 and 2 can be chosen and mode 0 is reported as missing.
    if (mode < widths->info.lowestMode) {
        WriteSwTagEvent(device, DriverEvent::MissingWidthVariant);
        return false;
    }
    // Has to come before ChosenWidth, which returns null as long as the current mode is
    // kOtherMode.
    widths->info.currentMode = mode;
    ShaderVariant* const variant = ChosenWidth(*widths, shader->stage);
    ApplyMode(device, variant ? variant->program : shader->program->program, mode);
    device.marks.stateDirty |= MaskOf(StateGroup::PsShader);  // the next draw chooses again
    return true;
}

// --- compute shaders -------------------------------------------------------------------------------------------------

void CompileComputeShaderVariant(Device& device, ShaderObject* shader, uint32_t mode) {
    WidthVariants* const widths = WidthsOf(shader, kComputeWidths);
    if (!widths) return WriteSwTagEvent(device, kNoComputeShader);
    if (mode > kWidthModes) return WriteSwTagEvent(device, kNoSuchWidth);
    // kOtherMode is sorted out first because variants has no place for it. A variant that is still
    // pending counts as there, so asking twice starts one job.
    const bool isThere = mode == kOtherMode || mode == widths->info.naturalMode || widths->variants[mode];
    if (!isThere) Start(device, *shader, *widths, mode, {.widths = kComputeWidths[mode]});
}

SimdShaderInfo* DescribeComputeShader(Device& device, ShaderObject* shader) {
    WidthVariants* const widths = WidthsOf(shader, kComputeWidths);
    if (!widths) return nullptr;
    SimdShaderInfo& info = widths->info;
    if (info.ready || IsAnyPending(*widths)) return &info;
    info.ready = true;
    for (uint32_t mode = 0; mode < kWidthModes; ++mode) {
        const ShaderVariant* const variant = widths->variants[mode].get();
        if (!variant || !variant->IsDone()) continue;
        // A finished job may have yielded another width than it was asked for. If mode 0 comes
        // back with 16 lanes, bit 0 goes to unusableMask and the mode can't be selected.
        const bool isAsAsked = ModeOf(kComputeWidths, variant->program) == mode;
        (isAsAsked ? info.compiledMask : info.unusableMask) |= 1u << mode;
    }
    LogVariants(device, info, shader->program->program, 0xFF);
    return &info;
}

bool SelectComputeShaderVariant(Device& device, ShaderObject* shader, uint32_t mode) {
    WidthVariants* const widths = WidthsOf(shader, kComputeWidths);
    if (!widths || mode == widths->info.currentMode) return false;
    // The range is checked before the shift. With a compiledMask of 5, modes 0 and 2 can be chosen
    // and 1 is missing. The natural mode's bit is set from the start, so switching back to it
    // works.
    if (mode >= kWidthModes || !(widths->info.compiledMask >> mode & 1)) {
        WriteSwTagEvent(device, DriverEvent::MissingWidthVariant);
        return false;
    }
    widths->info.currentMode = mode;
    // No commands are prepared here, unlike for pixel shaders, as each compute variant has just
    // one width.
    device.marks.stateDirty |= MaskOf(StateGroup::CsShader);
    return true;
}

}  // namespace CORE
