/*
 * Sharpens each slice of a surface into a texture beside it, and copies the result back. The
 * constant buffer and both shaders are made once, the texture for each surface in MakeWorkspace.
 * Process is reached through InPlaceEffectOn::Run, after the application's own picture has been
 * kept.
 */
#include "driver/postfx/passes/sharpening.h"

#include "driver/postfx/kernels/sharpening_kernels.h"

namespace postfx {
namespace {

D3D10DDI_HRESOURCE MakeConstants(Objects& objects, uint32_t percent) {
    // 40 percent become 0.4, and anything above 100 becomes 1. The other three floats are zero and
    // fill up the 16 bytes that constant buffers are measured in.
    const std::array<float, 4> constants = {percent <= 100 ? static_cast<float>(percent) / 100 : 1.0f};
    return objects.CreateBuffer(sizeof constants, D3D10_DDI_BIND_CONSTANT_BUFFER, constants.data());
}

}  // namespace

Sharpening::Sharpening(Device& device, DrawnPictures& drawn, uint32_t percent)
    : InPlaceEffectOn(device, drawn),
      objects_(device),
      strength_(MakeConstants(objects_, percent)),
      sharpen_(objects_.CreateComputeShader(Sharpen(SharpenedStore::Plain))),
      sharpenSrgb_(objects_.CreateComputeShader(Sharpen(SharpenedStore::Srgb))) {}

bool Sharpening::MakeWorkspace(SharpenedSurface& surface) {
    const DXGI_FORMAT written = WrittenFormat(device_, surface.format);
    if (written == DXGI_FORMAT_R32_UINT) return false;  // the shaders store colours only
    // One texture serves all slices, because each is copied back before the next is sharpened.
    surface.sharpened = MakeTexture(surface.objects, surface.width, surface.height, surface.format, written);
    return true;
}

void Sharpening::Process(SharpenedSurface& surface) {
    // Rounded up, so that the last pixels get a group, too: with 8 pixels per group, 1081 would
    // need 136.
    const auto groups = [](UINT size) { return (size + kSharpeningPixelsPerGroup - 1) / kSharpeningPixelsPerGroup; };
    constexpr UINT kCount = 0;
    device_.CsSetConstantBuffers(0, 1, &strength_, nullptr, nullptr);
    device_.CsSetUnorderedAccessViews(0, 1, &surface.sharpened.write, &kCount);
    device_.CsSetShader(IsSrgb(surface.format) ? sharpenSrgb_ : sharpen_);
    for (UINT slice = 0; slice < surface.slices.size(); ++slice) {
        device_.CsSetShaderResources(0, 1, &surface.slices[slice].read);
        device_.Dispatch(groups(surface.width), groups(surface.height), 1);
        device_.CatchUp();
        // This slice and those after it stay as they were drawn.
        if (device_.errors->HaveCome()) return;  // there may be nothing to copy
        device_.ResourceCopyRegion(surface.texture, slice, 0, 0, 0, surface.sharpened.texture, 0, nullptr, 0);
    }
}

}  // namespace postfx
