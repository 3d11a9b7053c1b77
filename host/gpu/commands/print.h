// Batches as text.
#pragma once

#include "host/gpu/commands/commands.h"

#include <string>

namespace host {

// The command's name and its fields. Fields that are 0 are left out; those of repeated entries stand in brackets.
std::string TextOf(const Command& command, CommandDwords dwords, Core core);

std::string Hex(uint64_t value);

}  // namespace host
