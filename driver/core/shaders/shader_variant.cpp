// One compile of a shader: from the cache or by the compiler library, and into GPU memory.
#include "driver/core/device/device.h"
#include "driver/core/device/tool_link.h"
#include "driver/core/shaders/compile_traits.h"
#include "driver/core/shaders/compiler/library_calls.h"
#include "driver/core/shaders/compiler/shader_compiler.h"
#include "driver/core/shaders/shader_object.h"
#include "driver/core/shaders/stream_output_state.h"
#include "driver/shadercache/shader_cache.h"

#include <utility>

namespace CORE {
namespace {

// The span that comes back points into `copy`, which must therefore live as long and not be
// changed afterwards.
template <class Element>
std::span<const Element> Own(std::span<const Element> elements, std::vector<Element>& copy) {
    copy.assign(elements.begin(), elements.end());
    return copy;
}

PfnCompile CompileEntryFor(const CompilerInterface& functions, Stage stage, const ShaderSource& source) {
    return source.streamOutput ? functions.compileGeometryStreamOutput : functions.*CompileTraitsOf(stage).compile;
}

// What the application and its profile ask for beside the source holds for all of a shader's programs.
CompileOptions WithRequest(CompileOptions options, const ShaderObject& shader) {
    options.request = shader.request.get();
    if (shader.widths) options.widths = shader.widths;
    return options;
}

}  // namespace

// The plain copy still points at the caller's lists, so these pointers are then turned to the
// members. A further list in the options needs the same, or it dangles once the caller's is gone.
OwnedOptions::OwnedOptions(const CompileOptions& other) : options_(other) {
    options_.constants = Own(other.constants, constants_);
    options_.samplers = Own(other.samplers, samplers_);
    options_.views = Own(other.views, views_);
    if (other.request) options_.request = &request_.emplace(*other.request);
}

// Shares the shader's source, so the shader may drop its own reference while this job still needs
// the tokens.
ShaderVariant::ShaderVariant(ShaderObject& owner, const CompileOptions& options, Role role)
    : shader_(owner), role_(role), options_(WithRequest(options, owner)), source_(owner.source) {}

// The job works on the members, so it is cancelled while they still exist.
ShaderVariant::~ShaderVariant() {
    CancelCompileJob(shader_.device, *this);
}

// Only a pixel program made with less than full effort is asked itself, and this needs compiled_
// to be there.
bool ShaderVariant::IsThorough() const {
    if (effort_ == CompileOptions::Effort::Full || shader_.stage != Stage::Pixel) return true;
    return static_cast<const CompiledPixelProgram&>(*compiled_).keepsEffort;
}

bool ShaderVariant::LacksMemory() const {
    return GetState() == State::Failed && !isRefused_;
}

bool ShaderVariant::IsWanted() const {
    return !shader_.IsReleased();
}

// --- the cache -------------------------------------------------------------------------------------------------------

// Shaders that came without signatures are not worth a place, but compute shaders never have any.
bool ShaderVariant::LookUp() {
    const ShaderCacheHandle& cache = *shader_.device.shaderCache;
    const ShaderSource& source = source_->Get();
    // The returns before the key is made leave key_ empty, and then Store keeps nothing either.
    if (shader_.request && shader_.request->isOwnProgram) return false;
    if (!source.code || !(source.signatures || shader_.stage == Stage::Compute) || !cache.IsCacheUsable()) return false;

    // Set before the search, so that after a miss Store can file the program under it.
    key_ = CacheKeyOf(shader_.stage, source, Options());
    ShaderCache::Buffer blob;
    if (!cache.FindShader(*key_, blob) || blob.GetSize() == 0) return false;
    const CompilerInterface& functions = shader_.device.compiler->functions;
    const CompiledProgram* restored = nullptr;
    const HRESULT hr = CallLibrary(functions.deserialize, blob.GetData(), blob.GetSize(),
                                   CompileTraitsOf(shader_.stage).cacheCode, &restored);
    compiled_ = {restored, {functions.*CompileTraitsOf(shader_.stage).release}};
    // A blob that can't be restored is of no more use, but running out of memory says nothing
    // against it.
    if (!compiled_ && hr != E_OUTOFMEMORY) cache.MarkForEviction(*key_);
    return compiled_ != nullptr;
}

void ShaderVariant::Store(Device& device) {
    if (!key_) return;
    // A program that full effort wouldn't improve is filed as one of full effort, so that a
    // request for that finds it. One case is a pixel shader whose lesser effort was refused:
    // effort_ is Full by then.
    if (Options().effort != CompileOptions::Effort::Full && IsThorough()) {
        CompileOptions thorough = Options();
        thorough.effort = CompileOptions::Effort::Full;
        key_ = CacheKeyOf(shader_.stage, source_->Get(), thorough);
    }
    ShaderCache::Buffer blob =
        Serialize(device.compiler->functions.serialize, compiled_.get(), CompileTraitsOf(shader_.stage).cacheCode);
    if (blob.GetSize() > 0) device.shaderCache->StoreShader(*key_, std::move(blob));
}

void ShaderVariant::TellCacheOfUse() {
    if (!key_ || std::exchange(cacheKnowsUse_, true)) return;
    shader_.device.shaderCache->QueueForUpdate(*key_);
}

void ShaderVariant::EvictFromCache() {
    if (key_) shader_.device.shaderCache->MarkForEviction(*key_);
}

// --- the job ---------------------------------------------------------------------------------------------------------

HRESULT ShaderVariant::CompileSource(Device& device) {
    const ShaderCompiler& compiler = *device.compiler;
    const ShaderSource& source = source_->Get();
    const PfnCompile compile = CompileEntryFor(compiler.functions, shader_.stage, source);
    CompileOptions options = Options();
    if (device.tool) {
        options.toolHandle = device.tool->ToolHandle();
        options.debugInfo = shader_.debugInfo.data();
    }
    const CompiledProgram* made = nullptr;
    const auto make = [&] {
        options.effort = effort_;
        return CallLibrary(compile, compiler.context, &source, &options, &made);
    };
    HRESULT hr = make();
    // A refusal at less than full effort earns one more try, for which `make` reads effort_ anew.
    // The exchange leaves it at Full, which IsThorough goes by, and rules out a second run when it
    // was Full already.
    if (hr == E_FAIL && std::exchange(effort_, CompileOptions::Effort::Full) != CompileOptions::Effort::Full)
        hr = make();
    compiled_ = {made, {compiler.functions.*CompileTraitsOf(shader_.stage).release}};
    // The return value is the same for both kinds of failure, so this flag is what lets
    // LacksMemory tell them apart.
    isRefused_ = hr == E_FAIL;
    return Succeeded(hr) ? S_OK : E_OUTOFMEMORY;  // as applications know it of either
}

HRESULT ShaderVariant::Compile(Device& device) {
    // After a hit in LookUp the program is there already and only has to be placed.
    if (!compiled_) {
        if (const HRESULT hr = CompileSource(device); Failed(hr)) return hr;
        if (compiled_) Store(device);
    }
    if (compiled_ && compiled_->HasKernel()) {
        const ProgramToPlace place{*compiled_, shader_.codeHash, program, source_->Get().code};
        if (const HRESULT hr = PlacePrograms(device, {&place, 1}, kernels_); Failed(hr)) return hr;
        TagAllocation(device, kernels_, CompileTraitsOf(shader_.stage).tag);
    } else if (CompileTraitsOf(shader_.stage).needsCode) {
        // Marks the failure as final for LacksMemory. Where the stage can do without code, the job
        // instead succeeds with an empty `program`.
        isRefused_ = true;
        return E_FAIL;
    }
    if (role_ == Role::First) shader_.OnFirstProgram(compiled_.get());
    // Failures return before this and keep the source, which another run would need.
    source_.reset();
    return S_OK;
}

}  // namespace CORE
