// The metrics layer opens the metrics library for each device, and knows the shaders that performance tools ask about.
#include "driver/adapter/adapter.h"
#include "driver/common/exceptions.h"
#include "driver/layers/forwarding.h"
#include "driver/layers/metrics/device_block.h"
#include "driver/layers/metrics/device_functions.h"
#include "kernel_driver/adapter_fields.h"

namespace {

const D3D10_2DDI_ADAPTERFUNCS& NextLayerOf(D3D10DDI_HADAPTER hAdapter) {
    return AdapterFrom(hAdapter).layers[static_cast<size_t>(Layer::Metrics)];
}

SIZE_T DDI_CALL CalcPrivateDeviceSize(D3D10DDI_HADAPTER hAdapter, const D3D10DDIARG_CALCPRIVATEDEVICESIZE* arguments) {
    return NextLayerOf(hAdapter).pfnCalcPrivateDeviceSize(hAdapter, arguments) + kMetricsPrivateBytes;
}

HRESULT DDI_CALL RetrieveSubObject(D3D10DDI_HDEVICE hDevice, UINT id, SIZE_T paramSize, void* pParams,
                                   SIZE_T outputSize, void* pOutput) {
    return MetricsBlockOf(hDevice).retrieveSubObject(hDevice, id, paramSize, pParams, outputSize, pOutput);
}

HRESULT DDI_CALL CreateDevice(D3D10DDI_HADAPTER hAdapter, D3D11DDIARG_CREATEDEVICE* arguments) try {
    if (!arguments || !arguments->hDrvDevice.pDrvPrivate || arguments->Interface < kInterface20) return E_INVALIDARG;
    const D3D10_2DDI_ADAPTERFUNCS& nextLayer = NextLayerOf(hAdapter);
    const AdapterInfo& info = AdapterFrom(hAdapter).info;
    const D3D10DDIARG_CALCPRIVATEDEVICESIZE size{arguments->Interface, arguments->Version, arguments->Flags};
    OwnedMetricsBlock block =
        AddMetricsBlock(arguments->hDrvDevice, nextLayer.pfnCalcPrivateDeviceSize(hAdapter, &size), *arguments,
                        info.Get(adapter_info::kRuntimeAdapter));

    // The next layer takes copies of the callbacks.
    const auto kernelCallbacks = Merge(kMetricsKernelCallbacks, block->runtime.kernel);
    const auto coreLayerCallbacks = Merge(kMetricsCoreLayerCallbacks, block->runtime.coreLayer);
    const auto dxgiCallbacks = Merge(kMetricsDxgiCallbacks, block->runtime.dxgi);
    D3D11DDIARG_CREATEDEVICE next = *arguments;
    next.pKTCallbacks = &kernelCallbacks;
    next.p11UMCallbacks = &coreLayerCallbacks;
    next.p11DeviceFuncs = &block->functions;
    next.DXGIBaseDDI = {&dxgiCallbacks, &block->dxgiFunctions};
    if (arguments->ppfnRetrieveSubObject) next.ppfnRetrieveSubObject = &block->retrieveSubObject;
    if (const HRESULT hr = nextLayer.pfnCreateDevice(hAdapter, &next); Failed(hr)) return hr;

    Offer(Merge(kMetricsDeviceFunctions, block->functions), arguments->p11DeviceFuncs,
          DeviceFunctionCount(arguments->Interface));
    Offer(Merge(kMetricsDxgiFunctions, block->dxgiFunctions), arguments->DXGIBaseDDI.pDXGIDDIBaseFunctions,
          DxgiFunctionCount(arguments->Interface));
    if (block->retrieveSubObject) *arguments->ppfnRetrieveSubObject = RetrieveSubObject;
    block->OpenLibrary(info);
    block.release();
    return S_OK;
} catch (...) {
    return ResultOfException();
}

}  // namespace

void InstallMetricsLayer(Adapter&, D3D10_2DDI_ADAPTERFUNCS& functions) {
    functions.pfnCalcPrivateDeviceSize = CalcPrivateDeviceSize;
    functions.pfnCreateDevice = CreateDevice;
}
