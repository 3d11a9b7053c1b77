/*
 * Prepares two things for later GPU work on a resource: the surface state that describes it, and
 * the rectangles that cover its bytes in a copy. BuildResourceSurfaceState fills a fresh state
 * from the description, the layout of the memory and any auxiliary surface, so the resource's
 * surfaces have to be allocated before it is called. CopyRectanglesOf needs no memory; it treats
 * the contents as plain texels, 16 bytes wide for a resource, whatever its real format is.
 */
#include "driver/core/resources/surfaces/surface_state_template.h"

#include "driver/adapter/adapter.h"
#include "driver/core/memory/gpu_access.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {
namespace {

// Formats that some adapters want to be told apart by kBit31.
bool IsSmallNormalised(SurfaceFormat format) {
    // Each of these has one or two channels and takes at most two bytes a texel.
    switch (format) {
        case SurfaceFormat::R8_UNORM:
        case SurfaceFormat::R8_SNORM:
        case SurfaceFormat::R8G8_UNORM:
        case SurfaceFormat::R8G8_SNORM:
        case SurfaceFormat::R16_UNORM:
        case SurfaceFormat::R16_SNORM:
            return true;
        default:
            return false;
    }
}

// Chooses among three kinds: constant data, elements of a format, or raw bytes when the format has
// no element size. In the second case 1024 bytes with elements of 16 give 64 elements, and bytes
// that don't fill an element are not counted. The check of elementBytes also keeps the division
// from meeting a zero.
void DescribeBuffer(const Device& device, const Resource& resource, SurfaceState& state) {
    const ResourceDesc& desc = resource.desc;
    const FormatInfo& format = desc.Format();
    if (desc.Binds(D3D10_DDI_BIND_CONSTANT_BUFFER))
        state = DataBuffer(desc.ByteSize(), 0);
    else if (format.elementBytes)
        state.MakeBuffer(format.surfaceFormat, format.elementBytes, desc.ByteSize() / format.elementBytes);
    else
        state.MakeBuffer(SurfaceFormat::Raw, 1, desc.ByteSize());
    // Sets the format that is already there once more, so that buffers get kBit31 by the same rule
    // as textures.
    SetSurfaceFormat(device, state, state.Format());
    state.Set<surface::kMemoryControl>(MemoryControl(device, resource.main));
}

void DescribeTexture(const Device& device, Resource& resource, SurfaceState& state) {
    const ResourceDesc& desc = resource.desc;
    const FormatInfo& format = desc.Format();
    const bool isCube = desc.dimension == D3D10DDIRESOURCE_TEXTURECUBE;
    // With separate slices each has an allocation of its own, and the state describes the first.
    // Otherwise faces are turned into cubes: 12 slices of a cube texture count as 2.
    const uint32_t slices = resource.slices ? 1 : desc.arraySize / (isCube ? kCubeFaces : 1);

    SetSurfaceFormat(device, state, SurfaceFormatOf(desc.format, desc.IsDepthStencil()));
    DescribeMemory(device, resource.Allocations().front(), state);
    state.Set<surface::kType>(SurfaceTypeOf(desc.dimension));
    state.Set<surface::kCubeFaces>(isCube ? kAllCubeFaces : 0);
    state.Set<surface::kArray>(slices > 1);
    // The size is given in blocks, rounded up: a width of 10 with blocks of 4 gives 3. For formats
    // without blocks, a block width of 1 leaves the width as it is.
    state.Set<surface::kWidth>((desc.mip0.TexelWidth + format.blockWidth - 1) / format.blockWidth);
    state.Set<surface::kHeight>((desc.mip0.TexelHeight + format.blockHeight - 1) / format.blockHeight);
    // One field serves both purposes: the depth of a volume, or the number of slices of anything
    // else.
    state.Set<surface::kDepth>(desc.IsVolume() ? desc.mip0.TexelDepth : slices);
    if (desc.IsVolume()) state.Set<surface::kTargetExtent>(desc.mip0.TexelDepth);
    state.Set<surface::kSampleCode>(SampleCode(desc.sampleCount));
    state.Set<surface::kLevel>(desc.mipLevels - 1);
}

void SetAuxiliary(SurfaceState& state, AuxiliaryMode mode, uint32_t pitch, uint32_t sliceRows) {
    state.Set<surface::kAuxiliaryMode>(mode);
    state.Set<surface::kAuxiliaryPitch>(pitch);
    state.Set<surface::kAuxiliarySliceRows>(sliceRows);
}

// Small surfaces are sampled faster without.
bool IsSampledWithHierarchicalDepth(const Device& device, const Resource& resource) {
    constexpr uint64_t kSmallest16BitSurface = 8 << 20;
    const AdapterInfo& info = device.info;
    // Without a hierarchical surface, or with several samples a texel, there is nothing to decide.
    if (!resource.depth || !resource.depth->IsHierarchical() || resource.desc.sampleCount != 1) return false;
    if (info.Has(adapter_info::kNoSampledHierarchicalDepth)) return false;
    if (resource.desc.format != DXGI_FORMAT_D16_UNORM && info.Has(adapter_info::kHierarchicalDepth16Only)) return false;
    // The limit concerns elements of two bytes: their surface has to be larger than 8 MiB, and one
    // of exactly that size doesn't qualify. Wider elements pass at any size.
    return resource.Layout().request.elementBytes != sizeof(uint16_t) ||
           resource.main.surfaceSize > kSmallest16BitSurface;
}

void DescribeAuxiliary(const Device& device, const Resource& resource, SurfaceState& state) {
    // Hierarchical depth is tried first. If neither it nor a record exists, the auxiliary fields
    // of the state stay untouched.
    if (IsSampledWithHierarchicalDepth(device, resource)) {
        const SurfaceLayout& layout = *resource.depth->hierarchical.layout;
        SetAuxiliary(state, AuxiliaryMode::HierarchicalDepth, layout.rowPitch, layout.sliceRows);
    } else if (const AuxRecord* record = resource.auxRecord.get()) {
        // A surface that can do both is described as compressed.
        const auto mode = resource.Compresses() ? AuxiliaryMode::ColorCompression : AuxiliaryMode::FastClear;
        const SurfaceLayout& layout = record->own ? *record->own.layout : resource.Layout();
        // With memory of its own the auxiliary surface is the whole layout, so the usual pitch
        // applies. Behind the main surface, rowPitch would be that of the texels, and the
        // auxiliary fields have to be read instead.
        if (record->own)
            SetAuxiliary(state, mode, layout.rowPitch, layout.sliceRows);
        else
            SetAuxiliary(state, mode, layout.auxiliaryPitch, layout.auxiliarySliceRows);
    }
}

}  // namespace

