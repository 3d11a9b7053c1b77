// What recorded calls have bound where dispatches can pass something on to one another. Dispatches that do are looked
// for while they are recorded, before any of that reaches the device.
#pragma once

#include "driver/common/made_objects.h"
#include "driver/core/bindings/bindings.h"

#include <algorithm>

namespace CORE {

struct RecordedBindings {
    D3D10DDI_HSHADER shader;
    std::array<D3D10DDI_HSHADERRESOURCEVIEW, 2> read;
    std::array<D3D11DDI_HUNORDEREDACCESSVIEW, 2> written;
    std::array<BoundConstants, 4> constants;
};

// Takes note of those values whose slots are known.
template <class Value, size_t slots>
void NoteBound(std::array<Value, slots>& bound, uint32_t firstSlot, std::span<const Value> values) {
    if (firstSlot < slots)
        std::ranges::transform(values.first(std::min(values.size(), slots - firstSlot)), &bound[firstSlot],
                               LastingHandle<Value>);
}

}  // namespace CORE
