// A device's shader compiler: the library, the threads that use it, and what it keeps for all shaders.
#pragma once

#include "companions/shader_compiler.h"
#include "driver/core/shaders/compiler/compile_priorities.h"
#include "driver/core/shaders/compiler/compile_scheduler.h"
#include "driver/core/shaders/compiler/system_routine.h"
#include "driver/core/shaders/constant_watch.h"
#include "driver/core/stage.h"
#include "platform/module.h"

#include <array>
#include <memory>
#include <optional>

namespace CORE {

class LinkedPipelines;

struct ShaderCompiler {
    explicit ShaderCompiler(Device& device);
    ~ShaderCompiler();

    platform::Module library;       // none: the functions are the driver's own
    platform::Module disassembler;  // from the first comment on
    CompilerInterface functions{};
    CompilerContext* context = nullptr;
    SystemRoutineMemory systemRoutine;
    CompilePriorities priorities;
    std::array<ConstantRules, kStages> constantRules;
    bool keepsSources = false;                             // somebody will want other programs of any shader
    std::array<std::atomic<bool>, kStages> hasCompiled{};  // a shader of the stage
    std::unique_ptr<LinkedPipelines> pipelines;            // null: each stage is compiled by itself
    std::optional<CompileScheduler> scheduler;             // nothing: the device may have no threads of its own
};

// Creation's share in this folder. Without a compiler there is no device.
HRESULT OpenShaderCompiler(Device& device);

}  // namespace CORE
