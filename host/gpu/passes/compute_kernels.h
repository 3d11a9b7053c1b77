// The compute kernels that the GPU stands in for.
#pragma once

#include "host/gpu/pipeline/dispatch.h"
#include "kernel_driver/builtin_kernels.h"

namespace host {

struct ComputeKernel {
    KernelNumber number;
    void (*run)(GpuContext&, ThreadGroups, ConstantData);
};

// Null for an application's kernel.
const ComputeKernel* FindComputeKernel(const GpuContext& gpu, uint64_t address);

}  // namespace host
