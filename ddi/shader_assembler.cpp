/*
 * Turns the text of a shader into its Direct3D token stream and, on the way, collects the
 * signatures of its inputs, outputs and patch constants. One pass reads a statement at a time: the
 * opcode is looked up, its token written, suffixes and operands appended, and the length put into
 * the opcode token afterwards. Values that become known late are patched in by index, because the
 * growing vector moves. At the end of the shader, or of a hull shader phase, a missing count of
 * temporary registers is inserted. Errors end the work through ShaderText::Fail, which does not
 * return.
 */
#include "ddi/shader_assembler.h"

#include "ddi/shader_names.h"

#include <algorithm>
#include <bit>

namespace {

using namespace tokens;

// Declarations that are one word out of a list.
struct Choice {
    // The word read from `names` goes into `field` of the opcode token itself, so such a
    // declaration is a single token.
    Opcode opcode;
    Field field;
    std::span<const Name> names;
};

// TakeDeclaration searches this list before its switch. A declaration of this kind needs a row
// here and no case there.
constexpr Choice kChoices[] = {
    {Opcode::DclInputPrimitive, kGsPrimitive, kGsPrimitives},
    {Opcode::DclOutputTopology, kGsTopology, kGsTopologies},
    {Opcode::DclTessDomain, kTessDomain, kTessDomains},
    {Opcode::DclTessPartitioning, kTessPartitioning, kTessPartitionings},
    {Opcode::DclTessOutputPrimitive, kTessOutput, kTessOutputs},
};

// What a declaration says of its operand.
struct Declared {
    // Stays Null for literals, which name no register and so add nothing to a signature.
    OperandType type = OperandType::Null;
    uint32_t index = 0;  // the last one: the register
    uint8_t mask = 0;
};

class Assembler {
public:
    explicit Assembler(std::string_view text) : text_(text) {}

    // The steps depend on their order. EndSection may still insert two tokens, so the total length
    // is written after it. Moving shader_ out leaves the assembler empty, so an object serves for
    // one run.
    AssembledShader Run() {
        if (!text_.NextStatement()) text_.Fail("the shader is empty");
        TakeVersion();
        while (text_.NextStatement()) {
            TakeStatement();
            text_.EndStatement();
        }
        EndSection();
        code_[1] = static_cast<uint32_t>(code_.size());
        return std::move(shader_);
    }

private:
    // Reads for example ps_5_0. The versions 4_0, 4_1 and 5_0 pass, others fail. The second token
    // is a placeholder for the total length, which Run fills in.
    void TakeVersion() {
        program_ = static_cast<Program>(text_.ExpectName(kPrograms));
        text_.Expect("_");
        const uint32_t major = text_.TakeNumber();
        text_.Expect("_");
        const uint32_t minor = text_.TakeNumber();
        if ((major != 4 || minor > 1) && (major != 5 || minor > 0)) text_.Fail("no such shader model");
        code_ = {kProgramType.Of(program_) | kMajorVersion.Of(major) | kMinorVersion.Of(minor), 0};
        sectionStart_ = code_.size();
        text_.EndStatement();
    }

    // The opcode is the longest text that the word begins with; what is left of it are suffixes.
    const OpcodeRow& TakeOpcode() {
        // The word may carry suffixes. A row fits when the word ends after the row's text or goes
        // on with '_': the text `add` fits `add_sat` but not `addx`. Of several rows that fit, the
        // longest wins, whatever their order in the table.
        const std::string_view word = text_.TakeWord(true);
        std::string lower(word);
        std::ranges::transform(lower, lower.begin(), [](char c) { return c >= 'A' && c <= 'Z' ? c + 32 : c; });
        const OpcodeRow* found = nullptr;
        for (const OpcodeRow& row : kOpcodes) {
            const bool fits =
                lower.starts_with(row.text) && (lower.size() == row.text.size() || lower[row.text.size()] == '_');
            if (fits && (!found || row.text.size() > found->text.size())) found = &row;
        }
        if (!found) text_.Fail("'" + std::string(word) + "' is no instruction");
        // What lies behind the opcode goes back to the reader, so that the suffix checks find it.
        // Lowering the case keeps the length, so the sizes also hold for the word as it was
        // written.
        text_.GiveBack(word.size() - found->text.size());
        return *found;
    }

