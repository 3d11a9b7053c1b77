// The kernel driver of one adapter.
#pragma once

#include "ddi/adapter_functions.h"
#include "ddi/adapter_info.h"
#include "host/kernel/handed_out.h"

namespace host {

class Kernel : public HandedOut<Kernel> {
public:
    explicit Kernel(const AdapterInfo& adapterInfo) : info(adapterInfo) {}

    const AdapterInfo info;

    // What the runtime hands to the driver with this object's handle.
    static const D3DDDI_ADAPTERCALLBACKS kAdapterCallbacks;

private:
    HRESULT AnswerAdapterInfo(const D3DDDICB_QUERYADAPTERINFO& query) const;
};

}  // namespace host
