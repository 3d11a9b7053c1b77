// Kernels that the GPU stands in for: it knows them by the number that their memory begins with.
#pragma once

#include "host/gpu/context.h"
#include "kernel_driver/builtin_kernels.h"

#include <algorithm>

namespace host {

// The row of the kernel at a GPU address. Null for an application's kernel, which the shader cores run.
template <class Row, size_t kCount>
const Row* FindKernel(const GpuContext& gpu, uint64_t address, const Row (&rows)[kCount]) {
    constexpr uint32_t kBuiltIn = 0x4B000000, kBuiltInMask = 0xFF000000;
    const auto number = gpu.Load<KernelNumber>(address);
    const Row* row = std::ranges::find(rows, number, &Row::number);
    if (row != rows + kCount) return row;
    if ((static_cast<uint32_t>(number) & kBuiltInMask) == kBuiltIn)
        throw Refusal{"built-in kernel " + Hex(static_cast<uint32_t>(number)) + " does not belong to this command"};
    return nullptr;
}

}  // namespace host
