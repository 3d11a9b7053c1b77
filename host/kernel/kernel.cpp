#include "host/kernel/kernel.h"

#include "host/kernel/faults.h"

#include <cstring>

namespace host {

const D3DDDI_ADAPTERCALLBACKS Kernel::kAdapterCallbacks = {
    .pfnQueryAdapterInfoCb =
        [](RuntimeHandle hRTAdapter, const D3DDDICB_QUERYADAPTERINFO* query) DDI_CALL {
            const Kernel* kernel = From(hRTAdapter);
            if (kernel && query) return kernel->AnswerAdapterInfo(*query);
            ReportFault("pfnQueryAdapterInfoCb needs the adapter's handle and a record");
            return E_INVALIDARG;
        },
    .pfnGetMultisampleMethodListCb = [](RuntimeHandle, void*) DDI_CALL { return E_NOTIMPL; },
    .pfnQueryAdapterInfoCb2 = [](RuntimeHandle, void*) DDI_CALL { return E_NOTIMPL; },
};

HRESULT Kernel::AnswerAdapterInfo(const D3DDDICB_QUERYADAPTERINFO& query) const {
    if (!query.pPrivateDriverData || query.PrivateDriverDataSize != AdapterInfo::kQueriedSize) return E_INVALIDARG;
    AdapterInfo request;
    std::memcpy(request.bytes.data(), query.pPrivateDriverData, AdapterInfo::kQueriedSize);
    if (request.Get(adapter_info::kRequestTag) != adapter_info::kRequestTagValue) return E_INVALIDARG;
    std::memcpy(query.pPrivateDriverData, info.bytes.data(), AdapterInfo::kQueriedSize);
    return S_OK;
}

}  // namespace host
