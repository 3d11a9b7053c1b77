/*
 * Clears unordered access views by drawing finished texels to them as raw render targets, so that
 * no format conversion touches the bits. As with render targets, a clear of the whole view may
 * wait or just mark blocks; otherwise the memory is settled and drawn to. Buffers are laid out as
 * rows of surfaces, run by run, and textures are drawn slice by slice. The device functions turn
 * the application's four numbers into a texel before anything else happens.
 */
#include "driver/core/passes/clears/unordered_access_clear.h"

#include "driver/core/device/entry_points.h"
#include "driver/core/passes/clears/clear_rectangles.h"
#include "driver/core/passes/clears/target_fast_clear.h"
#include "driver/core/passes/clears/waiting_clears.h"
#include "driver/core/passes/settling.h"
#include "driver/core/passes/slice_surface.h"
#include "driver/core/resources/surfaces/surface_state_template.h"

namespace CORE {
namespace {

// The texel's bits reach memory as they are. What else reads it may do so from any cache.
PassDescription DescriptionFor(uint32_t width, uint32_t height) {
    return {.kernel = kClearTargetKernel, .width = width, .height = height, .closing = Barrier::FullCacheFlush};
}

PassRectangle Painted(float left, float top, float right, float bottom, const Texel& texel) {
    return {left, top, right, bottom, texel, texel, texel};
}

// --- buffers ---------------------------------------------------------------------------------------------------------

// Texels of a buffer one after another, as rows of a surface.
class BufferClear {
public:
    // A raw view is cleared in texels of 4 bytes, another one by the pitch in its surface state.
    // The pass is made for the largest surface, because the rows of each run differ in size.
    BufferClear(Device& device, View& view, const Texel& texel)
        : device_(device),
          view_(view),
          texel_(texel),
          format_(RawTexelsOf(IsRaw(view) ? sizeof(uint32_t) : view.surfaceState.Get<surface::kPitch>())),
          pass_(device, DescriptionFor(kMostTexels, kMostTexels)) {}

    // The entries of a raw view are bytes: 256 of them are 64 texels.
    uint32_t TexelCount() const {
        const uint32_t entries = view_.surfaceState.EntryCount();
        return IsRaw(view_) ? entries / format_.bytes : entries;
    }

    // Clears from first up to, but not including, end. Each run of at most kMostCopyTexels is
    // split into rectangles that follow one another in memory, and the offset moves on by what
    // each of them covers. It is computed in 64 bits, as the product of texel and size may not fit
    // into 32.
    void Clear(uint32_t first, uint32_t end) {
        for (uint32_t count; first < end; first += count) {
            count = std::min(end - first, kMostCopyTexels);
            uint64_t offset = view_.offset + uint64_t{first} * format_.bytes;
            for (const CopyRectangle& rows : CopyRectanglesOf(count, format_.bytes)) {
                // A rectangle without width is unused; it adds nothing to the offset either.
                if (rows.width > 0) ClearRows(offset, rows.width, rows.height);
                offset += uint64_t{rows.width} * rows.height * format_.bytes;
            }
        }
    }

    HRESULT Finish() { return pass_.Finish(); }

private:
    static constexpr uint32_t kMostTexels = 16384;  // side by side or below one another

    static bool IsRaw(const View& view) { return view.surfaceState.Format() == SurfaceFormat::Raw; }

    void ClearRows(uint64_t offset, uint32_t width, uint32_t height) {
        const PassRectangle rows = Painted(0, 0, static_cast<float>(width), static_cast<float>(height), texel_);
        // The pitch is exactly the width in bytes, so each row begins where the one before ends
        // and the rectangle covers one unbroken stretch of the buffer. With 4 bytes to a texel,
        // 100 by 3 texels are 1200 bytes.
        PassSurface surface = SurfaceOfRows(device_, BytesOf(*view_.cachedResource, offset), width * format_.bytes,
                                            width, height, format_, true);
        pass_.SetRectangles({&rows, 1});
        pass_.Draw({&surface, 1});
    }

