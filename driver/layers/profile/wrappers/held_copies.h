// XCom 2 and Batman: Arkham Origins draw an effect in many passes: each reads a texture and fills a target, which is
// then copied into the texture for the next one. The layer holds such a copy back. When the next pass overwrites all of
// the target, its texels need not be copied but only to move; whatever else might see the texture has the copy made
// first.
#pragma once

#include "driver/common/hash.h"
#include "driver/common/made_objects.h"
#include "driver/layers/profile/wrappers/effects.h"
#include "driver/layers/profile/wrappers/library.h"
#include "driver/layers/profile/wrappers/resource_block.h"

#include <cstring>

// Creation steps store a fact behind an object's memory, and binding steps read it back into
// device.copies, which so describes what the next draw reads and fills. The draw of a known pixel
// shader calls BeginPass; HoldsCopies then sets isHeld instead of copying. Calls that might see
// the texels go through MakesHeldCopy, which carries out what still waits. For each kind of
// object, the room added, the note written and the note read must agree in type and offset.
struct ForPasses {
    static bool IsWanted(const Profile& profile) { return profile.Is(App::XCom2, App::BatmanArkhamOrigins); }
};

void MakeHeldCopy(ProfileDevice& device, UINT flags = 0);
void BeginPass(ProfileDevice& device);
void EndReleasedTextures(ProfileDevice& device);
TextureShape ShapeOf(const D3D11DDIARG_CREATERESOURCE& creation);

// Around calls that may read or write texels.
struct MakesHeldCopy : ForPasses {
    static auto Call(const auto& next, auto... arguments) {
        // No flags are given, so the target keeps its texels. Where nothing is held, this costs
        // one test.
        if (next.device.copies.isHeld) MakeHeldCopy(next.device);
        return next(arguments...);
    }
};

// --- what is bound -------------------------------------------------------------------------------------------------

// What the layer notes of an object stands behind the next layer's part of its memory.
template <class Note>
Note NoteOf(const void* object, SIZE_T nextBytes) {
    // Starts as zero, so that a null object reads as no texture, no flag or hash 0.
    Note note{};
    // Copied by bytes, as the next layer's size need not leave the note aligned: after 20 bytes, a
    // pointer would stand at offset 20.
    if (object) std::memcpy(&note, static_cast<const std::byte*>(object) + nextBytes, sizeof note);
    return note;
}
template <class Note>
void PutNote(void* object, SIZE_T nextBytes, const Note& note) {
    if (object) std::memcpy(static_cast<std::byte*>(object) + nextBytes, &note, sizeof note);
}
template <class Note>
struct MakesRoomFor : ForPasses {
    // If the next layer wants 40 bytes, a pointer of 8 makes it 48, and the note stands at offset
    // 40. The matching field of nextBytes must hold that 40.
    static SIZE_T Call(const auto& next, auto... arguments) { return next(arguments...) + sizeof(Note); }
};

// Of an object that will be bound: what describe(device, creation) says.
template <SIZE_T NextBytes::* ofObject, auto describe>
struct NotesCreation : ForPasses {
    // The return type of describe sets how many bytes are written, so it has to be the type for
    // which the size step made room: UINT for states, ResourceBlock* for views.
    static void Call(const auto& next, const auto* creation, auto handle, RuntimeHandle hRTObject) {
        next(creation, handle, hRTObject);
        PutNote(handle.pDrvPrivate, next.device.nextBytes.*ofObject, describe(next.device, *creation));
    }
};
inline constexpr auto kTextureOf = [](const ProfileDevice& device, const auto& view) -> ResourceBlock* {
    ResourceBlock* const block = BlockOf(device, view.hDrvResource);
    // A texture that can't move is noted as null, and CanChangePlaces then refuses the pair, so no
    // copy of it is held.
    return block && MayMove(*block) ? block : nullptr;
};

struct NotesHash : ForPasses {
    static void Call(const auto& next, const UINT* code, D3D10DDI_HSHADER hShader, RuntimeHandle hRTShader,
                     const D3D11_1DDIARG_STAGE_IO_SIGNATURES* signatures) {
        next(code, hShader, hRTShader, signatures);
        // The second dword of shader code is its length in dwords, so the hash covers the whole of
        // it.
        PutNote(hShader.pDrvPrivate, next.device.nextBytes.shader, HashDwords64({code, code[1]}));
    }
};

