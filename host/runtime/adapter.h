// An adapter as an application gets it: the runtime loads the driver, opens the adapter and asks what it offers.
#pragma once

#include "ddi/adapter_functions.h"
#include "host/kernel/default_adapter.h"
#include "host/kernel/kernel.h"
#include "host/runtime/driver_call.h"
#include "host/runtime/driver_module.h"

#include <cstdint>
#include <vector>

namespace host {

struct InterfaceVersion {
    uint32_t interface = 0;
    uint32_t build = 0;
    friend bool operator==(const InterfaceVersion&, const InterfaceVersion&) = default;
};

class Adapter {
public:
    // Opens it. Refused when the driver does not.
    explicit Adapter(Family family) : Adapter(DefaultAdapterInfo(family)) {}
    explicit Adapter(const AdapterInfo& info, PfnOpenAdapter open = DriverEntry());
    ~Adapter();
    Adapter(const Adapter&) = delete;

    Kernel kernel;

    std::vector<InterfaceVersion> Versions() const;

    // Asks for one capability; `answer` goes in as the driver finds it.
    template <class Answer>
    HRESULT GetCaps(uint32_t type, Answer& answer, const void* info = nullptr) const {
        const D3D10_2DDIARG_GETCAPS request{static_cast<D3D10_2DDICAPS_TYPE>(type), info, &answer, sizeof answer};
        return CallDriver("pfnGetCaps", functions_.pfnGetCaps, handle_, &request);
    }

    // For tests that call the table themselves.
    const D3D10_2DDI_ADAPTERFUNCS& Functions() const { return functions_; }
    D3D10DDI_HADAPTER Handle() const { return handle_; }

private:
    D3D10_2DDI_ADAPTERFUNCS functions_{};
    D3D10DDI_HADAPTER handle_{};
};

}  // namespace host
