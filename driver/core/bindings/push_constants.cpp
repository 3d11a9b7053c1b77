#include "driver/core/bindings/push_constants.h"

#include "driver/core/bindings/bindings.h"
#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/hardware/commands/constants.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/hardware/records/uav_parameters.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/resources/resource.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <optional>

namespace CORE {
namespace {

constexpr uint32_t kVectorBytes = 16;
constexpr uint32_t kGatherAlignment = 64;

constexpr uint32_t RegistersFor(size_t bytes) {
    return static_cast<uint32_t>((bytes + kConstantRegisterBytes - 1) / kConstantRegisterBytes);
}
uint32_t VectorRegisters(const PushedConstants& pushed) {
    return RegistersFor(pushed.vectors.size() * kVectorBytes);
}
uint32_t OwnRegisters(const PushedConstants& pushed) {
    return (pushed.driverCount != 0) + RegistersFor(pushed.own.size_bytes());
}
uint32_t TableBytes(const PushedConstants& pushed) {
    if (pushed.describedUavs == 0) return 0;
    constexpr uint32_t kRow = SizeOf<UavParameters>;
    return RegistersFor(std::popcount(pushed.describedUavs) * kRow) * kConstantRegisterBytes;
}

Resource* BufferAt(const StageBindings& bindings, uint32_t slot) {
    return slot < kConstantBufferSlots ? ResourceFrom(bindings.constants[slot].hBuffer) : nullptr;
}
template <class Visitor>
void ForEachBuffer(const StageBindings& bindings, uint32_t slots, Visitor visit) {
    for (; slots != 0; slots &= slots - 1)
        if (Resource* const buffer = BufferAt(bindings, std::countr_zero(slots))) visit(*buffer);
}

// --- copied by the CPU -----------------------------------------------------------------------------------------------

// Neighbours come from the same buffer. What is not bound, or lies behind the end, is 0.
class BoundVectors {
public:
    BoundVectors(Device& device, const StageBindings& bindings) : device_(device), bindings_(bindings) {}

    std::array<uint32_t, 4> operator[](PushedVector vector) {
        if (vector.slot != slot_) Open(vector.slot);
        std::array<uint32_t, 4> value{};
        const uint32_t offset = vector.vector * kVectorBytes;
        if (offset < size_) std::memcpy(value.data(), bytes_ + offset, sizeof value);
        return value;
    }

private:
    void Open(uint32_t slot) {
        slot_ = slot;
        size_ = 0;
        Resource* const buffer = BufferAt(bindings_, slot);
        if (!buffer) return;
        if (!buffer->main.cpuAddress) [[unlikely]] {
            mapping_.emplace();
            if (Failed(mapping_->Lock(device_, LockFlags::Read | LockFlags::IgnoreSync, buffer->main))) return;
        }
        bytes_ = buffer->main.cpuAddress + buffer->currentOffset + bindings_.constants[slot].offset;
        size_ = bindings_.constants[slot].size;
    }

