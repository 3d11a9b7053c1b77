/*
 * Lets the GPU fetch the arguments of draws and dispatches from a buffer. RestOf readies the
 * buffer and says how much of it lies behind an offset, LoadArguments has the command streamer
 * copy a record into registers, and DrawIndirect puts validation and the primitive around the two.
 * LoadArguments checks no bounds, so its callers first ask the rest whether the record fits.
 */
#include "driver/core/draw/argument_records.h"

#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/hardware_modes.h"
#include "driver/core/draw/validation.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/memory/gpu_access.h"

namespace CORE {
namespace {

// In the order of a record.
constexpr std::array kArguments = {Register::VertexCount, Register::InstanceCount, Register::StartVertex,
                                   Register::StartInstance};
constexpr std::array kIndexedArguments = {Register::VertexCount, Register::InstanceCount, Register::StartVertex,
                                          Register::BaseVertex, Register::StartInstance};

// LoadArguments asks for no room itself. Two barriers, the five loads of an indexed record and the
// modes have to fit into what a primitive reserves.
static_assert(2 * kBarrierBytes + kIndexedArguments.size() * SizeOf<MiLoadRegisterMem> + kModeBytes <= kPrimitiveBytes);

}  // namespace

BufferRest RestOf(Device& device, D3D10DDI_HRESOURCE hBuffer, uint64_t offset) {
    Resource* const buffer = ResourceFrom(hBuffer);
    if (!buffer || !buffer->desc.IsBuffer()) return {};
    PrepareResourceForUse(device, *buffer);
    if (buffer->filledSize) buffer->main.isInWriteCaches = true;  // stream output may have gone on since the last flush
    // Size and offset both count from the start of the memory. With a current offset of 256, 64
    // bytes and an offset of 48 they are 320 and 304, which leaves 16 bytes: enough for a plain
    // record, not for an indexed one of 20.
    return {.memory = &buffer->main,
            .size = uint64_t{buffer->currentOffset} + buffer->desc.ByteSize(),
            .offset = buffer->currentOffset + offset};
}

// The command streamer reads memory itself, past all caches.
void LoadArguments(Device& device, const BufferRest& record, std::span<const Register> registers) {
    FlushWrites(device, *record.memory);
    ReferenceAllocation(device, *record.memory, false);
    const bool global = IsGlobalAddress(device, MemoryUsage::RegisterLoad);
    for (size_t i = 0; i < registers.size(); ++i)
        device.commands.stream.Write(MiLoadRegisterMem{.target = registers[i],
                                                       .address = AddressOf(*record.memory, record.offset) + 4 * i,
                                                       .global = global,
                                                       .moreFollow = i + 1 < registers.size()});
}

void DrawIndirect(Device& device, D3D10DDI_HRESOURCE hBuffer, uint64_t offset, bool isIndexed) {
    const std::span<const Register> registers = isIndexed ? std::span<const Register>(kIndexedArguments) : kArguments;
    if (!RestOf(device, hBuffer, offset).Has(registers.size_bytes())) return;
    if (!ValidateDrawState(device, false)) return;
    // Asked for anew, so that memory and offset are those after validation.
    LoadArguments(device, RestOf(device, hBuffer, offset), registers);
    WriteDraw(device, {.indexed = isIndexed, .argumentsFromRegisters = true});
}

}  // namespace CORE
