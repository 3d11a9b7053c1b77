// What the GPU knows of every command: its length on each family, its fields, and what executes it. A new command is a
// row in commands.cpp; if it does more than state to remember, its function joins those of execute.h.
#pragma once

#include "kernel_driver/adapter_info.h"

#include <cstdint>
#include <initializer_list>
#include <span>

namespace host {

struct GpuContext;

// A command's dwords, the header first.
using CommandDwords = std::span<const uint32_t>;

// How a field's value is read and shown. An address fills its dword from the field's lowest bit up, and the next dword;
// of other offsets and sizes the command leaves out the lowest bits, but they stay in place.
enum class Show : uint8_t { Number, Signed, Raw, InPlace, Float, Register, Offset, Address };

enum class Core : uint8_t { Kin9 = 1, Kin11 = 2, Both = 3 };

constexpr Core CoreOf(Family family) {
    return family == Family::Kin9 ? Core::Kin9 : Core::Kin11;
}
constexpr bool Includes(Core cores, Core core) {
    return static_cast<int>(cores) & static_cast<int>(core);
}

// What each value of a field means. A 0 without a meaning needs no mention.
template <size_t kValues>
using Meanings = const char* const (&)[kValues];

// Some bits of a command. Bits that belong to no field have to be 0.
struct Field {
    const char* name;
    uint8_t dword;
    uint8_t high, low;
    Show show;
    Core cores = Core::Both;
    const char* const* meanings = nullptr;

    constexpr Field(const char* text, int at, int highest, int lowest, Show as = Show::Number)
        : name(text), dword(at), high(highest), low(lowest), show(as) {}
    template <size_t kValues>
    constexpr Field(const char* text, int at, int highest, int lowest, Meanings<kValues> values)
        : Field(text, at, highest, lowest) {
        if (kValues != 2u << (highest - lowest)) throw "a field needs a meaning, or null, for each value";
        meanings = values;
    }
    constexpr Field(const char* text, int at, int bit) : Field(text, at, bit, bit) {}
    constexpr Field(const char* text, int at, Show as = Show::Number) : Field(text, at, 31, 0, as) {}

    constexpr Field On(Core only) const {
        Field field = *this;
        field.cores = only;
        return field;
    }
    constexpr bool IsFlag() const { return high == low; }
    constexpr bool IsWide() const { return show == Show::Address || show == Show::Offset; }
    constexpr uint32_t Mask() const { return ~0u >> (31 - high) & ~0u << low; }
    uint64_t Value(CommandDwords dwords) const;
};

// Total dwords: a fixed part, then any number of entries. A command of 0 dwords does not exist on that family.
struct CommandLength {
    uint8_t fixed;
    uint8_t entry;
    constexpr CommandLength(int fixedDwords, int entryDwords = 0) : fixed(fixedDwords), entry(entryDwords) {}
};

// Where a command may stand.
enum class Pipeline : uint8_t { Any, Draw, Compute };

using Execute = void (*)(GpuContext&, CommandDwords);

struct Command {
    uint16_t code;  // the header's bits 31 to 16, or 31 to 23 for memory-interface commands
    const char* name;
    CommandLength kin9, kin11;
    Pipeline pipeline;
    Execute execute;
    std::initializer_list<Field> fields;  // those beyond the fixed part repeat with every entry

    constexpr CommandLength Length(Core core) const { return core == Core::Kin9 ? kin9 : kin11; }
};

// Null for a header that is none of ours.
const Command* FindCommand(uint32_t header);

// The total number of dwords that a header announces.
uint32_t AnnouncedLength(uint32_t header);

// The bits that fields of this dword of the command may use; entries repeat.
uint32_t UsedBits(const Command& command, Core core, uint32_t dword);

inline constexpr uint32_t kBatchEnd = 0x05000000;
inline constexpr uint32_t kLongestCommand = 22;  // with one entry

}  // namespace host
