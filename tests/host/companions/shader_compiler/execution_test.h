// Runs what the compiler makes on a shader core of the GPU, without a pipeline around it.
#pragma once

#include "host/gpu/cores/core.h"
#include "host/gpu/cores/stage_resources.h"
#include "tests/host/companions/shader_compiler/compiler_test.h"
#include "tests/host/gpu/gpu_fixture.h"

class ExecutionTest : public CompilerTest {
protected:
    // gpu is built on memory_ and so must be declared behind it; the memory itself gets its 1 MiB
    // here, once both exist.
    ExecutionTest() { memory_.Add(kAddress, 1 << 20); }

    host::Kernel Load(PfnCompile compile, const char* text) {
        const auto* program = Compile<CompiledProgram>(compile, text);
        const ::Kernel& kernel = program->kernels[0];
        // Every kernel goes to the same address, so a second Load overwrites the code of the
        // first.
        std::memcpy(memory_.From(kAddress).data(), kernel.code, kernel.size);
        // The cast needs both stage enumerations to number the stages alike.
        return host::LoadKernel(gpu, kAddress, static_cast<host::isa::Stage>(program->stage));
    }

private:
    static constexpr uint64_t kAddress = 0x1'0000'0000;
    host::TestMemory memory_;

protected:
    host::GpuContext gpu{Family::Kin9, memory_};
    host::StageResources resources{gpu, host::StageResources::ComputeTables{}};
};
