/*
 * Rewrites a shader's statements for the textures, buffers and samplers it will run with, and
 * tells which slots make that worthwhile. DecidingSlots marks slots from the statements alone.
 * UseBoundResources looks up the view that a statement reads, decodes its state words through
 * KnownView, and turns size queries and reads of null views into moves of constants; samples of
 * single-level textures become samples of level zero. Both leave relatively indexed operands
 * alone, since FindOperand returns null for them.
 */
#include "host/companions/shader_compiler/bound_resources.h"

#include "host/companions/shader_compiler/declarations.h"
#include "host/shader_code/resource_info.h"

#include <algorithm>
#include <bit>

namespace host::compiler {

using namespace tokens;

namespace {

// --- the words that the GPU gets -------------------------------------------------------------------------------------

class KnownView {
public:
    explicit KnownView(const BoundView& view) : state_(view.state) {}

    bool IsNull() const { return Type() == kNull; }
    uint32_t Samples() const { return IsNull() ? 0 : 1u << Field{5, 3}.In(state_[4]); }
    uint32_t Elements() const {  // of a buffer; their number is spread over the size fields
        if (IsNull()) return 0;
        // The number of the last element is split into 7, 14 and 11 bits. For 1000 elements it is
        // 999, kept as 103 and 7, and 103 + 7 * 128 + 1 gives 1000 again.
        return (Field{6, 0}.In(state_[2]) | Field{29, 16}.In(state_[2]) << 7 | Depth() << 21) + 1;
    }

    // Of formats whose texels share elements, the state counts elements.
    bool CountsTexels() const {
        constexpr uint32_t kFirstBlockFormat = 0x180;
        return Type() == kBuffer || Field{27, 18}.In(state_[0]) < kFirstBlockFormat;
    }
    uint32_t Levels() const {
        if (IsNull()) return 0;
        return Type() == kBuffer ? 1 : Field{3, 0}.In(state_[5]) + 1;
    }
    isa::SurfaceExtent ExtentOf(uint32_t level) const {
        constexpr uint32_t kCubeFaces = 6;
        isa::SurfaceExtent extent{.levels = Levels()};
        if (IsNull()) return extent;
        extent.slices = (Depth() + 1) * (Type() == kCube ? kCubeFaces : 1);
        // A level past the end keeps the default sizes but still reports levels and slices. The
        // test also bounds the shift below, as mip can then be 15 + 15 at most.
        if (level >= extent.levels) return extent;
        const uint32_t mip = Field{7, 4}.In(state_[5]) + level;
        // A width of 256 is kept as 255 and gives 32 at mip 3. From mip 9 on the shift yields 0,
        // which the maximum raises to 1.
        const auto size = [mip](uint32_t last) { return std::max((last + 1) >> mip, 1u); };
        extent.width = Type() == kBuffer ? Elements() : size(Field{13, 0}.In(state_[2]));
        extent.height = size(Field{29, 16}.In(state_[2]));
        extent.depth = size(Depth());
        return extent;
    }

private:
    enum SurfaceType : uint32_t { kCube = 3, kBuffer = 4, kNull = 7 };

    uint32_t Type() const { return Field{31, 29}.In(state_[0]); }
    uint32_t Depth() const { return Field{31, 21}.In(state_[3]); }

