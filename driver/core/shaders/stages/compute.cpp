/*
 * Works out the command words with which a compute program is dispatched, and the scratch memory
 * that its threads need. ComputeCommandsOf joins the thread state and the interface descriptor,
 * whose values come from the program, with shared memory raised where the adapter demands it. The
 * hardware family is fixed when this is built, while the adapter's fields are read at run time.
 * Nothing is kept between calls.
 */
#include "driver/core/shaders/stages/compute.h"

#include "driver/core/device/device.h"
#include "driver/core/hardware/commands/compute.h"
#include "driver/core/hardware/commands/geometry_stages.h"
#include "driver/core/hardware/records/interface_descriptor.h"
#include "kernel_driver/adapter_fields.h"
#include "kernel_driver/render_units.h"

#include <algorithm>

namespace CORE {
namespace {

constexpr uint32_t kThreadsPerUnit = 8;  // Kin11

// Some Kin9 adapters can't give a group less than this, unless it neither shares memory nor waits for its threads.
uint32_t SharedMemoryOf(const AdapterInfo& info, const CompiledComputeProgram& program) {
    if (kFamily != Family::Kin9 || !info.Has(adapter_info::kRaisesSharedMemory)) return program.sharedBytes;
    if (program.sharedBytes == 0 && !program.usesBarrier) return 0;
    // The 8K flag is asked first and wins if both are set; with neither, the size stays as it is.
    // With 8K, 1024 bytes become 8192 and 12288 stay, and a program with only a barrier gets 8192
    // too.
    const uint32_t least = info.Has(adapter_info::kSharedMemoryFrom8K)    ? 8u << 10
                           : info.Has(adapter_info::kSharedMemoryFrom16K) ? 16u << 10
                                                                          : 0;
    return std::max(program.sharedBytes, least);
}

uint32_t LastThread(const AdapterInfo& info, const CompiledComputeProgram& program) {
    const uint32_t units = info.Get(adapter_info::kExecutionUnits);
    // This is the index of the last thread and not their number: 64 units give 511. With 0 units
    // the subtraction would wrap round, so the program's own value serves.
    return kFamily == Family::Kin9 || units == 0 ? program.maximumThreads : units * kThreadsPerUnit - 1;
}

// Up to the last that is needed for so many enabled ones.
uint32_t SlicePlaces(const AdapterInfo& info, uint32_t count) {
    const auto slices = info.Get(adapter_info::kSlices);
    uint32_t enabled = 0;
    for (uint32_t place = 0; place < slices.size(); ++place) {
        // Enabled slices can have gaps between them: for a count of 2 with places 0 and 2 enabled,
        // the answer is 3.
        enabled += slices[place].enabled != 0;
        if (enabled == count) return place + 1;
    }
    return count;
}

}  // namespace

std::array<uint32_t, 8> DescriptorOf(const Device& device, const CompiledComputeProgram& program, GpuAddress kernel) {
    // A code past the end of the table counts as false and isn't looked up.
    const auto alternate = [](uint32_t code) { return code < kSingleProgramFlow.size() && kSingleProgramFlow[code]; };
    return InterfaceDescriptor{.kernel = kernel,
                               .alternateFloat = alternate(program.floatMode),
                               .singleProgramFlow = alternate(program.programFlow),
                               .noPreemption = program.noPreemption,
                               .constantReadLength = program.constantReadLength,
                               .constantReadOffset = program.constantReadOffset,
                               .crossThreadConstants = program.crossThreadLength,
                               .threadsPerGroup = program.threadsInGroup,
                               .barrier = program.usesBarrier,
                               .roundingMode = program.roundingMode,
                               .sharedMemory = SharedMemoryCode(SharedMemoryOf(device.info, program))}
        .Dwords();
}

ComputeCommands ComputeCommandsOf(const Device& device, const PlacedProgram& placed) {
    const auto& program = placed.As<CompiledComputeProgram>();
    const AdapterInfo& info = device.info;
    return {.threads = MediaVfeState{.scratchBytes = program.scratchPerThread,
                                     .lastThread = LastThread(info, program),
                                     .urbEntries = program.urbEntries,
                                     .urbEntrySize = program.urbEntrySize,
                                     .resetGatewayTimer = program.resetsGatewayTimer,
                                     .sliceDisable = ComputeScratchOf(info, program.scratchPerThread).sliceDisable}
                           .Dwords(),
            .descriptor = DescriptorOf(device, program, AddressOf(*placed.memory, placed.offsets[0]))};
}

ComputeScratch ComputeScratchOf(const AdapterInfo& info, uint32_t bytesPerThread) {
    constexpr uint64_t kMostOnAllSlices = 64 << 20, kMostOnTwoSlices = 128 << 20;
    // A field that reads 0 counts as 1, or the size could be 0 and the division below could be by
    // 0.
    const auto atLeastOne = [&info](AdapterField<uint32_t> field) { return std::max(info.Get(field), 1u); };
    if (bytesPerThread == 0) return {};
    const uint64_t unitsOfSubslice = atLeastOne(adapter_info::kUnitsPerSubslice);
    if constexpr (kFamily == Family::Kin11) {
        constexpr uint64_t kThreads = 8;
        return {atLeastOne(adapter_info::kSubslicePlaces) * unitsOfSubslice * bytesPerThread * kThreads};
    }
    const uint64_t threads =
        std::max(atLeastOne(adapter_info::kHardwareThreads) / atLeastOne(adapter_info::kExecutionUnits), 1u);
    const uint64_t ofSubslice = unitsOfSubslice * threads * bytesPerThread;
    constexpr uint64_t kSubslicesPerSlice = 4;
    // Places that are switched off count too, and a place is taken as four subslices whatever it
    // has. With 8 units, 7 threads and 256 KiB a subslice needs 14 MiB, and two places need 112
    // MiB.
    const uint64_t all = SlicePlaces(info, atLeastOne(adapter_info::kSliceCount)) * kSubslicesPerSlice * ofSubslice;
    // The larger limit has to be tested first, since what exceeds it exceeds the other too. Those
    // 112 MiB meet the second test and shrink to 84 MiB on an adapter with 6 subslices; three
    // places, 168 MiB, end at the 14 MiB of one subslice.
    if (all > kMostOnTwoSlices) return {ofSubslice, 3};
    if (all > kMostOnAllSlices) return {atLeastOne(adapter_info::kSubsliceCount) * ofSubslice, 1};
    return {all};
}

}  // namespace CORE
