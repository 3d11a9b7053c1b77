#include "host/frames/scene.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace {

using Color = std::array<FLOAT, 4>;

// Once around the colour wheel as `turn` goes from 0 to 1.
Color ColorAt(float turn, float brightness) {
    Color color{0, 0, 0, 1};
    for (int component = 0; component < 3; ++component) {
        const float angle = 2 * std::numbers::pi_v<float> * (turn - static_cast<float>(component) / 3);
        color[component] = brightness * (0.5f + 0.5f * std::cos(angle));
    }
    return color;
}

D3D10_DDI_RECT Rectangle(float left, float top, float width, float height) {
    return {std::lround(left), std::lround(top), std::lround(left + width), std::lround(top + height)};
}

}  // namespace

void DrawFrame(host::Device& device, D3D10DDI_HRENDERTARGETVIEW target, FrameSize size, uint32_t frame,
               uint32_t frameCount) {
    const auto clear = [&](const Color& color, const D3D10_DDI_RECT& rectangle) {
        device.ClearView(D3D10DDI_HT_RENDERTARGETVIEW, target.pDrvPrivate, color.data(), &rectangle, 1);
    };
    const float width = static_cast<float>(size.width), height = static_cast<float>(size.height);
    const float time = static_cast<float>(frame + 1) / static_cast<float>(frameCount);
    const float side = std::min(width, height) / 4;

    device.ClearRenderTargetView(target, ColorAt(time, 0.5f).data());
    clear(ColorAt(time + 0.5f, 1), Rectangle(0, height * 0.9f, width * time, height * 0.1f));
    clear({1, 1, 1, 1}, Rectangle((width - side) * time, (height * 0.9f - side) / 2, side, side));
}
