/*
 * Writes the commands of the vertex stage and supplies its entry in the stage table. PrepareVertex
 * depends only on the compiled program and the adapter, while NoteVertex and FitVertex deal with
 * state that changes between draws. The component packing and the mask of read registers both come
 * from program.elements, where a zero byte stands for a register that isn't read.
 */
#include "driver/core/device/device.h"
#include "driver/core/hardware/commands/vertex_input.h"
#include "driver/core/shaders/stages/stage_parts.h"
#include "driver/core/state/pipeline_facts.h"

#include <emmintrin.h>

#include <bit>

namespace CORE {
namespace {

GeneratedId IdOf(const CompiledVertexProgram::GeneratedValue& value) {
    // Mask 4 gives component 2. A mask with no bit, with several or with one above 8 gives
    // component 0.
    const bool isComponent = std::has_single_bit(value.componentMask) && value.componentMask <= 8;
    return {.used = value.used,
            .component = isComponent ? static_cast<uint32_t>(std::countr_zero(value.componentMask)) : 0,
            .element = value.element};
}

// Only registers that are read are fetched, so that their elements follow one another.
VfComponentPacking PackingOf(const CompiledVertexProgram& program) {
    std::array<uint8_t, 32> fetched{};
    // Elements 15, 0, 3 become 15, 3 and then zeros up to the end.
    std::ranges::copy_if(program.elements, fetched.begin(), [](uint8_t components) { return components != 0; });
    return {PackElements<4>(fetched)};
}

void PrepareVertex(const Device& device, const PlacedProgram& placed, CommandWriter commands) {
    const auto& program = placed.As<CompiledVertexProgram>();
    commands.Write(VertexStage{.program = StageProgramOf(device, placed, program.input),
                               .output = StageOutputOf(program.output),
                               .singleVertexDispatch = kSingleProgramFlow[program.programFlow],
                               .singleInstanceDispatch = program.singleInstance,
                               .simd8 = program.lanes8},
                   PackingOf(program), VfSgvs{IdOf(program.vertexId), IdOf(program.instanceId)});
}
// Keeps the commands and their order in step with PrepareVertex, because a program's dwords are
// counted by this array.
constexpr auto kWithoutVertex =
    Join(VertexStage{.program = {.statistics = true, .urbReadLength = 1}}, VfComponentPacking{}, VfSgvs{});

// One bit for each register that is read.
uint32_t ReadRegisters(const CompiledVertexProgram& program) {
    // Each of the 16 bytes that is zero sets one bit, so the joined mask has to be inverted. If
    // only elements 0 and 17 are read, the halves are 0xFFFE and 0xFFFD, and the result is
    // 0x00020001.
    const auto isUnread = [&](size_t first) {
        const __m128i components = _mm_loadu_si128(reinterpret_cast<const __m128i*>(&program.elements[first]));
        return static_cast<uint32_t>(_mm_movemask_epi8(_mm_cmpeq_epi8(components, _mm_setzero_si128())));
    };
    static_assert(sizeof program.elements == 2 * sizeof(__m128i));
    return ~(isUnread(0) | isUnread(16) << 16);
}

void NoteVertex(Device& device, const CompiledProgram* program) {
    const uint32_t registers = program ? ReadRegisters(static_cast<const CompiledVertexProgram&>(*program)) : 0;
    device.facts.vertexRegisters.Set(device.marks.stateDirty, registers);
}

void FitVertex(const Device& device, const CompiledProgram& program, VariantWish& wish) {
    const bool hasOption = static_cast<const CompiledVertexProgram&>(program).hasVertexOption;
    // The key gets the same value as the options, or two different programs would be found under
    // one key. A program without the option keeps false and needs no variant for it.
    wish.key.vertexOption = wish.options.vertexOption = hasOption && device.shaders.drawsOneInstance;
}

}  // namespace

// Dword 4 takes the scratch address and dword 1 that of kernel 0. KernelAt<1> answers 0 for other
// kernels.
const StageParts kVertexParts = {kWithoutVertex, 4, KernelAt<1>, PrepareVertex, NoteVertex, FitVertex, ThreadsOf};

}  // namespace CORE
