// Clears that write no texel: the auxiliary surface only learns that all blocks are cleared.
#pragma once

#include "driver/core/passes/blocks/color_blocks.h"
#include "driver/core/resources/formats/clear_value.h"

namespace CORE {

// Whether whole views of the resource can be cleared so now. Blocks are marked whatever the predicate says.
bool CanClearBlocks(const Device& device, const Resource& resource);

// Clears all of a view. Nothing when the GPU has no clear value for the texel: then the caller has to write it. A
// failure is reported already.
std::optional<HRESULT> ClearBlocks(Device& device, const View& view, Resource& resource, const Texel& texel,
                                   uint32_t rowsOfBlock = kRowsOfBlock);

// What the view shows of the resource, with its auxiliary surface, in the format in which blocks were last cleared.
PassSurface SlicesOf(const Device& device, const View& view, Resource& resource);

// Whether samplers can read blocks of a single-sampled resource that are cleared to the value: where others may be
// compressed, and then only some colours.
bool CanSampleBlocks(const Device& device, const Resource& resource, const ClearValue& value);

}  // namespace CORE
