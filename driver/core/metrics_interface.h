// A device's context of the metrics library: the metrics layer opens and closes it, and the core's queries use it.
#pragma once

#include "companions/metrics_library.h"

struct MetricsLibraryInterface {
    MetricsHandle context = 0;
    MetricsFunctions functions{};  // all null without a context

    // How the library has a batch submitted. Set by the core once it has something to measure.
    struct FlushHandler {
        HRESULT (*flush)(void* device) = nullptr;
        void* device = nullptr;
    } flushHandler;
};

// For devices below the layer: those of adapters with kMetricsLayer.
MetricsLibraryInterface& MetricsLibraryOf(D3D10DDI_HDEVICE hDevice);
