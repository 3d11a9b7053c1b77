/*
 * Gets memory for what threads spill and patches its address into a program's commands.
 * PrepareScratch works out the size from the program's need, and PlaceScratch has the allocation
 * grown when it is too small and never shrinks it.
 */
#include "driver/core/shaders/stages/scratch.h"

#include "driver/core/cmdbuf/submission_log.h"
#include "driver/core/device/device.h"

#include <bit>

namespace CORE {
namespace {

constexpr uint64_t kLeastPerThread = 1024;

HRESULT Grow(Device& device, GpuAllocation& memory, uint64_t size) {
    // Looked at before the resize, after which the two cases can't be told apart.
    const bool isNew = !memory;
    if (Succeeded(ResizeInternalAllocation(device, AllocationKind::Scratch, size, memory))) {
        if (!isNew) WriteSwTagEvent(device, DriverEvent::OldScratchReleased);
        TagAllocation(device, memory, isNew ? AllocationTag::NewScratch : AllocationTag::GrownScratch);
        return S_OK;
    }
    WriteSwTagEvent(device, DriverEvent::ScratchFailed);
    ReportError(device, E_OUTOFMEMORY, ErrorSite::Memory);
    return E_OUTOFMEMORY;
}

}  // namespace

HRESULT PlaceScratch(Device& device, GpuAllocation& scratch, uint64_t size, uint32_t* address) {
    if (size == 0) return S_OK;
    if (scratch.surfaceSize < size) {
        if (const HRESULT hr = Grow(device, scratch, size); Failed(hr)) return hr;
    }
    constexpr uint32_t kSizeCode = 0x3FF;  // shares the first dword
    // The low ten bits stay as the command has them, so the address must have zeros there.
    address[0] = LowHalf(AddressOf(scratch)) | (address[0] & kSizeCode);
    address[1] = HighHalf(AddressOf(scratch));
    return S_OK;
}

HRESULT PrepareScratch(Device& device, GpuAllocation& scratch, PlacedProgram& program, uint64_t threads,
                       uint32_t addressAt) {
    const uint32_t wanted = program.compiled->scratchPerThread;
    // The command knows powers of two alone.
    const uint64_t size = wanted ? std::bit_ceil(std::max<uint64_t>(wanted, kLeastPerThread)) * threads : 0;
    return PlaceScratch(device, scratch, size, &program.commands.dwords[addressAt]);
}

}  // namespace CORE
