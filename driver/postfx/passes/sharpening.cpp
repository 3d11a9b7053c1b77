#include "driver/postfx/passes/sharpening.h"

#include "driver/postfx/kernels/sharpening_kernels.h"

namespace postfx {
namespace {

D3D10DDI_HRESOURCE MakeConstants(Objects& objects, uint32_t percent) {
    const std::array<float, 4> constants = {percent <= 100 ? static_cast<float>(percent) / 100 : 1.0f};
    return objects.CreateBuffer(sizeof constants, D3D10_DDI_BIND_CONSTANT_BUFFER, constants.data());
}

}  // namespace

Sharpening::Sharpening(Device& device, DrawnPictures& drawn, uint32_t percent)
    : InPlaceEffectOn(device, drawn),
      objects_(device),
      strength_(MakeConstants(objects_, percent)),
      sharpen_(objects_.CreateComputeShader(Sharpen(SharpenedStore::Plain))),
      sharpenSrgb_(objects_.CreateComputeShader(Sharpen(SharpenedStore::Srgb))),
      copyBack_(objects_.CreateComputeShader(CopyBack())) {}

bool Sharpening::MakeWorkspace(SharpenedSurface& surface) {
    const DXGI_FORMAT written = WrittenFormat(device_, surface.format);
    if (written == DXGI_FORMAT_R32_UINT) return false;  // the shaders store colours only
    surface.copy = MakeTexture(surface.objects, surface.width, surface.height, surface.format, written);
    return true;
}

void Sharpening::Process(SharpenedSurface& surface) {
    const auto groups = [](UINT size) { return (size + kSharpeningPixelsPerGroup - 1) / kSharpeningPixelsPerGroup; };
    const auto dispatch = [&](D3D10DDI_HSHADER shader, std::array<D3D10DDI_HSHADERRESOURCEVIEW, 2> read,
                              std::array<D3D11DDI_HUNORDEREDACCESSVIEW, 2> written) {
        constexpr std::array<UINT, 2> kCounts{};
        device_.CsSetShaderResources(0, read.size(), read.data());
        device_.CsSetUnorderedAccessViews(0, written.size(), written.data(), kCounts.data());
        device_.CsSetShader(shader);
        device_.Dispatch(groups(surface.width), groups(surface.height), 1);
    };
    device_.CsSetConstantBuffers(0, 1, &strength_, nullptr, nullptr);
    for (const auto& [read, write] : surface.slices) {
        dispatch(IsSrgb(surface.format) ? sharpenSrgb_ : sharpen_, {read, {}}, {{{}, surface.copy.write}});
        dispatch(copyBack_, {{{}, surface.copy.read}}, {write, {}});
    }
}

}  // namespace postfx
