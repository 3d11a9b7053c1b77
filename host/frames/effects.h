// A frame with and without each effect that a person can switch on for the display.
#pragma once

#include "host/frames/options.h"
#include "kernel_driver/adapter_info.h"

// One picture for all of them: above without, below with the effect.
void CompareEffects(Family family, const Options& options);
