// Compute work: built-in kernels, and those of applications, group after group.
#include "host/gpu/pipeline/dispatch.h"

#include "host/gpu/commands/execute.h"
#include "host/gpu/commands/state_codes.h"
#include "host/gpu/cores/core.h"
#include "host/gpu/cores/stage_resources.h"
#include "host/gpu/passes/compute_kernels.h"
#include "host/gpu/pipeline/stage_memory.h"
#include "host/gpu/surfaces/binding_table.h"

#include <algorithm>
#include <memory>

namespace host {
namespace {

using Descriptor = std::array<uint32_t, 8>;

// An indirect dispatch takes its counts from registers, so they must be loaded before the walker
// command. Any count may be 0, which Dispatch checks.
ThreadGroups GroupsOf(const GpuContext& gpu, CommandDwords command) {
    const Registers& registers = gpu.registers;
    const bool isIndirect = Bits(command[0], 10, 10);
    if (!isIndirect) return {command[7], command[10], command[12]};
    return {registers.Get(reg::kGroupsX), registers.Get(reg::kGroupsY), registers.Get(reg::kGroupsZ)};
}

Descriptor DescriptorOf(const GpuContext& gpu, CommandDwords command) {
    const CommandDwords load = gpu.Remembered(code::kDescriptorLoad);
    const uint32_t place = Bits(command[1], 5, 0) * sizeof(Descriptor);
    // The index counts descriptors of 32 bytes. Index 3 begins at byte 96 and is refused if only
    // 96 bytes were loaded.
    if (place >= Bits(load[2], 16, 0)) throw Refusal{"no interface descriptor was loaded there", 1};
    return gpu.Load<Descriptor>(gpu.dynamicState + load[3] + place, 1);
}

// Lanes in a whole group, and in one full thread.
struct GroupLanes {
    uint32_t all, ofThread;
};

// The last thread of a group may have fewer lanes.
GroupLanes LanesOf(CommandDwords command) {
    const uint32_t width = 8u << Bits(command[4], 31, 30), threads = Bits(command[4], 13, 8) + 1;
    // Bits above the thread's width are ignored. Width 32 is a case of its own because shifting a
    // 32-bit 1 by 32 is undefined.
    const uint32_t last = command[14] & (width == 32 ? ~0u : (1u << width) - 1);
    // The second test is 0 only for an unbroken run of ones from bit 0: 0b0111 & 0b1000 is 0, but
    // 0b0101 & 0b0110 is 0b0100 and gets refused.
    if (!last || last & (last + 1)) throw Refusal{"the last thread's lanes are none, or have gaps", 14};
    // Three threads of 16 lanes with 0xFF for the last make 2 * 16 + 8 = 40 lanes.
    return {(threads - 1) * width + std::popcount(last), width};
}

// An application's kernel on one group after another. The lanes of a group are spread over cores, which all reach a
// barrier before one goes on.
class GroupRunner {
public:
    // Cores are made once and serve group after group. A lane's number within the group never
    // changes, so it is set here; the group's id is set in Run.
    GroupRunner(const Kernel& kernel, StageResources& resources, const GroupLanes& lanes, uint32_t sharedBytes)
        : lanes_(lanes.all), shared_(sharedBytes) {
        for (uint32_t first = 0; first < lanes_; first += kLanes) {
            ShaderCore& core = *cores_.emplace_back(std::make_unique<ShaderCore>(kernel, resources, work_));
            core.shared = shared_;
            core.threadLanes = lanes.ofThread;
            for (uint32_t lane = 0; lane < kLanes; ++lane)
                core.System(isa::SystemValue::LaneInGroup)[0][lane] = first + lane;
        }
    }