    void TakeStatement() {
        // Comes before the opcode lookup because this block has its own form of length, a whole
        // token, and must not get the length field set below.
        if (text_.Take("dcl_immediateConstantBuffer")) return TakeImmediateConstantBuffer();
        const OpcodeRow& row = TakeOpcode();
        // Relies on the phase opcodes being consecutive, from HsDecls to HsJoinPhase.
        const bool opensPhase = row.opcode >= Opcode::HsDecls && row.opcode <= Opcode::HsJoinPhase;
        if (opensPhase) {
            // The finished phase is closed before the new phase's token is written; otherwise the
            // inserted register count could not be placed by the old positions, and the new phase
            // would inherit its temporaries.
            EndSection();
            phase_ = row.opcode;
        } else if (!row.IsDeclaration() && !bodyStart_) {
            // Remembers the first real instruction, where EndSection inserts a missing register
            // count. 0 can mean "none yet", because tokens 0 and 1 are the shader's header.
            bodyStart_ = code_.size();
        }
        const size_t start = code_.size();
        code_.push_back(kOpcode.Of(row.opcode));
        if (row.IsDeclaration())
            TakeDeclaration(row.opcode, start);
        else
            TakeInstruction(row, start);
        // The length counts the opcode token too and includes extensions and operands. It is
        // joined in last, when all of them are written.
        const size_t length = code_.size() - start;
        if (length > kLength.Mask()) text_.Fail("the instruction is too long");
        code_[start] |= kLength.Of(length);
        // Just behind the phase's token: the place for the register count if the phase turns out
        // to have no instruction.
        if (opensPhase) sectionStart_ = code_.size();
    }

    // ---- instructions

    void TakeInstruction(const OpcodeRow& row, size_t start) {
        TakeSuffixes(row.opcode, start);
        if (row.opcode == Opcode::InterfaceCall) return TakeInterfaceCall();
        // Atomics name the memory they change without a component mask. A register that receives
        // the old value still gets its mask, as TakeOperand leaves the mask out for memory alone.
        const bool isAtomic = row.opcode >= Opcode::AtomicAnd && row.opcode <= Opcode::ImmAtomicUMin;
        for (uint32_t i = 0; i < row.results + row.sources; ++i) {
            if (i) text_.Expect(",");
            if (i < row.results)
                TakeOperand(isAtomic ? Role::Name : Role::Result);
            else
                TakeSource();
        }
    }

    void TakeSuffixes(Opcode opcode, size_t start) {
        if (opcode == Opcode::Sync) {
            // The flags can be combined; the loop goes on until no further one follows.
            constexpr Name kSyncNames[] = {
                {"_uglobal", kSyncUavGlobal}, {"_ugroup", kSyncUavGroup}, {"_g", kSyncShared}, {"_t", kSyncThreads}};
            while (const auto flag = text_.TakeName(kSyncNames)) code_[start] |= kSyncFlags.Of(*flag);
            return;
        }
        // The suffixes are tried in a fixed order, so they have to be written in it. `_z` is
        // accepted but sets nothing, because a clear bit already means a test for zero.
        if (text_.TakeDirectly("_sat")) code_[start] |= kSaturate.Of(1u);
        if (text_.TakeDirectly("_nz"))
            code_[start] |= kTestNonZero.Of(1u);
        else
            text_.TakeDirectly("_z");
        if (opcode == Opcode::ResInfo) {
            if (text_.TakeDirectly("_uint")) code_[start] |= kResInfoType.Of(ResInfoType::Uint);
            if (text_.TakeDirectly("_rcpfloat")) code_[start] |= kResInfoType.Of(ResInfoType::ReciprocalFloat);
        }
        if (opcode == Opcode::SampleInfo && text_.TakeDirectly("_uint")) code_[start] |= kSampleInfoIsUint.Of(1u);

        // Both suffixes are read before either one's brackets, as the text names them together and
        // then gives their contents:
        // `_aoffimmi_indexable(1,0,0)(texture2d)(float,float,float,float)`. The offsets' token
        // comes first.
        const bool hasOffsets = text_.TakeDirectly("_aoffimmi");
        const bool namesResource = text_.TakeDirectly("_indexable");
        if (hasOffsets) TakeTexelOffsets();
        if (namesResource) TakeResourceDescription();
    }

