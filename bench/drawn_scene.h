// A textured triangle, and two of everything that draws may change.
#pragma once

#include "tests/drawing.h"

class DrawnScene {
public:
    explicit DrawnScene(host::Device& device) : device_(device) {
        drawing_.SetShaders(kPassExtra, kTextured);
        drawing_.SetVertices(std::vector<Vertex>(3));
        for (int i = 0; i < 2; ++i) {
            constants_.push_back(device_.Create(host::Buffer{.size = 256, .bind = kConstants}));
            const auto texture = device_.Create(host::Texture{.width = 16, .height = 16, .bind = kSampled});
            textures_.push_back(device_.Create(host::ShaderResourceView{texture}));
        }
        const auto sampler = device_.Create(host::kDefaultSampler);
        device_.PsSetSamplers(0, 1, &sampler);
        DrawOther();
    }

    void Draw() { device_.Draw(3, 0); }
    void DrawOther() {
        next_ ^= 1;
        device_.PsSetConstantBuffers(0, 1, &constants_[next_], nullptr, nullptr);
        device_.PsSetShaderResources(0, 1, &textures_[next_]);
        Draw();
    }

private:
    static constexpr std::string_view kTextured = R"(
        ps_5_0
        dcl_constantbuffer cb0[1], immediateIndexed
        dcl_sampler s0, mode_default
        dcl_resource_texture2d (float,float,float,float) t0
        dcl_input_ps linear v1.xyzw
        dcl_output o0.xyzw
        dcl_temps 1
        sample r0, v1.xyxx, t0, s0
        mul o0, r0, cb0[0]
        ret
    )";

    host::Device& device_;
    Drawing drawing_{device_, 64, 64};
    std::vector<D3D10DDI_HRESOURCE> constants_;
    std::vector<D3D10DDI_HSHADERRESOURCEVIEW> textures_;
    size_t next_ = 0;
};
