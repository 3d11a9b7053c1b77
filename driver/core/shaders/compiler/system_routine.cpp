/*
 * Fetches the routine from the compiler library once per device, copies it into GPU memory and has
 * the GPU told of its address. PrepareSystemRoutine makes the single attempt and leaves its
 * outcome in the compiler's SystemRoutineMemory. PointToSystemRoutine reads only that, and writes
 * nothing while the code allocation is empty.
 */
#include "driver/core/shaders/compiler/system_routine.h"

#include "driver/core/cmdbuf/space.h"
#include "driver/core/cmdbuf/start_state.h"
#include "driver/core/device/device.h"
#include "driver/core/hardware/commands/pipeline.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/shaders/compiler/library_calls.h"
#include "driver/core/shaders/compiler/shader_compiler.h"
#include "kernel_driver/adapter_fields.h"
#include "kernel_driver/render_units.h"

#include <algorithm>

namespace CORE {
namespace {

constexpr uint32_t kStopsAnywhere = 3;
constexpr uint32_t kKind = 2;  // of the library's routines

// In bytes. Outside Kin9 the adapter names the megabytes, and 0 stands for the usual 8, which
// gives 8388608.
uint64_t SaveAreaSize(const AdapterInfo& info) {
    constexpr uint64_t kMegabyte = 1 << 20, kUsual = 8;
    if (kFamily == Family::Kin9) return kUsual * kMegabyte;
    const uint64_t megabytes = info.Get(adapter_info::kSavedThreadsMegabytes);
    return (megabytes ? megabytes : kUsual) * kMegabyte;
}

// Each step runs only if the one before succeeded. A failure leaves the earlier allocations in
// place, and the caller has to drop them.
HRESULT Place(Device& device, const SystemRoutine& routine, SystemRoutineMemory& memory) {
    HRESULT hr =
        CreateInternalAllocation(device, AllocationKind::ShaderKernel, routine.size, memory.code, routine.code);
    if (Succeeded(hr) && routine.saveAreaSize)
        hr = CreateInternalAllocation(device, AllocationKind::SaveArea, SaveAreaSize(device.info),
                                      device.commands.contextSaveArea);
    if (Succeeded(hr)) hr = CreateInternalAllocation(device, AllocationKind::DataBlob, routine.dataSize, memory.data);
    return hr;
}

}  // namespace

void PrepareSystemRoutine(Device& device) {
    ShaderCompiler& compiler = *device.compiler;
    SystemRoutineMemory& memory = compiler.systemRoutine;
    if (memory.isPrepared || device.traits.computePreemption != kStopsAnywhere) return;
    // Set before the library is asked, so that a failure isn't tried again at every use of a
    // compute shader.
    memory.isPrepared = true;
    const SystemRoutine* routine = nullptr;
    if (Failed(CallLibrary(compiler.functions.createSystemRoutine, compiler.context, kKind, &routine))) return;
    if (Failed(Place(device, *routine, memory))) {
        // Drops a half-placed routine but keeps the mark, so that nothing points the GPU to code
        // without its save area or data.
        memory = {.isPrepared = true};
        device.commands.contextSaveArea = {};
    }
    // Only after Place, which still reads the code and data through this pointer.
    compiler.functions.releaseSystemRoutine(&routine);
    // The batch began without it.
    if (memory.code && Succeeded(EnsureSpace(device, {.commands = kThreadSavingBytes}))) EmitThreadSaving(device);
}

// The first batch of a device comes before its compiler.
void PointToSystemRoutine(Device& device) {
    if (!device.compiler || !device.compiler->systemRoutine.code) return;
    GpuAllocation& code = device.compiler->systemRoutine.code;
    ReferenceAllocation(device, code, false);
    device.commands.stream.Write(StateSip{AddressOf(code)});
}

}  // namespace CORE
