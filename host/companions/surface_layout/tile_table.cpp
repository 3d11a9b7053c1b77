/*
 * Remembers where each tile of a reserved address range leads and asks the address services to
 * change it. Update gathers the changes by tile, lets OperationsFor join them into as few runs as
 * it can, submits these in one request, and records the new targets only once that succeeds.
 * TargetsOf reads the record back, so that mappings can be copied. The range is released when the
 * table dies.
 */
#include "host/companions/surface_layout/tile_table.h"

namespace host {

// Each tile starts without an allocation, that is, unmapped.
TileTable::TileTable(const AddressServices& services, uint64_t address, uint64_t size)
    : services_(services), address_(address), targets_(size / kTileBytes) {}

TileTable::~TileTable() {
    AddressRequest request{
        .action = AddressAction::Release, .address = address_, .size = targets_.size() * uint64_t{kTileBytes}};
    services_.request(services_.device, &request);
}

// Tile numbers are not checked here; they must lie inside the range, as those from TilesIn are
// meant to.
std::vector<TileTarget> TileTable::TargetsOf(std::span<const uint32_t> tiles) const {
    std::vector<TileTarget> targets;
    targets.reserve(tiles.size());
    for (const uint32_t tile : tiles) targets.push_back(targets_[tile]);
    return targets;
}

HRESULT TileTable::Update(std::span<const uint32_t> tiles, std::span<const TileTarget> targets, bool forgetsOthers) {
    // The ordered map lets a later target replace an earlier one, and gives OperationsFor the
    // tiles in ascending order, which it needs to see neighbours.
    std::map<uint32_t, TileTarget> updates;
    // Comes first so that the named tiles override it. A skipped tile does not, and so loses its
    // memory here.
    for (uint32_t tile = 0; forgetsOthers && tile < targets_.size(); ++tile) updates[tile] = {};
    for (size_t i = 0; i < tiles.size(); ++i)
        if (!targets[i].isSkipped) updates[tiles[i]] = targets[i];
    // Only skipped tiles, or none, were named.
    if (updates.empty()) return S_OK;

    const std::vector<Operation> operations = OperationsFor(updates);
    AddressRequest request{.action = AddressAction::Update,
                           .operationCount = static_cast<uint32_t>(operations.size()),
                           .operations = operations.data()};
    const HRESULT hr = services_.request(services_.device, &request);
    if (Failed(hr)) return hr;
    for (const auto& [tile, target] : updates) targets_[tile] = target;
    return S_OK;
}

// Neighbours that lead to neighbours take one operation.
std::vector<TileTable::Operation> TileTable::OperationsFor(const std::map<uint32_t, TileTarget>& updates) const {
    std::vector<Operation> operations;
    for (const auto& [tile, target] : updates) {
        const uint64_t address = address_ + tile * uint64_t{kTileBytes}, offset = target.tile * uint64_t{kTileBytes};
        const auto type =
            target.hAllocation ? D3DDDI_UPDATEGPUVIRTUALADDRESS_MAP : D3DDDI_UPDATEGPUVIRTUALADDRESS_UNMAP;
        // Fetched anew for each tile, since push_back may move the operations.
        Operation* const last = operations.empty() ? nullptr : &operations.back();
        const bool isNext = last && last->OperationType == type && last->BaseAddress + last->SizeInBytes == address;
        // Unmapped neighbours need only adjoining addresses; mapped ones must also adjoin in the
        // same allocation. Tiles 5, 6 and 7 that lead to tiles 2, 3 and 9 of one allocation take
        // two operations. Tiles that reuse one target never join.
        const bool continues =
            isNext &&
            (!target.hAllocation || (last->Map.hAllocation == target.hAllocation &&
                                     last->Map.AllocationOffsetInBytes + last->Map.AllocationSizeInBytes == offset));
        if (!continues) {
            operations.push_back({.OperationType = type, .BaseAddress = address});
            if (target.hAllocation) operations.back().Map = {target.hAllocation, offset, 0, 0, 0};
        }
        // New operations begin with size zero, so this step serves both a new run and a longer
        // one.
        operations.back().SizeInBytes += kTileBytes;
        if (target.hAllocation) operations.back().Map.AllocationSizeInBytes += kTileBytes;
    }
    return operations;
}

}  // namespace host