    const std::array<uint32_t, 8> state_;
};

// Whether the sampler reads a texture of one level alike, however large its texels appear.
bool IgnoresSize(const BoundSampler& sampler) {
    constexpr uint32_t kLinear = 1;
    // The level of detail picks between these two filters, so it stops mattering once they are
    // equal. Filters above kLinear are refused even then.
    const uint32_t minify = Field{16, 14}.In(sampler.state[0]), magnify = Field{19, 17}.In(sampler.state[0]);
    return minify == magnify && minify <= kLinear;
}

// --- who asks --------------------------------------------------------------------------------------------------------

const TokenOperand* FindOperand(const Statement& statement, OperandType type) {
    // A relative index is known only at run time, so such an operand counts as not found. Just the
    // first operand of the type is looked at.
    if (statement.row->IsDeclaration()) return nullptr;
    const auto operand = std::ranges::find(statement.operands, type, &TokenOperand::type);
    return operand == statement.operands.end() || operand->Last().isRelative ? nullptr : &*operand;
}

bool AsksForSize(const Statement& statement) {
    // Operand 1 is the level asked about; if it is computed at run time, the size can't be known
    // here.
    if (statement.Is(Opcode::ResInfo)) return statement.operands[1].IsImmediate();
    return statement.Is(Opcode::BufInfo) || statement.Is(Opcode::SampleInfo);
}

// What reads a texture at the level that the size of its texels wants.
bool ChoosesLevel(const Statement& statement) {
    return statement.Is(Opcode::Sample) || statement.Is(Opcode::SampleB) || statement.Is(Opcode::SampleC);
}

// --- what becomes of the statements ----------------------------------------------------------------------------------

void ReplaceWithConstant(Statement& statement, const isa::Literal& value) {
    TokenOperand constant;
    constant.type = OperandType::Immediate32;
    // Taken before the operands are cut, because the resource goes with them. It keeps the order
    // in which components reached the destination. The caller must have found a resource operand
    // already.
    constant.swizzle = FindOperand(statement, OperandType::Resource)->swizzle;
    constant.value = value;
    statement.operands.resize(1);
    statement.operands.push_back(constant);
    statement.row = FindOpcode(Opcode::Mov);
    // The old token may hold fields of the query, such as its number format, which a move must not
    // inherit.
    statement.token = 0;
}

void ReadFirstLevel(Statement& statement) {
    constexpr size_t kLevel = 4;
    if (statement.Is(Opcode::SampleC)) {
        statement.row = FindOpcode(Opcode::SampleCLz);
        return;
    }
    statement.row = FindOpcode(Opcode::SampleL);
    // Keeps the result, the coordinates, the texture and the sampler. The bias of SampleB is
    // dropped, which makes no difference with one level and equal filters; the new operand takes
    // its place as the level.
    statement.operands.resize(kLevel);
    statement.operands.emplace_back().type = OperandType::Immediate32;
}

isa::Literal SizeFor(const Statement& statement, const KnownView& view, const Memory& memory) {
    const auto number = [](uint32_t count, bool isInteger) {
        return isa::Literal{isInteger ? count : std::bit_cast<uint32_t>(static_cast<float>(count))};
    };
    if (statement.Is(Opcode::SampleInfo)) return number(view.Samples(), kSampleInfoIsUint.In(statement.token));
    // A stride of 0 counts as 1, which avoids dividing by zero and leaves the count as it is. With
    // a stride of 16, 4096 elements give 256.
    if (statement.Is(Opcode::BufInfo)) return number(view.Elements() / std::max(memory.stride, 1u), true);
    const auto form = static_cast<ResInfoType>(kResInfoType.In(statement.token));
    const TokenOperand& level = statement.operands[1];
    return isa::ResourceInfoOf(memory.dimension, form == ResInfoType::Uint ? isa::Type::Uint : isa::Type::Float,
                               form == ResInfoType::ReciprocalFloat, view.ExtentOf(level.value[level.Component(0)]));
}

}  // namespace

DecidingSlots::DecidingSlots(const TokenShader& shader) {
    const auto has = [this](uint32_t slot) { return views[slot / 32] >> slot % 32 & 1; };
    for (const Statement& statement : shader.statements) {
        const TokenOperand* const view = FindOperand(statement, OperandType::Resource);
        // Slot 70 is bit 6 of word 2.
        if (view && AsksForSize(statement)) views[view->Last().base / 32 % 4] |= 1u << view->Last().base % 32;
    }
    // Needs a pass of its own, because a texture may be sampled before the statement that asks for
    // its size. A sampler counts only where the view it is used with is already marked.
    for (const Statement& statement : shader.statements) {
        const TokenOperand* const view = FindOperand(statement, OperandType::Resource);
        const TokenOperand* const sampler = FindOperand(statement, OperandType::Sampler);
        if (view && sampler && ChoosesLevel(statement) && has(view->Last().base % 128))
            samplers |= 1u << sampler->Last().base % 16;
    }
}

void UseBoundResources(TokenShader& shader, std::span<const BoundSampler> samplers, std::span<const BoundView> views) {
    // Samplers alone change nothing, as they are consulted only together with a known view.
    if (views.empty()) return;
    const Declarations declarations(shader);
    for (Statement& statement : shader.statements) {
        const TokenOperand* const read = FindOperand(statement, OperandType::Resource);
        // ReplaceWithConstant keeps operand 0 as the one result, so statements with none or
        // several stay as they are.
        if (!read || statement.row->results != 1) continue;
        const auto bound = std::ranges::find(views, read->Last().base, &BoundView::slot);
        if (bound == views.end()) continue;

        const KnownView view(*bound);
        // Tested before the null case, so that a query of a null view still gets its answer from
        // SizeFor, in the number format it asked for.
        if (AsksForSize(statement)) {
            if (view.CountsTexels())
                ReplaceWithConstant(statement, SizeFor(statement, view, declarations.resources[bound->slot]));
        } else if (view.IsNull()) {
            ReplaceWithConstant(statement, {});
        } else if (ChoosesLevel(statement) && view.Levels() == 1) {
            // A missing or relative sampler makes the search look for ~0u, which is no real slot,
            // so the statement stays unchanged.
            const TokenOperand* const sampler = FindOperand(statement, OperandType::Sampler);
            const auto with = std::ranges::find(samplers, sampler ? sampler->Last().base : ~0u, &BoundSampler::slot);
            if (with != samplers.end() && IgnoresSize(*with)) ReadFirstLevel(statement);
        }
    }
}

}  // namespace host::compiler