    // Marks the last token as continued and appends the next, which builds a chain. It works just
    // as long as the last token is the opcode or an earlier extension, hence before any operand.
    void Extend(uint32_t token) {
        code_.back() |= kExtended.Of(1u);
        code_.push_back(token);
    }

    void TakeTexelOffsets() {
        uint32_t token = kExtendedType.Of(ExtendedOpcode::SampleControls);
        text_.Expect("(");
        for (size_t i = 0; i < std::size(kTexelOffsets); ++i) {
            if (i) text_.Expect(",");
            token |= kTexelOffsets[i].Of(text_.TakeLiteral());
        }
        text_.Expect(")");
        Extend(token);
    }

    // (texture2d)(float,float,float,float) or (structured_buffer, stride=16)(mixed,mixed,mixed,mixed)
    void TakeResourceDescription() {
        uint32_t token = kExtendedType.Of(ExtendedOpcode::ResourceDimension);
        text_.Expect("(");
        if (text_.Take("structured_buffer")) {
            text_.Expect(",");
            text_.Expect("stride=");
            token |= kExtendedDimension.Of(Dimension::StructuredBuffer) | kExtendedStride.Of(text_.TakeNumber());
        } else if (text_.Take("raw_buffer")) {
            token |= kExtendedDimension.Of(Dimension::RawBuffer);
        } else {
            token |= kExtendedDimension.Of(text_.ExpectName(kDimensions));
        }
        text_.Expect(")");
        Extend(token);
        Extend(kExtendedType.Of(ExtendedOpcode::ResourceReturnType) | kExtendedReturnTypes.Of(TakeReturnTypes()));
    }

    // Absent: four floats.
    uint32_t TakeReturnTypes() {
        uint32_t types = 0;
        const bool given = text_.Take("(");
        for (uint32_t i = 0; i < 4; ++i) {
            if (given && i) text_.Expect(",");
            const uint32_t type = given ? text_.ExpectName(kReturnTypes) : static_cast<uint32_t>(ReturnType::Float);
            // Four bits for each component: x in bits 0 to 3, w in bits 12 to 15.
            types |= type << 4 * i;
        }
        if (given) text_.Expect(")");
        return types;
    }

    // fp0[1][2]: method 2 of the element 1 of the interfaces that begin at 0.
    void TakeInterfaceCall() {
        text_.Expect("fp");
        const uint32_t interface = text_.TakeNumber();
        code_.push_back(0);
        const size_t operand = code_.size();
        code_.push_back(kOperandType.Of(OperandType::Interface) | kIndexCount.Of(2u));
        code_.push_back(interface);
        text_.Expect("[");
        TakeIndex(operand, 1);
        text_.Expect("[");
        code_[operand - 1] = text_.TakeNumber();
        text_.Expect("]");
    }

    // ---- operands

    enum class Role {
        Result,
        Source,
        Name,  // memory is only named: in its declaration, and by atomics
    };

    // Reads a source with an optional sign and bars, as in -|r0.x|. The modifier token belongs
    // directly behind the operand's first token, but the operand is read before it is known where
    // its indices end, so the token is inserted afterwards and pushes the indices back.
    void TakeSource() {
        const bool negative = text_.Take("-");
        const bool absolute = text_.Take("|");
        const size_t operand = code_.size();
        TakeOperand(Role::Source);
        if (absolute) text_.Expect("|");
        if (!negative && !absolute) return;

        constexpr uint32_t kModifierType = 1;
        const uint32_t flags = (negative ? kNegative : 0u) | (absolute ? kAbsolute : 0u);
        code_[operand] |= kExtended.Of(1u);
        code_.insert(code_.begin() + static_cast<ptrdiff_t>(operand) + 1,
                     kExtendedType.Of(kModifierType) | kModifier.Of(flags));
    }

