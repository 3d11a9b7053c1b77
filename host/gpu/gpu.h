// The GPU: reads submitted batches command by command, refuses what it does not know, and runs the rest.
// It takes nothing from the driver but the bytes that the driver submitted.
#pragma once

#include "kernel_driver/adapter_info.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

namespace host {

struct GpuContext;

// The memory that the GPU may touch now.
class GpuMemory {
public:
    // The bytes from a GPU address to the end of the resident allocation that holds it; empty when none does.
    // They stay where they are while a batch runs.
    virtual std::span<std::byte> From(uint64_t address) = 0;

protected:
    ~GpuMemory() = default;
};

// Why a batch was refused, and where.
struct BatchFault {
    uint64_t address = 0;  // of the dword
    uint32_t offset = 0;   // bytes from the start of its batch
    uint32_t dword = 0;
    std::string what;
    std::string commands;  // the last ones up to there, a line each

    std::string Text() const;  // one line, without the commands
};

struct BatchStatistics {
    uint32_t batches = 0;  // second-level ones included
    uint32_t commands = 0;
    uint64_t bytes = 0;
};

// One GPU context: registers, selected pipeline and pipeline state outlive a batch.
class Gpu {
public:
    Gpu(Family family, GpuMemory& memory);
    ~Gpu();

    // Runs the batch from its first dword to its end. Nothing after a fault has run.
    std::optional<BatchFault> Run(uint64_t address, uint32_t length);

    // The batch as text: a line a command, with its fields. Second-level batches are indented. It runs nothing.
    std::string Print(uint64_t address, uint32_t length) const;

    // By offset; a register of 64 bits as a whole.
    uint64_t Register(uint32_t offset) const;
    void SetRegister(uint32_t offset, uint64_t value);

    const BatchStatistics& Statistics() const;

private:
    std::unique_ptr<GpuContext> context_;
};

}  // namespace host
