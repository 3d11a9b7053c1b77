/*
 * Opens a driver's adapter, keeps the function table and handle that it gives, and closes it at
 * the end. The constructor checks the table once, and the later calls go through it unchecked. The
 * kernel is built before the driver is called and outlives the closing call, as the driver holds
 * its handle.
 */
#include "host/runtime/adapter.h"

#include "host/kernel/faults.h"

#include <algorithm>

namespace host {
namespace {

constexpr UINT kInterfaceAtOpen = 0xB0020;
constexpr UINT kVersionAtOpen = 0x20000;

bool IsComplete(const D3D10_2DDI_ADAPTERFUNCS& functions) {
    return functions.pfnCalcPrivateDeviceSize && functions.pfnCreateDevice && functions.pfnCloseAdapter &&
           functions.pfnGetSupportedVersions && functions.pfnGetCaps;
}

}  // namespace

Adapter::Adapter(const AdapterInfo& info, PfnOpenAdapter open) : kernel(info) {
    D3D10DDIARG_OPENADAPTER arguments{.hRTAdapter = kernel.Handle(),
                                      .hAdapter = {},
                                      .Interface = kInterfaceAtOpen,
                                      .Version = kVersionAtOpen,
                                      .pAdapterCallbacks = &Kernel::kAdapterCallbacks,
                                      .pAdapterFuncs = &functions_};
    const HRESULT hr = CallDriver("OpenAdapter10_2", open, &arguments);
    // A throw from the constructor keeps the destructor from running, so an adapter that never
    // opened is not closed.
    if (Failed(hr)) throw Refused("OpenAdapter10_2", hr);
    if (!IsComplete(functions_)) throw std::runtime_error("OpenAdapter10_2 left adapter functions null");
    handle_ = arguments.hAdapter;
}

Adapter::~Adapter() {
    const HRESULT hr = CallDriver("pfnCloseAdapter", functions_.pfnCloseAdapter, handle_);
    // Stricter than Failed: a success code other than S_OK is reported too.
    if (hr != S_OK) ReportFault("pfnCloseAdapter answered " + NameOf(hr));
}

std::vector<InterfaceVersion> Adapter::Versions() const {
    const auto ask = [&](UINT& count, UINT64* versions) {
        return CallDriver("pfnGetSupportedVersions", functions_.pfnGetSupportedVersions, handle_, &count, versions);
    };
    UINT count = 0;
    // Without an array the driver only tells the count, which then sizes the array for the second
    // call.
    ask(count, nullptr);
    std::vector<UINT64> packed(count);
    const HRESULT hr = ask(count, packed.data());
    if (Failed(hr) || count != packed.size()) throw Refused("pfnGetSupportedVersions", hr);
    std::vector<InterfaceVersion> versions;
    std::ranges::transform(packed, std::back_inserter(versions), [](UINT64 version) {
        // The upper half is the interface, bits 16 to 31 the build, and the rest is dropped:
        // 0x000B002000020000 gives 0xB0020 and 2.
        return InterfaceVersion{static_cast<uint32_t>(version >> 32), static_cast<uint32_t>(version) >> 16};
    });
    return versions;
}

}  // namespace host