SurfaceType SurfaceTypeOf(D3D10DDIRESOURCE_TYPE dimension) {
    // Indexed by the value of the dimension, so the order has to follow that enumeration. Values
    // past the end give Null.
    static constexpr SurfaceType kTypes[] = {
        SurfaceType::Null,    // unused
        SurfaceType::Buffer,  // buffer
        SurfaceType::OneD,    // 1D
        SurfaceType::TwoD,    // 2D
        SurfaceType::ThreeD,  // 3D
        SurfaceType::Cube,    // cube
        SurfaceType::Buffer,  // buffer with flags
    };
    return dimension < std::size(kTypes) ? kTypes[dimension] : SurfaceType::Null;
}

void SetSurfaceFormat(const Device& device, SurfaceState& state, SurfaceFormat format) {
    state.SetFormat(format);
    if constexpr (kFamily == Family::Kin11) {
        // On Kin11 the bit is set for each format except the small normalised ones, and for those
        // too unless the adapter has this field. Other families leave it alone.
        const bool apart = device.info.Has(adapter_info::kSmallNormalisedFormats) && IsSmallNormalised(format);
        state.Set<surface::kBit31>(!apart);
    }
}

void DescribeMemory(const Device& device, const GpuAllocation& memory, SurfaceState& state) {
    // The values come from the layout the library made and not from the request, so the memory
    // must have its layout by now.
    const SurfaceLayout& layout = *memory.layout;
    state.Set<surface::kMemoryControl>(MemoryControl(device, memory));
    state.Set<surface::kTileMode>(layout.tileMode);
    state.Set<surface::kVerticalAlignment>(layout.verticalAlignment);
    state.Set<surface::kHorizontalAlignment>(layout.horizontalAlignment);
    state.Set<surface::kPitch>(layout.rowPitch);
    state.Set<surface::kSliceRows>(layout.sliceRows);
    state.Set<surface::kTiledResourceMode>(layout.tiledResourceMode);
    state.Set<surface::kMipTailStart>(layout.mipTailStart);
}

