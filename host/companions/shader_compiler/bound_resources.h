// What is known of the textures, buffers and samplers that a shader will run with.
#pragma once

#include "companions/shader_compiler.h"
#include "host/companions/shader_compiler/shader_reader.h"

namespace host::compiler {

// Slots whose contents are worth another program. Shaders that ask for the size of what they read get it as a constant,
// which may decide about whole branches, and filter mostly textures with a single level themselves. Others gain little.
struct DecidingSlots {
    explicit DecidingSlots(const TokenShader& shader);

    uint32_t samplers = 0;
    std::array<uint32_t, 4> views{};
};

// Puts constants in the place of what is known to give them, and simpler instructions where they do the same.
void UseBoundResources(TokenShader& shader, std::span<const BoundSampler> samplers, std::span<const BoundView> views);

}  // namespace host::compiler
