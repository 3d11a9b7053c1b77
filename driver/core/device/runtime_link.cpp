#include "driver/core/device/runtime_link.h"

#include "driver/core/device/device.h"

#include <array>
#include <bit>
#include <iterator>
#include <utility>

namespace CORE {

RuntimeLink::RuntimeLink(RuntimeHandle adapter, const D3D11DDIARG_CREATEDEVICE& arguments)
    : RuntimeCallbacks(arguments),
      hRTAdapter(adapter),
      hRTDevice(arguments.hRTDevice),
      hRTCoreLayer(arguments.hRTCoreLayer),
      interfaceVersion(arguments.Interface),
      deviceFuncs(arguments.p11DeviceFuncs),
      dxgiFuncs(arguments.DXGIBaseDDI.pDXGIDDIBaseFunctions) {}

// --- state ---------------------------------------------------------------------------------------------------------

namespace {

using Callbacks = D3D11DDI_CORELAYER_DEVICECALLBACKS;

// The callback that sends a group again: one that takes a range of slots, or one that takes nothing.
struct StateCallback {
    constexpr StateCallback() = default;
    constexpr StateCallback(RangeStateCallback Callbacks::* callback) : range(callback) {}
    constexpr StateCallback(PlainStateCallback Callbacks::* callback) : plain(callback) {}

    RangeStateCallback Callbacks::* range = nullptr;
    PlainStateCallback Callbacks::* plain = nullptr;
};

constexpr std::pair<StateGroup, StateCallback> kGroups[] = {
// clang-format off
#define STAGE(Stage)                                                    \
    {StateGroup::Stage##Samplers,       &Callbacks::pfnState##Stage##SamplerCb},  \
    {StateGroup::Stage##Constants,      &Callbacks::pfnState##Stage##ConstBufCb}, \
    {StateGroup::Stage##ConstantsSaved, &Callbacks::pfnState##Stage##ConstBufCb}, \
    {StateGroup::Stage##Resources,      &Callbacks::pfnState##Stage##SrvCb},      \
    {StateGroup::Stage##ResourcesSaved, &Callbacks::pfnState##Stage##SrvCb},      \
    {StateGroup::Stage##Shader,         &Callbacks::pfnState##Stage##ShaderCb}
    STAGE(Vs), STAGE(Hs), STAGE(Ds), STAGE(Gs), STAGE(Ps), STAGE(Cs),
#undef STAGE
    {StateGroup::InputLayout,        &Callbacks::pfnStateIaInputLayoutCb},
    {StateGroup::Topology,           &Callbacks::pfnStateIaPrimitiveTopologyCb},
    {StateGroup::IndexBuffer,        &Callbacks::pfnStateIaIndexBufCb},
    {StateGroup::VertexBuffers,      &Callbacks::pfnStateIaVertexBufCb},
    {StateGroup::VertexBuffersSaved, &Callbacks::pfnStateIaVertexBufCb},
    {StateGroup::StreamOutput,       &Callbacks::pfnStateSoTargetsCb},
    {StateGroup::Rasterizer,         &Callbacks::pfnStateRsRastStateCb},
    {StateGroup::Scissors,           &Callbacks::pfnStateRsScissorCb},
    {StateGroup::Viewports,          &Callbacks::pfnStateRsViewportsCb},
    {StateGroup::Blend,              &Callbacks::pfnStateOmBlendStateCb},
    {StateGroup::DepthStencil,       &Callbacks::pfnStateOmDepthStateCb},
    {StateGroup::Outputs,            &Callbacks::pfnStateOmRenderTargetsCb},
    {StateGroup::CsUavs,             &Callbacks::pfnStateCsUavCb},
    {StateGroup::CsUavsSaved,        &Callbacks::pfnStateCsUavCb},
    // clang-format on
};

constexpr auto kCallbackOfGroup = [] {
    std::array<StateCallback, std::bit_width(kAllState)> callbacks{};
    for (const auto& [group, callback] : kGroups) callbacks[static_cast<size_t>(group)] = callback;
    return callbacks;
}();
static_assert(std::ssize(kGroups) == std::popcount(kAllState));

}  // namespace

void ResendState(Device& device, StateGroup group) {
    const RuntimeLink& runtime = device.runtime;
    const StateCallback callback = kCallbackOfGroup[static_cast<size_t>(group)];
    device.marks.refreshActive = true;
    if (callback.range)
        (runtime.coreLayer.*callback.range)(runtime.hRTCoreLayer, 0, kAllSlots);
    else
        (runtime.coreLayer.*callback.plain)(runtime.hRTCoreLayer);
    device.marks.refreshActive = false;
    device.marks.flushedDuringRefresh = false;
}

void LetRuntimeCatchUp(const Device& device) {
    const auto& coreLayer = device.runtime.coreLayer;
    if (coreLayer.pfnPerformAmortizedProcessingCb)
        coreLayer.pfnPerformAmortizedProcessingCb(device.runtime.hRTCoreLayer);
}

// --- the kernel driver ---------------------------------------------------------------------------------------------

HRESULT SendEscape(Device& device, uint32_t flags, void* data, uint32_t size, D3DKMT_HANDLE hContext) {
    const RuntimeLink& runtime = device.runtime;
    D3DDDICB_ESCAPE escape{.hDevice = runtime.hRTDevice,
                           .Flags = flags,
                           .pPrivateDriverData = data,
                           .PrivateDriverDataSize = size,
                           .hContext = hContext};
    return runtime.kernel.pfnEscapeCb(runtime.hRTAdapter, &escape);
}

}  // namespace CORE
