/*
 * Translates the description of a resource into requests for the surface-layout library; nothing
 * is allocated here. MainSurface combines shape, flags, usage, protection and sharing, each worked
 * out by a helper of its own. Most surfaces beside it start from the same shape, so that their
 * mips, slices and samples match, and then override what differs. Small linear helpers such as the
 * clear value and the fill counter state their few fields directly.
 */
#include "driver/core/resources/surfaces/surface_requests.h"

#include <algorithm>

namespace CORE {
namespace {

// Kept with the memory; it names the kind of protection.
uint32_t ProtectionOf(const ResourceDesc& desc) {
    // RequestBeside and MainSurface both take the value from here, so a protected resource and its
    // stencil or auxiliary surface carry the same one.
    return desc.Has(kResourceMiscProtected) ? 0x3000F : 0;
}

// --- usage ---------------------------------------------------------------------------------------------------------

struct UsageRule {
    uint32_t binds;  // all of them
    MemoryUsage usage;
    // Used for tiled resources. It equals `usage` in the rows for constant, index, vertex and
    // stream-output buffers.
    MemoryUsage tiledUsage;
};

// The first rule that applies holds, and the last one always does.
constexpr UsageRule kUsageRules[] = {
    {D3D10_DDI_BIND_RENDER_TARGET | D3D10_DDI_BIND_SHADER_RESOURCE, MemoryUsage::SampledTarget,
     MemoryUsage::TiledSampledTarget},
    {D3D10_DDI_BIND_RENDER_TARGET, MemoryUsage::RenderTarget, MemoryUsage::TiledRenderTarget},
    {D3D10_DDI_BIND_SHADER_RESOURCE, MemoryUsage::ShaderResource, MemoryUsage::TiledShaderResource},
    {D3D11_DDI_BIND_UNORDERED_ACCESS, MemoryUsage::UnorderedAccess, MemoryUsage::TiledUnorderedAccess},
    {D3D10_DDI_BIND_CONSTANT_BUFFER, MemoryUsage::ConstantBuffer, MemoryUsage::ConstantBuffer},
    {D3D10_DDI_BIND_DEPTH_STENCIL, MemoryUsage::DepthStencil, MemoryUsage::TiledDepthStencil},
    {D3D10_DDI_BIND_STREAM_OUTPUT, MemoryUsage::StreamOutput, MemoryUsage::StreamOutput},
    {D3D10_DDI_BIND_INDEX_BUFFER, MemoryUsage::IndexBuffer, MemoryUsage::IndexBuffer},
    {D3D10_DDI_BIND_VERTEX_BUFFER, MemoryUsage::VertexBuffer, MemoryUsage::VertexBuffer},
    {0, MemoryUsage::None, MemoryUsage::None},
};

// What the memory of such a resource is for, which decides how the GPU caches it.
MemoryUsage UsageOf(const ResourceDesc& desc) {
    // These cases come before the table, because such resources may have binds too, and a rule
    // would then match and hide what matters more.
    if (desc.Has(D3DWDDM1_3DDI_RESOURCE_MISC_TILE_POOL)) return MemoryUsage::TilePool;
    if (desc.IsCrossAdapter()) return MemoryUsage::CrossAdapter;
    if (desc.usage == D3D10_DDI_USAGE_STAGING) return MemoryUsage::Staging;
    const bool isDrawn = desc.Binds(D3D10_DDI_BIND_RENDER_TARGET | D3D10_DDI_BIND_SHADER_RESOURCE);
    if (desc.isPrimary && desc.Binds(D3D10_DDI_BIND_PRESENT) && isDrawn) return MemoryUsage::PrimarySurface;

    // A rule matches if the resource has at least its binds; further ones don't matter. A buffer
    // bound for shaders and as vertex buffer thus becomes ShaderResource, whose row comes first.
    // The last rule asks for no bind, so the search can't come back empty and `rule` may be read
    // unchecked.
    const auto* const rule = std::ranges::find_if(
        kUsageRules, [&](const UsageRule& each) { return (desc.bindFlags & each.binds) == each.binds; });
    const MemoryUsage usage = desc.IsTiled() ? rule->tiledUsage : rule->usage;
    // Tests the result of the table, so a tiled resource, which has TiledSampledTarget by now, is
    // not affected.
    const bool isApart = kFamily == Family::Kin9 && usage == MemoryUsage::SampledTarget && desc.primaryIndirect;
    return isApart ? MemoryUsage::SampledTargetAlternate : usage;
}

// --- shape ---------------------------------------------------------------------------------------------------------

LayoutType TypeOf(const ResourceDesc& desc) {
    switch (desc.dimension) {
        case D3D10DDIRESOURCE_TEXTURE1D:  // depth surfaces have rows of tiles
            // ShapeOf gives it a height of at least 1, so it is a valid 2D surface of one row.
            return desc.IsDepthStencil() ? LayoutType::Texture2D : LayoutType::Texture1D;
        case D3D10DDIRESOURCE_TEXTURE2D:
            return LayoutType::Texture2D;
        case D3D10DDIRESOURCE_TEXTURE3D:
            return LayoutType::Texture3D;
        case D3D10DDIRESOURCE_TEXTURECUBE:
            return LayoutType::Cube;
        default:
            return LayoutType::Buffer;
    }
}

// What all surfaces of a texture have in common.
LayoutRequest ShapeOf(const ResourceDesc& desc) {
    // The description counts the faces of a cube, the library counts cubes: an arraySize of 12
    // becomes 2.
    const bool isCube = desc.dimension == D3D10DDIRESOURCE_TEXTURECUBE;
    // Sizes are in texels of the largest mip. There has to be at least one mip level, since maxLod
    // is the index of the last: 9 levels give 8. A height of 0 is raised to 1.
    return {
        .type = TypeOf(desc),
        .samplePattern = desc.samplePattern,
        .sampleCount = desc.sampleCount,
        .width = desc.mip0.TexelWidth,
        .height = std::max(desc.mip0.TexelHeight, 1u),
        .depth = desc.IsVolume() ? desc.mip0.TexelDepth : 1,
        .maxLod = desc.mipLevels - 1,
        .arraySize = isCube ? std::max(desc.arraySize / kCubeFaces, 1u) : desc.arraySize,
    };
}

// The common start for textures' surfaces that the CPU has no regular business with: they ask for
// local memory and are not kept mapped. The caller still has to set a format where one is needed.
LayoutRequest RequestBeside(const ResourceDesc& desc, LayoutFlags flags, MemoryUsage usage) {
    LayoutRequest request = ShapeOf(desc);
    request.flags = flags;
    request.flags.Set(LayoutFlag::LocalMemory);
    request.flags.Set(LayoutFlag::NotKeptMapped);
    request.usage = usage;
    request.protection = ProtectionOf(desc);
    return request;
}

LayoutFlags FlagsOf(const ResourceDesc& desc) {
    LayoutFlags flags;
    // Shader resources and unordered access have no entry in kBindingFlags, so these binds leave
    // no trace in the flags.
    for (const BindingFlag& binding : kBindingFlags)
        if (desc.Binds(binding.bind)) flags.Set(binding.flag);
    flags.Set(LayoutFlag::Primary, desc.isPrimary);
    flags.Set(LayoutFlag::CrossProcess, desc.IsShared());
    flags.Set(LayoutFlag::TiledResource, desc.IsTiled());

    // Mapping hands out rows as they lie; dynamic textures are the exception, whose new contents are put in place
    // later.
    const bool isStaging = desc.usage == D3D10_DDI_USAGE_STAGING;
    flags.Set(LayoutFlag::Staging, isStaging);
    flags.Set(LayoutFlag::CpuCached, isStaging);
    // A dynamic texture has mapFlags and yet isn't made linear by them. A dynamic buffer still is,
    // because buffers are linear in any case.
    const bool isMappedInPlace = desc.mapFlags && desc.usage != D3D10_DDI_USAGE_DYNAMIC;
    flags.Set(LayoutFlag::Linear, desc.IsBuffer() || isMappedInPlace || desc.IsCrossAdapter());
    // Goes by mapFlags and not by Linear: a dynamic texture is not linear, but stays out of local
    // memory all the same.
    flags.Set(LayoutFlag::LocalMemory, !desc.mapFlags && !desc.IsCrossAdapter());
    return flags;
}

uint32_t SharingOf(const ResourceDesc& desc) {
    // Starts from whether the CPU may map the resource, then adds a bit for each restriction it
    // was created with.
    uint32_t sharing = desc.mapFlags ? 0 : kNotMappable;
    for (const SharingFlag& flag : kSharingFlags) sharing |= desc.Has(flag.misc) ? flag.sharing : 0;
    return sharing;
}

void DescribeDisplay(const DXGI_DDI_PRIMARY_DESC* primary, LayoutRequest& request) {
    // Without a display mode the three fields keep the values they have in the request.
    if (!primary) return;
    request.refreshNumerator = primary->ModeDesc.RefreshRate.Numerator;
    request.refreshDenominator = primary->ModeDesc.RefreshRate.Denominator;
    request.vidPnSourceId = primary->VidPnSourceId;
}

}  // namespace

LayoutRequest MainSurface(const ResourceDesc& desc, const DXGI_DDI_PRIMARY_DESC* primary, bool compressed) {
    // The width of a buffer is its size in bytes, so neither the shape of a texture nor the
    // elements of a format apply to it.
    LayoutRequest request =
        desc.IsBuffer() ? LayoutRequest{.width = desc.ByteSize(), .structureBytes = desc.byteStride} : ShapeOf(desc);
    if (!desc.IsBuffer()) {
        DescribeElements(desc.format, desc.IsDepthStencil(), request);
        DescribeDisplay(primary, request);
    }
    request.flags = FlagsOf(desc);
    // Has to follow the line above, which replaces the flags as a whole. With AuxiliaryInside the
    // auxiliary surface becomes part of this layout, where AdoptAuxiliary looks for its size.
    if (compressed)
        for (const auto flag : {LayoutFlag::Compressible, LayoutFlag::RenderCompression, LayoutFlag::AuxiliaryInside})
            request.flags.Set(flag);
    request.usage = UsageOf(desc);
    request.protection = ProtectionOf(desc);
    request.sharing = SharingOf(desc);
    return request;
}

LayoutRequest StencilSurface(const ResourceDesc& desc, bool compressed) {
    // The shape is that of the depth surface, samples and mips included, so the same coordinates
    // lead to the same texel in both.
    LayoutRequest request = RequestBeside(desc, {LayoutFlag::Stencil, LayoutFlag::TileY}, MemoryUsage::Stencil);
    request.format = LayoutFormat::Stencil;
    request.flags.Set(LayoutFlag::Compressible, compressed);
    request.flags.Set(LayoutFlag::RenderCompression, compressed);
    return request;
}

LayoutRequest HierarchicalDepthSurface(const ResourceDesc& desc) {
    return RequestBeside(desc, {LayoutFlag::HierarchicalDepth, LayoutFlag::TileY}, MemoryUsage::HierarchicalDepth);
}

LayoutRequest HierarchicalClearValue(const ResourceDesc& desc) {
    // Sixteen bytes in a row, for which the shape of the texture has no meaning; hence
    // RequestBeside isn't used.
    return {
        .flags = {LayoutFlag::DriverSurface, LayoutFlag::Hidden, LayoutFlag::Linear, LayoutFlag::LocalMemory},
        .protection = ProtectionOf(desc),
        .width = 16,
    };
}

LayoutRequest AuxiliarySurface(const ResourceDesc& desc) {
    LayoutRequest request = RequestBeside(desc, {LayoutFlag::Compressible, LayoutFlag::TileY}, MemoryUsage::Auxiliary);
    // The format follows the size of an element of the main surface, while width and height stay
    // those of its texels.
    switch (desc.Format().elementBytes) {
        case 4:
            request.format = LayoutFormat::Auxiliary32;
            break;
        case 8:
            request.format = LayoutFormat::Auxiliary64;
            break;
        case 16:
            request.format = LayoutFormat::Auxiliary128;
            break;
    }
    // The slices of a volume are those of an array.
    request.type = LayoutType::Texture2D;
    // A volume of 64x64x16 becomes an array of 16 slices, and a 2D array of 6 keeps its 6, as its
    // depth is 1. The depth must be read here before the next line resets it.
    request.arraySize = std::max(desc.arraySize, request.depth);
    request.depth = 1;
    return request;
}

LayoutRequest ResolveSurface(const ResourceDesc& desc, const DXGI_DDI_PRIMARY_DESC* primary) {
    LayoutRequest request = RequestBeside(
        desc, {LayoutFlag::RenderTarget, LayoutFlag::DriverSurface, LayoutFlag::Hidden, LayoutFlag::TileX},
        desc.isPrimary ? MemoryUsage::PrimarySurface : MemoryUsage::RenderTarget);
    request.flags.Set(LayoutFlag::Primary, desc.isPrimary);
    // From here on, what ShapeOf copied from the multisampled texture is overridden: one sample,
    // one mip and one slice are left.
    request.samplePattern = SamplePattern::Standard;
    request.sampleCount = 1;
    request.maxLod = 0;
    request.arraySize = 1;
    DescribeElements(desc.format, false, request);
    DescribeDisplay(primary, request);
    return request;
}

LayoutRequest MapCopy(const ResourceDesc& desc) {
    // Mips and slices are kept as they are, so a subresource has the same index in the copy.
    // Unlike the surfaces from RequestBeside, this one is for the CPU: cached, linear and without
    // a wish for local memory.
    LayoutRequest request = ShapeOf(desc);
    request.flags = {LayoutFlag::Staging, LayoutFlag::CpuCached, LayoutFlag::Linear, LayoutFlag::DriverSurface,
                     LayoutFlag::NotKeptMapped};
    request.usage = UsageOf(desc);
    // Passing false describes a depth format like any other, which keeps stencil in the element
    // instead of in a surface of its own.
    DescribeElements(desc.format, false, request);
    return request;
}

LayoutRequest FilledSizeCounter(const ResourceDesc& desc) {
    // Room for a single 32-bit number, 4 bytes in all.
    return {
        .flags = {LayoutFlag::FilledSize, LayoutFlag::Linear},
        .usage = MemoryUsage::StreamOutput,
        .protection = ProtectionOf(desc),
        .width = sizeof(uint32_t),
    };
}

}  // namespace CORE
