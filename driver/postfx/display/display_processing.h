// Post-processing by which the maker fits pictures to the display: through a shim library, or with a plug-in's colour
// tables. What all devices of a process share is kept while any adapter is open.
#pragma once

#include "driver/postfx/effect.h"
#include "kernel_driver/adapter_info.h"

#include <memory>

struct D3D11DDI_CORELAYER_DEVICECALLBACKS;

namespace postfx {

struct Device;

// The other neighbour of a device, and how new its interface is.
struct Runtime {
    const D3D11DDI_CORELAYER_DEVICECALLBACKS& callbacks;
    uint32_t interfaceVersion;
};

class DisplayProcessing {
public:
    virtual ~DisplayProcessing() = default;

    // Null for a device that has to do without.
    virtual std::unique_ptr<Effect> MakeEffect(Device& device, const Runtime& runtime) = 0;
};

// Null where there is nothing to do, as in nearly every process.
std::shared_ptr<DisplayProcessing> FindDisplayProcessing(const AdapterInfo& info);

}  // namespace postfx
