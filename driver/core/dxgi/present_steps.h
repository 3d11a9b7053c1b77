// What all kinds of presents do.
#pragma once

#include "driver/core/passes/slice_surface.h"

namespace CORE {

// Does what is still owed to a surface, as the display reads nothing but its memory. The predicate must be off.
HRESULT PrepareToShow(Device& device, const DXGI_DDI_PRESENT_SURFACE& surface);

// What the display then reads: the pixels of a multisampled resource lie beside it.
SlicePart ShownPart(Resource& resource, uint32_t subresource);
GpuAllocation& ShownMemory(Resource& resource, uint32_t subresource);

// In the resource's own format, so that the GPU converts.
PassSurface PictureOf(Device& device, Resource& resource, const SlicePart& part, bool isWritten = false);

// For memory that the kernel driver presents. It has to be there, though no batch may have used it lately, and needs a
// fence that says when it is free again, though no command may follow.
void ReferencePresented(Device& device, GpuAllocation& memory, bool isWritten = false);

// The kernel driver keeps for each shown surface whether its flips wait for the display.
void AnnounceFlip(Device& device, GpuAllocation& memory, bool withoutWait);

// Submits what has drawn the surfaces, and all that is owed to shared ones. The next write to a shown one waits until
// the display has left it. A copy ends a frame only where nothing is presented.
enum class ShownBy { Present, Copy };
HRESULT SubmitForPresent(Device& device, ShownBy how = ShownBy::Present);

}  // namespace CORE