    Device& device_;
    const StageBindings& bindings_;
    uint32_t slot_ = ~0u;
    std::optional<CpuMapping> mapping_;
    const std::byte* bytes_ = nullptr;
    uint32_t size_ = 0;
};

uint32_t* CopyVectors(Device& device, const StageBindings& bindings, uint32_t* next) {
    BoundVectors bound(device, bindings);
    for (const PushedVector vector : bindings.pushed.vectors) StoreDwords(std::exchange(next, next + 4), bound[vector]);
    return next;
}

// --- gathered by the GPU ---------------------------------------------------------------------------------------------

// The streamer may have read ahead what this batch writes.
void RestartStreamer(Device& device, const StageBindings& bindings, uint32_t slots) {
    if constexpr (kFamily != Family::Kin9) return;
    bool isWritten = false;
    ForEachBuffer(bindings, slots,
                  [&](Resource& buffer) { isWritten |= buffer.main.lastWriteFence == device.commands.batchFence; });
    if (!isWritten) return;
    EmitBarrier(device, Barrier::CsStall);
    device.commands.stream.Write(MiRsControl{false}, MiRsControl{true});
}

PushConstants::Buffer Gather(Device& device, Stage stage, const StageBindings& bindings) {
    CommandBuffer& commands = device.commands;
    const std::span<const PushedVector> vectors = bindings.pushed.vectors;
    if (vectors.empty()) {
        commands.stream.Write(GatherConstants{stage});
        return {};
    }
    const uint32_t slots = bindings.pushed.vectorSlots;
    const uint32_t registers = VectorRegisters(bindings.pushed);
    const uint32_t place = commands.gatherPool.Take(registers * kConstantRegisterBytes, kGatherAlignment).offset;
    RestartStreamer(device, bindings, slots);
    commands.stream.Write(GatherConstants{stage, static_cast<uint32_t>(vectors.size()), slots, place});
    for (size_t i = 0; i < vectors.size(); i += 2) {
        const PushedVector second = i + 1 < vectors.size() ? vectors[i + 1] : PushedVector{};
        commands.stream.Write(GatherEntries{std::bit_cast<uint16_t>(vectors[i]), std::bit_cast<uint16_t>(second)});
    }
    return {place, registers};
}

// --- one stage -------------------------------------------------------------------------------------------------------

// All that the CPU copies lies in one piece.
PushConstants::Buffer CopyConstants(Device& device, const StageBindings& bindings, bool withVectors) {
    const PushedConstants& pushed = bindings.pushed;
    const uint32_t registers = OwnRegisters(pushed) + (withVectors ? VectorRegisters(pushed) : 0);
    if (registers == 0) return {};
    const HeapSpace space =
        device.commands.dynamicHeap.Take(registers * kConstantRegisterBytes, kConstantRegisterBytes);
    auto* next = reinterpret_cast<uint32_t*>(space.cpu);
    if (pushed.driverCount != 0) StoreDwords(std::exchange(next, next + pushed.driver.size()), pushed.driver);
    CopyDwords(next, pushed.own.data(), pushed.own.size());
    next += RegistersFor(pushed.own.size_bytes()) * kConstantRegisterBytes / sizeof *next;
    if (withVectors) CopyVectors(device, bindings, next);
    return {space.offset, registers};
}

PushConstants::Buffer DescribeUavs(Device& device, const PushedConstants& pushed) {
    const uint32_t bytes = TableBytes(pushed);
    if (bytes == 0) return {};
    const HeapSpace space = device.commands.dynamicHeap.Take(bytes, kConstantRegisterBytes);
    auto* next = reinterpret_cast<uint32_t*>(space.cpu);
    for (uint64_t left = pushed.describedUavs; left != 0; left &= left - 1) {
        const auto row = device.bindings.uavParameters[std::countr_zero(left)].Dwords();
        StoreDwords(std::exchange(next, next + row.size()), row);
    }
    return {space.offset, bytes / kConstantRegisterBytes};
}

// Some pixel programs hang without any constants.
PushConstants::Buffer OneEmptyRegister(Device& device) {
    const HeapSpace space = device.commands.dynamicHeap.Take(kConstantRegisterBytes, kConstantRegisterBytes);
    StoreDwords(reinterpret_cast<uint32_t*>(space.cpu), std::array<uint32_t, 8>{});
    return {space.offset, 1};
}

void EmitFor(Device& device, Stage stage) {
    const StageBindings& bindings = device.bindings.At(stage);
    const bool isGathered = device.traits.GathersConstants();
    PushConstants constants{.stage = stage, .memoryControl = MemoryControl(device, MemoryUsage::PushConstants)};
    constants.buffers[0] = CopyConstants(device, bindings, !isGathered);
    if (isGathered) constants.buffers[1] = Gather(device, stage, bindings);
    constants.buffers[2] = DescribeUavs(device, bindings.pushed);
    const bool isEmpty = constants.buffers[0].registers + constants.buffers[1].registers == 0;
    if (isEmpty && bindings.pushed.needsAny) constants.buffers[0] = OneEmptyRegister(device);
    device.commands.stream.Write(constants);
}

}  // namespace

// --- all stages ------------------------------------------------------------------------------------------------------

HRESULT PreparePushConstants(Device& device) {
    if (device.traits.GathersConstants()) return S_OK;
    HRESULT hr = S_OK;
    ForEachStage(device.marks.cbRangesDirty & kAllGraphicsStages, [&](Stage stage) {
        const StageBindings& bindings = device.bindings.At(stage);
        ForEachBuffer(bindings, bindings.pushed.vectorSlots, [&](Resource& buffer) {
            if (!IsPending(device, buffer.main.lastWriteFence)) return;
            CpuMapping mapping;
            if (const HRESULT failure = mapping.Lock(device, LockFlags::Read, buffer.main); Failed(failure))
                hr = failure;
        });
    });
    return hr;
}

SpaceNeed PushConstantNeed(const Device& device) {
    constexpr uint32_t kFixedCommands =
        SizeOf<PushConstants, GatherConstants, GatherEntries, MiRsControl, MiRsControl> + kBarrierBytes;
    uint32_t commands = 0, own = 0, vectors = 0;
    ForEachStage(device.marks.DueConstants(), [&](Stage stage) {
        const PushedConstants& pushed = device.bindings.At(stage).pushed;
        commands += kFixedCommands + static_cast<uint32_t>(pushed.vectors.size_bytes());
        own += (OwnRegisters(pushed) + 4) * kConstantRegisterBytes + TableBytes(pushed);
        vectors += VectorRegisters(pushed) * kConstantRegisterBytes + kGatherAlignment;
    });
    return {.commands = commands, .dynamic = own + vectors, .gathered = device.traits.GathersConstants() ? vectors : 0};
}

void EmitPushConstants(Device& device) {
    const StageMask due = device.marks.DueConstants();
    ForEachStage(due, [&](Stage stage) { EmitFor(device, stage); });
    device.marks.cbRangesDirty &= ~due;
    device.marks.driverConstantsDirty &= ~due;
}

}  // namespace CORE
