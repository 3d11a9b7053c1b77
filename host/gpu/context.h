// What one GPU context remembers from command to command, and how commands reach memory.
#pragma once

#include "host/gpu/commands/commands.h"
#include "host/gpu/commands/print.h"
#include "host/gpu/commands/registers.h"
#include "host/gpu/gpu.h"
#include "host/gpu/surfaces/render_cache.h"

#include <array>
#include <cstring>
#include <string>
#include <vector>

namespace host {

// Thrown by whatever reads or executes a command; the batch ends there.
struct Refusal {
    std::string what;
    uint32_t dword = 0;  // of the command
};

constexpr uint32_t Bits(uint32_t dword, int high, int low) {
    return dword << (31 - high) >> (31 - high + low);
}

// The 48 bits of an address whose lowest bits hold something else.
constexpr uint64_t AddressIn(CommandDwords dwords, uint32_t at, int lowest = 0) {
    return (dwords[at] & ~0u << lowest) | uint64_t{dwords[at + 1] & 0xFFFF} << 32;
}

struct VertexBuffer {
    uint64_t address = 0;
    uint32_t size = 0;
    uint32_t stride = 0;
};

struct VertexElement {
    uint32_t source = 0;    // first dword of its description
    uint32_t controls = 0;  // second dword
};

// Binding tables that the GPU keeps itself, changed entry by entry.
struct TableEdits {
    static constexpr uint32_t kEntries = 256;
    using Table = std::array<uint16_t, kEntries>;  // offsets of surface states / 64

    bool on = false;
    std::array<Table, 5> tables{};  // in the order of the edit commands' codes
    std::array<bool, 5> inUse{};    // in the order of the pointers' codes: set while edits were on
};

// Where stream output goes. Without an address there is none.
struct OutputBuffer {
    uint64_t address = 0;
    uint64_t size = 0;
    uint32_t offset = 0;  // of what is written next
    uint64_t record = 0;  // that holds the offset as well
};

// Constants that a stage's next draw gathers into the pool.
struct ConstantGathering {
    std::vector<uint16_t> entries;  // vectors of constant buffers
    uint32_t buffers = 0;           // slots that are read; of others come zeros
    uint32_t poolOffset = 0;
    bool isDue = false;
};

struct Instancing {
    bool perInstance = false;
    uint32_t step = 0;
};

struct GpuContext {
    GpuContext(Family, GpuMemory&);

    const Family family;
    const Core core;
    GpuMemory& memory;
    uint64_t clock = 0;  // counts what its work takes, and not the time of the machine that plays it
    BatchStatistics statistics;

    Registers registers;
    uint64_t previousSource0 = 0, previousSource1 = 0;  // of the last evaluated predicate
    bool obeysPredicate = false;                        // between two MI_SET_PREDICATE
    bool onCompute = false;                             // the selected pipeline
    uint64_t depthCount = 0;                            // pixels that passed the depth test
    RenderCache renderCache;
    std::vector<uint64_t> valuesOnTheirWay;  // addresses: the pipeline writes there behind its work

    uint64_t generalState = 0, surfaceState = 0, dynamicState = 0, instructions = 0;

    uint64_t bindingTablePool = 0;
    bool poolEnabled = false;  // else binding tables lie beside the surface states
    TableEdits tableEdits;

    static constexpr uint32_t kVertexBuffers = 33, kVertexElements = 34;
    std::array<VertexBuffer, kVertexBuffers> vertexBuffers{};
    std::array<VertexElement, kVertexElements> vertexElements{};
    std::array<Instancing, kVertexElements> instancing{};
    uint32_t vertexElementCount = 0;
    bool countsInput = false;

    std::array<OutputBuffer, 4> outputBuffers{};
    std::vector<uint32_t> outputDeclarations;  // the whole command

    uint64_t gatherPool = 0;                        // 0: switched off
    std::array<ConstantGathering, 5> gatherings{};  // in the order of their commands' codes

    // State commands stay as they were written, until the next one of their kind.
    void Remember(CommandDwords command);
    void Forget(uint16_t code) { remembered_[Slot(code)] = {}; }
    // Refuses the command that needs it when there is none.
    CommandDwords Remembered(uint16_t code) const;
    // Without one, all its fields are 0.
    CommandDwords RememberedOrZero(uint16_t code) const { return remembered_[Slot(code)]; }

    bool Predicate() const { return registers.Get(reg::kPredicateResult) & 1; }

    // Memory at a GPU address. Outside every resident allocation, the command is refused at its dword.
    std::span<std::byte> At(uint64_t address, uint64_t size, uint32_t dword = 0) const;

    template <class Value>
    Value Load(uint64_t address, uint32_t dword = 0) const {
        Value value;
        std::memcpy(&value, At(address, sizeof value, dword).data(), sizeof value);
        return value;
    }
    template <class Value>
    void Store(uint64_t address, const Value& value, uint32_t dword = 0) const {
        std::memcpy(At(address, sizeof value, dword).data(), &value, sizeof value);
    }

private:
    // Codes of state commands differ in their low 9 bits.
    static constexpr uint32_t Slot(uint16_t code) { return code & 0x1FF; }
    std::array<std::array<uint32_t, kLongestCommand>, 0x200> remembered_{};
};

}  // namespace host
