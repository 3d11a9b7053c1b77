// What the runtime asks about formats and surfaces before it uses them.
#include "driver/adapter/adapter.h"
#include "driver/core/device/device.h"
#include "driver/core/device/entry_points.h"
#include "driver/core/resources/resource.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {
namespace {

constexpr uint32_t kVideoOutput = 0x8000;

// The adapter's own part in what a format can do: video, as far as the layout library knows of it.
uint32_t AddVideo(Adapter& adapter, uint32_t format, uint32_t support) {
    // The decoding bit is one of the mask's, so a format that can be decoded also loses
    // kNotSupported below.
    constexpr uint32_t kVideoMask = 0x18E0, kDecoding = 0x20;
    const uint32_t video = adapter.layouts->VideoCaps(format);
    support |= video & kVideoMask;
    // One video ability is enough to count as supported. Without this the answer would carry both
    // the ability and its denial.
    if (video & kVideoMask) support &= ~FormatInfo::kNotSupported;
    if (!(video & kDecoding)) return support;

    // Decoding alone does not earn kVideoOutput: NV12 and YUY2 need their own bit from the
    // adapter, and Y210 and Y216 need the Kin11 family.
    const bool hasOutput = (format == DXGI_FORMAT_NV12 && adapter.info.Has(adapter_info::kNv12Decode)) ||
                           (format == DXGI_FORMAT_YUY2 && adapter.info.Has(adapter_info::kYuy2Decode)) ||
                           (kFamily == Family::Kin11 && (format == DXGI_FORMAT_Y210 || format == DXGI_FORMAT_Y216));
    return support | (hasOutput ? kVideoOutput : 0);
}

bool HasSampleCount(uint32_t format, uint32_t count, bool tiled) {
    // The bit at position n stands for n samples, so that a shift by the count answers the
    // question.
    constexpr uint32_t kCounts = 1 << 16 | 1 << 8 | 1 << 4 | 1 << 2 | 1 << 1;
    // The limit on the count also keeps the shift below within 32 bits. Private formats, which lie
    // beyond kDxgiFormatCount, are refused here.
    if (format >= kDxgiFormatCount || count > 16) return false;
    const FormatInfo& info = FormatOf(format);
    // Tiled resources have 1 or 4 samples, and 4 only if a texel is smaller than 16 bytes.
    if (tiled && count != 1 && (count != 4 || info.elementBytes == 16)) return false;
    // Counts of 0 or 3 find a clear bit and fail. Formats with one sample a texel have only bit 1
    // set.
    return (info.multisampled ? kCounts : 1 << 1) >> count & 1;
}

// Whether the display may change from one surface to the other with no copy between them.
bool CanFlip(const Resource& from, const Resource& to, bool immediately) {
    // Any flip needs equal element sizes and row pitches, and one sample a texel on both sides.
    const FormatInfo &fromFormat = from.desc.Format(), &toFormat = to.desc.Format();
    if (fromFormat.elementBytes != toFormat.elementBytes || from.Layout().rowPitch != to.Layout().rowPitch)
        return false;
    // An immediate flip asks for more: the surface format and the tiling must be the same too.
    if (immediately &&
        (fromFormat.surfaceFormat != toFormat.surfaceFormat || from.Layout().tileMode != to.Layout().tileMode))
        return false;
    return from.desc.sampleCount == 1 && to.desc.sampleCount == 1;
}

}  // namespace

void DDI_CALL CheckFormatSupport(D3D10DDI_HDEVICE hDevice, DXGI_FORMAT format, UINT* pCaps) {
    if (!pCaps) return;
    // Numbers beyond the runtime's formats are answered at once, without asking the layout
    // library.
    const bool isKnown = format < kDxgiFormatCount;
    *pCaps =
        isKnown ? AddVideo(DeviceFrom(hDevice).adapter, format, FormatOf(format).support) : FormatInfo::kNotSupported;
}

void DDI_CALL CheckMultisampleQualityLevels(D3D10DDI_HDEVICE, DXGI_FORMAT format, UINT sampleCount, UINT flags,
                                            UINT* pLevels) {
    constexpr UINT kTiledResource = 1;
    // The bool becomes the number of quality levels: 1 for a count that works, 0 for one that
    // doesn't.
    if (pLevels) *pLevels = HasSampleCount(format, sampleCount, flags & kTiledResource);
}

void DDI_CALL CheckDirectFlipSupport(D3D10DDI_HDEVICE hDevice, D3D10DDI_HRESOURCE hResource1,
                                     D3D10DDI_HRESOURCE hResource2, UINT flags, BOOL* pSupported) {
    constexpr UINT kImmediate = 1;
    if (!pSupported) return;
    // If either is null the answer is no, and CanFlip is not reached.
    const Resource *from = ResourceFrom(hResource1), *to = ResourceFrom(hResource2);
    const bool isOff = DeviceFrom(hDevice).info.Has(adapter_info::kNoDirectFlip);
    *pSupported = !isOff && from && to && CanFlip(*from, *to, flags & kImmediate);
}

}  // namespace CORE