    void Run(const ThreadGroups& group) {
        // Shared memory starts from zero, so that a group sees nothing of the one before.
        std::ranges::fill(shared_, std::byte{});
        const std::array<uint32_t, 4> id = {group.x, group.y, group.z, 0};
        for (uint32_t i = 0; i < cores_.size(); ++i) {
            // What is left for this core and those after it. For all but the last core this is
            // more than kLanes, and FirstLanes has to cap it.
            const LaneMask lanes = FirstLanes(lanes_ - i * kLanes);
            for (uint32_t c = 0; c < 3; ++c) cores_[i]->System(isa::SystemValue::ThreadGroupId)[c].Fill(id[c]);
            cores_[i]->Start(lanes, lanes);
        }
        for (bool isDone = false; !isDone;) {
            isDone = true;
            // Each round takes the cores on to their next barrier or their end. With &= Run is
            // called even after another core reported that it is not done; && would skip it, and
            // the cores would no longer meet at the barrier.
            for (const auto& core : cores_) isDone &= core->Run();
        }
    }

private:
    StageWork work_;
    const uint32_t lanes_;
    std::vector<std::byte> shared_;
    std::vector<std::unique_ptr<ShaderCore>> cores_;
};

// Named in the same steps as those of the other stages.
uint32_t BindingTableOf(const GpuContext& gpu, const Descriptor& descriptor) {
    constexpr uint32_t kPointer = 0xFFE0, kEntries = 0x1F;
    if (descriptor[4] & ~(kPointer | kEntries)) throw Refusal{"the descriptor's binding table is out of reach", 1};
    // The pointer's lowest bit stands for 32 bytes, on Kin11 for 256: there 0x20 means 0x100.
    return (descriptor[4] & kPointer) * (gpu.family == Family::Kin11 ? 8 : 1);
}

void RunApplicationKernel(GpuContext& gpu, uint64_t address, const Descriptor& descriptor, const ThreadGroups& groups,
                          const ConstantData& constants, const GroupLanes& lanes) {
    const Kernel kernel = LoadKernel(gpu, address, isa::Stage::Compute);
    StageResources resources(
        gpu, {BindingTableOf(gpu, descriptor), descriptor[3] & ~0x1Fu, constants.address, constants.size});
    resources.CheckPushConstants(kernel.header);
    CheckScratch(gpu, kernel, gpu.Remembered(code::kMediaState), 1);
    // Code 0 means no shared memory; from 1 on the size doubles from 1024 bytes, so 3 gives 4096.
    // A kernel that needs more than this is refused before any group runs.
    const uint32_t sharedCode = Bits(descriptor[6], 20, 16);
    const uint32_t sharedBytes = sharedCode ? 1024u << (sharedCode - 1) : 0;
    if (kernel.header.sharedBytes > sharedBytes)
        throw Refusal{"the kernel shares " + std::to_string(kernel.header.sharedBytes) +
                      " bytes, its descriptor gives " + std::to_string(sharedBytes)};

    GroupRunner runner(kernel, resources, lanes, sharedBytes);
    for (uint32_t z = 0; z < groups.z; ++z)
        for (uint32_t y = 0; y < groups.y; ++y)
            for (uint32_t x = 0; x < groups.x; ++x) runner.Run({x, y, z});
    // Widened before the first product, so that large dispatches don't overflow 32 bits.
    gpu.registers.Count(reg::kComputeInvocations, uint64_t{groups.x} * groups.y * groups.z * lanes.all);
}

// Its threads find their own where those of drawing were.
void LoseConstantsOfDraws(GpuContext& gpu) {
    for (const isa::Stage stage :
         {isa::Stage::Pixel, isa::Stage::Vertex, isa::Stage::Geometry, isa::Stage::Hull, isa::Stage::Domain})
        gpu.Forget(CommandsOf(stage).constants);
}

}  // namespace

void Dispatch(GpuContext& gpu, CommandDwords command) {
    // Comes before the early returns, so constants of draws are lost even if the predicate or an
    // empty count ends the dispatch.
    LoseConstantsOfDraws(gpu);
    if (Bits(command[0], 8, 8) && !gpu.Predicate()) return;
    const ThreadGroups groups = GroupsOf(gpu, command);
    // An empty dispatch ends before its descriptor is looked at, so it can't be refused for a
    // missing one.
    if (!groups.x || !groups.y || !groups.z) return;
    gpu.renderCache.BeginWork();

    const Descriptor descriptor = DescriptorOf(gpu, command);
    // The low six bits are not part of the address, as kernels begin at multiples of 64 bytes.
    const uint64_t address = gpu.instructions + (descriptor[0] & ~0x3Fu);
    const ConstantData constants = {gpu.dynamicState + command[3], Bits(command[2], 16, 0)};
    if (const ComputeKernel* kernel = FindComputeKernel(gpu, address)) return kernel->run(gpu, groups, constants);
    // The lanes are worked out only here, so the checks in LanesOf don't apply to built-in
    // kernels.
    RunApplicationKernel(gpu, address, descriptor, groups, constants, LanesOf(command));
}

}  // namespace host
