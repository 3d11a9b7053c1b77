// Renders frames with the driver, from the application's clears to the picture that DXGI shows.
#pragma once

#include "host/frames/options.h"
#include "kernel_driver/adapter_info.h"

// Says on standard output what the driver offers, and where each picture is once it is there.
void RenderFrames(Family family, const Options& options);
