// A device's way to the video library.
#pragma once

#include "companions/video.h"
#include "driver/core/family.h"
#include "platform/module.h"

#include <mutex>

namespace CORE {

struct VideoLink {
    std::mutex opening;  // any thread may ask
    platform::Module library;
    VideoDevice device{};
};

// What the runtime calls for functions that the device's table doesn't have.
HRESULT DDI_CALL RetrieveSubObject(D3D10DDI_HDEVICE hDevice, UINT id, SIZE_T paramSize, void* pParams,
                                   SIZE_T outputSize, void* pOutput);

}  // namespace CORE
