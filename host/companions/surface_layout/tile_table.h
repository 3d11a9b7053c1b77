// Where the tiles of one tiled resource lead.
#pragma once

#include "companions/surface_layout.h"
#include "ddi/kernel_callbacks.h"

#include <map>
#include <span>
#include <vector>

namespace host {

// Memory of one tile; without an allocation there is none.
struct TileTarget {
    D3DKMT_HANDLE hAllocation = 0;
    uint32_t tile = 0;  // of the allocation
    bool isSkipped = false;
};

// The addresses belong to it, and go back with it.
class TileTable {
public:
    TileTable(const AddressServices& services, uint64_t address, uint64_t size);
    ~TileTable();
    TileTable(const TileTable&) = delete;
    TileTable& operator=(const TileTable&) = delete;

    std::vector<TileTarget> TargetsOf(std::span<const uint32_t> tiles) const;

    // Where several targets are for one tile, the last one holds. Nothing is remembered of an update that fails.
    HRESULT Update(std::span<const uint32_t> tiles, std::span<const TileTarget> targets, bool forgetsOthers);

private:
    using Operation = D3DDDI_UPDATEGPUVIRTUALADDRESS_OPERATION;
    std::vector<Operation> OperationsFor(const std::map<uint32_t, TileTarget>& updates) const;

    const AddressServices services_;
    const uint64_t address_;
    std::vector<TileTarget> targets_;  // by tile, counted from the first address
};

}  // namespace host
