// Some applications show what lies in a new render target before they draw into it, and rely on zeros there.
#pragma once

#include "ddi/resource_records.h"
#include "driver/applications/profile.h"

#include <memory>

// Zeros for all subresources of a texture. Every row is the same one.
class ZeroContents {
public:
    explicit ZeroContents(const D3D11DDIARG_CREATERESOURCE& creation);

    // Null when memory is short: the texture comes as it is.
    const D3D10_DDIARG_SUBRESOURCE_UP* Subresources() const { return subresources_.get(); }

private:
    std::unique_ptr<std::byte[]> row_;
    std::unique_ptr<D3D10_DDIARG_SUBRESOURCE_UP[]> subresources_;
};

template <bool (*isMeant)(const D3D11DDIARG_CREATERESOURCE&)>
struct Zeroes {
    static void Call(const auto& next, const D3D11DDIARG_CREATERESOURCE* creation, D3D10DDI_HRESOURCE hResource,
                     RuntimeHandle hRTResource) {
        if (!creation || !isMeant(*creation)) return next(creation, hResource, hRTResource);
        const ZeroContents zeros(*creation);
        D3D11DDIARG_CREATERESOURCE zeroed = *creation;
        zeroed.pInitialDataUP = zeros.Subresources();
        next(&zeroed, hResource, hRTResource);
    }
};

bool IsPlainSmallTarget(const D3D11DDIARG_CREATERESOURCE& creation);  // with texels of less than 4 bytes
struct ZeroesSmallTexels : Zeroes<IsPlainSmallTarget> {
    static bool IsWanted(const Profile& profile) { return profile.Is(App::ThreeDsMax); }
};

bool IsUnfilledTarget(const D3D11DDIARG_CREATERESOURCE& creation);
struct ZeroesTargets : Zeroes<IsUnfilledTarget> {
    static bool IsWanted(const Profile& profile) { return profile.Is(App::WWE2K16, App::Jigsaw, App::WorldOfTanks); }
};