// Flat, the fields of one dword are put together before it is written.
[[gnu::flatten]] void BuildResourceSurfaceState(const Device& device, Resource& resource) {
    // Built in a local and stored at the end, so a second call leaves nothing behind from the
    // first.
    SurfaceState state;
    if (resource.desc.IsBuffer()) {
        DescribeBuffer(device, resource, state);
    } else {
        DescribeTexture(device, resource, state);
        DescribeAuxiliary(device, resource, state);
    }
    resource.surfaceState = state;
    // The state above describes the first plane; the place of the second is looked up once here
    // and kept with the resource.
    if (resource.desc.Format().planeCount > 1)
        resource.secondPlane = device.adapter.layouts->PlaceSubresource(resource.Layout(), 0, 0, 1);
}

// --- the bytes of a resource ---------------------------------------------------------------------------------------

namespace {

constexpr uint32_t kCopyTexelBytes = 16;

// A surface is no wider than the first.
std::array<CopyRectangle, 3> TextureRectangles(uint32_t texels, uint32_t height) {
    constexpr uint32_t kWidest = 16384;
    // 20000 texels are split into 16384 and 3616. A row that fits uses one rectangle and leaves
    // the other two empty.
    if (texels <= kWidest) return {CopyRectangle{.width = texels, .height = height}};
    return {CopyRectangle{.width = kWidest, .height = height},
            CopyRectangle{.width = texels - kWidest, .height = height, .offset = height * kWidest * kCopyTexelBytes}};
}

constexpr uint32_t CopyTexelsIn(uint64_t bytes) {
    // Rounds up so that the last bytes are covered: 100 bytes take 7 texels, which span 112.
    return static_cast<uint32_t>((bytes + kCopyTexelBytes - 1) / kCopyTexelBytes);
}

}  // namespace

// As many wide rows as there are, then four equal ones, then what is left.
std::array<CopyRectangle, 3> CopyRectanglesOf(uint32_t texels, uint32_t texelBytes) {
    // Take 100003 texels. The first rectangle has 12 rows of 8192 and covers 98304. Of the 1699
    // left, the second takes 4 rows of 424, which is 1696, and the third the last 3. Rectangles
    // that aren't needed stay empty.
    constexpr uint32_t kWide = 8192, kHeight = 4;
    std::array<CopyRectangle, 3> rectangles;
    uint32_t done = 0;
    const auto cover = [&](CopyRectangle& rectangle, uint32_t width, uint32_t height) {
        // Rows are packed without gaps, and the offset is what earlier rectangles have covered.
        // `done` may therefore grow only after it was used.
        rectangle = {width, height, width * texelBytes, done * texelBytes};
        done += width * height;
    };
    // Rounds the rows down to a multiple of 4, so fewer than 32768 texels remain and the second
    // rectangle stays narrower than 8192. At exactly 32768 this step is skipped, and the second
    // takes them all as 8192 by 4.
    if (texels > kWide * kHeight) cover(rectangles[0], kWide, texels / kWide / kHeight * kHeight);
    if (texels - done >= kHeight) cover(rectangles[1], (texels - done) / kHeight, kHeight);
    if (texels > done) cover(rectangles[2], texels - done, 1);
    return rectangles;
}

std::array<CopyRectangle, 3> CopyRectanglesOf(const ResourceDesc& desc) {
    if (desc.IsBuffer()) return CopyRectanglesOf(CopyTexelsIn(desc.ByteSize()), kCopyTexelBytes);
    // Other dimensions get three empty rectangles.
    if (desc.dimension != D3D10DDIRESOURCE_TEXTURE2D) return {};
    // Multiplied in 64 bits, so that a wide row can't overflow. A row of 1920 texels with 4 bytes
    // has 7680 bytes, or 480 copy texels.
    const uint64_t rowBytes = uint64_t{desc.mip0.TexelWidth} * desc.Format().elementBytes;
    return TextureRectangles(CopyTexelsIn(rowBytes), desc.mip0.TexelHeight);
}

}  // namespace CORE
