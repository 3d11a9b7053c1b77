// What the layer keeps beside every resource. The way to it lies in the resource's own memory, behind the next layer's
// part, and moves with the identity of the resource.
#pragma once

#include "driver/common/pooled.h"
#include "driver/layers/profile/profile_device.h"

#include <cstring>
#include <memory>
#include <new>

// XCom 2 and Batman: Arkham Origins only, of textures that may stand for each other.
struct TextureShape {
    DXGI_FORMAT format;  // unknown: the texture is none of these
    UINT width, height, bindFlags;

    friend bool operator==(const TextureShape&, const TextureShape&) = default;
};

struct ResourceBlock : Pooled<ResourceBlock> {
    TextureShape shape;
    D3D10DDI_HRESOURCE texture;   // lasts; of one with a shape
    ResourceBlock* nextReleased;  // such a texture, from its release on
    UINT miscFlags;               // with effects only
};
// With a profile library, its part lies here, behind room for more of the layer's.
inline constexpr uint32_t kLibraryPartAt = 80;
static_assert(sizeof(ResourceBlock) <= kLibraryPartAt);

// What the layer adds to the memory of a resource.
inline constexpr SIZE_T kResourceBytes = 20;

inline ResourceBlock*& PlaceOfBlock(const ProfileDevice& device, D3D10DDI_HRESOURCE hResource) {
    auto* const memory = static_cast<std::byte*>(hResource.pDrvPrivate);
    return *reinterpret_cast<ResourceBlock**>(memory + device.nextBytes.resource);
}

// Null without a resource, and for one that nobody made.
inline ResourceBlock* BlockOf(const ProfileDevice& device, D3D10DDI_HRESOURCE hResource) {
    return hResource.pDrvPrivate ? PlaceOfBlock(device, hResource) : nullptr;
}

// Whether the block is that of a texture that may stand for others.
inline bool MayMove(const ResourceBlock& block) {
    return block.shape.format != DXGI_FORMAT_UNKNOWN;
}

struct FreeBlock {
    bool hasLibraryPart;

    void operator()(ResourceBlock* block) const { hasLibraryPart ? ::operator delete(block) : delete block; }
};
using OwnedBlock = std::unique_ptr<ResourceBlock, FreeBlock>;

// All zeros. Null when memory is short.
inline ResourceBlock* MakeBlock(uint32_t libraryBytes) {
    static_assert(__STDCPP_DEFAULT_NEW_ALIGNMENT__ >= 16);  // as the library expects it
    if (libraryBytes == 0) return new (std::nothrow) ResourceBlock{};
    const size_t bytes = kLibraryPartAt + libraryBytes;
    void* const memory = ::operator new(bytes, std::nothrow);
    return memory ? ::new (std::memset(memory, 0, bytes)) ResourceBlock{} : nullptr;
}