    // Writes one operand: its token, its indices, then the component choice joined into the token.
    // Literals are accepted as sources alone. The answer tells declarations which register and
    // components were meant.
    Declared TakeOperand(Role role) {
        if (role == Role::Source && text_.Take("l(")) return TakeLiterals();
        if (role == Role::Source && text_.Take("d(")) return TakeDoubles();

        const std::string_view word = text_.TakeWord(false);
        const auto* const known = std::ranges::find(kRegisters, word, &RegisterName::text);
        const bool isNumbered = known != std::end(kRegisters);
        // A word that is no register's text is taken for a named temporary and gets the type of
        // the table's first row, which therefore has to be the temporary register.
        const RegisterName& name = isNumbered ? *known : kRegisters[0];
        const size_t operand = code_.size();
        code_.push_back(kOperandType.Of(name.type));
        const uint32_t index = isNumbered ? TakeIndices(operand) : TakeNamedTemp(operand, word, role);
        if (name.type == OperandType::Temp) {
            // Catches numbers after names; names after numbers are caught in TakeNamedTemp. Mixing
            // them could give two meanings to one register.
            if (isNumbered && !namedTemps_.empty()) text_.Fail("temporary registers have either names or numbers");
            // The highest register plus one, not the number of different ones: r0 and r5 need 6.
            mostTemps_ = std::max(mostTemps_, index + 1);
        }

        const bool isMemory = name.type == OperandType::Resource || name.type == OperandType::Uav ||
                              name.type == OperandType::SharedMemory;
        // Memory that is merely named keeps a component count of zero, so no mask or swizzle is
        // written.
        if (isMemory && role == Role::Name) return {name.type, index, 0};
        if (name.type == OperandType::Sampler && text_.TakeDirectly(".")) {  // the component that a gather reads
            code_[operand] |= kComponentCount.Of(ComponentCount::Four) | kSelection.Of(Selection::One) |
                              kSelected.Of(TakeComponent());
            return {name.type, index, 1};
        }
        code_[operand] |= kComponentCount.Of(name.components);
        if (name.components == ComponentCount::Four)
            return {name.type, index, TakeComponents(operand, role == Role::Source)};
        text_.TakeDirectly(".x");
        return {name.type, index, 1};
    }

    // Temporary registers may have names instead of numbers: `add sum, left, right`. What is read before anything was
    // written to it is a mistake.
    uint32_t TakeNamedTemp(size_t operand, std::string_view word, Role role) {
        const auto known = std::ranges::find(namedTemps_, word);
        const auto index = static_cast<uint32_t>(known - namedTemps_.begin());
        if (known == namedTemps_.end()) {
            const bool isName = !word.empty() && !text_.AtDigit() && role != Role::Source && index == mostTemps_;
            if (!isName) text_.Fail("'" + std::string(word) + text_.Rest() + "' is no register");
            namedTemps_.push_back(word);
        }
        code_.push_back(index);
        code_[operand] |= kIndexCount.Of(1u);
        return index;
    }

    // r5, cb0[3], v[2][1]. Answers the last one, which is the register's own.
    uint32_t TakeIndices(size_t operand) {
        // Registers without a number keep 0xFFFFFFFF as their answer, which Describe then records
        // as the register.
        uint32_t last = ~0u, count = 0;
        if (text_.AtDigit()) {
            last = text_.TakeNumber();
            code_.push_back(last);
            ++count;
        }
        for (; text_.TakeDirectly("["); ++count) {
            // The operand token has a limited number of fields for index forms, so this is checked
            // before the next index is read.
            if (count == std::size(kIndexForms)) text_.Fail("there are too many indices");
            last = TakeIndex(operand, count);
        }
        code_[operand] |= kIndexCount.Of(count);
        return last;
    }

