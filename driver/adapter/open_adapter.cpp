// The exported ways in. Both ask the kernel driver what the adapter is, and give the runtime the functions of its core.
#include "driver/adapter/adapter.h"
#include "driver/adapter/capabilities.h"
#include "driver/adapter/object_tracker.h"
#include "driver/applications/identity.h"
#include "driver/applications/workarounds.h"
#include "driver/common/exceptions.h"
#include "driver/core/core_interface.h"
#include "kernel_driver/adapter_fields.h"

#include <algorithm>
#include <cstring>
#include <memory>

#define EXPORTED extern "C" __attribute__((visibility("default")))

namespace {

HRESULT QueryAdapterInfo(const D3D10DDIARG_OPENADAPTER& arguments, AdapterInfo& info) {
    // Set before the call, because the same bytes carry the request out and the answer back.
    info.Set(adapter_info::kRequestTag, adapter_info::kRequestTagValue);
    const D3DDDICB_QUERYADAPTERINFO query{info.bytes.data(), AdapterInfo::kQueriedSize};
    const HRESULT hr = arguments.pAdapterCallbacks->pfnQueryAdapterInfoCb(arguments.hRTAdapter, &query);
    // Set after the call, so that the answer can't overwrite it.
    info.Set(adapter_info::kRuntimeAdapter, arguments.hRTAdapter);
    return hr;
}

// Open refuses other families with this before it asks CoreOf for a core.
bool HasCore(const AdapterInfo& info) {
    const Family family = info.RenderCoreFamily();
    return family == Family::Kin9 || family == Family::Kin11;
}

// Ends what Open began: the handle carries the Adapter that Open released, and deleting it closes
// the layout client and the tracker too. The handle is dead afterwards.
HRESULT DDI_CALL CloseAdapter(D3D10DDI_HADAPTER hAdapter) {
    delete &AdapterFrom(hAdapter);
    return S_OK;
}

// --- the older entry -----------------------------------------------------------------------------------------------

// It names the interface that the runtime wants; newer ones are asked about with pfnGetSupportedVersions.
struct InterfaceRow {
    UINT interface;
    UINT build;  // the runtime's own, at least
    AdapterBit needs;
};
// An interface may have several rows, and one that fits is enough: 0xB000A is offered with either
// kInterfaceB000A or kPipelineLevel11.
constexpr InterfaceRow kInterfaces[] = {
    {0xA0000, 4, adapter_info::kPipelineLevel10},   {0xA0001, 4, adapter_info::kPipelineLevel10},
    {0xA0006, 4, adapter_info::kPipelineLevel10},   {0xA0009, 4, adapter_info::kPipelineLevel10},
    {0xA0002, 1, adapter_info::kPipelineLevel10_1}, {0xA0007, 1, adapter_info::kPipelineLevel10_1},
    {0xA000A, 1, adapter_info::kPipelineLevel10_1}, {0xB000A, 2, adapter_info::kInterfaceB000A},
    {0xB000A, 2, adapter_info::kPipelineLevel11},   {0xB000B, 2, adapter_info::kInterfaceB000A},
    {0xB000B, 2, adapter_info::kPipelineLevel11},   {0xB000F, 0, adapter_info::kPipelineLevel11_1},
};

bool IsOffered(const AdapterInfo& info, UINT interface, UINT version) {
    return std::ranges::any_of(kInterfaces, [&](const InterfaceRow& row) {
        // The build is the upper half of version: 0x00040000 gives 4 and satisfies a row that
        // needs 4, while 0x0003FFFF gives 3 and does not.
        return row.interface == interface && version >> 16 >= row.build && info.Has(row.needs);
    });
}

// -------------------------------------------------------------------------------------------------------------------

enum class Entry { OpenAdapter10, OpenAdapter10_2 };

// Builds the Adapter step by step and hands it to the runtime only at the end. Until then the
// unique_ptr owns it, so an early return or an exception undoes whatever was opened. The handler
// around the whole body turns exceptions into a result, because none may cross into the runtime.
HRESULT Open(D3D10DDIARG_OPENADAPTER& arguments, Entry entry) try {
    auto adapter = std::make_unique<Adapter>();
    AdapterInfo& info = adapter->info;
    if (const HRESULT hr = QueryAdapterInfo(arguments, info); Failed(hr)) return hr;
    if (entry == Entry::OpenAdapter10 && !IsOffered(info, arguments.Interface, arguments.Version)) return E_FAIL;
    if (!HasCore(info)) return E_FAIL;

    SetWorkarounds(info, ApplicationName());
    adapter->settings = ReadSettings3D(info);
    adapter->switches = ReadSwitches();
    // The library receives pointers into info. They stay valid after release, since the Adapter on
    // the heap doesn't move.
    adapter->layouts = OpenLayoutClient(info);
    if (!adapter->layouts) return E_OUTOFMEMORY;
    adapter->tracker = std::make_unique<ObjectTracker>();
    adapter->driverProvider.emplace();

    const CoreInterface& core = CoreOf(info.RenderCoreFamily());
    // Only the first two functions depend on the core; the other three serve both families.
    const D3D10_2DDI_ADAPTERFUNCS functions = StackLayers(
        *adapter, {core.pfnCalcPrivateDeviceSize, core.pfnCreateDevice, CloseAdapter, GetSupportedVersions, GetCaps});
    // The older entry's table is shorter, and copying the full count would write past its end. The
    // copy relies on the struct being nothing but function pointers in the runtime's order.
    const uint32_t count = entry == Entry::OpenAdapter10 ? kAdapterFunctionCount10 : kAdapterFunctionCount;
    std::memcpy(arguments.pAdapterFuncs, &functions, count * sizeof(void*));
    // Nothing after this can fail. The runtime now owns the Adapter until it calls CloseAdapter.
    arguments.hAdapter = {adapter.release()};
    return S_OK;
} catch (...) {
    return ResultOfException();
}

}  // namespace

Adapter::Adapter() = default;
Adapter::~Adapter() = default;

EXPORTED HRESULT DDI_CALL OpenAdapter10(D3D10DDIARG_OPENADAPTER* arguments) {
    return Open(*arguments, Entry::OpenAdapter10);
}

EXPORTED HRESULT DDI_CALL OpenAdapter10_2(D3D10DDIARG_OPENADAPTER* arguments) {
    return Open(*arguments, Entry::OpenAdapter10_2);
}
