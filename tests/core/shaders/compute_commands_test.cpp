// How the fields of a compute program become its commands.
#include "tests/core/core_test.h"

#include "driver/core/shaders/stages/compute.h"
#include "kernel_driver/adapter_fields.h"
#include "kernel_driver/render_units.h"

using testing::ElementsAre;

namespace CORE {
namespace {

TEST(SUITE(ComputeCommands), CarryTheProgramsFields) {
    AdapterInfo info = host::DefaultAdapterInfo(kFamily);
    info.Set(adapter_info::kExecutionUnits, 24);
    info.Set(adapter_info::kHardwareThreads, 168);
    info.Set(adapter_info::kRaisesSharedMemory);
    info.Set(adapter_info::kSharedMemoryFrom8K);
    OpenedDevice opened(info);
    CompiledComputeProgram program;
    program.programFlow = 1;
    program.maximumThreads = 167;
    program.scratchPerThread = 2048;
    program.threadsInGroup = 5;
    program.floatMode = 1;
    program.roundingMode = 2;
    program.noPreemption = true;
    program.constantReadOffset = 3;
    program.constantReadLength = 4;
    program.crossThreadLength = 6;
    program.urbEntries = 2;
    program.urbEntrySize = 7;
    program.resetsGatewayTimer = true;
    GpuAllocation kernels = opened.Allocate(64, nullptr, AllocationKind::ShaderKernel);
    PlacedProgram placed{.compiled = &program, .memory = &kernels};
    const auto kernel = static_cast<uint32_t>(AddressOf(kernels));

    // Reads the program anew through placed at each call, so fields changed later in the test show
    // up in the next encoding.
    const auto encode = [&] { return ComputeCommandsOf(opened.core, placed); };
    // Words count from 0. In word 3, 0xA7 is 167, the last of 168 threads, and the 2 in bits 8 to
    // 15 is urbEntries. The high half of word 5 is urbEntrySize, 7.
    EXPECT_THAT(encode().threads,
                ElementsAre(0x70000007, 1, 0, ByFamily(0x00A70280, 0x00BF0204), 0, 0x000701DF, 0, 0, 0));
    // Word 5 has the read length 4 above the offset 3. Word 6 has the 5 threads in its low bits
    // and the rounding mode from bit 22: 2 << 22 = 0x00800000.
    EXPECT_THAT(encode().descriptor,
                ElementsAre(kernel, 0, ByFamily(0x00050000, 0x00150000), 0, 0, 0x00040003, 0x00800005, 6));

    // Groups that share memory or wait for each other get as much as the adapter wants.
    struct Case {
        uint32_t bytes;
        bool barrier;
        uint32_t kin9Code, kin11Code;
    };
    // 2048 bytes are code 2 and 32768 bytes code 6. Kin9 raises the 2048 to code 4 here, and so it
    // does the 0 bytes of a group with nothing but a barrier.
    for (const Case& each : {Case{0, false, 0, 0}, {0, true, 4, 0}, {2048, false, 4, 2}, {32768, true, 6, 6}}) {
        program.sharedBytes = each.bytes;
        program.usesBarrier = each.barrier;
        // The mask drops the rounding mode, which sits above the size code in the same word.
        EXPECT_EQ(encode().descriptor[6] >> 16 & 0x1F, ByFamily(each.kin9Code, each.kin11Code)) << each.bytes;
    }
}

TEST(SUITE(ComputeScratch), TooMuchOfItTakesSlicesAway) {
    AdapterInfo info;
    info.Set(adapter_info::kExecutionUnits, 16);
    info.Set(adapter_info::kHardwareThreads, 128);
    info.Set(adapter_info::kSliceCount, 2);
    info.Set(adapter_info::kSubsliceCount, 3);
    info.Set(adapter_info::kUnitsPerSubslice, 8);
    info.Set(adapter_info::kSubslicePlaces, 8);
    const auto scratch = [&](uint32_t bytes) {
        const ComputeScratch result = ComputeScratchOf(info, bytes);
        return std::pair(result.size, result.sliceDisable);
    };
    EXPECT_EQ(scratch(0), std::pair(uint64_t{0}, 0u));
    if (kFamily == Family::Kin11) {
        EXPECT_EQ(scratch(1 << 20), std::pair(uint64_t{512} << 20, 0u));
        return;
    }
    // Two slices of four subslices have 512 threads.
    EXPECT_EQ(scratch(0x20000), std::pair(uint64_t{0x4000000}, 0u));
    // Three subslices of 64 threads take 48 MiB, where all 512 threads would take 128.
    EXPECT_EQ(scratch(0x40000), std::pair(uint64_t{0x40000} * 64 * 3, 1u));
    // Room for 64 threads is left, 32 MiB in all; 192 threads would take 96.
    EXPECT_EQ(scratch(0x80000), std::pair(uint64_t{0x80000} * 64, 3u));
}

}  // namespace
}  // namespace CORE
