#include "driver/postfx/display/replacing_effect.h"

namespace postfx {

bool IsForDisplay(const D3D11DDIARG_CREATERESOURCE& creation, uint32_t interfaceVersion) {
    constexpr UINT kBinds = D3D10_DDI_BIND_RENDER_TARGET | D3D10_DDI_BIND_PRESENT;
    const DXGI_DDI_PRIMARY_DESC* const primary = creation.pPrimaryDesc;
    if (!primary || (creation.BindFlags & kBinds) != kBinds || creation.SampleDesc.Count > 1) return false;
    const bool isShared = creation.MiscFlags & D3D10_DDI_RESOURCE_MISC_SHARED;
    return !isShared || (interfaceVersion >= kInterface25 && !(primary->Flags & DXGI_DDI_PRIMARY_INDIRECT));
}

void MakeResult(const D3D11DDIARG_CREATERESOURCE& creation, D3D10DDI_HRESOURCE surface, DXGI_FORMAT viewedAs,
                UINT binds, ReplacedSurface& replaced) {
    DXGI_DDI_PRIMARY_DESC primary = *creation.pPrimaryDesc;  // the driver writes into it
    D3D11DDIARG_CREATERESOURCE result = creation;
    result.pInitialDataUP = nullptr;
    result.BindFlags = binds | D3D10_DDI_BIND_RENDER_TARGET | D3D10_DDI_BIND_PRESENT;
    result.pPrimaryDesc = &primary;
    replaced.result = replaced.ofResult.Create(result);
    replaced.picture =
        replaced.ofSurface.Create(D3D11DDIARG_CREATESHADERRESOURCEVIEW{.hDrvResource = surface,
                                                                       .Format = viewedAs,
                                                                       .ResourceDimension = D3D10DDIRESOURCE_TEXTURE2D,
                                                                       .Tex2D = {.MipLevels = 1, .ArraySize = 1}});
}

HRESULT RotateResults(const Device& device, std::span<const D3D10DDI_HRESOURCE> results) {
    DXGI_DDI_ARG_ROTATE_RESOURCE_IDENTITIES rotation{device.hDevice, results.data(), static_cast<UINT>(results.size())};
    return device.dxgiFunctions.pfnRotateResourceIdentities(&rotation);
}

}  // namespace postfx
