// Opens the compiler library as the driver does, and shows its kernels through the disassembler library.
#pragma once

#include "companions/disassembler.h"
#include "companions/shader_compiler.h"
#include "ddi/shader_assembler.h"
#include "host/companions/shader_compiler/compiler_control.h"
#include "platform/process.h"

#include <gmock/gmock.h>

#include <cstdlib>

// SetUp opens the two contexts that Compile, RefusalOf and Print work with. A test that overrides
// SetUp or TearDown has to call these as well.
class CompilerTest : public testing::Test {
protected:
    // A program, its source, and what the compiler made of it. Released with the test.
    template <class Program>
    const Program* Compile(PfnCompile compile, const char* text, const CompileOptions& options = {}) {
        const AssembledShader shader = AssembleShader(text);
        const auto signatures = shader.TessellationSignatures();
        const ShaderSource source = {shader.Code(), &signatures, nullptr};
        const CompiledProgram* program = nullptr;
        // This is EXPECT because ASSERT returns without a value, which a function with a result
        // can't do. The test goes on after a refusal, with the reason in its output.
        EXPECT_TRUE(compile(context_, &source, &options, &program)) << control.LastRefusal();
        programs_.push_back(program);
        // Nothing checks the cast: the caller must name the program type that belongs to the
        // compile function.
        return static_cast<const Program*>(program);
    }

    // Why a shader isn't compiled.
    std::string RefusalOf(PfnCompile compile, std::vector<UINT> tokens) {
        // Raw tokens are taken instead of text, so that programs the assembler would never write
        // can be tried too.
        const ShaderSource source = {tokens.data(), nullptr, nullptr};
        const CompileOptions options;
        const CompiledProgram* program = nullptr;
        EXPECT_FALSE(compile(context_, &source, &options, &program));
        EXPECT_FALSE(program);
        return control.LastRefusal();
    }

    std::string Print(const Kernel& kernel) {
        const char* text = nullptr;
        const DisassembleOptions options;
        const auto disassemble = disassembler_.Find<PfnDisassemble>(kDisassemble);
        EXPECT_EQ(disassemble(printer_, &options, kernel.code, kernel.size, nullptr, nullptr, &text), 0u);
        // The result is a copy, so two prints can be compared in one expression whatever becomes
        // of the disassembler's text.
        return text;
    }

    void SetUp() override {
        ASSERT_TRUE(module_ && disassembler_);
        OpenCompilerArguments arguments{};
        arguments.tag = kCompilerTag;
        arguments.functions = &functions;
        ASSERT_TRUE(module_.Find<PfnOpenCompiler>(kOpenCompiler)(&arguments));
        ASSERT_TRUE(functions.createContext(&context_));
        const DisassemblerContextOptions options;
        ASSERT_EQ(disassembler_.Find<PfnCreateDisassembler>(kCreateDisassembler)(&options, &printer_), 0u);
    }

    void TearDown() override {
        // Programs go before the context they were compiled in. The list keeps only the base type,
        // and programs of every stage are released through the pixel function.
        for (const CompiledProgram*& program : programs_) functions.releasePixel(&program);
        // SetUp may have stopped at an assertion, so each context is released only if it was made.
        if (context_) functions.destroyContext(context_);
        if (printer_) disassembler_.Find<PfnReleaseDisassembler>(kReleaseDisassembler)(printer_);
    }

private:
    static platform::Module Load(const char* name) {
        return platform::Module::Load(platform::ExecutablePath().parent_path() / name);
    }
    platform::Module module_ = Load(kShaderCompilerLibrary);
    platform::Module disassembler_ = Load(kDisassemblerLibrary);
    DisassemblerContext* printer_ = nullptr;
    std::vector<const CompiledProgram*> programs_;

protected:
    // Its initializer uses module_, which must stay declared ahead of it.
    host::CompilerControl& control = host::ControlOf(module_);
    CompilerInterface functions{};
    CompilerContext* context_ = nullptr;
};
