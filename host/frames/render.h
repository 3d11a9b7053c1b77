// Renders frames with the driver, from the application's clears to the picture that DXGI shows.
#pragma once

#include "host/frames/options.h"
#include "host/runtime/adapter.h"

// Says on standard output what it does, and where the pictures are.
void RenderFrames(host::Adapter& adapter, const Options& options);
