// A target to draw on, with all that a draw needs and few tests are about:
//
//     Drawing drawing(device, 16, 16);
//     drawing.SetShaders(kPassPosition, kWhitePixels);
//     drawing.SetVertices({{-1, 1}, {3, 1}, {-1, -3}});
//     device.Draw(3, 0);
//     EXPECT_EQ(drawing.Picture(), ...);
#pragma once

#include "host/runtime/device.h"
#include "tests/resource_flags.h"
#include "tests/shaders.h"

#include <array>
#include <initializer_list>
#include <span>
#include <string_view>
#include <vector>

using Pixels = std::vector<uint32_t>;  // row by row

// The constructor's input layout describes these 32 bytes: four floats of position at offset 0 and
// extra at 16, so a change of the fields has to be matched there. The default w of 1 lets a test
// give x and y alone, as coordinates that the division by w leaves as they are.
struct Vertex {
    float x = 0, y = 0, z = 0, w = 1;
    std::array<float, 4> extra{};  // a colour, texture coordinates, ...
};

inline constexpr std::string_view kPassPosition = R"(
    vs_5_0
    dcl_input v0.xyzw
    dcl_output_siv o0.xyzw, position
    mov o0, v0
    ret
)";
// Its o1 is the v1 that kExtraIsColor reads, so these two go together.
inline constexpr std::string_view kPassExtra = R"(
    vs_5_0
    dcl_input v0.xyzw
    dcl_input v1.xyzw
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyzw
    mov o0, v0
    mov o1, v1
    ret
)";
inline constexpr std::string_view kWhitePixels = R"(
    ps_5_0
    dcl_output o0.xyzw
    mov o0, l(1.0, 1.0, 1.0, 1.0)
    ret
)";
// Needs a constant buffer of at least 16 bytes in slot 0 of the pixel shader, which a test has to
// bind itself because Drawing doesn't.
inline constexpr std::string_view kConstantColor = R"(
    ps_5_0
    dcl_constantbuffer cb0[1], immediateIndexed
    dcl_output o0.xyzw
    mov o0, cb0[0]
    ret
)";
inline constexpr std::string_view kExtraIsColor = R"(
    ps_5_0
    dcl_input_ps linear v1.xyzw
    dcl_output o0.xyzw
    mov o0, v1
    ret
)";

// The texel of a texture that lies where the pixel does.
inline constexpr std::string_view kTexelsOfTexture = R"(
    ps_5_0
    dcl_resource_texture2darray (float,float,float,float) t0
    dcl_input_ps_siv linear noperspective v0.xy, position
    dcl_output o0.xyzw
    dcl_temps 1
    ftou r0.xy, v0.xyxx
    mov r0.zw, l(0)
    ld o0, r0, t0
    ret
)";

template <class Element>
D3D10DDI_HRESOURCE CreateBuffer(host::Device& device, const std::vector<Element>& contents, UINT bind) {
    return device.Create(host::Buffer{.size = static_cast<UINT>(contents.size() * sizeof(Element)), .bind = bind},
                         contents.data());
}

// What an application finds in a texture: in a copy, since only the driver knows what is left to do to the original.
inline Pixels ReadPicture(host::Device& device, D3D10DDI_HRESOURCE texture, host::Texture kind) {
    // Staging resources can't be bound to the pipeline, so the bind flags have to go. All else,
    // such as size and format, stays equal, as a copy of the whole resource demands. The caller's
    // description is untouched, since kind came by value.
    kind.bind = 0;
    kind.usage = kStaging;
    const D3D10DDI_HRESOURCE copy = device.Create(kind);
    device.ResourceCopy(copy, texture);
    device.Finish();
    Pixels picture = device.Contents(copy);
    device.Destroy(copy);
    return picture;
}

class Drawing {
public:
    Drawing(host::Device& owner, UINT width, UINT height, host::Texture like = {.bind = kTarget | kSampled})
        : device(owner),
          kind([&] {
              // The caller's description serves for the format and the like; its size always gives
              // way to the arguments.
              like.width = width;
              like.height = height;
              return like;
          }()),
          target(owner.Create(kind)),
          view(owner.Create(host::RenderTargetView{target})) {
        SetTarget({});
        const D3D10_DDI_VIEWPORT viewport{0, 0, static_cast<float>(width), static_cast<float>(height), 0, 1};
        device.SetViewports(1, 0, &viewport);
        device.IaSetInputLayout(device.Create({{.Format = DXGI_FORMAT_R32G32B32A32_FLOAT, .InputRegister = 0},
                                               {.AlignedByteOffset = offsetof(Vertex, extra),
                                                .Format = DXGI_FORMAT_R32G32B32A32_FLOAT,
                                                .InputRegister = 1}}));
        device.IaSetTopology(D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLELIST);
    }

    void SetTarget(D3D10DDI_HDEPTHSTENCILVIEW depth) {
        // The constructor passes a null depth view, so draws go without depth until a test calls
        // this again with a view of its own. The colour view is the same each time.
        device.SetRenderTargets(&view, 1, 7, depth, nullptr, nullptr, 0, 0, 0, 0);
    }
    void SetShaders(std::string_view vertex, std::string_view pixel) {
        device.VsSetShader(device.Create(ShaderFromText(vertex)));
        device.PsSetShader(device.Create(ShaderFromText(pixel)));
    }
    void SetVertices(const std::vector<Vertex>& vertices) {
        const D3D10DDI_HRESOURCE buffer = CreateBuffer(device, vertices, kVertices);
        const UINT stride = sizeof(Vertex), offset = 0;
        device.IaSetVertexBuffers(0, 1, &buffer, &stride, &offset);
    }

    // Two triangles from corner to corner.
    void SetRectangle(float left, float top, float right, float bottom, float z = 0,
                      const std::array<float, 4>& extra = {}) {
        // Both triangles run clockwise if top is above bottom in clip space, so culling treats
        // them alike. The whole target is (-1, 1, 1, -1), and it takes Draw(6, 0).
        SetVertices({{left, top, z, 1, extra},
                     {right, top, z, 1, extra},
                     {left, bottom, z, 1, extra},
                     {left, bottom, z, 1, extra},
                     {right, top, z, 1, extra},
                     {right, bottom, z, 1, extra}});
    }

    Pixels Picture() { return ReadPicture(device, target, kind); }

    host::Device& device;
    // Members are initialised in the order of their declarations: view needs target, and target
    // needs kind. Moving one of them would hand an uninitialised value to owner.Create.
    const host::Texture kind;
    const D3D10DDI_HRESOURCE target;
    const D3D10DDI_HRENDERTARGETVIEW view;
};
