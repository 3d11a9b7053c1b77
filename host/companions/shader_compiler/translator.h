// Turns the statements of a shader into the code of the GPU.
#pragma once

#include "companions/shader_compiler.h"
#include "host/companions/shader_compiler/code_builder.h"
#include "host/companions/shader_compiler/declarations.h"

#include <map>
#include <utility>

namespace host::compiler {

// Where the stage's binding table holds what, and the sampler table likewise begins with slot 0.
inline constexpr uint32_t kViewEntry = 16, kUavEntry = 144, kConstantEntry = 208, kImmediateEntry = 223,
                          kInterfaceEntry = 225;

// Slots of a vertex before output register 0, and of a patch before patch constant 0.
inline constexpr uint32_t kDistanceSlots = 2, kVertexHeader = 4, kShortVertexHeader = 2, kPatchHeader = 2;

// Of the constant data that a compute walker carries, where the sizes of the thread group lie.
inline constexpr uint32_t kGroupSizeVector = 2;

// What the translation needs beside the shader.
struct Plan {
    std::vector<PushedVector> pushed;            // constants that come in registers, in this order
    std::vector<KnownConstant> constants;        // whose values are known
    std::array<uint8_t, kRegisters> elements{};  // vertex shaders: components that are fetched
    float tessellationScale = 1.0f;
    CompiledComputeProgram::Fusing fusing{};  // other than No: for the kernel that runs several dispatches as one
};

// What the shader turned out to use.
struct Usage {
    uint32_t constantBuffers = 0, samplers = 0;
    std::array<uint32_t, 4> views{}, comparedViews{};
    uint64_t uavs = 0;
    bool accessesUavs = false, writesUavs = false;
    bool discards = false, usesBarrier = false, pullsAttributes = false;
    uint32_t targets = 0;
    uint32_t systemValues = 0;  // mask of isa::SystemValue
    uint8_t positionComponents = 0;

    bool Reads(isa::SystemValue value) const { return systemValues >> static_cast<uint32_t>(value) & 1; }
};

class Translator {
public:
    Translator(const TokenShader& shader, const Declarations& declarations, const Plan& plan);

    const CodeBuilder& Code() const { return code_; }
    const std::vector<isa::Phase>& Phases() const { return phases_; }
    const Usage& Used() const { return used_; }
    uint32_t Temporaries() const { return nextTemporary_; }
    uint32_t Arrays() const { return nextArray_; }
    uint32_t VertexHeader() const { return vertexHeader_; }

private:
    // --- statements
    void Translate(const Statement& statement);
    bool TranslateArithmetic(const Statement& statement);
    bool TranslateTexture(const Statement& statement);
    bool TranslateMemory(const Statement& statement);
    bool TranslateAtomic(const Statement& statement);
    bool TranslateFlow(const Statement& statement);
    bool TranslateStage(const Statement& statement);
    void Emit(isa::Instruction instruction, const Statement& statement);  // with its results
    void EmitNarrow(isa::Instruction instruction, const Statement& statement);

    // --- flow
    struct Block {
        tokens::Opcode kind;
        Label begin, continues;  // of a loop
        Label otherwise, end;
        std::map<uint32_t, Label> cases;
    };
    static isa::Condition ConditionOf(const Statement& statement);
    Block& Innermost(bool loopOnly);
    void BeginSwitch(const Statement& statement);
    void CallInterface(const Statement& statement);
    void ReturnIf(isa::Condition condition, isa::Operand value);
    void EndPhase();

    // --- stages
    void BeginCompute();
    bool IsFused() const { return plan_.fusing != CompiledComputeProgram::Fusing::No; }
    void BeginFused();
    void RepeatFused();
    void UseFusedImage(isa::Surface& surface, uint32_t slot, bool writes) const;
    void BeginPhase(const Statement& statement);
    void CopyControlPoints();
    void WriteTessellationFactors();
    void CopySystemValues();

    // --- operands
    isa::Operand Source(const TokenOperand& operand, isa::Type type = isa::Type::Uint);
    isa::Operand PlainSource(const TokenOperand& operand);
    isa::Operand ConstantBuffer(const TokenOperand& operand);
    isa::Operand Input(const TokenOperand& operand);
    isa::Operand System(isa::SystemValue value);
    isa::Operand Result(const TokenOperand& operand);
    isa::Operand OutputRegister(const RegisterIndex& index);
    uint8_t NeededComponents(const RegisterIndex& index) const;
    isa::Index IndexOf(const RegisterIndex& index, uint32_t offset);
    isa::Operand Temporary();  // until the end of the statement
    isa::Operand LastingTemporary() { return Register(isa::File::Temporary, nextTemporary_++); }
    isa::Surface SurfaceOf(const TokenOperand& operand);
    const Memory& MemoryOf(const TokenOperand& operand) const;
    void SetAddress(isa::Instruction& instruction, const TokenOperand& memory, const TokenOperand& address,
                    const TokenOperand* offset);

    static constexpr uint32_t kStatementTemporaries = 12;

    const TokenShader& shader_;
    const Declarations& declarations_;
    const Plan& plan_;
    CodeBuilder code_;
    std::vector<isa::Phase> phases_;
    Usage used_;

    size_t at_ = 0;  // of the statement
    uint32_t statementTemporaries_ = 0, nextTemporary_ = 0, nextArray_ = 0;
    std::map<uint32_t, uint32_t> arrays_;  // first register of each
    std::vector<std::pair<isa::Operand, isa::Operand>> movesAfterwards_;

    std::vector<Block> blocks_;
    std::map<uint32_t, Label> labels_, functions_;
    Label end_;  // of the main function, or of the phase
    bool inFunction_ = false;
    tokens::Opcode phase_ = tokens::Opcode::HsDecls;

    uint32_t vertexHeader_ = kVertexHeader;
    isa::Operand threadInGroup_, thread_;  // compute shaders

    // Of a fused kernel. How far the entries of the images lie from those of the first dispatch: y where it writes, z
    // where it reads; x counts the dispatches.
    Label fusedBegin_;
    isa::Operand fused_, fusedConstants_;
};

}  // namespace host::compiler
