// DXGI's end of a presentation: what the driver handed over to be shown, in the order of the device's batches.
#pragma once

#include "ddi/runtime_callbacks.h"

#include <cstdint>
#include <vector>

namespace host {

struct Present {
    std::vector<D3DKMT_HANDLE> sources;  // more than one with overlays; 0: nothing new is shown
    D3DKMT_HANDLE destination = 0;
    void* dxgiContext = nullptr;
    uint64_t batchesBefore = 0;  // submitted by then
    friend bool operator==(const Present&, const Present&) = default;
};

}  // namespace host
