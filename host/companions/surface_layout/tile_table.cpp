#include "host/companions/surface_layout/tile_table.h"

#include "ddi/kernel_callbacks.h"

namespace host {

TileTable::TileTable(const AddressServices& services, uint64_t address, uint64_t size)
    : services_(services), address_(address), targets_(size / kTileBytes) {}

TileTable::~TileTable() {
    AddressRequest request{
        .action = AddressAction::Release, .address = address_, .size = targets_.size() * uint64_t{kTileBytes}};
    services_.request(services_.device, &request);
}

std::vector<TileTarget> TileTable::TargetsOf(std::span<const uint32_t> tiles) const {
    std::vector<TileTarget> targets;
    targets.reserve(tiles.size());
    for (const uint32_t tile : tiles) targets.push_back(targets_[tile]);
    return targets;
}

HRESULT TileTable::Update(std::span<const uint32_t> tiles, std::span<const TileTarget> targets, bool forgetsOthers) {
    std::vector<TileTarget> updated = forgetsOthers ? std::vector<TileTarget>(targets_.size()) : targets_;
    std::vector<bool> isUpdated(targets_.size(), forgetsOthers);
    for (size_t i = 0; i < tiles.size(); ++i) {
        if (targets[i].isSkipped) continue;
        updated[tiles[i]] = targets[i];
        isUpdated[tiles[i]] = true;
    }

    // Neighbours that lead to neighbours take one operation.
    std::vector<D3DDDI_UPDATEGPUVIRTUALADDRESS_OPERATION> operations;
    const TileTarget* last = nullptr;
    for (size_t tile = 0; tile < updated.size(); ++tile) {
        const TileTarget& target = updated[tile];
        if (!isUpdated[tile]) {
            last = nullptr;
            continue;
        }
        const bool continues = last && last->hAllocation == target.hAllocation &&
                               (target.hAllocation == 0 || last->tile + 1 == target.tile);
        last = &target;
        if (continues) {
            operations.back().SizeInBytes += kTileBytes;
            if (target.hAllocation) operations.back().Map.AllocationSizeInBytes += kTileBytes;
            continue;
        }
        auto& operation = operations.emplace_back();
        operation.OperationType =
            target.hAllocation ? D3DDDI_UPDATEGPUVIRTUALADDRESS_MAP : D3DDDI_UPDATEGPUVIRTUALADDRESS_UNMAP;
        operation.BaseAddress = address_ + tile * uint64_t{kTileBytes};
        operation.SizeInBytes = kTileBytes;
        if (target.hAllocation)
            operation.Map = {target.hAllocation, target.tile * uint64_t{kTileBytes}, kTileBytes, 0, 0};
    }
    if (operations.empty()) return S_OK;
    AddressRequest request{.action = AddressAction::Update,
                           .operationCount = static_cast<uint32_t>(operations.size()),
                           .operations = operations.data()};
    const HRESULT hr = services_.request(services_.device, &request);
    if (Succeeded(hr)) targets_ = std::move(updated);
    return hr;
}

}  // namespace host
