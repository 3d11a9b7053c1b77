/*
 * Creates a row of equal render targets, each with a primary description, and presents the first
 * of them. After a successful flip the device rotates the buffers, while the handles here keep
 * their order.
 */
#include "host/runtime/swap_chain.h"

namespace host {
namespace {

DXGI_DDI_PRIMARY_DESC PrimaryOf(UINT width, UINT height, DXGI_FORMAT format) {
    DXGI_DDI_PRIMARY_DESC primary{};
    primary.ModeDesc = {width, height, format, {60, 1}, 0, DXGI_DDI_MODE_ROTATION_IDENTITY, 0};
    return primary;
}

}  // namespace

// Needs at least one buffer, since BackBuffer and FrontBuffer read the ends of the list. The
// device has to outlive this object.
SwapChain::SwapChain(Device& device, UINT width, UINT height, DXGI_FORMAT format, UINT bufferCount, UINT samples)
    : device_(device) {
    for (UINT i = 0; i < bufferCount; ++i)
        buffers_.push_back(device.Create(Texture{.width = width,
                                                 .height = height,
                                                 .format = format,
                                                 .bind = D3D10_DDI_BIND_RENDER_TARGET | D3D10_DDI_BIND_PRESENT,
                                                 .samples = samples,
                                                 .primary = PrimaryOf(width, height, format)}));
}

HRESULT SwapChain::Present(UINT flags, UINT flipInterval) {
    const HRESULT hr = device_.dxgi.Present(
        {.hSurfaceToPresent = BackBuffer(), .pDXGIContext = this, .Flags = flags, .FlipInterval = flipInterval});
    // A failed present or one without the flip flag rotates nothing and returns its own result;
    // after a flip the caller gets that of the rotation.
    return Succeeded(hr) && flags & kPresentFlip ? device_.Rotate(buffers_) : hr;
}

}  // namespace host
