/*
 * Walks a batch from its first dword: finds a command by its header, checks its length and bits,
 * records it and hands it to the visitor. The checks throw a Refusal that counts dwords from the
 * command, and ReadBatch turns it into a BatchFault with places in the batch. Dwords are read
 * where they lie in GPU memory, so a visitor that writes there can change commands still to come.
 */
#include "host/gpu/commands/batch.h"

#include <algorithm>
#include <utility>

namespace host {
namespace {

std::string FamilyName(Core core) {
    return core == Core::Kin9 ? "Kin9" : "Kin11";
}

bool Fits(CommandLength length, uint32_t dwords) {
    if (dwords < length.fixed) return false;
    return length.entry ? (dwords - length.fixed) % length.entry == 0 : dwords == length.fixed;
}

CommandDwords DwordsAt(GpuMemory& memory, uint64_t address, uint32_t length) {
    const std::span<std::byte> bytes = memory.From(address);
    // The marker is itself a multiple of 4, so it passes the test for whole dwords below; the size
    // of the allocation then takes its place.
    const bool open = length == kToEndOfAllocation;
    if (bytes.empty()) throw Refusal{"the batch lies in no resident allocation"};
    if (address % 4 || length % 4) throw Refusal{"a batch is made of whole dwords"};
    if (!open && length > bytes.size()) throw Refusal{"the batch is longer than its allocation"};
    return {reinterpret_cast<const uint32_t*>(bytes.data()), (open ? bytes.size() : length) / 4};
}

// The command's own dwords, if they have the length and use the bits that the family knows.
CommandDwords CheckCommand(const Command& command, CommandDwords rest, Core core) {
    const CommandLength length = command.Length(core);
    const uint32_t dwords = AnnouncedLength(rest[0]);
    if (!length.fixed) throw Refusal{"does not exist on " + FamilyName(core)};
    if (!Fits(length, dwords)) {
        throw Refusal{"has " + std::to_string(length.fixed) + " dwords" +
                      (length.entry ? " and " + std::to_string(length.entry) + " for each entry" : "") + " on " +
                      FamilyName(core) + ", its header says " + std::to_string(dwords)};
    }
    if (dwords > rest.size()) throw Refusal{"runs past the end of the batch"};
    for (uint32_t i = 0; i < dwords; ++i) {
        const uint32_t unknown = rest[i] & ~UsedBits(command, core, i);
        if (unknown) throw Refusal{"bits " + Hex(unknown) + " of dword " + std::to_string(i) + " are no field", i};
    }
    return rest.first(dwords);
}

Refusal UnknownHeader(const Command* previous) {
    return {"no command begins like this" +
            (previous ? ", or " + std::string(previous->name) + " before it has another length" : "")};
}

// Only no-operations may follow the end of a batch.
void CheckTail(CommandDwords end) {
    // Starts behind the end command but counts from it, so that ReadBatch can add `at`: with the
    // end at dword 10 and a stray one 3 further on, the fault names dword 13.
    const auto stray = std::find_if(end.begin() + 1, end.end(), [](uint32_t dword) { return dword != 0; });
    if (stray != end.end()) throw Refusal{"commands after it never run", static_cast<uint32_t>(stray - end.begin())};
}

// The commands that were read last, for whoever has to find out why one was refused.
class LastCommands {
public:
    // Keeps eight, the newest in place of the oldest. The dwords are not copied, so Text shows
    // what memory holds by then.
    void Add(const Command& command, CommandDwords dwords) { read_[count_++ % read_.size()] = {&command, dwords}; }

    std::string Text(Core core) const {
        std::string text;
        // From oldest to newest: after 10 commands i goes from 2 to 9, through places 2 to 7 and
        // then 0 and 1.
        for (size_t i = count_ - std::min(count_, read_.size()); i < count_; ++i) {
            const auto& [command, dwords] = read_[i % read_.size()];
            text += "    " + TextOf(*command, dwords, core) + "\n";
        }
        return text;
    }

private:
    std::array<std::pair<const Command*, CommandDwords>, 8> read_;
    size_t count_ = 0;
};

}  // namespace

void ReadBatch(GpuMemory& memory, Core core, uint64_t address, uint32_t length, const VisitCommand& visit) {
    CommandDwords batch;
    uint32_t at = 0;
    const Command* command = nullptr;
    LastCommands last;
    try {
        batch = DwordsAt(memory, address, length);
        for (bool ended = false; !ended;) {
            if (at == batch.size()) throw Refusal{"MI_BATCH_BUFFER_END is missing"};
            const CommandDwords rest = batch.subspan(at);
            // Becomes null for an unknown header, so that the fault's text names no command.
            const Command* previous = std::exchange(command, FindCommand(rest[0]));
            if (!command) throw UnknownHeader(previous);
            const CommandDwords dwords = CheckCommand(*command, rest, core);
            // Comes before the visit, so that a command refused while it runs is listed too.
            last.Add(*command, dwords);
            ended = dwords[0] == kBatchEnd;  // asked before the command runs: it may overwrite itself
            if (ended && length != kToEndOfAllocation) CheckTail(rest);
            visit(*command, dwords, at * 4);
            at += dwords.size();
        }
    } catch (const Refusal& refusal) {
        // `at` moves on only after a visit, so it still points at a refused command. It can also
        // equal the size of the batch, where no dword is left to quote.
        const uint32_t dword = at + refusal.dword;
        throw BatchFault{address + uint64_t{dword} * 4, dword * 4, dword < batch.size() ? batch[dword] : 0,
                         (command ? std::string(command->name) + ": " : "") + refusal.what, last.Text(core)};
    }
}

}  // namespace host
