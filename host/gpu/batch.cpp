#include "host/gpu/batch.h"

namespace host {
namespace {

std::string FamilyName(Core core) {
    return core == Core::Kin9 ? "Kin9" : "Kin11";
}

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
    const std::string name = command->name;
    const CommandLength length = command->Length(core);
    if (!length.fixed) throw Refusal{name + " does not exist on " + FamilyName(core)};
    const uint32_t dwords = AnnouncedLength(rest[0]);
    if (!Fits(length, dwords)) {
        throw Refusal{name + " has " + std::to_string(length.fixed) + " dwords" +
                      (length.entry ? " and " + std::to_string(length.entry) + " for each entry" : "") + " on " +
                      FamilyName(core) + ", its header says " + std::to_string(dwords)};
    }
    if (dwords > rest.size()) throw Refusal{name + " runs past the end of the batch"};
    for (uint32_t i = 0; i < dwords; ++i) {
        const uint32_t unknown = rest[i] & ~UsedBits(*command, core, i);
        if (unknown)
            throw Refusal{name + ": bits " + Hex(unknown) + " of dword " + std::to_string(i) + " are no field", i};
    }
    return *command;
}

}  // namespace host
