// Contents that the application is done with: a clear that still waits for them is never run.
#include "driver/core/device/entry_points.h"
#include "driver/core/resources/views/views.h"

namespace CORE {
namespace {

template <class ViewType>
Resource* CoveredBy(void* hView) {
    const auto* const view = ObjectIn<ViewType>(hView);
    return view && view->coversResource ? ResourceFrom(view->hResource) : nullptr;
}

// Null when only a part of it is discarded.
Resource* WholeResourceOf(UINT handleType, void* hObject) {
    switch (handleType) {
        case D3D10DDI_HT_RESOURCE:
            return ObjectIn<Resource>(hObject);
        case D3D10DDI_HT_RENDERTARGETVIEW:
            return CoveredBy<RenderTargetView>(hObject);
        case D3D10DDI_HT_DEPTHSTENCILVIEW:
            return CoveredBy<DepthStencilView>(hObject);
        default:
            return nullptr;
    }
}

}  // namespace

void DDI_CALL Discard(D3D10DDI_HDEVICE, UINT handleType, void* hObject, const D3D10_DDI_RECT*, UINT numRects) {
    Resource* const resource = numRects == 0 ? WholeResourceOf(handleType, hObject) : nullptr;
    if (!resource) return;
    DropClear(*resource);
}

}  // namespace CORE
