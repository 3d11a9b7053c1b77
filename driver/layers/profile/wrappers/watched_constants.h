// F1 2012 has a pixel shader that draws by the value of one constant for thousands of pixels. The layer follows that
// value wherever the game writes it.
#pragma once

#include "driver/layers/profile/wrappers/library.h"
#include "driver/layers/profile/wrappers/resource_block.h"

#include <cstring>
#include <utility>

struct ForF1_2012 {
    static bool IsWanted(const Profile& profile) { return profile.Is(App::F1_2012); }
};

inline constexpr uint32_t kWatchedAt = 272;
// The value takes bytes 272 to 275, so buffers and updates have to reach at least 276 bytes.
inline constexpr uint32_t kWatchedEnd = kWatchedAt + sizeof(uint32_t);

inline WatchedConstants* ConstantsOf(const ProfileDevice& device, D3D10DDI_HRESOURCE hBuffer) {
    ResourceBlock* const block = BlockOf(device, hBuffer);
    return block ? &block->constants : nullptr;
}

// Takes the value from what is written to a buffer, which begins at its first byte.
inline void Watch(const ProfileDevice& device, D3D10DDI_HRESOURCE hBuffer, const void* contents) {
    WatchedConstants* const constants = ConstantsOf(device, hBuffer);
    // The size is 0 unless NotesConstantBuffers has set it, as blocks begin zeroed, so other
    // resources drop out here. A constant buffer of 256 bytes does too, while one of 288 is read.
    if (!constants || !contents || constants->bytes < kWatchedEnd) return;
    std::memcpy(&constants->value, static_cast<const std::byte*>(contents) + kWatchedAt, sizeof constants->value);
}

// --- steps ---------------------------------------------------------------------------------------------------------

struct NotesConstantBuffers : ForF1_2012 {
    static void Call(const auto& next, const D3D11DDIARG_CREATERESOURCE* creation, D3D10DDI_HRESOURCE hResource,
                     RuntimeHandle hRTResource) {
        // The block is in place only after the creation, and is missing when that failed. For a
        // buffer, the width of the first mip is its size in bytes.
        next(creation, hResource, hRTResource);
        ResourceBlock* const block = BlockOf(next.device, hResource);
        if (block && creation->BindFlags & D3D10_DDI_BIND_CONSTANT_BUFFER)
            block->constants.bytes = creation->pMipInfoList->TexelWidth;
    }
};

// What is mapped is only written until the buffer is unmapped. A map that failed has nothing to look at.
struct NotesMaps : ForF1_2012 {
    static void Call(const auto& next, D3D10DDI_HRESOURCE hResource, UINT subresource, D3D10_DDI_MAP mapType,
                     UINT mapFlags, D3D10DDI_MAPPED_SUBRESOURCE* mapped) {
        // The call returns nothing, so a null that is still there afterwards shows that nothing
        // was mapped.
        if (mapped) mapped->pData = nullptr;
        next(hResource, subresource, mapType, mapFlags, mapped);
        if (WatchedConstants* const constants = ConstantsOf(next.device, hResource))
            constants->mapped = mapped && !next.answer ? mapped->pData : nullptr;
    }
};

struct WatchesMapped : ForF1_2012 {
    static void Call(const auto& next, D3D10DDI_HRESOURCE hResource, UINT subresource) {
        // Has to come before the unmap, after which the memory may be gone. Taking the pointer out
        // of the block keeps a later unmap from reading it again.
        if (WatchedConstants* const constants = ConstantsOf(next.device, hResource))
            Watch(next.device, hResource, std::exchange(constants->mapped, nullptr));
        next(hResource, subresource);
    }
};

struct WatchesUpdates : ForF1_2012 {
    static void Call(const auto& next, D3D10DDI_HRESOURCE hDst, UINT subresource, const D3D10_DDI_BOX* box,
                     const void* contents, UINT rowPitch, UINT depthPitch, UINT copyFlags) {
        // With a box, the contents begin at the box and not at the buffer's first byte, so offset
        // 272 would hit something else. The row pitch stands for the length of the contents: at
        // 256 bytes the read would run past them. Updates that are left out keep the value noted
        // before.
        if (!box && rowPitch >= kWatchedEnd) Watch(next.device, hDst, contents);
        next(hDst, subresource, box, contents, rowPitch, depthPitch, copyFlags);
    }
};

struct NotesPixelConstants : ForF1_2012 {
    static void Call(const auto& next, UINT start, UINT count, const D3D10DDI_HRESOURCE* buffers,
                     const UINT* firstConstants, const UINT* constantCounts) {
        // Only slot 0 matters. A call with start 0 and count 3 notes the first buffer alone, and
        // one with start 1 leaves the noted buffer as it is, since slot 0 stays bound.
        if (start == 0 && count != 0) {
            // With an offset, the shader's byte 272 isn't the buffer's, so the watched value
            // wouldn't be the one it reads. No buffer is noted then.
            const bool beginsLater = firstConstants && *firstConstants != 0;
            next.device.pixelConstants = beginsLater ? D3D10DDI_HRESOURCE() : *buffers;
        }
        next(start, count, buffers, firstConstants, constantCounts);
    }
};

// -------------------------------------------------------------------------------------------------------------------

template <>
struct StepsOf<&Slots::pfnDynamicConstantBufferMapDiscard> {
    using All = Steps<AsksLibrary, NotesMaps>;
};
template <>
struct StepsOf<&Slots::pfnDynamicConstantBufferMapNoOverwrite> {
    using All = Steps<AsksLibrary, NotesMaps>;
};
template <>
struct StepsOf<&Slots::pfnDynamicConstantBufferUnmap> {
    using All = Steps<AsksLibrary, WatchesMapped>;
};
template <>
struct StepsOf<&Slots::pfnDefaultConstantBufferUpdateSubresourceUP> {
    using All = Steps<AsksLibrary, WatchesUpdates>;
};
template <>
struct StepsOf<&Slots::pfnPsSetConstantBuffers> {
    using All = Steps<AsksLibrary, NotesPixelConstants>;
};
