// What the frames show: a background that goes through the colours, a bar that fills with the time, and a square that
// moves over them. Clears are all that it is made of.
#pragma once

#include "host/runtime/device.h"

struct FrameSize {
    UINT width = 640;
    UINT height = 360;
};

void DrawFrame(host::Device& device, D3D10DDI_HRENDERTARGETVIEW target, FrameSize size, uint32_t frame,
               uint32_t frameCount);
