// The surfaces that a stage's shader reaches, by their place in its binding table. The GPU reads a table from memory,
// or keeps it itself and has entries edited; whoever sets an entry need not know.
//
//     SetTableEntry(device, Stage::Pixel, kFirstResourceIndex + slot, AllocSurfaceState(device, state));
#pragma once

#include "driver/core/hardware/commands/bindings.h"

#include <span>

namespace CORE {

struct CommandStream;
struct Device;
struct SpaceNeed;

// Some of the 16 blocks of 16 entries, one bit each.
using TableBlocks = uint32_t;

class BindingTable {
public:
    static constexpr uint32_t kEntries = 256;

    // The offset of a surface state in the surface-state heap; 0 for none.
    void Set(uint32_t index, uint32_t surfaceState) {
        entries_[index] = surfaceState;
        changed_[index / 16] |= 1u << index % 16;
        known_ &= ~(1u << index / 16);
    }
    // The same for entries that begin a block.
    template <uint32_t First>
    void SetInBlock(uint32_t index, uint32_t surfaceState) {
        static_assert(First % 16 == 0);
        entries_[First + index] = surfaceState;
        changed_[First / 16] |= 1u << index;
        known_ &= ~(1u << First / 16);
    }
    uint32_t operator[](uint32_t index) const { return entries_[index]; }

    // Blocks that the stage's program can't reach need not be where the GPU reads them.
    void SetReach(TableBlocks blocks);
    bool IsBehind() const { return reached_ & ~known_; }

    // The surface states are gone.
    void Clear();

    // An internal pass has used the first entries of the table that the GPU keeps.
    void NoteOverwritten(uint32_t entries);

    // Points the stage to the table. The need is always the same.
    SpaceNeed Need(const Device& device, Stage stage) const;
    void Emit(Device& device, Stage stage);

    // Puts the table beside the surface states, for the compute stage, whose commands want its offset.
    uint32_t WriteForCompute(Device& device);

private:
    uint32_t WriteReached(Device& device, Stage stage);
    void WriteEdits(CommandStream& stream, Stage stage);

    std::array<uint32_t, kEntries> entries_{};
    std::array<uint16_t, kEntries / 16> changed_{};  // since the last edits: entries of each block, one bit each
    TableBlocks cleared_ = 0;                        // before the edits
    TableBlocks reached_ = kAllBlocks;               // by the stage's program
    uint32_t reachBegin_ = 0, reachBytes_ = sizeof entries_;  // of the table, from the first block on that it reaches
    TableBlocks known_ = 0;                                   // to the GPU
};

// Leads an entry to a surface state, or with 0 to none. The next draw that can reach it brings the GPU the table.
void SetTableEntry(Device& device, Stage stage, uint32_t index, uint32_t surfaceState);

// The second half of that, for whoever has set several entries of a stage's table.
void NoteTable(Device& device, Stage stage);

// For whoever binds a program that reaches no entries but those of these blocks. Until then it is all of them.
void SetTableReach(Device& device, Stage stage, TableBlocks blocks);

// To point a stage to its table.
SpaceNeed BindingTableNeed(const Device& device, Stage stage);

// For internal passes, which have small tables of their own: in memory, or edited into the one that the GPU keeps.
inline constexpr uint32_t kPassTableBytes = 768;                      // in whichever heap it lies
inline constexpr uint32_t kTablePointerBytes = 4 * sizeof(uint32_t);  // of commands
void EmitTableInMemory(Device& device, Stage stage, std::span<const uint32_t> entries);
void EmitEditedTable(Device& device, Stage stage);

}  // namespace CORE
