/*
 * Runs the chain of compute shaders that smooths a picture in place, slice by slice. One pass
 * finds edges and corners, a second blends along the lines and lists the results, and a third
 * writes them into the picture. The second and third are dispatched indirectly, with group counts
 * that countWork_ puts into the control buffer just before. The lists between the passes belong to
 * the surface, while shaders and control buffer are shared by all surfaces.
 */
#include "driver/postfx/passes/anti_aliasing.h"

#include <algorithm>

namespace postfx {
namespace {

// Starts out as zeros, because a buffer without contents could hold anything and its numbers are
// read as counts.
D3D10DDI_HRESOURCE MakeControlBuffer(Objects& objects) {
    static constexpr std::array<std::byte, AaControl::kBytes> kZeros{};
    return objects.CreateBuffer(
        AaControl::kBytes, D3D11_DDI_BIND_UNORDERED_ACCESS, kZeros.data(),
        D3D11_DDI_RESOURCE_MISC_DRAWINDIRECT_ARGS | D3D11_DDI_RESOURCE_MISC_BUFFER_ALLOW_RAW_VIEWS);
}

// The float and sRGB formats are sorted out first. Packed is left for R10G10B10A2 on devices that
// can't store it directly.
ColorStore StoreOf(const Device& device, DXGI_FORMAT format) {
    if (IsFloat(format)) return ColorStore::Float;
    if (IsSrgb(format)) return ColorStore::Srgb;
    return format == DXGI_FORMAT_R10G10B10A2_UNORM && !StoresTenBits(device) ? ColorStore::Packed : ColorStore::Plain;
}

}  // namespace

// The members are initialised in the order of their declaration, so objects_ must stay ahead of
// whatever is created from it, and control_ ahead of its view. The shaders in both arrays must
// follow the order of ColorRange and ColorStore, whose values Process uses as indices.
AntiAliasing::AntiAliasing(Device& device, DrawnPictures& drawn)
    : InPlaceEffectOn(device, drawn),
      objects_(device),
      findEdges_(objects_.CreateComputeShader(FindEdges())),
      countWork_(objects_.CreateComputeShader(CountWork())),
      blendLines_{objects_.CreateComputeShader(BlendLines(ColorRange::UpToTwo)),
                  objects_.CreateComputeShader(BlendLines(ColorRange::Float))},
      storeColors_{objects_.CreateComputeShader(StoreColors(ColorStore::Plain)),
                   objects_.CreateComputeShader(StoreColors(ColorStore::Srgb)),
                   objects_.CreateComputeShader(StoreColors(ColorStore::Float)),
                   objects_.CreateComputeShader(StoreColors(ColorStore::Packed))},
      control_(MakeControlBuffer(objects_)),
      controlView_(objects_.Create(D3D11DDIARG_CREATEUNORDEREDACCESSVIEW{
          .hDrvResource = control_,
          .Format = DXGI_FORMAT_R32_UINT,
          .ResourceDimension = D3D10DDIRESOURCE_BUFFER,
          .Buffer = {0, AaControl::kBytes / sizeof(uint32_t), D3D11_DDI_BUFFER_UAV_FLAG_RAW}})) {}

bool AntiAliasing::MakeWorkspace(AntiAliasedSurface& surface) {
    const UINT width = surface.width, height = surface.height, pixels = width * height;
    // With fewer than 4 pixels the list of corners, pixels / 4, would have no entry.
    if (pixels < 4) return false;
    surface.store = StoreOf(device_, surface.format);
    surface.range = surface.store == ColorStore::Float ? ColorRange::Float : ColorRange::UpToTwo;
    constexpr DXGI_FORMAT kEdges = DXGI_FORMAT_R8_UINT, kLinks = DXGI_FORMAT_R32_UINT;
    Objects& objects = surface.objects;
    // For 1920 x 1080, or 2,073,600 pixels, this makes 518,400 corners, 345,600 quads and
    // 1,036,800 items. The textures round up, so an odd last column or row still has its place.
    surface.work = {MakeTexture(objects, (width + 1) / 2, height, kEdges, kEdges).write,
                    MakeStructuredBuffer(objects, pixels / 4, 4), MakeStructuredBuffer(objects, (pixels + 3) / 6, 4),
                    MakeStructuredBuffer(objects, pixels / 2, 8),
                    MakeTexture(objects, (width + 1) / 2, (height + 1) / 2, kLinks, kLinks).write};
    return true;
}

void AntiAliasing::Process(AntiAliasedSurface& surface) {
    // Rounds up, so that the rest at the border gets a group too: a width of 1920 takes 69 groups,
    // which reach to 1932.
    const auto groups = [](UINT size) { return (size + kAaPixelsPerGroup - 1) / kAaPixelsPerGroup; };
    const D3D10DDI_HSHADERRESOURCEVIEW nothing{};
    // After a failure the control buffer may still hold counts from a run that broke off. This
    // deals with them once, before the first slice adds its own.
    if (std::exchange(mayHaveCounted_, false)) {
        BindForWriting(surface, {});
        device_.CsSetShader(countWork_);
        device_.Dispatch(1, 2, 1);
    }
    for (const InPlaceSurface::Slice& slice : surface.slices) {
        // Takes the picture of the last slice off the writable slots before a picture is bound for
        // reading.
        BindForWriting(surface, {});
        device_.CsSetShaderResources(0, 1, &slice.read);
        device_.CsSetShader(findEdges_);
        device_.Dispatch(groups(surface.width), groups(surface.height), 1);
        device_.CsSetShader(countWork_);
        // Two groups in x include (1, 0, 0), which prepares the dispatch over corners; the two in
        // y further down include (0, 1, 0), for the one over quads.
        device_.Dispatch(2, 1, 1);
        device_.CsSetShader(blendLines_[static_cast<size_t>(surface.range)]);
        device_.DispatchIndirect(control_, AaControl::kGroups);
        device_.CsSetShader(countWork_);
        device_.Dispatch(1, 2, 1);

        // The same picture can't be bound for reading and writing at once, so the read view has to
        // go first.
        device_.CsSetShaderResources(0, 1, &nothing);
        BindForWriting(surface, slice.write);
        device_.CsSetShader(storeColors_[static_cast<size_t>(surface.store)]);
        device_.DispatchIndirect(control_, AaControl::kGroups);
    }
}

void AntiAliasing::BindForWriting(const AntiAliasedSurface& surface, D3D11DDI_HUNORDEREDACCESSVIEW picture) {
    const auto& [edges, corners, quads, items, links] = surface.work;
    // The position in this array is the register: the picture is u0, the edges are u1, and the
    // control buffer is u6.
    const std::array views = {picture, edges, corners, quads, items, links, controlView_};
    constexpr std::array<UINT, std::size(views)> kCounts{};
    device_.CsSetUnorderedAccessViews(0, views.size(), views.data(), kCounts.data());
}

}  // namespace postfx
