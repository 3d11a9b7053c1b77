/*
 * Turns a command into one line of text: its name, the fields of its fixed part, then a bracketed
 * group for each repeated entry. TextOf splits the dwords into these parts and hands each to
 * FieldsText, which drops fields that do not matter and asks ValueText for the rest. Registers are
 * named through FindRegister, and Hex serves as the fallback when a value has no better form.
 */
#include "host/gpu/commands/print.h"

#include "host/gpu/commands/registers.h"

#include <bit>
#include <cstdio>

namespace host {
namespace {

// The length comes from snprintf, so the result has to fit in 31 characters; the longest hex text,
// 0x and 16 digits, takes 18.
std::string Formatted(const char* format, auto value) {
    char text[32];
    return {text, static_cast<size_t>(std::snprintf(text, sizeof text, format, value))};
}

std::string RegisterName(uint32_t offset, Core core) {
    const RegisterInfo* info = FindRegister(offset, core);
    if (!info) return Hex(offset);
    // A distance in bytes: 0x2294 prints as 0x2294 (CS_INVOCATION_COUNT + 4).
    const uint32_t beyond = offset - info->offset;
    return Hex(offset) + " (" + info->name + (beyond ? " + " + std::to_string(beyond) : "") + ")";
}

std::string ValueText(const Field& field, uint64_t value, Core core) {
    const auto low = static_cast<uint32_t>(value);
    switch (field.show) {
        case Show::Number:
            return std::to_string(value);
        case Show::Signed:
            return std::to_string(static_cast<int32_t>(low));
        case Show::InPlace:
            return Hex(low << field.low);
        case Show::Float:
            return Formatted("%g", std::bit_cast<float>(low));
        case Show::Register:
            return RegisterName(low << field.low, core);
        default:
            return Hex(value);
    }
}

// The fields that begin at dwords first to last, from there on in the command.
std::string FieldsText(const Command& command, CommandDwords dwords, Core core, uint32_t first, uint32_t last) {
    std::string text;
    for (const Field& field : command.fields) {
        if (field.dword < first || field.dword > last || !Includes(field.cores, core)) continue;
        const uint64_t value = field.Value(dwords);
        const bool isNamed = *field.name;
        const char* meaning = field.meanings ? field.meanings[value] : nullptr;
        // A zero is still worth printing if it has a meaning of its own or the field has no name.
        if (!value && isNamed && !meaning) continue;
        if (!text.empty()) text += ", ";
        text += field.name;
        if (isNamed && !field.IsFlag()) text += " = ";
        if (!field.IsFlag()) text += meaning ? meaning : ValueText(field, value, core);
    }
    return text;
}

}  // namespace

std::string Hex(uint64_t value) {
    return Formatted("0x%llX", static_cast<unsigned long long>(value));
}

std::string TextOf(const Command& command, CommandDwords dwords, Core core) {
    const CommandLength length = command.Length(core);
    std::string text = command.name;
    const std::string fixed = FieldsText(command, dwords, core, 0, length.fixed - 1);
    if (!fixed.empty()) text += "  " + fixed;
    // Each entry's view starts length.fixed dwords early, so that field numbers fit: with 1 fixed
    // dword and entries of 4, the entry at dword 5 is viewed from dword 4.
    for (uint32_t at = length.fixed; at < dwords.size(); at += length.entry) {
        // Entry fields are numbered as those of the first entry.
        const CommandDwords entry(dwords.data() + at - length.fixed, length.fixed + length.entry);
        text += " [" + FieldsText(command, entry, core, length.fixed, length.fixed + length.entry - 1) + "]";
    }
    return text;
}

}  // namespace host
