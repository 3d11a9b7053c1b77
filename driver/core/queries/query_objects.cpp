// Creation and destruction of queries, and the counters that a device offers.
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/device/entry_points.h"

#include <memory>
#include <span>
#include <string_view>

namespace CORE {

HRESULT OpenQueries(Device& device) {
    const AdapterInfo& info = device.adapter.info;
    const auto words = info.Get(adapter_info::kInformationWords);
    device.queries.deviceInformation = {words[0], words[1], info.Get(adapter_info::kProductFamily),
                                        words[2], words[3], words[4]};

    D3DDDICB_CREATESYNCHRONIZATIONOBJECT2 arguments{.Type = kMonitoredFence};
    const RuntimeLink& runtime = device.runtime;
    const HRESULT hr = runtime.kernel.pfnCreateSynchronizationObject2Cb(runtime.hRTDevice, &arguments);
    if (Failed(hr)) return hr;
    device.queries.hFence = arguments.hSyncObject;
    device.queries.fenceAddress = arguments.FenceValueGPUVirtualAddress;
    return S_OK;
}

void CloseQueries(Device& device) {
    if (!device.queries.hFence) return;
    const D3DDDICB_DESTROYSYNCHRONIZATIONOBJECT arguments{device.queries.hFence};
    device.runtime.kernel.pfnDestroySynchronizationObjectCb(device.runtime.hRTDevice, &arguments);
}

QueryObject::~QueryObject() {
    if (isCounting) --device.queries.countingSamples;
    if (memory) device.queries.memory.Return(memory, device.commands.batchFence);  // which may read it as a predicate
}

void DDI_CALL CreateQuery(D3D10DDI_HDEVICE hDevice, const D3D10DDIARG_CREATEQUERY* pCreateQuery, D3D10DDI_HQUERY hQuery,
                          RuntimeHandle) {
    constexpr uint32_t kNoQuery = 0xFFFFFFFF;
    Device& device = DeviceFrom(hDevice);
    PutObject<QueryObject>(hQuery.pDrvPrivate, nullptr);
    if (!pCreateQuery || pCreateQuery->Query == kNoQuery)
        return ReportError(device, kErrNullArgument, ErrorSite::CreateQuery);

    auto query = std::make_unique<QueryObject>(device, pCreateQuery->Query);
    if (query->kind.HasMemory()) {
        if (const HRESULT hr = device.queries.memory.Take(device, query->memory); Failed(hr))
            return ReportError(device, hr, ErrorSite::Memory);
    }
    PutObject(hQuery.pDrvPrivate, query.release());
}

void DDI_CALL DestroyQuery(D3D10DDI_HDEVICE hDevice, D3D10DDI_HQUERY hQuery) {
    ReplayRecordedCalls(DeviceFrom(hDevice));
    DestroyObject<QueryObject>(hQuery.pDrvPrivate);
}

// --- counters ------------------------------------------------------------------------------------------------------

namespace {

struct Counter {
    D3D10DDI_QUERY number;
    std::string_view name, units, description;
    UINT unitsLength;  // room that the application has to make
};
constexpr Counter kCounters[] = {
    {kQueryDeviceInformation, "Kalvo Device Information", "Size 24", "Version 2", 50},
    {kQueryPixelRateCounter, "Kalvo CPS Invocations", "units", "Kalvo CPS Invocations", 6},
};
constexpr uint32_t kOffered = ByFamily(1, 2);
constexpr UINT kCountsInUint64 = 3;

void WriteText(std::string_view text, UINT length, char* to, UINT* toLength) {
    if (!toLength) return;
    *toLength = length;
    if (to) to[text.copy(to, length - 1)] = '\0';
}

}  // namespace

void DDI_CALL CheckCounterInfo(D3D10DDI_HDEVICE, D3D10DDI_COUNTER_INFO* pCounterInfo) {
    *pCounterInfo = {kCounters[kOffered - 1].number, 1, 0};
}

void DDI_CALL CheckCounter(D3D10DDI_HDEVICE hDevice, D3D10DDI_QUERY query, UINT* pType, UINT* pActiveCounters,
                           char* pName, UINT* pNameLength, char* pUnits, UINT* pUnitsLength, char* pDescription,
                           UINT* pDescriptionLength) {
    if (pActiveCounters) *pActiveCounters = 0;
    for (const Counter& counter : std::span(kCounters).first(kOffered)) {
        if (counter.number != query) continue;
        if (pType) *pType = kCountsInUint64;
        WriteText(counter.name, static_cast<UINT>(counter.name.size()) + 1, pName, pNameLength);
        WriteText(counter.units, counter.unitsLength, pUnits, pUnitsLength);
        WriteText(counter.description, static_cast<UINT>(counter.description.size()) + 1, pDescription,
                  pDescriptionLength);
        return;
    }
    for (UINT* const length : {pNameLength, pUnitsLength, pDescriptionLength})
        if (length) *length = 0;
    ReportError(DeviceFrom(hDevice), DXGI_DDI_ERR_UNSUPPORTED, ErrorSite::CreateCounter);
}

}  // namespace CORE
