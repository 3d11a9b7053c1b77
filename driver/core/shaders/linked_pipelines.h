// Pipelines whose stages were compiled together, so that none writes what the next one doesn't read.
#pragma once

#include "driver/core/shaders/shader_object.h"

#include <array>
#include <map>
#include <memory>

namespace CORE {

inline constexpr size_t kLinkedStages = static_cast<size_t>(LinkedStage::Count);
using LinkedShaders = std::array<ShaderObject*, kLinkedStages>;  // null: the stage is unbound

class LinkedPipeline final : public CompileJob {
public:
    LinkedPipeline(Device& owner, const LinkedShaders& shaders);
    ~LinkedPipeline();

    // Only for whoever has found the job done. Empty where the stage has nothing to run.
    std::array<PlacedProgram, kLinkedStages> programs;

private:
    bool LookUp() override;
    HRESULT Compile(Device& device) override;
    LinkSources Sources() const;
    bool HasPrograms() const;

    Device& device_;
    std::array<std::shared_ptr<const ShaderSourceCopy>, kLinkedStages> sources_;
    std::array<uint64_t, kLinkedStages> codeHashes_{};
    std::optional<ShaderCache::Key> key_;
    LinkedPrograms linked_{};
    GpuAllocation kernels_;
};

class LinkedPipelines {
public:
    static constexpr size_t kMost = 1024;

    // The pipeline for these shaders, all of which have their own programs. One that doesn't exist yet is asked for;
    // null until it is there.
    LinkedPipeline* Find(Device& device, const LinkedShaders& shaders);

    // A shader goes.
    void Forget(const ShaderObject& shader);

private:
    std::map<LinkedShaders, std::unique_ptr<LinkedPipeline>> pipelines_;
};

}  // namespace CORE