    Device& device_;
    View& view_;
    const Texel texel_;
    const TexelFormat format_;
    // Shared by all runs, so Finish is called once, after the last Clear.
    InternalPass pass_;
};

HRESULT ClearBuffer(Device& device, View& view, const Texel& texel, std::span<const D3D10_DDI_RECT> rectangles) {
    BufferClear clear(device, view, texel);
    // A buffer is a single row. Of a rectangle, left and right choose the texels, while top and
    // bottom merely have to include row 0: one that starts at row 1 clears nothing.
    const D3D10_DDI_RECT extent{0, 0, static_cast<INT>(clear.TexelCount()), 1};
    if (rectangles.empty()) rectangles = {&extent, 1};
    for (const D3D10_DDI_RECT& rectangle : rectangles) {
        const D3D10_DDI_RECT area = Intersect(rectangle, extent);
        if (!IsEmpty(area)) clear.Clear(area.left, area.right);
    }
    return clear.Finish();
}

// --- textures --------------------------------------------------------------------------------------------------------

PassSurface SliceOf(Device& device, const View& view, uint32_t slice) {
    Resource& resource = *view.cachedResource;
    const uint32_t texelBytes = FormatOf(view.format).elementBytes;
    // Texels larger than those of the resource's format, such as 2 bytes against 1, mean that the
    // view shows the other plane.
    SlicePart part{.plane = texelBytes > resource.desc.Format().elementBytes};
    if (resource.desc.IsVolume()) {
        // Each mip of a volume is one subresource, and the slice lies within it.
        part.subresource = view.firstMip;
        part.depthSlice = slice;
    } else {
        // Subresources run through all mips of a slice before the next slice: with 10 mips, mip 2
        // of slice 3 is number 32.
        part.subresource = slice * resource.desc.mipLevels + view.firstMip;
    }
    return SurfaceOf(device, resource, part, RawTexelsOf(texelBytes), true);
}

HRESULT ClearTexture(Device& device, View& view, const Texel& texel, std::span<const D3D10_DDI_RECT> rectangles) {
    const SurfaceState& state = view.surfaceState;
    const D3D10_DDI_RECT extent =
        ExtentOfMip(state.Get<surface::kWidth>(), state.Get<surface::kHeight>(), view.firstMip);
    if (rectangles.empty()) rectangles = {&extent, 1};

    InternalPass pass(device,
                      DescriptionFor(static_cast<uint32_t>(extent.right), static_cast<uint32_t>(extent.bottom)));
    // Rectangles are set one at a time, each drawn to all slices of the view. Those that lie
    // outside the mip are passed over.
    for (const D3D10_DDI_RECT& rectangle : rectangles) {
        const D3D10_DDI_RECT area = Intersect(rectangle, extent);
        if (IsEmpty(area)) continue;
        const PassRectangle painted = Painted(static_cast<float>(area.left), static_cast<float>(area.top),
                                              static_cast<float>(area.right), static_cast<float>(area.bottom), texel);
        pass.SetRectangles({&painted, 1});
        for (uint32_t slice = view.firstSlice; slice < view.firstSlice + view.sliceCount; ++slice) {
            PassSurface target = SliceOf(device, view, slice);
            pass.Draw({&target, 1});
        }
    }
    return pass.Finish();
}

}  // namespace

HRESULT ClearUnorderedAccess(Device& device, View& view, const Texel& texel,
                             std::span<const D3D10_DDI_RECT> rectangles) {
    Resource* const resource = RefreshView(device, view);
    if (!resource) return S_OK;
    if (rectangles.empty() && CanWait(device, view, *resource))
        return LetWait(device, *resource, AccessClear{view, texel});

    if (const HRESULT hr = PrepareResourceForUse(device, *resource); Failed(hr)) return hr;
    // Marks blocks with the row count for accessed surfaces instead of the default. If the GPU has
    // no clear value for the texel, the clear goes on below.
    if (rectangles.empty() && CanClearBlocks(device, *resource))
        if (const auto cleared = ClearBlocks(device, view, *resource, texel, kRowsOfAccessedBlock)) return *cleared;
    // The passes that follow write raw texels straight to memory, so what the resource still keeps
    // elsewhere has to be settled there first.
    if (const HRESULT hr = SettleMemory(device, *resource); Failed(hr)) return hr;
    const auto clear = resource->desc.IsBuffer() ? ClearBuffer : ClearTexture;
    return clear(device, view, texel, rectangles);
}

// --- device functions ------------------------------------------------------------------------------------------------

void DDI_CALL ClearUnorderedAccessViewUint(D3D10DDI_HDEVICE hDevice, D3D11DDI_HUNORDEREDACCESSVIEW hView,
                                           const UINT* pValues) {
    auto* const view = ViewFrom<UnorderedAccessView>(hView);
    if (!view) return;
    const std::array<uint32_t, 4> channels = {pValues[0], pValues[1], pValues[2], pValues[3]};
    // The integers aren't converted by value: TexelIn gets them as they are, while the float
    // version below passes a colour.
    ClearUnorderedAccess(DeviceFrom(hDevice), *view, TexelIn(*view, channels));
}

void DDI_CALL ClearUnorderedAccessViewFloat(D3D10DDI_HDEVICE hDevice, D3D11DDI_HUNORDEREDACCESSVIEW hView,
                                            const FLOAT* pValues) {
    if (auto* const view = ViewFrom<UnorderedAccessView>(hView))
        ClearUnorderedAccess(DeviceFrom(hDevice), *view, TexelIn(*view, ColorFrom(pValues)));
}

}  // namespace CORE
