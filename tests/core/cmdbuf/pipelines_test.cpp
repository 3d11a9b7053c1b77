// Switches between drawing and computing, on adapters of every kind: the GPU reads each batch and keeps its registers.
#include "driver/adapter/adapter.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/memory/gpu_access.h"
#include "kernel_driver/adapter_fields.h"
#include "tests/core/core_test.h"

namespace CORE {
namespace {

// Switches between the 3D and compute pipelines on adapters with different features and
// workarounds. SwitchPipeline and ReturnTo3DPipeline say whether they changed anything, and the
// tests compare that with the bytes written, the data kept for submission and the registers of the
// GPU once it has run. Room for the switches is asked for beforehand, since they write into the
// open batch. Other tests flush while computing, move a heap window there, or change the share of
// shared memory.
struct Kind {
    const char* name;
    std::vector<AdapterBit> bits;
    uint32_t productFamily = 0;
};
// Some tests take kKinds[0] as the plain adapter and kKinds[1] as the one with hardware tables, so
// new kinds belong behind these two.
const Kind kKinds[] = {
    {"plain", {}},
    {"hardware tables", {adapter_info::kHardwareBindingTables}},
    {"hardware tables and gathered constants", {adapter_info::kHardwareBindingTables, adapter_info::kGatherPool}},
    {"a pool without hardware tables", {adapter_info::kBindingTablePoolRequired}},
    {"a pool with hardware tables", {adapter_info::kBindingTablePoolRequired, adapter_info::kHardwareBindingTables}},
    {"barriers of their own",
     {adapter_info::kCpuAddressesForGpu, adapter_info::kFlushesTileCache, adapter_info::kInvalidatesWithWrite,
      adapter_info::kInvalidatesAfterEmpty, adapter_info::kPreemptAfterCompute}},
    {"compute work that may be interrupted", {adapter_info::kPreemptsCompute}},
    {"every workaround",
     {adapter_info::kDataFlushAroundL3, adapter_info::kDummyMediaState, adapter_info::kL3ComputeBit9Off,
      adapter_info::kStartRegister7004Bit6, adapter_info::kSecondNullSurface, adapter_info::kBaseAddressOn3D,
      adapter_info::kStartRegister7300, adapter_info::kStartRegister7300Also, adapter_info::kStartRegister7308},
     24},
};

AdapterInfo InfoOf(const Kind& kind) {
    AdapterInfo info = InfoWith(kFamily, kind.bits);
    // Zero keeps the family that InfoWith gives.
    if (kind.productFamily) info.Set(adapter_info::kProductFamily, kind.productFamily);
    return info;
}

struct Opened : OpenedDevice {
    explicit Opened(const Kind& kind) : OpenedDevice(InfoOf(kind)) {}

