/*
 * Compiles the stages of a pipeline with knowledge of what the following stage reads, and packs
 * the results into one blob. Link looks for the next stage that has code, reads its inputs and
 * hands them to the compilation of the current one. The blob doesn't name its stages: a program's
 * place tells its stage, so writing and reading must keep the order of kStages.
 */
#include "host/companions/shader_compiler/link.h"

#include "host/companions/shader_compiler/serialize.h"

#include <algorithm>
#include <cstring>

namespace host::compiler {
namespace {

constexpr std::array kStages = {tokens::Program::Vertex, tokens::Program::Hull, tokens::Program::Domain,
                                tokens::Program::Geometry, tokens::Program::Pixel};
static_assert(kStages.size() == static_cast<size_t>(LinkedStage::Count));

bool HasCode(const ShaderSource* source) {
    return source && source->code;
}

// Null when the outputs go somewhere else too, or aren't all known.
const ShaderSource* NextStage(const LinkSources& sources, size_t stage) {
    const ShaderSource* geometry = sources[static_cast<size_t>(LinkedStage::Geometry)];
    // Tested without HasCode, so a source with stream output but no code counts too.
    if (geometry && geometry->streamOutput) return nullptr;
    const auto next = std::find_if(sources.begin() + static_cast<ptrdiff_t>(stage) + 1, sources.end(), HasCode);
    // A hull shader as follower gives null as well, so nothing is dropped before it.
    const bool isHull = next - sources.begin() == static_cast<ptrdiff_t>(LinkedStage::Hull);
    return next == sources.end() || isHull ? nullptr : *next;
}

}  // namespace

LinkedPointers Link(const LinkSources& sources, const CompileOptions& options) {
    LinkedPointers programs;
    for (size_t i = 0; i < kStages.size(); ++i) {
        if (!HasCode(sources[i])) continue;
        const ShaderSource* next = NextStage(sources, i);
        const NeededOutputs needed = next ? ReadInputs(*next) : NeededOutputs{};
        programs[i] = Compile(kStages[i], *sources[i], options, next ? &needed : nullptr);
    }
    return programs;
}

// Each program's length, then the program.
std::vector<std::byte> SerializeLinked(const LinkedPrograms& programs) {
    std::vector<std::byte> all;
    for (const CompiledProgram* program : programs) {
        // A missing program becomes a length of zero: two programs of 100 and 60 bytes make 5 * 4
        // + 160 = 180 bytes.
        const std::vector<std::byte> one = program ? Serialize(*program) : std::vector<std::byte>();
        const auto size = static_cast<uint32_t>(one.size());
        const auto* const sizeBytes = reinterpret_cast<const std::byte*>(&size);
        all.insert(all.end(), sizeBytes, sizeBytes + sizeof size);
        all.insert(all.end(), one.begin(), one.end());
    }
    return all;
}

bool DeserializeLinked(std::span<const std::byte> blob, LinkedPointers& programs) {
    for (size_t i = 0; i < kStages.size(); ++i) {
        uint32_t size = 0;
        if (blob.size() < sizeof size) return false;
        std::memcpy(&size, blob.data(), sizeof size);
        blob = blob.subspan(sizeof size);
        if (size > blob.size()) return false;
        if (size == 0) continue;
        programs[i] = Deserialize(blob.first(size), kStages[i]);
        // Entries filled before a failure stay set.
        if (!programs[i]) return false;
        blob = blob.subspan(size);
    }
    return blob.empty();
}

}  // namespace host::compiler
