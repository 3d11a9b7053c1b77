// Stages that are compiled together: none writes what the next one doesn't read.
#pragma once

#include "host/companions/shader_compiler/compile.h"

#include <array>
#include <span>
#include <vector>

namespace host::compiler {

using LinkedPointers = std::array<ProgramPointer, static_cast<size_t>(LinkedStage::Count)>;

LinkedPointers Link(const LinkSources& sources, const CompileOptions& options);

std::vector<std::byte> SerializeLinked(const LinkedPrograms& programs);
bool DeserializeLinked(std::span<const std::byte> blob, LinkedPointers& programs);

}  // namespace host::compiler
