// The number by which performance tools know a shader.
#pragma once

#include "ddi/types.h"

// Of a shader's tokens, whose second word says how many there are. 0 without any.
uint32_t ShaderBytecodeHash32(const UINT* code);
