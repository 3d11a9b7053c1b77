// What the metrics layer puts between the runtime and the next layer: every call passes, and shaders leave their
// traces.
#pragma once

#include "ddi/adapter_functions.h"
#include "ddi/deferred_contexts.h"

// The runtime's.
extern const D3D11DDI_DEVICEFUNCS kMetricsDeviceFunctions;
extern const D3D11DDI_CONTEXTFUNCS kMetricsContextFunctions;
extern const DXGI_DDI_BASE_FUNCTIONS kMetricsDxgiFunctions;

// The next layer's.
extern const D3DDDI_DEVICECALLBACKS kMetricsKernelCallbacks;
extern const DXGI_DDI_BASE_CALLBACKS kMetricsDxgiCallbacks;
extern const D3D11DDI_CORELAYER_DEVICECALLBACKS kMetricsCoreLayerCallbacks;
