// Resources: each gets a block of the layer's beside it, and some applications rely on zeros in new ones.
#pragma once

#include "driver/common/made_objects.h"
#include "driver/layers/profile/wrappers/effects.h"
#include "driver/layers/profile/wrappers/held_copies.h"
#include "driver/layers/profile/wrappers/library.h"
#include "driver/layers/profile/wrappers/resource_block.h"
#include "driver/layers/profile/wrappers/zeroed_textures.h"

#include <algorithm>
#include <span>
#include <utility>

struct ForAll {
    static bool IsWanted(const Profile&) { return true; }
};

// --- blocks --------------------------------------------------------------------------------------------------------

struct HasRoomForBlock : ForAll {
    static SIZE_T Call(const auto& next, const auto*) { return next.device.nextBytes.resource + kResourceBytes; }
};

// How much room the library wants behind the block, which it calls by the slots of private sizes.
inline uint32_t RoomForLibrary(const ProfileDevice& device, const auto* description) {
    if (!FromLibrary::IsWanted(device.profile)) return 0;
    constexpr bool isOpened = std::is_same_v<decltype(description), const D3D10DDIARG_OPENRESOURCE*>;
    const LibraryHook hook = profileHooks.OfDeviceFunction(isOpened ? PlaceOf(&Slots::pfnCalcPrivateOpenedResourceSize)
                                                                    : PlaceOf(&Slots::pfnCalcPrivateResourceSize));
    constexpr uint32_t kReserved = 4;
    const uint32_t wanted = hook ? hook(device.hDevice, description, kLibraryPartAt + kReserved) : 0;
    return RoundUp(kReserved + BytesWanted(wanted), 16u);
}

// A resource without a block is of no use, and whoever creates it may not be the one who can destroy it: so the block
// comes first. A request that comes as a creation makes no resource, and needs none.
struct MakesBlock : ForAll {
    static void Call(const auto& next, const auto* description, D3D10DDI_HRESOURCE hResource,
                     RuntimeHandle hRTResource) {
        if (!hResource.pDrvPrivate) return next(description, hResource, hRTResource);
        const ProfileDevice& device = next.device;
        *static_cast<void**>(hResource.pDrvPrivate) = PlaceOfBlock(device, hResource) = nullptr;
        OwnedBlock block(MakeBlock(RoomForLibrary(device, description)),
                         {.hasLibraryPart = FromLibrary::IsWanted(device.profile)});
        if (!block) return device.runtime.coreLayer.pfnSetErrorCb(device.hRTCoreLayer, E_OUTOFMEMORY);
        next(description, hResource, hRTResource);
        if (IsMade(hResource)) PlaceOfBlock(device, hResource) = block.release();
    }
};

struct FreesBlock : ForAll {
    static void Call(const auto& next, D3D10DDI_HRESOURCE hResource) {
        const OwnedBlock block(
            hResource.pDrvPrivate ? std::exchange(PlaceOfBlock(next.device, hResource), nullptr) : nullptr,
            {.hasLibraryPart = FromLibrary::IsWanted(next.device.profile)});
        next(hResource);
    }
};

// Every resource gets what the next one had, as in the next layer.
struct RotatesBlocks : ForAll {
    static HRESULT Call(const auto& next, DXGI_DDI_ARG_ROTATE_RESOURCE_IDENTITIES* record) {
        const HRESULT hr = next(record);
        const std::span resources(record->phResources, Succeeded(hr) ? record->Resources : 0);
        for (size_t i = 1; i < resources.size(); ++i)
            std::swap(PlaceOfBlock(next.device, resources[i - 1]), PlaceOfBlock(next.device, resources[i]));
        return hr;
    }
};

// --- the library ---------------------------------------------------------------------------------------------------

struct TellsLibraryOfOpened : FromLibrary {
    static void Call(const auto& next, const D3D10DDIARG_OPENRESOURCE* opening, D3D10DDI_HRESOURCE hResource,
                     RuntimeHandle hRTResource) {
        next(opening, hResource, hRTResource);
        ResourceBlock* const block = BlockOf(next.device, hResource);
        if (!block) return;
        *reinterpret_cast<void**>(reinterpret_cast<std::byte*>(block) + kLibraryPartAt) = hResource.pDrvPrivate;
        Ask(next, opening, hResource, hRTResource);
    }
};

// -------------------------------------------------------------------------------------------------------------------

template <>
struct StepsOf<&Slots::pfnCalcPrivateResourceSize> {
    using All = Steps<HasRoomForBlock>;
};
template <>
struct StepsOf<&Slots::pfnCalcPrivateOpenedResourceSize> {
    using All = Steps<HasRoomForBlock>;
};
template <>
struct StepsOf<&Slots::pfnCreateResource> {
    using All = Steps<NotesShape, PreparesEffects, MakesBlock, CreatesForEffects, LibraryMayEnd, ZeroesSmallTexels,
                      ZeroesTargets, KeepsMemoryFromRuntime>;
};
template <>
struct StepsOf<&Slots::pfnOpenResource> {
    using All = Steps<TellsLibraryOfOpened, MakesBlock>;
};
template <>
struct StepsOf<&Slots::pfnDestroyResource> {
    using All = Steps<TellsLibrary, ForgetsSurface, ReleasesTexture, FreesBlock>;
};
template <>
struct StepsOf<&DxgiSlots::pfnRotateResourceIdentities> {
    using All = Steps<TellsLibrary, MakesHeldCopy, RotatesSurfaces, RotatesBlocks>;
};
