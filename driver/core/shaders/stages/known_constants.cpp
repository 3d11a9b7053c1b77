#include "driver/core/shaders/stages/known_constants.h"

#include "driver/core/bindings/bindings.h"
#include "driver/core/resources/resource.h"

#include <cstring>
#include <optional>

namespace CORE {
namespace {

// Nothing where somebody else may have written.
std::optional<uint32_t> ValueOf(const BoundConstants& bound, uint32_t dword) {
    const Resource* const buffer = ResourceFrom(bound.hBuffer);
    if (!buffer) return 0;  // where nothing is bound, shaders read zeros
    uint32_t value = 0;
    const uint64_t offset = uint64_t{dword} * sizeof value;
    if (offset + sizeof value > bound.size) return 0;
    const GpuAllocation& memory = buffer->main;
    if (!memory.cpuAddress || memory.lastWriteFence != 0 || buffer->desc.IsShared()) return std::nullopt;
    std::memcpy(&value, memory.cpuAddress + buffer->currentOffset + bound.offset + offset, sizeof value);
    return value;
}

}  // namespace

uint32_t WatchedSlots(const CompiledProgram& program) {
    uint32_t slots = 0;
    for (const KnownConstant& constant : program.watches) slots |= 1u << constant.buffer;
    return slots;
}

KnownConstants::KnownConstants(const Device& device, Stage stage, const CompiledProgram& program) {
    if (program.watches.size() > kMost) return;
    for (const KnownConstant& watched : program.watches) {
        const auto value = ValueOf(device.bindings.At(stage).constants[watched.buffer], watched.dword);
        if (!value) {
            count_ = 0;
            return;
        }
        constants_[count_++] = {watched.buffer, watched.dword, *value};
    }
}

}  // namespace CORE