    // A number, a register, or both: 3, r0.x, r0.x + 3. Answers the number.
    uint32_t TakeIndex(size_t operand, uint32_t place) {
        uint32_t number = 0;
        if (text_.AtDigit()) {
            number = text_.TakeNumber();
            code_.push_back(number);
        } else {
            // A relative index is an operand of its own within this one. In r0.x + 3 the number is
            // read last but has to stand before the register's tokens, so it is inserted there. A
            // plain number leaves the form at zero, which means immediate.
            const size_t at = code_.size();
            TakeOperand(Role::Source);
            IndexForm form = IndexForm::Relative;
            if (text_.Take("+")) {
                number = text_.TakeNumber();
                code_.insert(code_.begin() + static_cast<ptrdiff_t>(at), number);
                form = IndexForm::ImmediateAndRelative;
            }
            code_[operand] |= kIndexForms[place].Of(form);
        }
        text_.Expect("]");
        return number;
    }

    uint32_t TakeComponent() {
        constexpr Name kComponents[] = {{"x", 0}, {"y", 1}, {"z", 2}, {"w", 3}, {"r", 0}, {"g", 1}, {"b", 2}, {"a", 3}};
        for (const Name& name : kComponents)
            if (text_.TakeDirectly(name.text)) return name.value;
        // Nothing is returned after this line: the function relies on Fail not coming back.
        text_.Fail("a component was expected at '" + text_.Rest() + "'");
    }

    uint8_t TakeComponents(size_t operand, bool isSource) {
        constexpr uint32_t kWhole = 0xF, kIdentity = 0xE4;
        std::vector<uint32_t> components;
        if (text_.TakeDirectly(".")) {
            // The word is read to learn how many components there are, then given back and taken
            // again letter by letter.
            const auto next = text_.TakeWord(false);
            text_.GiveBack(next.size());
            if (next.empty() || next.size() > 4) text_.Fail("there are one to four components");
            while (components.size() < next.size()) components.push_back(TakeComponent());
        }
        // A destination gets a mask, in which order is lost: .xz and .zx both give 1 | 4 = 5.
        // Without components it is 0xF.
        if (!isSource) {
            uint32_t mask = components.empty() ? kWhole : 0;
            for (const uint32_t component : components) mask |= 1u << component;
            code_[operand] |= kSelection.Of(Selection::Mask) | kMask.Of(mask);
            return static_cast<uint8_t>(mask);
        }
        if (components.size() == 1) {
            code_[operand] |= kSelection.Of(Selection::One) | kSelected.Of(components[0]);
            return 1;
        }
        // Two bits for each component, x lowest. Missing ones repeat the last given: .xy reads as
        // x, y, y, y, thus 0x54. Without components the identity 0xE4 is written, which is x, y,
        // z, w.
        uint32_t swizzle = components.empty() ? kIdentity : 0;
        for (uint32_t i = 0; i < 4 && !components.empty(); ++i)
            swizzle |= components[std::min<size_t>(i, components.size() - 1)] << 2 * i;
        code_[operand] |= kSelection.Of(Selection::Swizzle) | kSwizzle.Of(swizzle);
        return kWhole;
    }

    Declared TakeLiterals() {
        const size_t operand = code_.size();
        code_.push_back(kOperandType.Of(OperandType::Immediate32));
        do code_.push_back(text_.TakeLiteral());
        while (text_.Take(","));
        text_.Expect(")");
        const size_t count = code_.size() - operand - 1;
        if (count > 4) text_.Fail("a literal has at most four components");
        // Two or three values are filled up with zeros to four: l(1, 2) becomes 1, 2, 0, 0. A
        // single value stays one token.
        if (count > 1) code_.resize(operand + 5);
        code_[operand] |= kComponentCount.Of(count == 1 ? ComponentCount::One : ComponentCount::Four);
        return {};
    }

    Declared TakeDoubles() {
        const size_t operand = code_.size();
        code_.push_back(kOperandType.Of(OperandType::Immediate64) | kComponentCount.Of(ComponentCount::Four));
        do {
            const auto bits = std::bit_cast<uint64_t>(text_.TakeDouble());
            // The low half goes first: d(1.0) gives 0 and 0x3FF00000. The operand has room for
            // four tokens, so one double is followed by two zeros.
            code_.push_back(static_cast<uint32_t>(bits));
            code_.push_back(static_cast<uint32_t>(bits >> 32));
        } while (text_.Take(","));
        text_.Expect(")");
        if (code_.size() - operand > 5) text_.Fail("a literal has at most two doubles");
        code_.resize(operand + 5);
        return {};
    }

