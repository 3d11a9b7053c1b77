/*
 * Keeps state commands by code for later ones and turns GPU addresses into host memory, throwing a
 * Refusal when a command or the memory isn't there.
 */
#include "host/gpu/context.h"

#include <algorithm>

namespace host {

GpuContext::GpuContext(Family itsFamily, GpuMemory& itsMemory)
    : family(itsFamily), core(CoreOf(itsFamily)), memory(itsMemory) {}

void GpuContext::Remember(CommandDwords command) {
    std::ranges::copy(command, remembered_[Slot(command[0] >> 16)].begin());
}

CommandDwords GpuContext::Remembered(uint16_t code) const {
    const auto& command = remembered_[Slot(code)];
    // A first dword of 0 marks an empty slot, which is also what Forget leaves.
    if (!command[0]) throw Refusal{std::string(FindCommand(code << 16)->name) + " has to come first"};
    return command;
}

std::span<std::byte> GpuContext::At(uint64_t address, uint64_t size, uint32_t dword) const {
    const std::span<std::byte> bytes = memory.From(address);
    if (bytes.empty()) throw Refusal{Hex(address) + " lies in no resident allocation", dword};
    // Memory.From gives everything up to the allocation's end, so a range can't continue into a
    // neighbouring allocation.
    if (bytes.size() < size) {
        throw Refusal{std::to_string(size) + " bytes at " + Hex(address) + " run past their allocation, which has " +
                          std::to_string(bytes.size()) + " from there on",
                      dword};
    }
    return bytes.first(size);
}

}  // namespace host
