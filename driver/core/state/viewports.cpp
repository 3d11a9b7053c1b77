// Viewports and scissor rectangles. Those that the application leaves out are empty, and only a shader that chooses its
// viewport can meet them.
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/hardware/commands/state_pointers.h"
#include "driver/core/hardware/records/viewport.h"
#include "driver/core/state/pipeline_facts.h"
#include "kernel_driver/adapter_fields.h"

#include <cmath>
#include <span>

namespace CORE {
namespace {

constexpr float kFarthestPixel = 16384;  // as large as targets can be, and as far as the rasterizer reaches

// From clip space, in which the viewport goes from -1 to 1, to pixels on one axis.
struct Axis {
    float scale, offset;

    float ToClip(float pixel) const { return (pixel - offset) / scale; }
};

// What lies inside the rasterizer's reach needs no clipping: pixels outside the viewport are left out anyway.
void WidenGuardBand(const Axis& axis, float& from, float& to) {
    if (axis.scale == 0) return;
    const float one = axis.ToClip(-kFarthestPixel), other = axis.ToClip(kFarthestPixel);
    from = std::min(one, other);
    to = std::max(one, other);
}

// Viewports have whole pixels: those whose left or upper edge they hold.
Extent PixelsOf(const D3D10_DDI_VIEWPORT& viewport) {
    constexpr float kBeforeNext = 1.0f / 32;  // so that it makes no difference whether the end itself counts
    const auto end = [](float from, float size) { return std::floor(from + size) - kBeforeNext; };
    return {std::floor(viewport.TopLeftX), end(viewport.TopLeftX, viewport.Width), std::floor(viewport.TopLeftY),
            end(viewport.TopLeftY, viewport.Height)};
}

SfClipViewport TransformOf(const D3D10_DDI_VIEWPORT& viewport) {
    const Axis x{viewport.Width / 2, viewport.TopLeftX + viewport.Width / 2};
    const Axis y{viewport.Height / -2, viewport.TopLeftY + viewport.Height / 2};  // clip space points up
    SfClipViewport record{
        .extent = PixelsOf(viewport),
        .scale = {x.scale, y.scale, viewport.MaxDepth - viewport.MinDepth},
        .offset = {x.offset, y.offset, viewport.MinDepth},
    };
    WidenGuardBand(x, record.guardBand.left, record.guardBand.right);
    WidenGuardBand(y, record.guardBand.top, record.guardBand.bottom);
    return record;
}

// The runtime's rectangles end before their right and bottom edge, the hardware's with it.
ScissorRecord ScissorRecordOf(const D3D10_DDI_RECT& rectangle) {
    constexpr ScissorRecord kAll, kNothing{.left = 1, .top = 1, .right = 0, .bottom = 0};
    const auto clamp = [](INT value, uint32_t most) { return std::clamp<INT>(value, 0, static_cast<INT>(most + 1)); };
    const INT left = clamp(rectangle.left, kAll.right), right = clamp(rectangle.right, kAll.right);
    const INT top = clamp(rectangle.top, kAll.bottom), bottom = clamp(rectangle.bottom, kAll.bottom);
    if (left >= right || top >= bottom) return kNothing;
    return {static_cast<uint32_t>(left), static_cast<uint32_t>(top), static_cast<uint32_t>(right - 1),
            static_cast<uint32_t>(bottom - 1)};
}

// Writes one record after the other, for as many viewports as the bound shaders may choose from.
template <class Record, class Given, class Translate>
uint32_t WriteRecords(Device& device, uint32_t alignment, std::span<const Given> given, Translate translate) {
    const uint32_t count = device.facts.choosesViewport ? kMostViewports : 1;
    const HeapSpace space = device.commands.dynamicHeap.Take(count * SizeOf<Record>, alignment);
    auto* next = reinterpret_cast<uint32_t*>(space.cpu);
    for (uint32_t i = 0; i < count; ++i, next += SizeOf<Record> / sizeof *next)
        StoreDwords(next, translate(i < given.size() ? given[i] : Given{}).Dwords());
    return space.offset;
}

// An array may be missing altogether.
template <class Given>
std::span<const Given> GivenRecords(const Given* records, UINT count) {
    return {records, records ? std::min(count, kMostViewports) : 0};
}

}  // namespace

void DDI_CALL SetViewports(D3D10DDI_HDEVICE hDevice, UINT count, UINT, const D3D10_DDI_VIEWPORT* pViewports) {
    constexpr SpaceNeed kNeed{
        .commands = SizeOf<SfClipViewportPointer, CcViewportPointer, ExtraState>,
        .dynamic = 2 * kStateAlignment + kMostViewports * SizeOf<SfClipViewport, CcViewport>,
    };
    Device& device = DeviceFrom(hDevice);
    if (Failed(BeginGraphicsCall(device, kNeed))) return;

    const auto viewports = GivenRecords(pViewports, count);
    CommandStream& stream = device.commands.stream;
    stream.Write(SfClipViewportPointer{WriteRecords<SfClipViewport>(device, kStateAlignment, viewports, TransformOf)},
                 CcViewportPointer{WriteRecords<CcViewport>(device, kStateAlignment, viewports,
                                                            [](const D3D10_DDI_VIEWPORT& viewport) {
                                                                return CcViewport{viewport.MinDepth, viewport.MaxDepth};
                                                            })});
    if (kFamily == Family::Kin11 && device.info.Has(adapter_info::kExtraState)) stream.Write(ExtraState{});
    NoteSent(device, StateGroup::Viewports);
}

void DDI_CALL SetScissorRects(D3D10DDI_HDEVICE hDevice, UINT count, UINT, const D3D10_DDI_RECT* pRects) {
    constexpr SpaceNeed kNeed{
        .commands = SizeOf<ScissorPointer>,
        .dynamic = kStateAlignment + kMostViewports * SizeOf<ScissorRecord>,
    };
    Device& device = DeviceFrom(hDevice);
    if (Failed(BeginGraphicsCall(device, kNeed))) return;

    const uint32_t offset =
        WriteRecords<ScissorRecord>(device, kStateAlignment, GivenRecords(pRects, count), ScissorRecordOf);
    device.commands.stream.Write(ScissorPointer{offset});
    NoteSent(device, StateGroup::Scissors);
}

}  // namespace CORE
