// Room for what a device function writes. It asks once, for all that follows, and then writes without further checks.
#pragma once

#include "driver/core/device/device.h"

namespace CORE {

// The true worst case, in bytes. Records in heaps count with their alignment.
struct SpaceNeed {
    uint32_t commands = 0;
    uint32_t dynamic = 0;
    uint32_t surfaces = 0;
    uint32_t tables = 0;    // hardware binding tables
    uint32_t gathered = 0;  // constants that the GPU collects
    uint32_t vertices = 0;
    uint32_t kernels = 0;

    SpaceNeed& operator+=(const SpaceNeed& other) {
        commands += other.commands;
        dynamic += other.dynamic;
        surfaces += other.surfaces;
        tables += other.tables;
        gathered += other.gathered;
        vertices += other.vertices;
        kernels += other.kernels;
        return *this;
    }
};

inline constexpr uint32_t kKeptFreeCommands = 4096;

[[gnu::always_inline]] inline bool HasRoom(const CommandBuffer& commands, const SpaceNeed& need) {
    const auto fits = [](const StateHeap& heap, uint32_t bytes) { return bytes == 0 || heap.HasRoom(bytes); };
    return std::max(need.commands, kKeptFreeCommands) <= commands.stream.Room() &&
           fits(commands.dynamicHeap, need.dynamic) && fits(commands.surfaceHeap, need.surfaces) &&
           fits(commands.bindingTablePool, need.tables) && fits(commands.gatherPool, need.gathered) &&
           fits(commands.vertexRing, need.vertices) && fits(commands.instructionHeap, need.kernels);
}

// For whoever has found out that there is room: debug builds see that no more is written.
inline constexpr bool kChecksRoom = DebugOnly<uint32_t>::kIsKept;
[[gnu::always_inline]] inline void Promise(CommandBuffer& commands, const SpaceNeed& need) {
    if constexpr (!kChecksRoom) return;
    commands.stream.Promise(need.commands);
    commands.dynamicHeap.Promise(need.dynamic);
    commands.surfaceHeap.Promise(need.surfaces);
    commands.bindingTablePool.Promise(need.tables);
    commands.gatherPool.Promise(need.gathered);
    commands.vertexRing.Promise(need.vertices);
    commands.instructionHeap.Promise(need.kernels);
}

// For EnsureSpace alone.
HRESULT MakeRoom(Device& device, const SpaceNeed& need);

// Makes room, flushing when it must. State that a flush lost is marked dirty. Failures are already reported; a need
// larger than a whole buffer is refused.
[[gnu::always_inline]] inline HRESULT EnsureSpace(Device& device, const SpaceNeed& need) {
    CommandBuffer& commands = device.commands;
    if (HasRoom(commands, need) && commands.MayReferToMore()) [[likely]] {
        Promise(commands, need);
        return S_OK;
    }
    // A copy, so that the need itself stays in registers.
    return MakeRoom(
        device, {need.commands, need.dynamic, need.surfaces, need.tables, need.gathered, need.vertices, need.kernels});
}

// What is written to the surface heap from here on lies at the start of a window.
HRESULT RenewSurfaceHeap(Device& device);

// For state that an empty batch has no room for: begins another one, with larger heaps.
HRESULT EnlargeHeaps(Device& device);

}  // namespace CORE
