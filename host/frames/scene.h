// What the frames show: a planet that turns in the sunlight, and the rocks of its ring.
#pragma once

#include "host/runtime/device.h"

struct FrameSize {
    UINT width = 640;
    UINT height = 360;
};

class Scene {
public:
    static constexpr UINT kSmooth = 4;  // samples a pixel

    Scene(host::Device& device, FrameSize size, UINT samples = kSmooth);

    // `day` goes from 0 to 1 while the planet turns once.
    void Draw(D3D10DDI_HRESOURCE picture, float day);

private:
    // What a draw needs beside the constants, which all share.
    struct Part {
        D3D10DDI_HSHADER vertexShader, pixelShader;
        D3D10DDI_HELEMENTLAYOUT layout;
        std::vector<D3D10DDI_HRESOURCE> vertices;
        std::vector<UINT> strides;
        D3D10DDI_HRESOURCE indices;
        D3D10_DDI_PRIMITIVE_TOPOLOGY topology = D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLELIST;
        UINT count = 0;  // of indices, or of vertices
        UINT instances = 1;
        D3D10DDI_HBLENDSTATE blend;
        D3D10DDI_HDEPTHSTENCILSTATE depth;
    };

    Part MakeStars();
    Part MakeAir();
    Part MakePlanet();
    Part MakeRocks();

    void UpdateConstants(float seconds);
    void DrawPart(const Part& part);

    host::Device& device_;
    const FrameSize size_;
    const UINT samples_;
    D3D10DDI_HRESOURCE constants_;
    D3D10DDI_HRESOURCE target_;
    D3D10DDI_HRENDERTARGETVIEW targetView_;
    D3D10DDI_HDEPTHSTENCILVIEW depthView_;
    std::array<D3D10DDI_HSHADERRESOURCEVIEW, 2> maps_;
    D3D10DDI_HSAMPLER sampler_;
    D3D10DDI_HBLENDSTATE opaque_, adding_;
    D3D10DDI_HDEPTHSTENCILSTATE nearest_, anyDepth_;
    std::vector<Part> parts_;  // from back to front
};