// The passes go by what is bound, so the library can't keep that from the driver.
struct NotesTexture : ForPasses, TakesOver {
    static void Call(const auto& next, UINT start, UINT count, const D3D10DDI_HSHADERRESOURCEVIEW* views) {
        // Only slot 0 counts for a pass. A call that starts at slot 1 leaves the note as it is,
        // and so does one with no views.
        if (start == 0 && count != 0)
            next.device.copies.texture = NoteOf<ResourceBlock*>(views->pDrvPrivate, next.device.nextBytes.shaderView);
        next(start, count, views);
    }
};

struct NotesTarget : ForPasses, TakesOver {
    static void Call(const auto& next, const D3D10DDI_HRENDERTARGETVIEW* views, UINT count, UINT numToClear,
                     D3D10DDI_HDEPTHSTENCILVIEW hDepthStencil, auto... arguments) {
        // With a count of 0 the array is not read. Of several targets only the first is noted.
        const void* const first = count == 0 ? nullptr : views->pDrvPrivate;
        next.device.copies.target = NoteOf<ResourceBlock*>(first, next.device.nextBytes.targetView);
        // A depth test might reject pixels, so ReplacesTarget takes any depth buffer as a sign
        // that old texels may stay.
        next.device.copies.output.hasDepth = hDepthStencil.pDrvPrivate != nullptr;
        next(views, count, numToClear, hDepthStencil, arguments...);
    }
};

struct NotesPixelShader : ForPasses {
    static void Call(const auto& next, D3D10DDI_HSHADER hShader, auto... interfaces) {
        // Without a shader this becomes 0, which matches neither of the hashes that DrawsPass is
        // given below.
        next.device.copies.pixelShader = NoteOf<uint64_t>(hShader.pDrvPrivate, next.device.nextBytes.shader);
        next(hShader, interfaces...);
    }
};

// --- what decides whether a pass leaves anything of its target -----------------------------------------------------

inline constexpr auto kMayKeepTexels = [](const ProfileDevice&, const D3D11_1_DDI_BLEND_DESC& blending) -> UINT {
    constexpr UINT kAllChannels = 0xF;
    const D3D11_1_DDI_RENDER_TARGET_BLEND_DESC& target = blending.RenderTarget[0];
    // Each of these can let old texels through: blending and logic operations may read them, a
    // write mask of 0x7 leaves alpha as it was, and alpha to coverage may drop the pixel.
    return blending.AlphaToCoverageEnable || target.BlendEnable || target.LogicOpEnable ||
           target.RenderTargetWriteMask != kAllChannels;
};
inline constexpr auto kHasScissor = [](const ProfileDevice&, const D3DWDDM2_0DDI_RASTERIZER_DESC& rasterizer) -> UINT {
    return rasterizer.ScissorEnable != 0;
};

struct NotesBlending : ForPasses {
    static void Call(const auto& next, D3D10DDI_HBLENDSTATE hState, const FLOAT* factor, UINT sampleMask) {
        // Textures that may move have one sample, so only bit 0 of the mask matters: with
        // 0xFFFFFFFE nothing would be written. A null state reads as 0, which fits the default of
        // writing all channels without blending.
        next.device.copies.output.mayKeepTexels =
            NoteOf<UINT>(hState.pDrvPrivate, next.device.nextBytes.blendState) || !(sampleMask & 1);
        next(hState, factor, sampleMask);
    }
};
struct NotesRasterizer : ForPasses {
    static void Call(const auto& next, D3D10DDI_HRASTERIZERSTATE hState) {
        next.device.copies.output.hasScissor = NoteOf<UINT>(hState.pDrvPrivate, next.device.nextBytes.rasterizerState);
        next(hState);
    }
};
struct NotesViewport : ForPasses {
    static void Call(const auto& next, UINT count, UINT numToClear, const D3D10_DDI_VIEWPORT* viewports) {
        // With a count of 0 the empty viewport covers no target, so ReplacesTarget says no.
        next.device.copies.output.viewport = count ? *viewports : D3D10_DDI_VIEWPORT{};
        next(count, numToClear, viewports);
    }
};
struct NotesScissor : ForPasses {
    static void Call(const auto& next, UINT count, UINT numToClear, const D3D10_DDI_RECT* rectangles) {
        // An empty rectangle counts as a cut, but only while the rasterizer state has the scissor
        // on.
        next.device.copies.output.scissor = count ? *rectangles : D3D10_DDI_RECT{};
        next(count, numToClear, rectangles);
    }
};

