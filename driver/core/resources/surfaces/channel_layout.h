// Textures that hold the channels of a picture apart: red, green and blue each have a slice. An element there has one
// channel of neighbouring texels, a byte for each.
#pragma once

#include "driver/core/resources/resource.h"

namespace CORE {

// They say so to whoever opens them.
inline constexpr LayoutFlag kFourNeighbours{3}, kThreeNeighbours{4};

inline constexpr uint32_t kChannelSlices = 4;

// How many texels share an element; 0 where channels are together as usual.
inline uint32_t NeighboursIn(const LayoutFlags& flags) {
    return flags.Has(kFourNeighbours) ? 4 : flags.Has(kThreeNeighbours) ? 3 : 0;
}
inline uint32_t NeighboursIn(const Resource& resource) {
    return NeighboursIn(resource.Layout().request.flags);
}

// Only for pictures with four bytes a texel and a single subresource.
inline bool CanHoldChannelsApart(const ResourceDesc& desc) {
    return desc.dimension == D3D10DDIRESOURCE_TEXTURE2D && desc.SubresourceCount() == 1 && desc.sampleCount == 1 &&
           desc.Format().elementBytes == 4 && desc.Format().channelBits[0] == 8 && !desc.isPrimary;
}

// Describes the memory of such a texture in place of the picture.
inline void HoldChannelsApart(ResourceDesc& desc, uint32_t neighbours) {
    desc.arraySize = kChannelSlices;
    for (UINT* width : {&desc.mip0.TexelWidth, &desc.mip0.PhysicalWidth})
        *width = (*width + neighbours - 1) / neighbours;
}

// For a layout from elsewhere that says so.
inline bool HasRoomForChannels(const LayoutRequest& request) {
    return request.type == LayoutType::Texture2D && request.arraySize == kChannelSlices && request.maxLod == 0 &&
           request.sampleCount == 1 && request.elementBytes == 4 && request.flags.Has(LayoutFlag::Linear);
}

}  // namespace CORE
