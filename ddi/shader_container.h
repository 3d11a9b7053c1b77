// The container in which shader compilers write a shader: chunks with names, of which one has the tokens.
#pragma once

#include "ddi/shader_assembler.h"

#include <cstddef>
#include <span>
#include <vector>

std::vector<std::byte> PackShader(const AssembledShader& shader);

// Null without a shader in it.
const UINT* FindTokens(std::span<const std::byte> container);
