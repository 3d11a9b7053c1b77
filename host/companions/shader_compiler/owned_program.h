// Programs as the library keeps them: everything that a program points to lies in one block of its own, so that it can
// be written to the cache and read back as it is.
#pragma once

#include "companions/shader_compiler.h"

#include <cstring>
#include <type_traits>
#include <vector>

namespace host::compiler {

// Calls `move(address, bytes)` for everything that a program points to, and stores the address that it answers.
template <class Program, class Move>
void MoveData(Program& program, Move move) {
    const auto moveSpan = [&]<class Value>(std::span<const Value>& span) {
        span = {static_cast<const Value*>(move(span.data(), span.size_bytes())), span.size()};
    };
    for (Kernel& kernel : program.kernels) kernel.code = move(kernel.code, kernel.size);
    moveSpan(program.immediateConstants);
    moveSpan(program.pushed);
    moveSpan(program.watches);
    moveSpan(program.statistics);
    if constexpr (std::is_same_v<Program, CompiledGeometryProgram>) moveSpan(program.streamOutput);
    if constexpr (std::is_same_v<Program, CompiledComputeProgram>) moveSpan(program.threadData);
}

template <class Program>
class OwnedProgram : public Program {
    static_assert(std::is_trivially_copyable_v<Program>);

public:
    // Copies what the program points to.
    explicit OwnedProgram(const Program& program) : Program(program) {
        const auto padded = [](size_t bytes) { return (bytes + 15) & ~size_t{15}; };
        size_t size = 0;
        Program measured = program;
        MoveData(measured, [&](const void* data, size_t bytes) {
            size += padded(bytes);
            return data;
        });
        data_.resize(size);
        std::byte* next = data_.data();
        MoveData<Program>(*this, [&](const void* data, size_t bytes) -> const void* {
            if (!bytes) return nullptr;
            const void* const copy = std::memcpy(next, data, bytes);
            next += padded(bytes);
            return copy;
        });
    }
    OwnedProgram(const OwnedProgram&) = delete;
    OwnedProgram& operator=(const OwnedProgram&) = delete;

    const std::vector<std::byte>& Data() const { return data_; }

private:
    std::vector<std::byte> data_;
};

// Calls `function` with a null pointer to the type of program that a stage has.
template <class Function>
auto ForStage(uint32_t stage, Function function) {
    switch (stage) {
        case 0:
            return function(static_cast<const CompiledPixelProgram*>(nullptr));
        case 1:
            return function(static_cast<const CompiledVertexProgram*>(nullptr));
        case 2:
            return function(static_cast<const CompiledGeometryProgram*>(nullptr));
        case 3:
            return function(static_cast<const CompiledHullProgram*>(nullptr));
        case 4:
            return function(static_cast<const CompiledDomainProgram*>(nullptr));
        default:
            return function(static_cast<const CompiledComputeProgram*>(nullptr));
    }
}

}  // namespace host::compiler
