// What a shader declares: its memory, its inputs and outputs, and how its stage runs it.
#pragma once

#include "host/companions/shader_compiler/shader_reader.h"
#include "host/shader_code/instructions.h"

#include <bitset>
#include <map>

namespace host::compiler {

inline constexpr uint32_t kRegisters = 32;  // inputs, outputs or patch constants of a stage

struct Memory {
    isa::Access access = isa::Access::None;  // None: not declared
    isa::Dimension dimension = isa::Dimension::None;
    uint32_t stride = 0;
    uint32_t base = 0;  // of shared memory
};

// An input or output register. Its components can mean different things.
struct StageRegister {
    uint8_t mask = 0;
    std::array<tokens::SystemName, 4> names{};
    tokens::Interpolation interpolation = tokens::Interpolation::Undefined;

    // The components with this meaning.
    uint8_t MaskOf(tokens::SystemName name) const;
};
using StageRegisters = std::array<StageRegister, kRegisters>;

// One past the last register that has components.
uint32_t CountRegisters(const StageRegisters& registers);

struct Interface {
    uint32_t elements = 0;
    std::vector<uint32_t> tables;  // that each of them can have
};

struct Declarations {
    explicit Declarations(const TokenShader& shader);

    uint32_t globalFlags = 0;
    uint32_t temporaries = 0;
    std::array<Memory, 128> resources;
    std::array<Memory, 64> uavs;
    std::map<uint32_t, Memory> shared;
    uint32_t sharedBytes = 0;
    std::span<const uint32_t> immediateConstants;

    StageRegisters inputs;          // control points of domain shaders
    StageRegisters outputs;         // control points of hull shaders
    StageRegisters patchConstants;  // outputs of a hull shader's later phases, inputs of a domain shader
    bool Has(tokens::OperandType type) const { return special_[static_cast<size_t>(type)]; }  // of one without a number

    tokens::GsPrimitive inputPrimitive{};
    tokens::GsTopology topology{};
    uint32_t maximumVertices = 0;
    uint32_t geometryInstances = 1;
    uint32_t streams = 0;  // mask

    uint32_t inputControlPoints = 0, outputControlPoints = 0;
    tokens::TessDomain domain{};
    tokens::TessPartitioning partitioning{};
    tokens::TessOutput tessOutput{};
    float maximumTessFactor = 64.0f;

    std::array<uint32_t, 3> threadGroup = {1, 1, 1};

    std::map<uint32_t, std::vector<uint32_t>> functionTables;  // bodies by method
    std::map<uint32_t, Interface> interfaces;                  // by their first element

private:
    void Read(const Statement& statement);
    void ReadInput(const Statement& statement);
    void ReadOutput(const Statement& statement);
    void ReadMemory(const Statement& statement);
    void ReadInterface(const Statement& statement);

    tokens::Program program_;
    std::bitset<static_cast<size_t>(tokens::OperandType::Count)> special_;
    bool ofPatch_ = false;  // the later phases of a hull shader
};

}  // namespace host::compiler