// -------------------------------------------------------------------------------------------------------------------

struct ForPassesOrEffects {
    static bool IsWanted(const Profile& profile) {
        return ForPasses::IsWanted(profile) || ForEffects::IsWanted(profile);
    }
};

// In flushes and presents.
struct EndsReleased : ForPassesOrEffects {
    static auto Call(const auto& next, auto... arguments) {
        next.device.EndReleased();
        return next(arguments...);
    }
};

// No callback brings it back after the layer has drawn something itself.
struct NotesPredicate : ForPassesOrEffects {
    static void Call(const auto& next, D3D10DDI_HQUERY hQuery, BOOL value) {
        next.device.predicate = {hQuery, value};
        next(hQuery, value);
    }
};

// --- passes --------------------------------------------------------------------------------------------------------

template <App app, uint64_t pixelShader>
struct DrawsPass : TakesOver {
    static bool IsWanted(const Profile& profile) { return profile.Is(app); }
    static void Call(const auto& next, auto... arguments) {
        // Before the draw, since the draw may read the texture for which a copy still waits.
        if (next.device.copies.pixelShader == pixelShader) BeginPass(next.device);
        next(arguments...);
    }
};

struct HoldsCopies : ForPasses, TakesOver {
    static void Call(const auto& next, D3D10DDI_HRESOURCE hDst, UINT dstSubresource, UINT x, UINT y, UINT z,
                     D3D10DDI_HRESOURCE hSrc, UINT srcSubresource, const D3D10_DDI_BOX* box, UINT flags) {
        HeldCopies& copies = next.device.copies;
        // The test of passTarget keeps two resources without blocks from matching, as null would
        // equal null.
        const bool isOfPass = copies.passTarget && BlockOf(next.device, hSrc) == copies.passTarget &&
                              BlockOf(next.device, hDst) == copies.passTexture;
        // The values are joined by OR, so one that isn't zero is enough to make the copy a partial
        // one.
        const bool isWhole = (dstSubresource | x | y | z | srcSubresource) == 0 && !box;
        // Under a predicate the driver might skip the copy, so it has to decide at once. Otherwise
        // next is not called, and the copy exists only as isHeld until it is made or the pass
        // takes the texels.
        if (isOfPass && isWhole && !next.device.predicate.query.pDrvPrivate)
            copies.isHeld = true;
        else
            next(hDst, dstSubresource, x, y, z, hSrc, srcSubresource, box, flags);
    }
};

// --- textures ------------------------------------------------------------------------------------------------------

struct NotesShape : ForPasses {
    static void Call(const auto& next, const D3D11DDIARG_CREATERESOURCE* creation, D3D10DDI_HRESOURCE hResource,
                     RuntimeHandle hRTResource) {
        next(creation, hResource, hRTResource);
        ResourceBlock* const block = BlockOf(next.device, hResource);
        if (!block) return;
        block->shape = ShapeOf(*creation);
        // The block needs a handle of its own, because a released texture is destroyed only later,
        // when the application's handle may be gone.
        block->texture = LastingHandle(hResource);
    }
};

// The runtime takes memory back with the resource for which it was made. What may move belongs to the driver alone.
struct KeepsMemoryFromRuntime : ForPasses {
    static void Call(const auto& next, const D3D11DDIARG_CREATERESOURCE* creation, D3D10DDI_HRESOURCE hResource,
                     RuntimeHandle hRTResource) {
        // ShapeOf is asked directly, as there is no block before the resource is made. NotesShape
        // asks it too, so both agree on what may move.
        const bool mayMove = creation && ShapeOf(*creation) != TextureShape();
        next(creation, hResource, mayMove ? nullptr : hRTResource);
    }
};

