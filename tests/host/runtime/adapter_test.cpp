#include "host/runtime/adapter.h"

#include "host/kernel/faults.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

// A driver that only opens: enough to see what the runtime gives and takes.
struct Opened {
    static inline AdapterInfo info;
    static inline uint32_t requestTag = 0;
    static inline int closed = 0;

    static HRESULT DDI_CALL Open(D3D10DDIARG_OPENADAPTER* arguments) {
        AdapterInfo answer;
        answer.Set(adapter_info::kRequestTag, requestTag);
        const D3DDDICB_QUERYADAPTERINFO query{answer.bytes.data(), AdapterInfo::kQueriedSize};
        const HRESULT hr = arguments->pAdapterCallbacks->pfnQueryAdapterInfoCb(arguments->hRTAdapter, &query);
        if (Failed(hr)) return hr;
        info = answer;
        arguments->hAdapter = {&info};
        *arguments->pAdapterFuncs = {
            .pfnCalcPrivateDeviceSize = [](D3D10DDI_HADAPTER, const D3D10DDIARG_CALCPRIVATEDEVICESIZE*)
                                            DDI_CALL -> SIZE_T { return 0; },
            .pfnCreateDevice = [](D3D10DDI_HADAPTER, D3D11DDIARG_CREATEDEVICE*) DDI_CALL { return E_FAIL; },
            .pfnCloseAdapter =
                [](D3D10DDI_HADAPTER) DDI_CALL {
                    ++closed;
                    return S_OK;
                },
            .pfnGetSupportedVersions =
                [](D3D10DDI_HADAPTER, UINT* count, UINT64* versions) DDI_CALL {
                    if (versions) *versions = 0xB0020'0009'0000;
                    *count = 1;
                    return S_OK;
                },
            .pfnGetCaps = [](D3D10DDI_HADAPTER, const D3D10_2DDIARG_GETCAPS*) DDI_CALL { return E_NOTIMPL; },
        };
        return S_OK;
    }
};

TEST(HostAdapter, HandsTheDriverItsAdapterInfoAndCloses) {
    Opened::requestTag = adapter_info::kRequestTagValue;
    Opened::closed = 0;
    {
        const host::Adapter adapter(host::DefaultAdapterInfo(Family::Kin11), Opened::Open);
        EXPECT_EQ(Opened::info.RenderCoreFamily(), Family::Kin11);
        EXPECT_THAT(adapter.Versions(), testing::ElementsAre(host::InterfaceVersion{0xB0020, 9}));
    }
    EXPECT_EQ(Opened::closed, 1);
}

TEST(HostAdapter, RefusesARequestThatTheKernelDriverWouldNotKnow) {
    Opened::requestTag = 0;
    EXPECT_EQ(host::ResultOf([] { host::Adapter(host::DefaultAdapterInfo(Family::Kin9), Opened::Open); }),
              E_INVALIDARG);
}

}  // namespace