    // ---- declarations

    void TakeDeclaration(Opcode opcode, size_t start) {
        for (const Choice& choice : kChoices) {
            if (choice.opcode != opcode) continue;
            code_[start] |= choice.field.Of(text_.ExpectName(choice.names));
            return;
        }
        switch (opcode) {
            case Opcode::DclResource:
            case Opcode::DclUavTyped:
                return TakeTypedResource(start);
            case Opcode::DclResourceRaw:
            case Opcode::DclUavRaw:
                // The number passed on says how many values follow the register: none for raw
                // views, the stride for structured ones, the size for raw shared memory, stride
                // and count for structured shared memory.
                return TakeBuffer(start, 0);
            case Opcode::DclResourceStructured:
            case Opcode::DclUavStructured:
            case Opcode::DclSharedRaw:
                return TakeBuffer(start, 1);
            case Opcode::DclSharedStructured:
                return TakeBuffer(start, 2);
            case Opcode::DclConstantBuffer:
                return TakeConstantBuffer(start);
            case Opcode::DclSampler:
                TakeOperand(Role::Result);
                if (text_.Take(",")) code_[start] |= kSamplerMode.Of(text_.ExpectName(kSamplerModes));
                return;
            case Opcode::DclIndexRange:
                TakeOperand(Role::Result);
                text_.Take(",");
                return TakeCounts(1);
            case Opcode::DclInput:
            case Opcode::DclInputSgv:
            case Opcode::DclInputSiv:
                return TakeInput(opcode != Opcode::DclInput);
            case Opcode::DclInputPs:
            case Opcode::DclInputPsSgv:
            case Opcode::DclInputPsSiv:
                code_[start] |= kInterpolation.Of(text_.ExpectName(kInterpolations));
                return TakeInput(opcode != Opcode::DclInputPs);
            case Opcode::DclOutput:
            case Opcode::DclOutputSgv:
            case Opcode::DclOutputSiv:
                return TakeOutput(opcode != Opcode::DclOutput);
            case Opcode::DclTemps:
                // The text gives its own count, so EndSection adds none. It is taken as written
                // and not compared with the registers in use.
                declaresTemps_ = true;
                return TakeCounts(1);
            case Opcode::DclIndexableTemp:
                return TakeIndexableTemp();
            case Opcode::DclGlobalFlags:
                do code_[start] |= kGlobalFlags.Of(text_.ExpectName(kGlobalFlagNames));
                while (text_.Take("|"));
                return;
            case Opcode::DclStream:
                TakeOperand(Role::Result);
                return;
            case Opcode::DclInputControlPointCount:
            case Opcode::DclOutputControlPointCount:
                code_[start] |= kControlPoints.Of(text_.TakeNumber());
                return;
            case Opcode::DclHsMaxTessFactor:
                text_.Expect("l(");
                code_.push_back(text_.TakeLiteral());
                text_.Expect(")");
                return;
            case Opcode::DclThreadGroup:
                return TakeCounts(3);
            case Opcode::DclFunctionBody:
                return TakeFunction("fb");
            case Opcode::DclFunctionTable:
                TakeFunction("ft");
                return TakeFunctionTable();
            case Opcode::DclInterface:
                return TakeInterface(start);
            default:
                return TakeCounts(1);  // the others have one number
        }
    }

    void TakeCounts(uint32_t count) {
        for (uint32_t i = 0; i < count; ++i) {
            if (i) text_.Expect(",");
            code_.push_back(text_.TakeNumber());
        }
    }