    uint32_t ValueOf(Register which) {
        return static_cast<uint32_t>(device.kernel.FirstGpu()->Register(static_cast<uint32_t>(which)));
    }
};

TEST(SUITE(Pipelines), SwitchToComputeAndBack) {
    for (const Kind& kind : kKinds) {
        SCOPED_TRACE(kind.name);
        Opened opened(kind);
        Device& core = opened.core;
        // Sends the first batch off, so that what it sets up isn't part of the sizes measured
        // below.
        EXPECT_EQ(FlushDevice(opened.core), S_OK);

        GpuAllocation results = opened.Allocate(8);
        const auto store = [&](Register which, uint32_t offset) {
            ReferenceAllocation(core, results, true);
            opened.stream.Write(MiStoreRegisterMem{which, AddressOf(results, offset)});
        };
        ASSERT_EQ(EnsureSpace(core, {.commands = 2 * kPipelineSwitchBytes}), S_OK);
        const uint32_t before = opened.stream.Offset();
        EXPECT_TRUE(SwitchPipeline(core));
        EXPECT_LE(opened.stream.Offset() - before, kPipelineSwitchBytes);
        // Stored by the GPU while it computes, because the return to 3D below overwrites both
        // registers.
        store(Register::L3Partition, 0);
        store(Register::PipelineMode, 4);
        const uint32_t after = opened.stream.Offset();
        // The pipeline is already the right one, so the call says so and writes nothing.
        EXPECT_FALSE(SwitchPipeline(core));
        EXPECT_EQ(opened.stream.Offset(), after);
        EXPECT_TRUE(ReturnTo3DPipeline(core));
        EXPECT_LE(opened.stream.Offset() - after, kPipelineSwitchBytes);
        EXPECT_FALSE(ReturnTo3DPipeline(core));
        // Still says compute after the return to 3D: it tells what the batch has used, not where
        // it ends.
        EXPECT_EQ(core.commands.submitData.pipeline & kPipelineUseMask, kPipelineGpgpu);
        EXPECT_EQ((core.commands.submitData.content & kContentContextSave) != 0, core.traits.computePreemption != 0);
        EXPECT_EQ(core.commands.poolsActive, core.traits.hardwareTables);
        EXPECT_EQ(FlushDevice(opened.core), S_OK);

        // The bit is expected only on Kin9, and there only without the workaround that turns it
        // off.
        const bool bit9 = kFamily == Family::Kin9 && !core.adapter.info.Has(adapter_info::kL3ComputeBit9Off);
        EXPECT_THAT(
            opened.ReadBack(results, 2),
            testing::ElementsAre(L3PartitionForGpgpu(false) | (bit9 ? kL3GpgpuBit9 : 0), kPipelineModeGpgpu & 0xFFFF));
        // ReadBack has already made the GPU run the batch, so these are the values after the
        // return to 3D.
        EXPECT_EQ(opened.ValueOf(Register::L3Partition), L3PartitionFor3D(0));
        EXPECT_EQ(opened.ValueOf(Register::PipelineMode), kPipelineMode3D & 0xFFFF);
        // The second register is set on Kin11 and for the kind with product family 24; elsewhere
        // it stays zero.
        EXPECT_EQ(opened.ValueOf(Register::L3Second),
                  kFamily == Family::Kin11 || kind.productFamily == 24 ? kL3Second : 0);
    }
}

TEST(SUITE(Pipelines), AreLeftWithEveryBatch) {
    for (const Kind& kind : kKinds) {
        SCOPED_TRACE(kind.name);
        Opened opened(kind);
        for (int i = 0; i < 3; ++i) {
            ASSERT_EQ(EnsureSpace(opened.core, {.commands = kPipelineSwitchBytes}), S_OK);
            SwitchPipeline(opened.core);
            // Flushed while computing: the flush has to go back to 3D itself, and the next batch
            // starts with no compute use marked.
            EXPECT_EQ(FlushDevice(opened.core), S_OK);
            EXPECT_EQ(opened.core.commands.pipeline, Pipeline::ThreeD);
            EXPECT_EQ(opened.core.commands.submitData.pipeline & kPipelineUseMask, 0u);
        }
        // Another window of surface states while computing.
        StateHeap& heap = opened.core.commands.surfaceHeap;
        // Room for a second window in the next heap; the surfaces taken below then force a move
        // while the compute pipeline is on.
        heap.nextSize = heap.limits.maxWindow + heap.limits.leastWindow;
        FlushDevice(opened.core, FlushFlags::EvenEmpty);
        opened.PromiseAll();
        SwitchPipeline(opened.core);
        heap.Take(heap.Room() - 64, 64);
        EXPECT_EQ(EnsureSpace(opened.core, {.surfaces = 64}), S_OK);
        EXPECT_EQ(FlushDevice(opened.core), S_OK);
    }
}

// Tables are cleared when the device is new, and never again: a switch back finds them as they were.
TEST(SUITE(Pipelines), LeaveTheHardwareTablesAlone) {
    Opened opened(kKinds[1]);
    const auto returnBytes = [&] {
        EXPECT_EQ(EnsureSpace(opened.core, {.commands = 2 * kPipelineSwitchBytes}), S_OK);
        SwitchPipeline(opened.core);
        // Measured after the switch to compute, so only the way back counts. If it cleared the
        // tables again, the first batch and the later one would differ in length.
        const uint32_t before = opened.stream.Offset();
        ReturnTo3DPipeline(opened.core);
        return opened.stream.Offset() - before;
    };
    const uint32_t inFirstBatch = returnBytes();
    EXPECT_EQ(FlushDevice(opened.core), S_OK);
    EXPECT_EQ(inFirstBatch, returnBytes());
}

TEST(SUITE(Pipelines), HaveAPlaceForInterruptedWork) {
    Opened opened(kKinds[0]);
    Device& core = opened.core;
    // The plain adapter gets a save area by hand. The flush after it begins a batch that knows the
    // area, and the last flush shows that such a batch is accepted.
    core.commands.contextSaveArea = opened.Allocate(8 << 20, nullptr, AllocationKind::SaveArea);
    EXPECT_EQ(FlushDevice(core), S_OK);
    EXPECT_TRUE(core.commands.submitData.content & kContentContextSave);
    EXPECT_EQ(FlushDevice(core, FlushFlags::EvenEmpty), S_OK);
}

// Only Kin9 divides the cache anew for a shader with shared memory, and needs no other pipeline for that.
TEST(SUITE(Pipelines), GiveSharedMemoryItsPart) {
    Opened opened(kKinds[0]);
    Device& core = opened.core;
    ASSERT_EQ(EnsureSpace(core, {.commands = 2 * kPipelineSwitchBytes}), S_OK);
    SwitchPipeline(core);
    // Cleared because the switch before may have set it; below it must tell only of the change to
    // shared memory.
    core.commands.computeStateLost = false;
    core.commands.computeSharedMemory = true;
    const uint32_t before = opened.stream.Offset();
    // False even where commands are written, since the pipeline stays the same. On Kin9 the new
    // division costs the compute state, which is why computeStateLost is set.
    EXPECT_FALSE(SwitchPipeline(core));
    EXPECT_EQ(core.commands.computeStateLost, kFamily == Family::Kin9);
    EXPECT_EQ(opened.stream.Offset() != before, kFamily == Family::Kin9);
    // The division now matches computeSharedMemory, so asking again still reports no change of
    // pipeline.
    EXPECT_FALSE(SwitchPipeline(core));
    EXPECT_EQ(FlushDevice(opened.core), S_OK);
}

}  // namespace
}  // namespace CORE
