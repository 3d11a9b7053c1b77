// The library's way in, and the table of functions that it fills.
#include "companions/shader_compiler.h"
#include "host/companions/shader_compiler/code_builder.h"
#include "host/companions/shader_compiler/compile.h"
#include "host/companions/shader_compiler/compiler_control.h"
#include "host/companions/shader_compiler/interfaces.h"
#include "host/companions/shader_compiler/link.h"
#include "host/companions/shader_compiler/serialize.h"

#include <cstring>

// C linkage keeps the plain name, by which the function is looked up in the loaded library. The
// attribute exports it even where symbols are hidden by default.
#define EXPORTED extern "C" __attribute__((visibility("default")))

// Holds no state. The functions below that take a context leave it unused, apart from the pair
// that creates and deletes it.
struct CompilerContext {};

// The name has to stay equal to the string in kCompilerControl. The static is made on the first
// call, and tests and compiles share it from then on.
EXPORTED host::CompilerControl* CompilerControlOfProcess() {
    static host::CompilerControl control;
    return &control;
}

namespace host::compiler {
namespace {

bool DDI_CALL CreateContext(CompilerContext** context) {
    *context = new CompilerContext;
    return true;
}

void DDI_CALL DestroyContext(CompilerContext* context) {
    delete context;
}

// Compiles, unless a test wants it to fail. What a shader is refused for is kept for whoever asks.
template <class Make>
bool Try(Make make) {
    CompilerControl& control = *CompilerControlOfProcess();
    // Waits here while a test holds compiles. This is outside the try block, so the bad_alloc that
    // a test can ask for goes on to the caller.
    if (!control.BeginCompile()) return false;
    try {
        make();
        return true;
    } catch (const CompileError& error) {
        // Only a CompileError becomes a plain false with a reason. Other exceptions pass through.
        control.Refuse(error.what());
        return false;
    }
}

template <tokens::Program kStage>
bool DDI_CALL CompileStage(CompilerContext*, const ShaderSource* source, const CompileOptions* options,
                           const CompiledProgram** program) {
    *program = nullptr;
    // A geometry stage can consist of stream output alone. That succeeds with a null program,
    // while any other stage without code fails. Neither case reaches Try, so neither counts as a
    // compile.
    const bool onlyStreamOutput = kStage == tokens::Program::Geometry && source->streamOutput && !source->code;
    if (onlyStreamOutput) return true;
    if (!source->code) return false;
    return Try([&] {
        // Noted before Compile, so that the word is there even if the shader is then refused.
        if (options->request) CompilerControlOfProcess()->NoteRequest(options->request->customWords[0]);
        *program = Compile(kStage, *source, *options).release();
    });
}

// The temporary pointer takes ownership and deletes at once. A null program is fine, since
// unique_ptr doesn't call its deleter for null.
void DDI_CALL Release(const CompiledProgram** program) {
    ProgramPointer(*program).reset();
    *program = nullptr;
}

// The position is the number of a CacheCode, so the order has to follow that enumeration.
constexpr std::array kCacheStages = {tokens::Program::Vertex, tokens::Program::Geometry, tokens::Program::Pixel,
                                     tokens::Program::Hull,   tokens::Program::Domain,   tokens::Program::Compute};

// The memory comes from the caller's allocator and belongs to the caller. If it gives null, the
// size stays as it was.
bool HandOut(const std::vector<std::byte>& blob, PfnAllocateBlob allocate, void** data, uint32_t* size) {
    *data = allocate(static_cast<uint32_t>(blob.size()));
    if (!*data) return false;
    std::memcpy(*data, blob.data(), blob.size());
    *size = static_cast<uint32_t>(blob.size());
    return true;
}

bool DDI_CALL SerializeProgram(const CompiledProgram* program, CacheCode code, PfnAllocateBlob allocate, void** data,
                               uint32_t* size) {
    // A program is stored only under the code of its own stage, as DeserializeProgram picks the
    // stage by that code.
    if (static_cast<uint32_t>(kCacheStages[static_cast<size_t>(code)]) != program->stage) return false;
    return HandOut(Serialize(*program), allocate, data, size);
}

bool DDI_CALL DeserializeProgram(const void* data, uint32_t size, CacheCode code, const CompiledProgram** program) {
    *program =
        Deserialize({static_cast<const std::byte*>(data), size}, kCacheStages[static_cast<size_t>(code)]).release();
    // Null, the sign of failure, turns into false.
    return *program;
}

void DDI_CALL FillInterfaces(const CompiledProgram* program, UINT classInstances, const UINT* interfaces,
                             const D3D11DDIARG_POINTERDATA* pointers, void* destination) {
    // Without a list of interfaces the span is empty, whatever count came with it.
    FillInterfaceData(*program, {interfaces, interfaces ? classInstances : 0}, pointers, destination);
}

// Ownership passes to the plain pointers here, so each of them needs ReleaseLinkedStages later.
void HandOut(LinkedPointers& from, LinkedPrograms& to) {
    for (size_t i = 0; i < to.size(); ++i) to[i] = from[i].release();
}

bool DDI_CALL LinkStages(CompilerContext*, const LinkSources* sources, const CompileOptions* options,
                         LinkedPrograms* programs) {
    *programs = {};
    return Try([&] {
        // Link finishes before anything is handed out. If it throws, programs stays all null and
        // nothing is left for the caller to release.
        LinkedPointers linked = Link(*sources, *options);
        HandOut(linked, *programs);
    });
}

void DDI_CALL ReleaseLinkedStages(LinkedPrograms* programs) {
    // The loop variable is a reference, so Release sets the array's own entries to null. Entries
    // without a program are null already and do no harm.
    for (const CompiledProgram*& program : *programs) Release(&program);
}

bool DDI_CALL SerializeLinkedStages(const LinkedPrograms* programs, PfnAllocateBlob allocate, void** data,
                                    uint32_t* size) {
    return HandOut(SerializeLinked(*programs), allocate, data, size);
}

bool DDI_CALL DeserializeLinkedStages(const void* data, uint32_t size, LinkedPrograms* programs) {
    LinkedPointers linked;
    *programs = {};
    // On failure, whatever was read into linked is freed with it, and programs stays all null.
    if (!DeserializeLinked({static_cast<const std::byte*>(data), size}, linked)) return false;
    HandOut(linked, *programs);
    return true;
}

// The GPU stops a thread that faults, so there is nothing to do but end.
struct OwnedRoutine : SystemRoutine {
    // Owns the bytes that code points to, so both live exactly as long as the routine.
    std::vector<std::byte> kernel;
};

bool DDI_CALL CreateRoutine(CompilerContext*, uint32_t kind, const SystemRoutine** routine) {
    constexpr uint32_t kFaults = 2, kFaultRecord = 4096;
    *routine = nullptr;
    // This is the one kind that is made here. Others get false and a null routine.
    if (kind != kFaults) return false;
    CodeBuilder code;
    code.Add({.op = isa::Op::End});
    auto owned = std::make_unique<OwnedRoutine>();
    owned->kernel = code.Assemble({.stage = isa::Stage::Compute}, {});
    // Taken once the kernel is in its final place: a later change to the vector could leave code
    // pointing at freed memory.
    owned->code = owned->kernel.data();
    owned->size = static_cast<uint32_t>(owned->kernel.size());
    owned->saveAreaSize = 1;
    owned->dataSize = kFaultRecord;
    *routine = owned.release();
    return true;
}

void DDI_CALL ReleaseRoutine(const SystemRoutine** routine) {
    // Each routine was made as an OwnedRoutine, and has to be deleted as one for its kernel to be
    // freed.
    delete static_cast<const OwnedRoutine*>(*routine);
    *routine = nullptr;
}

// One function can serve several entries, because a program carries its own stage. Just the
// compile entries are made for a stage each, and both geometry entries share one.
constexpr CompilerInterface kFunctions = {
    .createContext = CreateContext,
    .destroyContext = DestroyContext,
    .releaseSystemRoutine = ReleaseRoutine,
    .compileVertex = CompileStage<tokens::Program::Vertex>,
    .releaseVertex = Release,
    .compileGeometry = CompileStage<tokens::Program::Geometry>,
    .compileGeometryStreamOutput = CompileStage<tokens::Program::Geometry>,
    .releaseGeometry = Release,
    .compilePixel = CompileStage<tokens::Program::Pixel>,
    .releasePixel = Release,
    .compileHull = CompileStage<tokens::Program::Hull>,
    .releaseHull = Release,
    .compileDomain = CompileStage<tokens::Program::Domain>,
    .releaseDomain = Release,
    .compileCompute = CompileStage<tokens::Program::Compute>,
    .releaseCompute = Release,
    .serialize = SerializeProgram,
    .deserialize = DeserializeProgram,
    .link = LinkStages,
    .serializeLinked = SerializeLinkedStages,
    .fillVertexInterfaces = FillInterfaces,
    .fillHullInterfaces = FillInterfaces,
    .fillDomainInterfaces = FillInterfaces,
    .fillGeometryInterfaces = FillInterfaces,
    .fillPixelInterfaces = FillInterfaces,
    .fillComputeInterfaces = FillInterfaces,
    .deserializeLinked = DeserializeLinkedStages,
    .createSystemRoutine = CreateRoutine,
    .reserved = {},
    .releaseLinked = ReleaseLinkedStages,
};

}  // namespace
}  // namespace host::compiler

EXPORTED bool DDI_CALL OpenCompiler10(const OpenCompilerArguments* arguments) {
    // The tag has to match before the table is written, as it tells that the caller expects this
    // layout.
    if (!arguments || arguments->tag != kCompilerTag || !arguments->functions) return false;
    *arguments->functions = host::compiler::kFunctions;
    return true;
}
