// Reading a batch command by command, for whoever runs or prints it.
#pragma once

#include "host/gpu/context.h"

#include <functional>

namespace host {

inline constexpr uint32_t kToEndOfAllocation = ~3u;

// `offset` is that of the command, in bytes from the start of the batch.
using VisitCommand = std::function<void(const Command&, CommandDwords, uint32_t offset)>;

// Visits each command up to the batch end, after checking everything about it that can be told without running it.
// A Refusal becomes a BatchFault, which says in which command and where it happened.
void ReadBatch(GpuMemory& memory, Core core, uint64_t address, uint32_t length, const VisitCommand& visit);

}  // namespace host
