// Creation and destruction of queries.
#include "driver/core/device/entry_points.h"
#include "driver/core/extensions/extensions.h"
#include "driver/core/queries/metrics_queries.h"
#include "driver/core/queries/queries.h"
#include "driver/core/queries/query_object.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {

HRESULT OpenQueries(Device& device) {
    const AdapterInfo& info = device.info;
    const auto words = info.Get(adapter_info::kInformationWords);
    // The product family goes third, between the second and third of the adapter's words.
    device.queries.deviceInformation = {words[0], words[1], info.Get(adapter_info::kProductFamily),
                                        words[2], words[3], words[4]};

    D3DDDICB_CREATESYNCHRONIZATIONOBJECT2 fence;
    if (const HRESULT hr = CreateFence(device.runtime, fence); Failed(hr)) return hr;
    device.queries.hFence = fence.hSyncObject;
    device.queries.fenceAddress = fence.FenceValueGPUVirtualAddress;
    return S_OK;
}

void CloseQueries(Device& device) {
    // Zero when OpenQueries failed or never ran; there is nothing to destroy then.
    if (!device.queries.hFence) return;
    const D3DDDICB_DESTROYSYNCHRONIZATIONOBJECT arguments{device.queries.hFence};
    device.runtime.kernel.pfnDestroySynchronizationObjectCb(device.runtime.hRTDevice, &arguments);
}

// The kind is fixed here for life, so device.metrics has to be set up before queries are created.
// Without it KindOf decides, which makes plain events of counters it doesn't know.
QueryObject::QueryObject(Device& owner, D3D10DDI_QUERY itsNumber)
    : device(owner),
      number(itsNumber),
      kind(owner.metrics && IsToolCounter(itsNumber) ? KindOfToolQuery(itsNumber) : KindOf(itsNumber)) {}

QueryObject::~QueryObject() {
    if (metrics) --device.metrics->liveQueries[PlaceOfToolCounter(number)];
    // A query destroyed between its begin and end would otherwise count as running for as long as
    // the device lives.
    if (isCounting) --device.queries.Counting(kind.measure);
    // lastUse knows only of batches that write the memory. SetPredication reads it without a note
    // there, so the current batch's fence is taken instead.
    if (memory) device.queries.memory.Return(memory, device.commands.batchFence);  // which may read it as a predicate
}

void DDI_CALL CreateQuery(D3D10DDI_HDEVICE hDevice, const D3D10DDIARG_CREATEQUERY* pCreateQuery, D3D10DDI_HQUERY hQuery,
                          RuntimeHandle) {
    constexpr uint32_t kNoQuery = 0xFFFFFFFF;
    Device& device = DeviceFrom(hDevice);
    // Every early return below leaves an empty handle, which BeginQuery and EndQuery report as an
    // error.
    PutObject<QueryObject>(hQuery.pDrvPrivate, nullptr);
    if (!pCreateQuery || pCreateQuery->Query == kNoQuery)
        return ReportError(device, kErrNullArgument, ErrorSite::CreateQuery);

    // Owned here until all has succeeded: on failure the destructor gives back what was taken so
    // far.
    auto query = std::make_unique<QueryObject>(device, pCreateQuery->Query);
    if (device.metrics && IsToolCounter(query->number)) {
        if (const HRESULT hr = OpenToolQuery(device, query->number, query->metrics); Failed(hr))
            return ReportError(device, hr, hr == D3DERR_NOTAVAILABLE ? ErrorSite::ToolQuery : ErrorSite::Memory);
        ++device.metrics->liveQueries[PlaceOfToolCounter(query->number)];
    }
    // Queries that are answered at once get no memory, and BeginQuery and EndQuery stop early for
    // them.
    if (query->kind.HasMemory()) {
        if (const HRESULT hr = device.queries.memory.Take(device, query->memory); Failed(hr))
            return ReportError(device, hr, ErrorSite::Memory);
    }
    // The handle gets the query only now. If naming fails, the query is destroyed on return.
    if (NameIfAsked(device, query.get(), query->registration, ErrorSite::CreateQuery))
        PutObject(hQuery.pDrvPrivate, query.release());
}

void DDI_CALL DestroyQuery(D3D10DDI_HDEVICE hDevice, D3D10DDI_HQUERY hQuery) {
    ReleaseObject<QueryObject>(hDevice, hQuery.pDrvPrivate);
}

}  // namespace CORE
