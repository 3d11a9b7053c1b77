// A textured triangle, and two of everything that draws may change.
#pragma once

#include "tests/drawing.h"

// Sets up one small scene on a device that the caller owns and must keep alive, then repeats its
// draw with more or less state changed in between. Draw binds nothing, so it reuses whatever the
// last call left bound, while the other draws first switch to the second of two objects and back.
// They share one index, so a run of calls to the same method changes its objects each time, but
// two methods called by turns would each bind the same ones again.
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
        // One index picks from both lists, so kPassExtra is bound with kTextured, and
        // kPassPosition with kExtraIsColor.
        for (const auto text : {kPassExtra, kPassPosition}) vertexShaders_.push_back(Create(text));
        for (const auto text : {kTextured, kExtraIsColor}) pixelShaders_.push_back(Create(text));
        // Both of a pair come from the same description: a switch changes which object is bound,
        // not what it says.
        for (int i = 0; i < 2; ++i) {
            vertices_.push_back(CreateBuffer(device_, std::vector<Vertex>(3), kVertices));
            blends_.push_back(device_.Create(host::kDefaultBlend));
            depthStates_.push_back(device_.Create(host::kDefaultDepthStencil));
            rasterizers_.push_back(device_.Create(host::kDefaultRasterizer));
        }
        // Binds constants and a texture, without which a plain Draw would have none; next_ is 1
        // afterwards.
        DrawOther();
    }

    void Draw() { device_.Draw(3, 0); }
    void DrawOther() {
        next_ ^= 1;
        device_.PsSetConstantBuffers(0, 1, &constants_[next_], nullptr, nullptr);
        device_.PsSetShaderResources(0, 1, &textures_[next_]);
        Draw();
    }
    void DrawWithOtherShaders() {
        next_ ^= 1;
        device_.VsSetShader(vertexShaders_[next_]);
        device_.PsSetShader(pixelShaders_[next_]);
        Draw();
    }
    void DrawWithOtherStates() {
        constexpr UINT kStride = sizeof(Vertex), kOffset = 0;
        constexpr std::array kFactor = {1.0f, 1.0f, 1.0f, 1.0f};
        next_ ^= 1;
        device_.IaSetVertexBuffers(0, 1, &vertices_[next_], &kStride, &kOffset);
        device_.SetBlendState(blends_[next_], kFactor.data(), 0xFFFFFFFF);
        device_.SetDepthStencilState(depthStates_[next_], 0);
        device_.SetRasterizerState(rasterizers_[next_]);
        Draw();
    }

private:
    D3D10DDI_HSHADER Create(std::string_view text) { return device_.Create(ShaderFromText(text)); }

    // Reads both things that DrawOther switches: the texel from t0 is multiplied by cb0[0].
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
    // Must stay below device_, since members are initialized in the order of their declaration and
    // this one uses it.
    Drawing drawing_{device_, 64, 64};
    std::vector<D3D10DDI_HRESOURCE> constants_;
    std::vector<D3D10DDI_HSHADERRESOURCEVIEW> textures_;
    std::vector<D3D10DDI_HSHADER> vertexShaders_, pixelShaders_;
    std::vector<D3D10DDI_HRESOURCE> vertices_;
    std::vector<D3D10DDI_HBLENDSTATE> blends_;
    std::vector<D3D10DDI_HDEPTHSTENCILSTATE> depthStates_;
    std::vector<D3D10DDI_HRASTERIZERSTATE> rasterizers_;
    size_t next_ = 0;
};