// A copy that waits may still need it.
struct ReleasesTexture : ForPasses {
    static void Call(const auto& next, D3D10DDI_HRESOURCE hResource) {
        HeldCopies& copies = next.device.copies;
        ResourceBlock* const block = IsMade(hResource) ? BlockOf(next.device, hResource) : nullptr;
        // EndReleasedTextures destroys it later and calls the next layer directly, so steps after
        // this one don't hear of it. Once areOver is set, nothing is put off any more.
        if (block && MayMove(*block) && !copies.areOver)
            copies.released.Add(*block);
        else
            next(hResource);
    }
};

// -------------------------------------------------------------------------------------------------------------------

template <>
struct StepsOf<&Slots::pfnDrawIndexed> {
    using All = Steps<AsksLibrary, DrawsPass<App::XCom2, 0x670791CD56D235CA>, MakesHeldCopy>;
};
// BeginPass clears isHeld when it settles a copy, so MakesHeldCopy then finds nothing to do. In
// the other order the copy would be made in full before the pass could take the texels. Draws with
// other shaders get the full copy.
template <>
struct StepsOf<&Slots::pfnDraw> {
    using All = Steps<AsksLibrary, DrawsPass<App::BatmanArkhamOrigins, 0xD8A03C26E9FD1B73>, MakesHeldCopy>;
};
// ProcessesCopied may exchange the source, so HoldsCopies must judge what it hands on. A copy that
// isn't held goes on to MakesHeldCopy, so that an earlier one is made before it.
template <>
struct StepsOf<&Slots::pfnResourceCopyRegion> {
    using All = Steps<AsksLibrary, ProcessesCopied, HoldsCopies, MakesHeldCopy>;
};
// The library's room is added to the sum, so it lies behind the note: 40 bytes for the next layer,
// 8 for the pointer, then the library's.
template <>
struct StepsOf<&Slots::pfnCalcPrivateShaderResourceViewSize> {
    using All = Steps<AddsRoomForLibrary, MakesRoomFor<ResourceBlock*>>;
};
template <>
struct StepsOf<&Slots::pfnCreateShaderResourceView> {
    using All = Steps<AsksLibrary, NotesCreation<&NextBytes::shaderView, kTextureOf>>;
};
template <>
struct StepsOf<&Slots::pfnCalcPrivateRenderTargetViewSize> {
    using All = Steps<AddsRoomForLibrary, MakesRoomFor<ResourceBlock*>>;
};
template <>
struct StepsOf<&Slots::pfnCreateRenderTargetView> {
    using All = Steps<AsksLibrary, NotesCreation<&NextBytes::targetView, kTextureOf>>;
};
// Binding reads no texels, so a held copy may wait through it until the draw.
template <>
struct StepsOf<&Slots::pfnPsSetShaderResources> {
    using All = Steps<AsksLibrary, NotesTexture>;
};
template <>
struct StepsOf<&Slots::pfnSetRenderTargets> {
    using All = Steps<AsksLibrary, NotesTarget>;
};
template <>
struct StepsOf<&Slots::pfnCalcPrivateBlendStateSize> {
    using All = Steps<AddsRoomForLibrary, MakesRoomFor<UINT>>;
};
template <>
struct StepsOf<&Slots::pfnCreateBlendState> {
    using All = Steps<AsksLibrary, NotesCreation<&NextBytes::blendState, kMayKeepTexels>>;
};
template <>
struct StepsOf<&Slots::pfnSetBlendState> {
    using All = Steps<AsksLibrary, NotesBlending>;
};
template <>
struct StepsOf<&Slots::pfnCalcPrivateRasterizerStateSize> {
    using All = Steps<AddsRoomForLibrary, MakesRoomFor<UINT>>;
};
template <>
struct StepsOf<&Slots::pfnCreateRasterizerState> {
    using All = Steps<AsksLibrary, NotesCreation<&NextBytes::rasterizerState, kHasScissor>>;
};
template <>
struct StepsOf<&Slots::pfnSetRasterizerState> {
    using All = Steps<AsksLibrary, NotesRasterizer>;
};
template <>
struct StepsOf<&Slots::pfnSetViewports> {
    using All = Steps<AsksLibrary, NotesViewport>;
};
template <>
struct StepsOf<&Slots::pfnSetScissorRects> {
    using All = Steps<AsksLibrary, NotesScissor>;
};
