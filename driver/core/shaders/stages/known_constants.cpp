/*
 * Gives a shader's constant watch the values that are bound now, read through the CPU's view of
 * the buffers, and returns the constants worth compiling in. A watch that has no slots left is
 * ended here.
 */
#include "driver/core/shaders/stages/known_constants.h"

#include "driver/core/bindings/bindings.h"
#include "driver/core/resources/resource.h"
#include "driver/core/shaders/constant_watch.h"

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
    // Reads beyond the bound part give 0 as well. With 16 bytes bound, dword 3 ends at 16 and is
    // read, while dword 4 would end at 20.
    if (offset + sizeof value > bound.size) return 0;
    const GpuAllocation& memory = buffer->main;
    if (!memory.cpuAddress || memory.lastWriteFence != 0 || buffer->waitingCopy || buffer->desc.IsShared())
        return std::nullopt;
    std::memcpy(&value, memory.cpuAddress + buffer->currentOffset + bound.offset + offset, sizeof value);
    return value;
}

}  // namespace

std::span<const KnownConstant> LookAtConstants(const Device& device, ShaderObject& shader) {
    if (!shader.constantWatch) return {};
    const auto& buffers = device.bindings.At(shader.stage).constants;
    const auto constants = shader.constantWatch->Look(
        device.frames.number, [&](uint32_t slot, uint32_t dword) { return ValueOf(buffers[slot], dword); });
    // Asked after the look, which may have given up the last slot. The result of an ended watch
    // isn't passed on.
    if (shader.constantWatch->Slots() != 0) return constants;
    shader.EndConstantWatch();
    return {};
}

}  // namespace CORE
