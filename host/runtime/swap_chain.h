// Buffers that an application draws into and DXGI shows in turn.
#pragma once

#include "host/runtime/device.h"

#include <vector>

namespace host {

class SwapChain {
public:
    SwapChain(Device& device, UINT width, UINT height, DXGI_FORMAT format = DXGI_FORMAT_R8G8B8A8_UNORM,
              UINT bufferCount = 2, UINT samples = 1);

    // Always the same handle: after a flip it leads to the next buffer's memory.
    D3D10DDI_HRESOURCE BackBuffer() const { return buffers_.front(); }

    // The back buffer first.
    const std::vector<D3D10DDI_HRESOURCE>& Buffers() const { return buffers_; }

    // What a flip showed last.
    D3D10DDI_HRESOURCE FrontBuffer() const { return buffers_.back(); }

    // Shows the back buffer, and rotates the buffers after a flip.
    HRESULT Present(UINT flags = kPresentFlip, UINT flipInterval = 1);

private:
    Device& device_;
    std::vector<D3D10DDI_HRESOURCE> buffers_;
};

}  // namespace host