    // Inputs of other types, such as a thread's number, have no place in a signature. Patch
    // constants are described for the domain shader alone; in a hull shader they are what its own
    // phases wrote, and TakeOutput describes them.
    void TakeInput(bool named) {
        const Declared declared = TakeOperand(Role::Result);
        const uint32_t system = named ? TakeSystemName() : 0;
        if (declared.type == OperandType::Input || declared.type == OperandType::InputControlPoint)
            Describe(shader_.inputs, system, declared);
        else if (declared.type == OperandType::InputPatchConstant && program_ == Program::Domain)
            Describe(shader_.patchConstants, system, declared);
    }

    void TakeOutput(bool named) {
        const Declared declared = TakeOperand(Role::Result);
        const uint32_t system = named ? TakeSystemName() : 0;
        // The fork and join phases write values for the whole patch, the control point phase those
        // of a single point, so the phase decides which signature an output enters.
        const bool ofPatch = phase_ == Opcode::HsForkPhase || phase_ == Opcode::HsJoinPhase;
        Describe(ofPatch ? shader_.patchConstants : shader_.outputs, system, declared);
    }

    uint32_t TakeSystemName() {
        text_.Expect(",");
        code_.push_back(text_.ExpectName(kSystemNames));
        return code_.back();
    }

    void TakeTypedResource(size_t start) {
        text_.Expect("_");
        code_[start] |= kResourceDimension.Of(text_.ExpectName(kDimensions));
        if (text_.TakeDirectly("(")) {
            code_[start] |= kResourceSamples.Of(text_.TakeNumber());
            text_.Expect(")");
        }
        TakeUavFlags(start);
        // The types stand before the register in the text but after it in the tokens, so they are
        // kept until the operand is written.
        const uint32_t types = TakeReturnTypes();
        TakeOperand(Role::Name);
        code_.push_back(types);
    }

    void TakeBuffer(size_t start, uint32_t counts) {
        TakeUavFlags(start);
        TakeOperand(Role::Name);
        if (counts) text_.Expect(",");
        TakeCounts(counts);
    }

    void TakeUavFlags(size_t start) {
        if (text_.TakeDirectly("_glc")) code_[start] |= kGloballyCoherent.Of(1u);
        if (text_.TakeDirectly("_opc")) code_[start] |= kUavHasCounter.Of(1u);
    }

    void TakeConstantBuffer(size_t start) {
        // Read as a source, not as a result, so that the operand gets the full swizzle instead of
        // a mask.
        TakeOperand(Role::Source);
        if (!text_.Take(",")) return;
        constexpr Name kAccess[] = {{"immediateIndexed", 0}, {"dynamicIndexed", 1}};
        code_[start] |= kDynamicallyIndexed.Of(text_.ExpectName(kAccess));
    }

    // x0[4], 4: register, size, components.
    void TakeIndexableTemp() {
        text_.Expect("x");
        TakeCounts(1);
        text_.Expect("[");
        TakeCounts(1);
        text_.Expect("]");
        // Writes three plain numbers and no operand token. Without a count the register has four
        // components.
        code_.push_back(text_.Take(",") ? text_.TakeNumber() : 4);
    }

    // { { 1.0, 0, 0, 0 }, { 2.0, 0, 0, 0 } }, over as many lines as it takes.
    void TakeImmediateConstantBuffer() {
        // The second token holds the whole length, header included: the two rows above give 2 + 8
        // = 10. NextStatement before and after each row lets the table go on in the next line.
        const size_t start = code_.size();
        code_.push_back(kOpcode.Of(Opcode::CustomData) | kCustomDataClass.Of(CustomData::ImmediateConstantBuffer));
        code_.push_back(0);
        text_.Expect("{");
        do {
            text_.NextStatement();
            text_.Expect("{");
            for (uint32_t i = 0; i < 4; ++i) {
                if (i) text_.Expect(",");
                code_.push_back(text_.TakeLiteral());
            }
            text_.Expect("}");
            text_.NextStatement();
        } while (text_.Take(","));
        text_.Expect("}");
        code_[start + 1] = static_cast<uint32_t>(code_.size() - start);
    }

    void TakeFunction(std::string_view prefix) {
        text_.Expect(prefix);
        TakeCounts(1);
    }

