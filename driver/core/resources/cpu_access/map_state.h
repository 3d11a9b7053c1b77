// Subresources that are mapped through something else, because their own memory holds no rows that can be shown.
#pragma once

#include "driver/core/resources/cpu_access/subresource_copy.h"

namespace CORE {

enum class MappedThrough : uint8_t {
    Memory,  // its own
    Rows,    // plain memory
    Copy,    // the resource's `mapCopy`
};

struct MappedSubresource {
    MappedThrough through{};
    bool isWritten = false;

    struct alignas(16) Unit {
        std::array<std::byte, 16> bytes;
    };
    std::vector<Unit> rows;  // kept for the next time
    RowPitches pitches;
};

struct MapState {
    explicit MapState(const ResourceDesc& desc) : subresources(desc.SubresourceCount()) {}
    std::vector<MappedSubresource> subresources;
};

}  // namespace CORE
