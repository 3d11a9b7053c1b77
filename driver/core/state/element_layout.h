// An element layout says where each register of the vertex shader comes from.
#pragma once

#include "driver/core/device/handles.h"
#include "driver/core/hardware/commands/vertex_input.h"

namespace CORE {

inline constexpr uint32_t kVertexRegisters = 32;

struct alignas(16) ElementLayout : DeviceObject {
    struct Element {
        VertexElement::Ready source = kMissingElement;
        bool perInstance = false;
        uint32_t stepRate = 0;  // instances that share a value; 0: all do
    };

    // What is read but not there.
    static constexpr VertexElement::Ready kMissingElement = VertexElement{.valid = true}.Dwords();

    std::array<Element, kVertexRegisters> registers;
};

inline const ElementLayout* ElementLayoutFrom(D3D10DDI_HELEMENTLAYOUT handle) {
    return ObjectIn<ElementLayout>(handle.pDrvPrivate);
}

}  // namespace CORE
