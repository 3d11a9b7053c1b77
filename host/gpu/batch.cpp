/*
 * Judges the command at the start of the remaining dwords and returns its description, or throws a
 * Refusal whose dword counts from that start. The header gives the command and its length; only
 * after these are the single bits looked at. `rest` must hold at least one dword.
 */
#include "host/gpu/batch.h"

namespace host {
namespace {

std::string FamilyName(Core core) {
    return core == Core::Kin9 ? "Kin9" : "Kin11";
}

// Without entries the length must match exactly; with {1, 4}, lengths 1, 5 and 9 fit but 7 does
// not, as 6 % 4 = 2.
bool Fits(CommandLength length, uint32_t dwords) {
    if (dwords < length.fixed) return false;
    return length.entry ? (dwords - length.fixed) % length.entry == 0 : dwords == length.fixed;
}

}  // namespace

const Command& CheckCommand(CommandDwords rest, Core core, const Command* previous) {
    const Command* command = FindCommand(rest[0]);
    if (!command) {
        throw Refusal{"no command begins like this" +
                      (previous ? ", or " + std::string(previous->name) + " before it has another length" : "")};
    }
    const auto refusal = [&](const std::string& what, uint32_t dword = 0) {
        return Refusal{command->name + what, dword};
    };
    const CommandLength length = command->Length(core);
    const uint32_t dwords = AnnouncedLength(rest[0]);
    if (!length.fixed) throw refusal(" does not exist on " + FamilyName(core));
    if (!Fits(length, dwords)) {
        throw refusal(" has " + std::to_string(length.fixed) + " dwords" +
                      (length.entry ? " and " + std::to_string(length.entry) + " for each entry" : "") + " on " +
                      FamilyName(core) + ", its header says " + std::to_string(dwords));
    }
    if (dwords > rest.size()) throw refusal(" runs past the end of the batch");
    // Needs the checks above: they keep i inside `rest` and inside the dwords that UsedBits knows.
    for (uint32_t i = 0; i < dwords; ++i) {
        const uint32_t unknown = rest[i] & ~UsedBits(*command, core, i);
        if (unknown) throw refusal(": bits " + Hex(unknown) + " of dword " + std::to_string(i) + " are no field", i);
    }
    return *command;
}

}  // namespace host
