/*
 * Implements the compiler library's table without the library. Compile entries wrap a copy of the
 * shader's tokens in the program type of their stage, and system routines are blocks of filler
 * bytes. Both are allocated here as types derived from the library's, so each has to come back to
 * the release entry that matches its creation. Entries with nothing to do share one template that
 * returns an empty result.
 */
#include "driver/core/shaders/compiler/builtin_compiler.h"

#include "driver/core/stage.h"

#include <algorithm>
#include <memory>
#include <new>
#include <vector>

namespace CORE {
namespace {

template <class Program>
struct Tokens : Program {
    // The first kernel points into this vector, so it must not change while the program lives. A
    // copy of the object would point into the tokens of the one it was copied from.
    const std::vector<UINT> code;

    // The second token holds the length of the whole in tokens, counted from the first: 50 there
    // gives 50 tokens and a kernel of 200 bytes. A null source gives an empty kernel.
    Tokens(Stage itsStage, const UINT* source) : code(source, source + (source ? source[1] : 0)) {
        this->stage = static_cast<uint32_t>(itsStage);
        this->kernels[0] = {.code = code.data(), .size = static_cast<uint32_t>(code.size() * sizeof(UINT))};
    }
};

// The template arguments bind a table entry to its stage and program type. If memory runs out, the
// answer is false and *program stays as it was.
template <Stage stage, class Program>
bool DDI_CALL Compile(CompilerContext*, const ShaderSource* source, const CompileOptions*,
                      const CompiledProgram** program) try {
    *program = new Tokens<Program>(stage, source->code);
    return true;
} catch (const std::bad_alloc&) {
    return false;
}

template <class Program>
void DDI_CALL Release(const CompiledProgram** program) {
    // The cast must name the type that Compile created, as only the derived type's destructor
    // frees the tokens.
    delete static_cast<const Tokens<Program>*>(*program);
    *program = nullptr;
}

struct Routine : SystemRoutine {
    std::array<std::byte, 1024> bytes;
};

bool DDI_CALL CreateSystemRoutine(CompilerContext*, uint32_t kind, const SystemRoutine** routine) {
    constexpr uint32_t kMemory = 0x10000;
    auto* const created = new (std::nothrow) Routine;
    *routine = created;
    // The null has been stored by now, so a caller who gets false finds no stale pointer.
    if (!created) return false;
    created->bytes.fill(std::byte{0xDD});
    // The code lies inside the object itself and goes with it in ReleaseSystemRoutine.
    created->code = created->bytes.data();
    created->size = sizeof created->bytes;
    // Bit 1 of the kind asks for a save area and bit 0 for data: kind 3 gets 64 KiB of each, kind
    // 2 the save area alone, kind 0 neither.
    created->saveAreaSize = kind & 2 ? kMemory : 0;
    created->dataSize = kind & 1 ? kMemory : 0;
    return true;
}

void DDI_CALL ReleaseSystemRoutine(const SystemRoutine** routine) {
    delete static_cast<const Routine*>(*routine);
    *routine = nullptr;
}

bool DDI_CALL CreateContext(CompilerContext** context) {
    *context = nullptr;
    // Success with a null context: the entries here ignore it, and the destructor of
    // ShaderCompiler then skips destroyContext.
    return true;
}

// Whatever else the library can do.
template <class Function>
struct Refuse;
// Takes the pointer type apart, so that the stub has exactly its signature and calling convention.
// Result() is false for a bool, null for a pointer and nothing for void.
template <class Result, class... Arguments>
struct Refuse<Result(DDI_CALL*)(Arguments...)> {
    static Result DDI_CALL Call(Arguments...) { return Result(); }
};
template <class Function>
constexpr Function kRefuse = Refuse<Function>::Call;

}  // namespace

// Both geometry entries are the same instantiation, so releaseGeometry fits the programs of
// either.
const CompilerInterface kBuiltinCompiler = {
    .createContext = CreateContext,
    .destroyContext = kRefuse<PfnDestroyCompilerContext>,
    .releaseSystemRoutine = ReleaseSystemRoutine,
    .compileVertex = Compile<Stage::Vertex, CompiledVertexProgram>,
    .releaseVertex = Release<CompiledVertexProgram>,
    .compileGeometry = Compile<Stage::Geometry, CompiledGeometryProgram>,
    .compileGeometryStreamOutput = Compile<Stage::Geometry, CompiledGeometryProgram>,
    .releaseGeometry = Release<CompiledGeometryProgram>,
    .compilePixel = Compile<Stage::Pixel, CompiledPixelProgram>,
    .releasePixel = Release<CompiledPixelProgram>,
    .compileHull = Compile<Stage::Hull, CompiledHullProgram>,
    .releaseHull = Release<CompiledHullProgram>,
    .compileDomain = Compile<Stage::Domain, CompiledDomainProgram>,
    .releaseDomain = Release<CompiledDomainProgram>,
    .compileCompute = Compile<Stage::Compute, CompiledComputeProgram>,
    .releaseCompute = Release<CompiledComputeProgram>,
    .serialize = kRefuse<PfnSerialize>,
    .deserialize = kRefuse<PfnDeserialize>,
    .link = kRefuse<PfnLinkPipeline>,
    .serializeLinked = kRefuse<PfnSerializeLinked>,
    .fillVertexInterfaces = kRefuse<PfnFillInterfaceData>,
    .fillHullInterfaces = kRefuse<PfnFillInterfaceData>,
    .fillDomainInterfaces = kRefuse<PfnFillInterfaceData>,
    .fillGeometryInterfaces = kRefuse<PfnFillInterfaceData>,
    .fillPixelInterfaces = kRefuse<PfnFillInterfaceData>,
    .fillComputeInterfaces = kRefuse<PfnFillInterfaceData>,
    .deserializeLinked = kRefuse<PfnDeserializeLinked>,
    .createSystemRoutine = CreateSystemRoutine,
    .reserved = {},
    .releaseLinked = kRefuse<PfnReleaseLinked>,
};

}  // namespace CORE
