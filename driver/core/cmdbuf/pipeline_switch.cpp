/*
 * Moves the batch between the 3D and the compute pipeline, and sets up what depends on that
 * choice: the pipeline mode, the division of the L3 cache and the pools. commands.pipeline holds
 * the current choice, which both public functions check first; their answer says whether they
 * switched. Select makes the switch itself and marks the compute state as lost, and mode and L3
 * division follow it.
 */
#include "driver/core/cmdbuf/pipeline_switch.h"

#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/start_state.h"
#include "driver/core/hardware/commands/compute.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/hardware/commands/pipe_control.h"
#include "kernel_driver/adapter_fields.h"
#include "kernel_driver/products.h"

namespace CORE {
namespace {

constexpr uint32_t kL3Configuration = 0;

void LoadRegister(Device& device, Register target, uint32_t value) {
    device.commands.stream.Write(MiLoadRegisterImm{target, value});
}

// Thread set-up that no kernel ever uses, so that the GPU lets go of the last one.
void ResetMediaState(Device& device) {
    // The order matters: the register is set only after a stall, and goes back to 0 only after a
    // second stall has let the empty set-up take effect.
    EmitBarrier(device, Barrier::CsStall);
    LoadRegister(device, Register::MediaReset, kMediaReset);
    device.commands.stream.Write(PipeControl{CsStall | MediaStateClear}, MediaVfeState{});
    EmitBarrier(device, Barrier::CsStall);
    LoadRegister(device, Register::MediaReset, 0);
    device.commands.stream.Write(MediaStateFlush{});
}

void Select(Device& device, Pipeline pipeline) {
    // What the old pipeline has written has to leave the caches, and stale data has to go, before
    // the other one reads.
    ForceBarrier(device, Barrier::FullCacheFlush);
    ForceBarrier(device, Barrier::ReadCacheInvalidate);
    device.commands.stream.Write(PipelineSelect{pipeline});
    device.commands.pipeline = pipeline;
    device.commands.computeStateLost = true;
}

void SetPipelineMode(Device& device, uint32_t value) {
    EmitBarrier(device, Barrier::CsStall);
    LoadRegister(device, Register::PipelineMode, value);
}

void DivideL3(Device& device, uint32_t partition) {
    const bool flushAround = kFamily == Family::Kin9 && device.info.Has(adapter_info::kDataFlushAroundL3);
    // Work in flight still uses the old division of the cache, so it has to finish first.
    EmitBarrier(device, Barrier::CsStall);
    if (flushAround) device.commands.stream.Write(PipeControl{DataCacheFlush});
    LoadRegister(device, Register::L3Partition, partition);
    if (flushAround) device.commands.stream.Write(PipeControl{DataCacheFlush});
    if (kFamily == Family::Kin11 || products::kDivideL3Twice.Has(device.traits.productFamily))
        LoadRegister(device, Register::L3Second, kL3Second);
}

void DivideL3ForCompute(Device& device) {
    CommandBuffer& commands = device.commands;
    const bool withBit9 = kFamily == Family::Kin9 && !device.info.Has(adapter_info::kL3ComputeBit9Off);
    // SwitchPipeline later compares this with computeSharedMemory, so it has to record what the
    // partition below is made for.
    commands.l3HasSharedMemory = commands.computeSharedMemory;
    DivideL3(device, L3PartitionForGpgpu(commands.l3HasSharedMemory) | (withBit9 ? kL3GpgpuBit9 : 0));
    SetPipelineMode(device, kPipelineModeGpgpu);
}

}  // namespace

bool ReturnTo3DPipeline(Device& device) {
    if (device.commands.pipeline == Pipeline::ThreeD) return false;
    if constexpr (kFamily == Family::Kin9)
        ResetMediaState(device);
    else
        device.commands.stream.Write(PipeControl{CsStall | MediaStateClear});
    Select(device, Pipeline::ThreeD);
    SetPipelineMode(device, kPipelineMode3D);
    DivideL3(device, L3PartitionFor3D(kL3Configuration));
    SwitchPoolsOn(device);
    return true;
}

bool SwitchPipeline(Device& device) {
    CommandBuffer& commands = device.commands;
    if (commands.pipeline == Pipeline::Gpgpu) {
        // Only Kin9 gives shared memory a part of the L3 cache.
        if (kFamily == Family::Kin9 && commands.l3HasSharedMemory != commands.computeSharedMemory) {
            // The pipeline stays, so the answer is false. Select doesn't run here, which is why
            // the loss of compute state is marked separately.
            DivideL3ForCompute(device);
            commands.computeStateLost = true;
        }
        return false;
    }

    // The pools go off while the 3D pipeline is still selected; ReturnTo3DPipeline switches them
    // on again only once it is back.
    SwitchPoolsOff(device);
    if constexpr (kFamily == Family::Kin11) {
        EmitBarrier(device, Barrier::CsStall);
        LoadRegister(device, Register::BeforeGpgpu, 0);
    }
    Select(device, Pipeline::Gpgpu);
    if (device.info.Has(adapter_info::kDummyMediaState)) ResetMediaState(device);
    DivideL3ForCompute(device);
    // Only the bits for the use are replaced; the rest of the field stays.
    commands.submitData.pipeline = (commands.submitData.pipeline & ~kPipelineUseMask) | kPipelineGpgpu;
    if (device.traits.computePreemption != 0) commands.submitData.content |= kContentContextSave;
    return true;
}

}  // namespace CORE
