/*
 * Keeps one pipeline for each combination of shaders and has it made by a compile job. Find starts
 * the job and hands the pipeline out once it is done. In the job, LookUp tries the shader cache,
 * and Compile links whatever that didn't yield, stores it and places the kernels. key_ and linked_
 * carry the result from the one to the other.
 */
#include "driver/core/shaders/linked_pipelines.h"

#include "driver/core/device/device.h"
#include "driver/core/shaders/compiler/library_calls.h"
#include "driver/core/shaders/compiler/shader_compiler.h"
#include "driver/shadercache/shader_cache.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace CORE {
namespace {

// The key of a pipeline is that of its shaders' keys.
ShaderCache::Key KeyOf(const LinkSources& sources) {
    // In the order of LinkedStage, which indexes the sources.
    constexpr Stage kStageOf[kLinkedStages] = {Stage::Vertex, Stage::Hull, Stage::Domain, Stage::Geometry,
                                               Stage::Pixel};
    std::array<ShaderCache::Hash256, kLinkedStages> keys{};
    // Every stage has a fixed place in the list, bound or not, so the key also depends on which
    // stage a shader serves.
    for (size_t i = 0; i < kLinkedStages; ++i) {
        if (sources[i]) keys[i] = CacheKeyOf(kStageOf[i], *sources[i], {}).hash256;
    }
    return {keys.data(), sizeof keys};
}

}  // namespace

LinkedPipeline::LinkedPipeline(Device& owner, const LinkedShaders& shaders) : device_(owner) {
    for (size_t i = 0; i < kLinkedStages; ++i) {
        if (!shaders[i]) continue;
        // Shares the source and copies the hash instead of keeping the shader object, so the job
        // needs nothing from the object later.
        sources_[i] = shaders[i]->source;
        codeHashes_[i] = shaders[i]->codeHash;
    }
}

LinkedPipeline::~LinkedPipeline() {
    // Before the release, because the job writes to linked_.
    CancelCompileJob(device_, *this);
    device_.compiler->functions.releaseLinked(&linked_);
}

LinkSources LinkedPipeline::Sources() const {
    LinkSources sources{};
    // Plain pointers, good only while sources_ still holds the copies.
    for (size_t i = 0; i < kLinkedStages; ++i) sources[i] = sources_[i] ? &sources_[i]->Get() : nullptr;
    return sources;
}

bool LinkedPipeline::HasPrograms() const {
    return std::ranges::any_of(linked_, [](const CompiledProgram* program) { return program != nullptr; });
}

bool LinkedPipeline::LookUp() {
    // The key stays empty then, which tells Compile not to store anything.
    if (!device_.shaderCache->IsCacheUsable()) return false;
    key_ = KeyOf(Sources());
    ShaderCache::Buffer blob;
    if (!device_.shaderCache->FindShader(*key_, blob) || blob.GetSize() == 0) return false;
    const HRESULT hr =
        CallLibrary(device_.compiler->functions.deserializeLinked, blob.GetData(), blob.GetSize(), &linked_);
    // An entry that yields no programs would fail again each time, so it has to go. Running out of
    // memory says nothing about the entry, which therefore stays.
    if (!HasPrograms() && hr != E_OUTOFMEMORY) device_.shaderCache->MarkForEviction(*key_);
    return HasPrograms();
}

HRESULT LinkedPipeline::Compile(Device& device) {
    const ShaderCompiler& compiler = *device.compiler;
    // With programs from the cache only the placing is left to do.
    if (!HasPrograms()) {
        const LinkSources sources = Sources();
        const CompileOptions options;
        const HRESULT hr = CallLibrary(compiler.functions.link, compiler.context, &sources, &options, &linked_);
        if (Failed(hr)) return hr;
        ShaderCache::Buffer blob;
        if (key_) blob = Serialize(compiler.functions.serializeLinked, &linked_);
        if (blob.GetSize() > 0) device.shaderCache->StoreShader(*key_, std::move(blob));
    }
    std::vector<ProgramToPlace> places;
    for (size_t i = 0; i < kLinkedStages; ++i) {
        // Stages without a kernel are left out, and their entry in programs stays empty. The list
        // refers to linked_ and programs, which live as long as the pipeline.
        if (linked_[i] && linked_[i]->HasKernel()) places.push_back({*linked_[i], codeHashes_[i], programs[i]});
    }
    // Linking was the last use of the sources, so a copy that nobody else shares is freed here.
    sources_ = {};
    // Programs without any kernel count as a failure.
    return places.empty() ? E_FAIL : PlacePrograms(device, places, kernels_);
}

// ---------------------------------------------------------------------------------------------------------------------

// Without heap for them, the shaders' own programs have to do.
LinkedPipeline* LinkedPipelines::Find(Device& device, const LinkedShaders& shaders) try {
    const auto found = pipelines_.find(shaders);
    // Asking again while the job runs starts no second one.
    if (found != pipelines_.end()) return found->second->IsDone() ? found->second.get() : nullptr;
    // What is wanted of a single shader holds for its own programs.
    const auto canLink = [](const ShaderObject* shader) {
        return !shader || (shader->source && !shader->request && !shader->widths);
    };
    // At the limit nothing is added, but pipelines that exist are still found, since the search
    // comes first.
    if (pipelines_.size() == kMost || !std::ranges::all_of(shaders, canLink)) return nullptr;

    auto pipeline = std::make_unique<LinkedPipeline>(device, shaders);
    StartCompileJob(device, *pipeline);
    // If there is no memory for the entry, the pipeline's destructor cancels the job that was just
    // started.
    LinkedPipeline& added = *pipelines_.emplace(shaders, std::move(pipeline)).first->second;
    return added.IsDone() ? &added : nullptr;
} catch (const std::bad_alloc&) {
    return nullptr;
}

// The map's keys are addresses. An entry left behind could be found for a new shader that happens
// to get the same one. All the jobs concerned are withdrawn before the first pipeline is
// destroyed.
void LinkedPipelines::Forget(const ShaderObject& shader) {
    const auto hasShader = [&shader](const auto& entry) {
        return std::ranges::find(entry.first, &shader) != entry.first.end();
    };
    for (const auto& entry : pipelines_)
        if (hasShader(entry)) WithdrawCompileJob(shader.device, *entry.second);
    std::erase_if(pipelines_, hasShader);
}

}  // namespace CORE