    // = {fb0, fb1}. Answers how many.
    uint32_t TakeFunctions(std::string_view prefix) {
        uint32_t count = 0;
        text_.Expect("=");
        text_.Expect("{");
        do {
            TakeFunction(prefix);
            ++count;
        } while (text_.Take(","));
        text_.Expect("}");
        return count;
    }

    void TakeFunctionTable() {
        const size_t count = code_.size();
        code_.push_back(0);
        // The right side runs first, as C++17 guarantees for assignments, so the subscript is
        // applied after the vector has grown.
        code_[count] = TakeFunctions("fb");
    }

    // fp0[2][4] = {ft0, ft1}: two interfaces with four methods each, whose tables are ft0 or ft1.
    void TakeInterface(size_t start) {
        if (text_.TakeDirectly("_dynamicindexed")) code_[start] |= kDynamicallyIndexed.Of(1u);
        TakeFunction("fp");
        text_.Expect("[");
        // The number of interfaces is held back, as it shares a token with the number of tables,
        // known at the end. The example gives 0, 4, the joined counts 2 and 2, then 0 and 1.
        const uint32_t interfaces = text_.TakeNumber();
        text_.Expect("]");
        text_.Expect("[");
        TakeCounts(1);
        text_.Expect("]");
        const size_t counts = code_.size();
        code_.push_back(0);
        const uint32_t tables = TakeFunctions("ft");
        code_[counts] = kInterfaceTables.Of(tables) | kInterfaceArray.Of(interfaces);
    }

    // ---- signatures

    static void Describe(std::vector<D3D11_1DDIARG_SIGNATURE_ENTRY>& signature, uint32_t system,
                         const Declared& declared) {
        constexpr UINT kUint = 1, kFloat = 3;
        // Repeated declarations of one register are joined: v1.xy and v1.zw leave one entry with
        // mask 0xF. Entries with different system values stay apart, even in the same register.
        const auto same = std::ranges::find_if(signature, [&](const D3D11_1DDIARG_SIGNATURE_ENTRY& entry) {
            return entry.Register == declared.index && entry.SystemValue == system;
        });
        if (same != signature.end()) {
            same->Mask |= declared.mask;
            return;
        }
        const auto name = static_cast<SystemName>(system);
        // Relies on the integer system values being consecutive. Everything else is recorded as
        // float, as the declaration's text names no type.
        const bool isUint = name >= SystemName::RenderTargetArrayIndex && name <= SystemName::SampleIndex;
        signature.push_back({system, declared.index, declared.mask, isUint ? kUint : kFloat, 0});
    }

    // A shader, or a phase of a hull shader, is over: it gets its count of temporary registers, if it has none.
    void EndSection() {
        if (mostTemps_ && !declaresTemps_) {
            const uint32_t declaration[] = {kOpcode.Of(Opcode::DclTemps) | kLength.Of(2u), mostTemps_};
            // Before the first instruction, behind the declarations. The insertion moves all later
            // tokens, so no position behind this point may be kept across the call.
            const size_t at = bodyStart_ ? bodyStart_ : sectionStart_;
            code_.insert(code_.begin() + static_cast<ptrdiff_t>(at), std::begin(declaration), std::end(declaration));
        }
        // The next phase counts its registers from zero and may reuse names for other registers.
        mostTemps_ = 0;
        namedTemps_.clear();
        bodyStart_ = 0;
        declaresTemps_ = false;
    }

    ShaderText text_;
    AssembledShader shader_;
    // Refers into shader_, so a copy of the assembler would go on writing to the tokens of the
    // original.
    std::vector<uint32_t>& code_ = shader_.tokens;
    Program program_ = Program::Pixel;
    Opcode phase_ = Opcode::HsDecls;  // of a hull shader
    size_t sectionStart_ = 0, bodyStart_ = 0;
    uint32_t mostTemps_ = 0;
    // Views without characters of their own: the words must stay valid until the section ends.
    std::vector<std::string_view> namedTemps_;  // by their numbers
    bool declaresTemps_ = false;
};

}  // namespace

// Each call uses a new assembler, so no registers, names or phases carry over from one shader to
// the next.
AssembledShader AssembleShader(std::string_view text) {
    return Assembler(text).Run();
}
