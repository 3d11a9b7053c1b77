// The start of every device function that writes for the 3D pipeline.
#pragma once

#include "driver/core/cmdbuf/space.h"

namespace CORE {

// Room for what the function writes, and the pipeline. A failure is reported already: the function ends, and its group
// stays marked.
[[gnu::always_inline]] inline HRESULT BeginGraphicsCall(Device& device, SpaceNeed need) {
    need.commands += kPipelineSwitchBytes;
    if (const HRESULT hr = EnsureSpace(device, need); Failed(hr)) return hr;
    if (device.commands.pipeline != Pipeline::ThreeD) [[unlikely]]
        ReturnTo3DPipeline(device);
    return S_OK;
}

}  // namespace CORE
