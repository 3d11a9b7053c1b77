// The code of the shader cores as text, for whoever looks for a mistake in it.
#pragma once

#include "host/shader_code/instructions.h"

#include <span>
#include <string>

namespace host::isa {

// One instruction a line. Says so where the memory holds no kernel, or only a part of one.
std::string PrintKernel(std::span<const std::byte> kernel);

std::string PrintInstruction(const Instruction& instruction, std::span<const Literal> literals);

}  // namespace host::isa
