// What drawing and dispatches share of the views that shaders write through.
#pragma once

#include "driver/core/device/device.h"
#include "driver/core/resources/views/views.h"

#include <span>

namespace CORE {

// Carries out what waits for the view's resource, and notes that its contents will change. For targets too.
void PrepareToWrite(Device& device, const View& view, StateGroup group);

// Kernels write to the surface itself, past what lies beside it.
void PrepareUav(Device& device, const View& view, StateGroup group);
SurfaceState UavSurface(Device& device, UnorderedAccessView& view);

// Counters are given once, and not again when the runtime repeats the call. Null: they stay as they are.
void SetHiddenCounters(Device& device, std::span<const D3D11DDI_HUNORDEREDACCESSVIEW> views, const UINT* counts);

// Puts views into the compute stage's table, from this entry on.
void BindComputeUavs(Device& device, uint32_t tableIndex, std::span<const D3D11DDI_HUNORDEREDACCESSVIEW> views);

}  // namespace CORE
