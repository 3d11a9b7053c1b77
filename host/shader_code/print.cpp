/*
 * Turns the bytes of a kernel into readable text. PrintKernel checks the header against the size
 * of the memory, copies instructions, literals and phases into vectors, and passes each
 * instruction with the literals to PrintInstruction. That collects the operands as strings, built
 * by the helpers from indices, masks, swizzles and literals, and puts the operation with its
 * suffixes in front. Names come from tables indexed by enum value, so each table has to follow the
 * order of its enum. No state is kept between calls.
 */
#include "host/shader_code/print.h"

#include <bit>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <vector>

namespace host::isa {
namespace {

// A table with an entry too few or too many doesn't compile, but two swapped entries go unnoticed
// and print wrong names. A value at or past Enum::Count prints as its number, such as "?200", so
// damaged code can still be listed.
template <class Enum, size_t kCount>
std::string NameOf(Enum value, const char* const (&names)[kCount]) {
    static_assert(kCount == static_cast<size_t>(Enum::Count));
    return value < Enum::Count ? names[static_cast<size_t>(value)] : "?" + std::to_string(static_cast<uint32_t>(value));
}

constexpr const char* kOps[] = {
    // Arithmetic.
    "move", "select", "swap_if", "add", "multiply", "multiply_wide", "multiply_add", "divide", "minimum", "maximum",
    "equal", "not_equal", "less", "greater_equal", "dot2", "dot3", "dot4", "reciprocal", "reciprocal_root", "root",
    "exp2", "log2", "sine_cosine", "fraction", "round_nearest", "round_down", "round_up", "round_to_zero",
    // Bits.
    "and", "or", "xor", "not", "shift_left", "shift_right", "add_carry", "subtract_borrow", "count_bits", "highest_bit",
    "lowest_bit", "reverse_bits", "extract_bits", "insert_bits", "masked_distance",
    // Conversions.
    "from_float", "from_int", "from_uint", "from_double", "from_half", "to_half",
    // Flow.
    "jump", "call", "return", "end", "barrier",
    // Pixels.
    "discard", "derivative_x", "derivative_y", "attribute_at_centroid", "attribute_at_sample", "attribute_at_offset",
    // Textures and buffers.
    "sample", "sample_bias", "sample_level", "sample_gradient", "sample_compare", "sample_compare_level_zero",
    "level_of_detail", "gather", "gather_compare", "load", "store", "resource_info", "buffer_info", "sample_count",
    "sample_position",
    // Atomics.
    "atomic_and", "atomic_or", "atomic_xor", "atomic_add", "atomic_minimum", "atomic_maximum", "atomic_exchange",
    "atomic_compare_exchange", "counter_up", "counter_down",
    // Geometry.
    "emit", "cut"};

constexpr const char* kTypes[] = {"float", "int", "uint", "double"};
constexpr const char* kStages[] = {"pixel", "vertex", "geometry", "hull", "domain", "compute"};
constexpr const char* kFiles[] = {"none",  "r",     "array",  "literal", "in",   "out",
                                  "point", "patch", "system", "push",    "table"};
constexpr const char* kSystemValues[] = {"primitive_id",   "instance_id",     "control_point_id", "domain_location",
                                         "position",       "front_facing",    "sample_index",     "coverage",
                                         "inner_coverage", "thread_group_id", "lane_in_group",    "clock"};
constexpr const char* kDimensions[] = {
    "",   "buffer", "1d",        "1d_array", "2d", "2d_array", "2d_multisampled", "2d_multisampled_array",
    "3d", "cube",   "cube_array"};
constexpr char kComponents[] = "xyzw";

// A relative index reads its register when the shader runs, so the text shows the sum: register 5,
// component 0 and base 16 give "r5.x + 16". A base of 0 is left out there, but a plain index
// prints it.
std::string PrintIndex(const Index& index) {
    if (!index.IsRelative()) return std::to_string(index.base);
    std::string text = "r" + std::to_string(index.Register()) + "." + kComponents[index.Component()];
    if (index.base) text += " + " + std::to_string(index.base);
    return text;
}

// Bit 0 stands for x and bit 3 for w: 0b1011 gives "xyw". An empty mask gives an empty string,
// which leaves the caller's dot at the end.
std::string PrintMask(uint8_t mask) {
    std::string text;
    for (uint32_t i = 0; i < 4; ++i)
        if (mask >> i & 1) text += kComponents[i];
    return text;
}

// Two bits for each component, the lowest pair first: 0xE4 gives "xyzw". If the four letters
// agree, one is enough: 0x55 gives "yyyy", shortened to "y".
std::string PrintSwizzle(uint8_t swizzle) {
    std::string text;
    for (uint32_t i = 0; i < 4; ++i) text += kComponents[swizzle >> 2 * i & 3];
    const bool isReplicated = text.find_first_not_of(text[0]) == std::string::npos;
    return isReplicated ? text.substr(0, 1) : text;
}

std::string PrintLiteral(const Operand& operand, std::span<const Literal> literals, Type type) {
    // The index comes from the instruction and may lie beyond the literals that were passed in.
    if (operand.index.base >= literals.size()) return "?";
    const Literal& literal = literals[operand.index.base];
    std::string text;
    for (uint32_t i = 0; i < 4; ++i) {
        const uint32_t value = literal[operand.Swizzle(i)];
        char number[32];
        // The words carry no type of their own, so the caller's type decides how the bits are
        // read. Anything but Float prints as unsigned, in decimal up to 65535 and in hexadecimal
        // above: an int of -1 appears as 0xFFFFFFFF, and a double as its separate 32-bit words.
        if (type == Type::Float)
            std::snprintf(number, sizeof number, "%g", static_cast<double>(std::bit_cast<float>(value)));
        else
            std::snprintf(number, sizeof number, value > 0xFFFF ? "0x%X" : "%u", value);
        text += (i ? ", " : "") + std::string(number);
    }
    // One number is enough if the swizzle repeats one component, or if the four words are the same
    // bits. The multiples of 0x55 that fit in a byte are 0x00, 0x55, 0xAA and 0xFF, which are
    // xxxx, yyyy, zzzz and wwww. The first comma then ends the part to keep.
    const bool isReplicated = operand.components % 0x55 == 0 ||
                              (literal[0] == literal[1] && literal[1] == literal[2] && literal[2] == literal[3]);
    return "(" + (isReplicated ? text.substr(0, text.find(',')) : text) + ")";
}

std::string PrintRegister(const Operand& operand) {
    const std::string file = NameOf(operand.file, kFiles);
    switch (operand.file) {
        case File::Temporary:
            return file + std::to_string(operand.index.base);
        case File::System:
            return NameOf(static_cast<SystemValue>(operand.index.base), kSystemValues);
        case File::Table:
            // The second index comes first here, unlike in the default case, where it follows
            // behind an "@".
            return file + "[" + PrintIndex(operand.second) + "][" + PrintIndex(operand.index) + "]";
        default: {
            // A second index equal to a default one counts as absent. Control points are the
            // exception, since their index 0 would otherwise vanish from the text.
            const bool hasVertex = operand.second != Index{} || operand.file == File::ControlPoint;
            return file + "[" + PrintIndex(operand.index) + "]" +
                   (hasVertex ? "@" + PrintIndex(operand.second) : std::string());
        }
    }
}

std::string PrintSource(const Operand& operand, std::span<const Literal> literals, Type type) {
    // A literal gets no swizzle behind it, because PrintLiteral has already applied it to the
    // numbers.
    std::string text = operand.file == File::Literal ? PrintLiteral(operand, literals, type)
                                                     : PrintRegister(operand) + "." + PrintSwizzle(operand.components);
    // The order matters: the bars go on before the sign, so both modifiers together read as
    // -|r1.x|, the negated absolute value.
    if (operand.modifiers & kAbsolute) text = "|" + text + "|";
    if (operand.modifiers & kNegative) text = "-" + text;
    return text;
}

// Shared memory and targets return early, without dimension or entry. The others join prefix,
// dimension and entry; a structured buffer with a stride of 16 at entry 2 reads
// "structured16_buffer[2]".
std::string PrintSurface(const Surface& surface) {
    std::string text;
    switch (surface.access) {
        case Access::None:
            return "";
        case Access::Shared:
            return "shared";
        case Access::Target:
            return "targets";
        case Access::Texture:
            text = "texture_";
            break;
        case Access::Typed:
            text = "typed_";
            break;
        case Access::Raw:
            text = "raw_";
            break;
        case Access::Structured:
            text = "structured" + std::to_string(surface.stride) + "_";
            break;
    }
    return text + NameOf(surface.dimension, kDimensions) + "[" + PrintIndex(surface.entry) + "]";
}

// Decided by the operation and not by the value, so that a target of 0 is still printed.
bool HasTarget(Op op) {
    return op == Op::Jump || op == Op::Call;
}
// A range test that relies on the order of Op: an operation placed between Sample and
// GatherCompare is printed with a sampler too.
bool HasSampler(Op op) {
    return op >= Op::Sample && op <= Op::GatherCompare;
}

}  // namespace

// Operands appear as destinations, sources, surface, sampler, offset, detail and target, and those
// that are unset are skipped. An add that saturates may read "add.float.saturate r0.xyz, r1.x,
// (0.5)".
std::string PrintInstruction(const Instruction& instruction, std::span<const Literal> literals) {
    std::vector<std::string> operands;
    for (const Operand& to : instruction.to)
        if (to) operands.push_back(PrintRegister(to) + "." + PrintMask(to.components));
    // SourceType is asked because the type of the sources can depend on the operation, not just on
    // the instruction's type. It affects only how literals are printed.
    for (const Operand& from : instruction.from)
        if (from) operands.push_back(PrintSource(from, literals, SourceType(instruction.op, instruction.type)));
    if (instruction.surface.access != Access::None) {
        std::string surface = PrintSurface(instruction.surface);
        // For a store the surface's components are a mask of what is written, for other operations
        // a swizzle of what is read. The identity swizzle is omitted as it changes nothing.
        if (instruction.op == Op::Store)
            surface += "." + PrintMask(instruction.surface.components);
        else if (instruction.surface.components != kIdentity)
            surface += "." + PrintSwizzle(instruction.surface.components);
        operands.push_back(surface);
    }
    if (HasSampler(instruction.op)) operands.push_back("sampler[" + PrintIndex(instruction.sampler) + "]");
    // std::to_string promotes int8_t to int, so these come out as numbers, not as characters.
    if (instruction.offset != std::array<int8_t, 3>{})
        operands.push_back("offset(" + std::to_string(instruction.offset[0]) + ", " +
                           std::to_string(instruction.offset[1]) + ", " + std::to_string(instruction.offset[2]) + ")");
    if (instruction.detail) operands.push_back("#" + std::to_string(instruction.detail));
    if (HasTarget(instruction.op)) operands.push_back("-> " + std::to_string(instruction.target));

    std::string text = NameOf(instruction.op, kOps);
    // The type depends on the first destination alone; an instruction without it, such as a jump,
    // shows none.
    if (instruction.to[0]) text += "." + NameOf(instruction.type, kTypes);
    if (instruction.saturate) text += ".saturate";
    if (instruction.when == Condition::IfZero) text += ".if_zero";
    if (instruction.when == Condition::IfNotZero) text += ".if_not_zero";
    for (size_t i = 0; i < operands.size(); ++i) text += (i ? ", " : " ") + operands[i];
    return text;
}

std::string PrintKernel(std::span<const std::byte> kernel) {
    KernelHeader header;
    if (kernel.size() < sizeof header) return "no kernel\n";
    // Copied rather than cast, since a span of bytes promises no alignment for the header.
    std::memcpy(&header, kernel.data(), sizeof header);
    constexpr uint32_t kMostInstructions = 1 << 20;  // keeps the sizes below from wrapping around
    // The order of the tests matters: Size() is worked out from the counts, so they are bounded
    // first. Memory longer than the kernel is accepted.
    const bool isWhole = header.magic == kMagic && header.instructions < kMostInstructions &&
                         header.literals < kMostInstructions && header.phases < kMostInstructions &&
                         header.Size() <= kernel.size();
    if (!isWhole) return "no kernel\n";

    std::vector<Instruction> code(header.instructions);
    std::vector<Literal> literals(header.literals);
    std::vector<Phase> phases(header.phases);
    // The instructions lie directly behind the header, while literals and phases are found through
    // offsets that the header computes.
    std::memcpy(static_cast<void*>(code.data()), kernel.data() + sizeof header, code.size() * sizeof code[0]);
    if (!literals.empty())
        std::memcpy(literals.data(), kernel.data() + header.LiteralsAt(), literals.size() * sizeof literals[0]);
    if (!phases.empty())
        std::memcpy(static_cast<void*>(phases.data()), kernel.data() + header.PhasesAt(),
                    phases.size() * sizeof phases[0]);

    std::string text = NameOf(header.stage, kStages) + " kernel, " + std::to_string(header.lanes) + " lanes, " +
                       std::to_string(header.temporaries) + " temporaries\n";
    for (uint32_t i = 0; i < code.size(); ++i) {
        // Phases are searched for every instruction, so they may be stored in any order. Those
        // that share a start print in stored order, and one that starts at or past the end of the
        // code isn't shown.
        for (const Phase& phase : phases)
            if (phase.start == i)
                text += (phase.writesControlPoints ? "control points, " : "phase, ") + std::to_string(phase.lanes) +
                        " lanes\n";
        const std::string number = std::to_string(i);
        // Numbers are padded to four places to keep the columns straight. The test before the
        // subtraction matters from 10000 on, where the unsigned difference would wrap around to a
        // huge count of spaces.
        text += std::string(number.size() < 4 ? 4 - number.size() : 0, ' ') + number + "  " +
                PrintInstruction(code[i], literals) + "\n";
    }
    return text;
}

}  // namespace host::isa
