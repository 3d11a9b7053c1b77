/*
 * Turns a part of a resource, or rows of linear memory, into the surface that an internal pass
 * reads or writes. SurfaceOf picks the memory, has the adapter's layouts find the subresource in
 * it, and puts that place into a byte offset plus a first column and row, so that the surface
 * state need not know of mips and slices. Tiled volumes and multisampled textures with an
 * auxiliary surface are the exceptions: their state names the slice.
 */
#include "driver/core/passes/slice_surface.h"

#include "driver/adapter/adapter.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/resources/cpu_access/subresource_copy.h"
#include "driver/core/resources/surfaces/surface_state_template.h"

namespace CORE {
namespace {

// Which samples of a colour are equal, and not written apart, only the auxiliary surface says. It has all slices, so the
// surface state has to name one.
void ShowSamples(const Resource& resource, uint32_t slice, PassSurface& surface) {
    SurfaceState& state = surface.state;
    state.Set<surface::kSampleCode>(SampleCode(resource.desc.sampleCount));
    if (!resource.auxRecord) return;
    // With the auxiliary surface the state names the slice itself, counted from the start of the
    // memory. The place that SurfaceOf found is therefore taken out again; else the slice would be
    // counted twice.
    state.TakeAuxiliaryFrom(resource.surfaceState);
    state.Set<surface::kArray>(slice > 0);
    state.Set<surface::kFirstSlice>(slice);
    state.Set<surface::kXOffset>(0);
    state.Set<surface::kYOffset>(0);
    surface.offset = 0;
}

}  // namespace

uint32_t PlaneCountOf(const Resource& resource, const GpuAllocation* copy) {
    return !copy && resource.HasSeparateStencil() ? 2 : resource.desc.Format().planeCount;
}

TexelFormat RawTexelsOf(uint32_t elementBytes) {
    switch (elementBytes) {
        case 1:
            return {SurfaceFormat::R8_UINT, 1};
        case 2:
            return {SurfaceFormat::R16_UINT, 2};
        case 8:
            return {SurfaceFormat::R32G32_UINT, 8};
        case 16:
            return {SurfaceFormat::R32G32B32A32_UINT, 16};
        // Takes both 4 and 12 bytes: ten elements of 12 bytes are 120 bytes a row, so 30 texels.
        default:
            return {SurfaceFormat::R32_UINT, 4};
    }
}

uint32_t ElementBytesOf(const Resource& resource, uint32_t plane, const GpuAllocation* copy) {
    if (!copy && resource.HasSeparateStencil() && plane == 1) return 1;
    const SurfaceLayout& layout = copy ? *copy->layout : resource.Layout();
    return layout.request.elementBytes * (plane + 1);  // both colour differences share an element
}

PassSurface SurfaceOf(Device& device, Resource& resource, const SlicePart& part, TexelFormat format, bool isWritten) {
    const bool isStencil = !part.copy && resource.HasSeparateStencil() && part.plane == 1;
    GpuAllocation& memory = part.copy   ? *part.copy
                            : isStencil ? resource.depth->stencil
                                        : resource.AllocationOf(part.subresource);
    const SubresourceIndex index =
        part.copy ? IndexOf(resource.desc, part.subresource) : IndexInMemory(resource, part.subresource);
    // A tile of a volume holds several depth slices, of which only the surface state can name one.
    const bool isVolume = memory.tiles && resource.desc.IsVolume();
    // Where the surface state names the depth slice, it must not be added to the place as well.
    // Separate stencil has an allocation of its own, in which it is plane 0.
    const SubresourcePlace place = device.adapter.layouts->PlaceSubresource(
        *memory.layout, index.mip, index.slice + (isVolume ? 0 : part.depthSlice), isStencil ? 0 : part.plane);

    PassSurface surface{.memory = &memory, .resource = &resource, .isWritten = isWritten, .offset = place.offset};
    if (part.copy && isWritten) surface.resource = nullptr;
    SurfaceState& state = surface.state;
    if (part.copy || isStencil)
        DescribeMemory(device, memory, state);
    else
        state.TakeMemoryFrom(resource.surfaceState);
    SetSurfaceFormat(device, state, format.format);
    state.Set<surface::kType>(isVolume ? SurfaceType::ThreeD : SurfaceType::TwoD);
    if (isVolume) state.Set<surface::kFirstSlice>(part.depthSlice);
    // Counted in texels of the pass's format: a row of 1024 bytes is 256 texels of 4 bytes or 64
    // of 16.
    state.Set<surface::kWidth>(place.rowBytes / format.bytes);
    state.Set<surface::kHeight>(place.rows);
    state.Set<surface::kXOffset>(place.firstBytes / format.bytes);
    state.Set<surface::kYOffset>(place.firstRow);
    // Asks the memory, not the resource: a copy beside a multisampled texture may have one sample.
    if (memory.layout->request.sampleCount > 1) ShowSamples(resource, index.slice, surface);
    return surface;
}

PassSurface SurfaceOfRows(Device& device, const BytePlace& first, uint32_t pitch, uint32_t width, uint32_t height,
                          TexelFormat format, bool isWritten) {
    const auto& [memory, offset, buffer] = first;
    // The offset has to hold the whole start of the rows, since no first column or row is set
    // here.
    PassSurface surface{
        .memory = &memory, .resource = isWritten ? buffer : nullptr, .isWritten = isWritten, .offset = offset};
    SurfaceState& state = surface.state;
    SetSurfaceFormat(device, state, format.format);
    state.Set<surface::kMemoryControl>(MemoryControl(device, memory));
    state.Set<surface::kType>(SurfaceType::TwoD);
    state.Set<surface::kWidth>(width);
    state.Set<surface::kHeight>(height);
    state.Set<surface::kPitch>(pitch);
    return surface;
}

}  // namespace CORE
