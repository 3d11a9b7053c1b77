// A device whose inside is open to the test. These tests are compiled once for each family, so a suite's name has to
// hold the family's:
//
//     class SUITE(Heaps) : public CoreTest {};
//     TEST_F(SUITE(Heaps), Grow) { ... EnsureSpace(core, ...) ... }
#pragma once

#include "driver/core/device/device.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/memory/gpu_access.h"
#include "tests/device_test.h"

#include <cstring>
#include <vector>

#define SUITE_OF(family, name) family##name
#define SUITE_EXPANDED(family, name) SUITE_OF(family, name)
#define SUITE(name) SUITE_EXPANDED(CORE, name)

namespace CORE {

// The profile layer has other things behind the runtime's handles than a core.
struct WithoutProfileLayer {
    WithoutProfileLayer() {
        constexpr std::array kGlobal = {0u, 1u, 0u};
        platform::SetRegistryValue(platform::Hive::LocalMachine, R"(Software\Kalvo\Display\tovxcui\3D)", "globalN",
                                   kGlobal);
    }
};

struct OpenedDevice : WithoutProfileLayer {
    explicit OpenedDevice(const AdapterInfo& info = host::DefaultAdapterInfo(kFamily)) : adapter(info) {}

    host::Adapter adapter;
    host::Device device{adapter};
    Device& core = DeviceFrom(device.tables.hDevice);
    CommandStream& stream = core.commands.stream;

    GpuAllocation Allocate(uint64_t size, const void* contents = nullptr,
                           AllocationKind kind = AllocationKind::DataBlob) {
        GpuAllocation memory;
        EXPECT_EQ(CreateInternalAllocation(core, kind, size, memory, contents), S_OK);
        return memory;
    }

    // All that is left, for tests that write more than they ask for.
    void PromiseAll() {
        CommandBuffer& commands = core.commands;
        stream.Promise(stream.Room());
        for (StateHeap* const heap : {&commands.surfaceHeap, &commands.dynamicHeap}) heap->Promise(heap->Room());
    }

    // With commands that do nothing.
    void FillBatch(uint32_t room) {
        PromiseAll();
        while (stream.Room() > room) stream.Write(MiNoop{});
    }

    // So that what is written soon needs another window or batch.
    void ShrinkHeaps(uint32_t bytes) {
        for (StateHeap* const heap : {&core.commands.surfaceHeap, &core.commands.dynamicHeap}) {
            heap->limits.maxWindow = bytes;
            heap->size = std::min(heap->size, bytes);
        }
    }

    // What memory holds once the GPU has done all that it was told.
    std::vector<uint32_t> ReadBack(GpuAllocation& memory, size_t dwords) {
        EXPECT_EQ(LockAllocationForCpu(core, LockFlags::Read, memory), S_OK);
        std::vector<uint32_t> values(dwords);
        std::memcpy(values.data(), memory.cpuAddress, dwords * sizeof(uint32_t));
        return values;
    }
};

// What memory holds now.
template <class Value = uint32_t>
Value ValueIn(const GpuAllocation& memory, uint64_t offset = 0) {
    Value value;
    std::memcpy(&value, memory.cpuAddress + offset, sizeof value);
    return value;
}

class CoreTest : public testing::Test, protected OpenedDevice {};

}  // namespace CORE
