// What is the same in every function that creates a state object.
#pragma once

#include "driver/core/extensions/extensions.h"
#include "driver/core/state/state_objects.h"

#include <memory>

namespace CORE {

// `translate` fills the object in from the description: HRESULT(Device&, const Description&, Object&).
template <class Object, class Description, class Translate>
void CreateStateObject(D3D10DDI_HDEVICE hDevice, const Description* description, void* privateMemory, ErrorSite site,
                       Translate translate) {
    Device& device = DeviceFrom(hDevice);
    PutObject<Object>(privateMemory, nullptr);
    if (!description) return ReportError(device, kErrNullArgument, site);
    auto object = std::make_unique<Object>();
    if (const HRESULT hr = translate(device, *description, *object); Failed(hr)) return ReportError(device, hr, site);
    if constexpr (requires { object->registration; })
        if (!NameIfAsked(device, object.get(), object->registration, site)) return;
    PutObject(privateMemory, object.release());
}

// A value that indexes one of the hardware's tables. Those that the runtime doesn't know are like 0, which is unused.
template <class Table>
constexpr auto CodeFor(const Table& table, uint32_t value) {
    return table[value < table.size() ? value : 0];
}

}  // namespace CORE
