// Reading a batch command by command, for whoever runs or prints it.
#pragma once

#include "host/gpu/context.h"

#include <algorithm>

namespace host {

// Checks everything about the next command that can be told without running it. `previous` helps to explain.
const Command& CheckCommand(CommandDwords rest, Core core, const Command* previous);

inline constexpr uint32_t kToEndOfAllocation = ~3u;

// Calls visit(command, dwords, offset) for each command up to the batch end. A Refusal becomes a BatchFault, which says
// where it happened.
template <class Visit>
void ReadBatch(GpuMemory& memory, Core core, uint64_t address, uint32_t length, Visit&& visit) {
    const auto fault = [&](uint32_t offset, uint32_t dword, std::string what) {
        return BatchFault{address + offset, offset, dword, std::move(what)};
    };
    const std::span<std::byte> bytes = memory.From(address);
    if (bytes.empty()) throw fault(0, 0, "the batch lies in no resident allocation");
    if (address % 4 || length % 4) throw fault(0, 0, "a batch is made of whole dwords");
    const bool open = length == kToEndOfAllocation;
    if (!open && length > bytes.size()) throw fault(0, 0, "the batch is longer than its allocation");

    const CommandDwords batch(reinterpret_cast<const uint32_t*>(bytes.data()), (open ? bytes.size() : length) / 4);
    const Command* previous = nullptr;
    for (uint32_t at = 0; at < batch.size();) {
        try {
            const CommandDwords rest = batch.subspan(at);
            const Command& command = CheckCommand(rest, core, previous);
            const CommandDwords dwords = rest.first(AnnouncedLength(rest[0]));
            visit(command, dwords, at * 4);
            previous = &command;
            at += dwords.size();
            if (dwords[0] != kBatchEnd) continue;
            const auto tail = batch.subspan(at);
            const auto stray = std::ranges::find_if(tail, [](uint32_t dword) { return dword != 0; });
            if (open || stray == tail.end()) return;
            at += stray - tail.begin();
            throw Refusal{"commands after MI_BATCH_BUFFER_END never run"};
        } catch (Refusal& refusal) {
            const uint32_t dword = at + refusal.dword;
            throw fault(dword * 4, batch[dword], std::move(refusal.what));
        }
    }
    throw fault(batch.size() * 4, 0, "MI_BATCH_BUFFER_END is missing");
}

}  // namespace host
