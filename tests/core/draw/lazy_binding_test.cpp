// State reaches the GPU when a draw needs it, as far as it has changed. Whatever an application sets and draws, and in
// whatever order, the pictures are those of a device that gets everything again for every draw.
#include "driver/core/cmdbuf/space.h"
#include "tests/colors.h"
#include "tests/core/adapter_kinds.h"
#include "tests/drawing.h"
#include "tests/random_seed.h"

#include <random>

namespace CORE {
namespace {

// --- shaders ---------------------------------------------------------------------------------------------------------

constexpr std::string_view kMovedByConstants = R"(
    vs_5_0
    dcl_constantbuffer cb0[2], immediateIndexed
    dcl_input v0.xyzw
    dcl_input v1.xyzw
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyzw
    mad o0.xyz, v0.xyzx, cb0[0].xyzx, cb0[1].xyzx
    mov o0.w, v0.w
    mov o1, v1
    ret
)";
constexpr std::string_view kColoredByInstance = R"(
    vs_5_0
    dcl_input v0.xyzw
    dcl_input_sgv v2.x, instance_id
    dcl_input_sgv v3.x, vertex_id
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyzw
    dcl_temps 1
    utof r0.x, v2.x
    utof r0.y, v3.x
    mul r0.xy, r0.xyxx, l(0.25, 0.125, 0.0, 0.0)
    mad o0.xy, r0.xxxx, l(0.5, 0.25, 0.0, 0.0), v0.xyxx
    mov o0.zw, v0.zzzw
    mov o1.xy, r0.xyxx
    mov o1.zw, l(0.0, 0.0, 0.5, 1.0)
    ret
)";
constexpr std::string_view kTextured = R"(
    ps_5_0
    dcl_sampler s0, mode_default
    dcl_resource_texture2d (float,float,float,float) t0
    dcl_input_ps linear v1.xyzw
    dcl_output o0.xyzw
    sample o0, v1.xyxx, t0, s0
    ret
)";
constexpr std::string_view kTwoTextures = R"(
    ps_5_0
    dcl_constantbuffer cb1[3], immediateIndexed
    dcl_sampler s1, mode_default
    dcl_sampler s3, mode_default
    dcl_resource_texture2d (float,float,float,float) t1
    dcl_resource_texture2d (float,float,float,float) t4
    dcl_input_ps linear v1.xyzw
    dcl_output o0.xyzw
    dcl_temps 2
    sample r0, v1.xyxx, t1, s1
    sample r1, v1.zwzz, t4, s3
    mul r0, r0, cb1[2]
    add o0, r0, r1
    ret
)";
constexpr std::string_view kConstantColor = R"(
    ps_5_0
    dcl_constantbuffer cb0[1], immediateIndexed
    dcl_output o0.xyzw
    mov o0, cb0[0]
    ret
)";
constexpr std::string_view kMirrored = R"(
    gs_5_0
    dcl_constantbuffer cb0[1], immediateIndexed
    dcl_input_siv v[3][0].xyzw, position
    dcl_input v[3][1].xyzw
    dcl_inputprimitive triangle
    dcl_stream m0
    dcl_outputtopology trianglestrip
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xyzw
    dcl_maxout 3
    mul o0, v[0][0], l(-1.0, 1.0, 1.0, 1.0)
    add o1, v[0][1], cb0[0]
    emit_stream m0
    mul o0, v[2][0], l(-1.0, 1.0, 1.0, 1.0)
    add o1, v[2][1], cb0[0]
    emit_stream m0
    mul o0, v[1][0], l(-1.0, 1.0, 1.0, 1.0)
    add o1, v[1][1], cb0[0]
    emit_stream m0
    cut_stream m0
    ret
)";

// --- the application -------------------------------------------------------------------------------------------------

// When everything that is bound reaches the GPU.
enum class Sends { AsNeeded, AgainForEachDraw, InNewBatchForEachDraw };

const std::vector<AdapterKind> kCases = {
    {"plain", {}},
    {"small heaps", {}, 0x4000},
    {"edited tables", {adapter_info::kHardwareBindingTables}},
    {"gathered constants", {adapter_info::kHardwareBindingTables, adapter_info::kGatherPool}, 0x4000},
    {"pool of tables", {adapter_info::kBindingTablePoolRequired}},
};

constexpr UINT kSize = 12;
constexpr UINT kConstantBytes = 256;
const host::Texture kTargetKind = {.width = kSize, .height = kSize, .bind = kTarget | kSampled};
const host::Texture kDepthKind = {.width = kSize, .height = kSize, .format = DXGI_FORMAT_D32_FLOAT, .bind = kDepth};

// Sets and draws at random: the same things for the same seed, whatever the device is like.
class Application : OpenedDevice {
public:
    Application(const AdapterKind& kind, uint32_t seed, Sends itsSends)
        : OpenedDevice(kind.Info()), random_(seed), sends_(itsSends) {
        kind.ShrinkHeaps(core.commands);
        CreateObjects();
        for (int i = 0; i < 200; ++i) Set();
    }

    void Step() { UpTo(3) == 0 ? Draw() : Set(); }

    std::vector<Pixels> Pictures() {
        return {ReadPicture(device, targets_[0], kTargetKind), ReadPicture(device, targets_[1], kTargetKind),
                ReadPicture(device, depth_, kDepthKind)};
    }

private:
    uint32_t UpTo(size_t end) { return random_() % end; }
    template <class Value>
    const Value& OneOf(const std::vector<Value>& values) {
        return values[UpTo(values.size())];
    }
    float Fraction() { return static_cast<float>(UpTo(17)) / 16; }
    std::vector<float> Fractions(size_t count) {
        std::vector<float> values(count);
        std::ranges::generate(values, [&] { return Fraction(); });
        return values;
    }

    void CreateObjects();
    void CreateStates();
    void Set();
    void SetOfStage(uint32_t stage);
    void SetTarget(uint32_t target);
    void SetInput();
    void SetOutput();
    void Change();
    void Draw();

    template <class Call>
    void ForStage(uint32_t stage, Call call);
    template <class SetResources>
    void SetTexture(SetResources& setResources, uint32_t& bound, UINT slot, uint32_t texture);

    std::mt19937 random_;
    const Sends sends_;

    std::vector<D3D10DDI_HRESOURCE> targets_;
    std::vector<D3D10DDI_HRENDERTARGETVIEW> targetViews_;
    D3D10DDI_HRESOURCE depth_;
    D3D10DDI_HDEPTHSTENCILVIEW depthView_;
    std::array<std::vector<D3D10DDI_HSHADER>, 3> shaders_;  // vertex, geometry, pixel
    std::vector<D3D10DDI_HSHADERRESOURCEVIEW> textures_;    // the first ones are of the targets
    uint32_t target_ = 0;
    static constexpr UINT kSlots = 5;
    std::array<std::array<uint32_t, kSlots>, 3> bound_{};  // textures, by stage and slot
    std::vector<D3D10DDI_HRESOURCE> constants_, vertices_, indices_;
    std::vector<D3D10DDI_HSAMPLER> samplers_;
    std::vector<D3D10DDI_HELEMENTLAYOUT> layouts_;
    std::vector<D3D10DDI_HBLENDSTATE> blends_;
    std::vector<D3D10DDI_HDEPTHSTENCILSTATE> depthStates_;
    std::vector<D3D10DDI_HRASTERIZERSTATE> rasterizers_;
};

void Application::CreateObjects() {
    for (int i = 0; i < 2; ++i) {
        targets_.push_back(device.Create(kTargetKind));
        targetViews_.push_back(device.Create(host::RenderTargetView{targets_.back()}));
        textures_.push_back(device.Create(host::ShaderResourceView{targets_.back()}));
        device.ClearRenderTargetView(targetViews_.back(), kGreen.data());
    }
    depth_ = device.Create(kDepthKind);
    depthView_ = device.Create(host::DepthStencilView{depth_});

    for (const auto text : {kPassExtra, kMovedByConstants, kColoredByInstance})
        shaders_[0].push_back(device.Create(ShaderFromText(text)));
    shaders_[1] = {D3D10DDI_HSHADER{}, D3D10DDI_HSHADER{}, device.Create(ShaderFromText(kMirrored))};
    for (const auto text : {kExtraIsColor, kTextured, kTwoTextures, kConstantColor})
        shaders_[2].push_back(device.Create(ShaderFromText(text)));

    for (int i = 0; i < 4; ++i) {
        Pixels texels(8 * 8);
        std::ranges::generate(texels, [&] { return random_() | 0xFF000000; });
        const D3D10_DDIARG_SUBRESOURCE_UP contents{texels.data(), 8 * 4, 0};
        const auto texture = device.Create(host::Texture{.width = 8, .height = 8, .bind = kSampled}, {&contents, 1});
        textures_.push_back(device.Create(host::ShaderResourceView{texture}));
        constants_.push_back(device.Create(host::Buffer{.size = kConstantBytes, .bind = kConstants, .usage = kDynamic},
                                           Fractions(kConstantBytes / 4).data()));
        std::vector<Vertex> vertices(12);
        for (Vertex& vertex : vertices) {
            vertex = {Fraction() * 2 - 1, Fraction() * 2 - 1, Fraction()};
            std::ranges::generate(vertex.extra, [&] { return Fraction(); });
        }
        vertices_.push_back(CreateBuffer(device, vertices, kVertices));
    }
    std::vector<uint16_t> indices(32);
    for (int i = 0; i < 2; ++i) {
        std::ranges::generate(indices, [&] { return UpTo(8) == 0 ? 0xFFFF : UpTo(12); });
        indices_.push_back(CreateBuffer(device, indices, kIndices));
    }
    CreateStates();
}

void Application::CreateStates() {
    constexpr D3D10DDIARG_INPUT_ELEMENT_DESC kPosition{.Format = DXGI_FORMAT_R32G32B32A32_FLOAT, .InputRegister = 0};
    D3D10DDIARG_INPUT_ELEMENT_DESC extra{
        .AlignedByteOffset = offsetof(Vertex, extra), .Format = DXGI_FORMAT_R32G32B32A32_FLOAT, .InputRegister = 1};
    layouts_.push_back(device.Create({kPosition, extra}));
    extra.InputSlot = 1;
    layouts_.push_back(device.Create({kPosition, extra}));
    extra.InputSlotClass = D3D10_DDI_INPUT_PER_INSTANCE_DATA;
    extra.InstanceDataStepRate = 1;
    layouts_.push_back(device.Create({extra, kPosition}));

    D3D10_DDI_SAMPLER_DESC sampler = host::kDefaultSampler;
    samplers_.push_back(device.Create(sampler));
    sampler.AddressU = D3D10_DDI_TEXTURE_ADDRESS_BORDER;
    sampler.BorderColor[0] = 1;
    samplers_.push_back(device.Create(sampler));
    sampler.Filter = 0;
    samplers_.push_back(device.Create(sampler));

    D3D11_1_DDI_BLEND_DESC blend = host::kDefaultBlend;
    blends_.push_back(device.Create(blend));
    blend.RenderTarget[0].BlendEnable = TRUE;
    blend.RenderTarget[0].DestBlend = D3D10_DDI_BLEND_BLEND_FACTOR;
    blends_.push_back(device.Create(blend));
    blend.RenderTarget[0].RenderTargetWriteMask = 0b1010;
    blends_.push_back(device.Create(blend));

    D3D10_DDI_DEPTH_STENCIL_DESC tests = host::kDefaultDepthStencil;
    depthStates_.push_back(device.Create(tests));
    tests.DepthFunc = D3D10_DDI_COMPARISON_GREATER_EQUAL;
    depthStates_.push_back(device.Create(tests));
    tests.DepthEnable = FALSE;
    depthStates_.push_back(device.Create(tests));

    auto rasterizer = host::kDefaultRasterizer;
    rasterizers_.push_back(device.Create(rasterizer));
    rasterizer.CullMode = D3D10_DDI_CULL_NONE;
    rasterizers_.push_back(device.Create(rasterizer));
    rasterizer.ScissorEnable = TRUE;
    rasterizers_.push_back(device.Create(rasterizer));
}

// --- what it does ----------------------------------------------------------------------------------------------------

template <class Call>
void Application::ForStage(uint32_t stage, Call call) {
    if (stage == 0)
        return call(device.VsSetShader, device.VsSetConstantBuffers, device.VsSetShaderResources, device.VsSetSamplers);
    if (stage == 1)
        return call(device.GsSetShader, device.GsSetConstantBuffers, device.GsSetShaderResources, device.GsSetSamplers);
    call(device.PsSetShader, device.PsSetConstantBuffers, device.PsSetShaderResources, device.PsSetSamplers);
}

void Application::Set() {
    const uint32_t what = UpTo(8);
    if (what < 4) return SetOfStage(UpTo(3));
    if (what < 6) return SetInput();
    what == 6 ? SetOutput() : Change();
}

void Application::SetOfStage(uint32_t stage) {
    const uint32_t what = UpTo(4);
    const UINT slot = UpTo(kSlots);
    ForStage(stage, [&](auto& setShader, auto& setConstants, auto& setResources, auto& setSamplers) {
        if (what == 0) return setShader(OneOf(shaders_[stage]));
        if (what == 1) {
            // Some parts begin late in their buffer, or are short.
            const UINT first = UpTo(2) * 16 * UpTo(2), count = 16 - first / 16 * 8;
            return setConstants(UpTo(2), 1, &OneOf(constants_), &first, &count);
        }
        if (what == 2) return SetTexture(setResources, bound_[stage][slot], slot, UpTo(textures_.size()));
        setSamplers(slot, 1, &OneOf(samplers_));
    });
}

// As the runtime has it, no shader reads the target that it draws to.
template <class SetResources>
void Application::SetTexture(SetResources& setResources, uint32_t& bound, UINT slot, uint32_t texture) {
    bound = texture == target_ ? target_ + 2 : texture;
    setResources(slot, 1, &textures_[bound]);
}

void Application::SetTarget(uint32_t target) {
    target_ = target;
    for (uint32_t stage = 0; stage < bound_.size(); ++stage)
        for (UINT slot = 0; slot < kSlots; ++slot)
            if (bound_[stage][slot] == target)
                ForStage(stage, [&](auto&, auto&, auto& setResources, auto&) {
                    SetTexture(setResources, bound_[stage][slot], slot, target);
                });
    device.SetRenderTargets(&targetViews_[target], 1, 7, UpTo(3) ? depthView_ : D3D10DDI_HDEPTHSTENCILVIEW{}, nullptr,
                            nullptr, 0, 0, 0, 0);
}

void Application::SetInput() {
    constexpr UINT kStride = sizeof(Vertex);
    const UINT offset = UpTo(3) * kStride;
    switch (UpTo(4)) {
        case 0:
            return device.IaSetInputLayout(OneOf(layouts_));
        case 1:
            return device.IaSetVertexBuffers(UpTo(2), 1, &OneOf(vertices_), &kStride, &offset);
        case 2:
            return device.IaSetIndexBuffer(OneOf(indices_), DXGI_FORMAT_R16_UINT, UpTo(3) * 2);
        default:
            return device.IaSetTopology(UpTo(2) ? D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLELIST
                                                : D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP);
    }
}

void Application::SetOutput() {
    const float edge = Fraction() * 4;
    const D3D10_DDI_VIEWPORT viewport{edge, 0, kSize - edge, kSize, 0, 1};
    const D3D10_DDI_RECT scissor{static_cast<INT>(UpTo(4)), 0, kSize, static_cast<INT>(kSize - UpTo(4))};
    const std::vector<float> factor = Fractions(4);
    switch (UpTo(6)) {
        case 0:
            return SetTarget(UpTo(2));
        case 1:
            return device.SetViewports(1, 0, &viewport);
        case 2:
            return device.SetScissorRects(1, 0, &scissor);
        case 3:
            return device.SetBlendState(OneOf(blends_), factor.data(), 0xFFFFFFFF);
        case 4:
            return device.SetDepthStencilState(OneOf(depthStates_), 0);
        default:
            return device.SetRasterizerState(OneOf(rasterizers_));
    }
}

// Things that are bound change behind the bindings.
void Application::Change() {
    switch (UpTo(5)) {
        case 0: {
            const auto buffer = OneOf(constants_);
            std::memcpy(device.Map(buffer, D3D10_DDI_MAP_WRITE_DISCARD).pData, Fractions(kConstantBytes / 4).data(),
                        kConstantBytes);
            return device.Unmap(buffer);
        }
        case 1:
            return device.ClearRenderTargetView(OneOf(targetViews_), Fractions(4).data());
        case 2:
            return device.ClearDepthStencilView(depthView_, D3D10_DDI_CLEAR_DEPTH, Fraction(), 0);
        case 3:
            device.Flush(0, 0);
            return;
        default:
            return device.MoveFunctions();
    }
}

// Everything that is bound, as the application set it last.
void SendAll(host::Device& device) {
    device.ForEachCall([]<class Call>(Call& call) {
        constexpr bool withInterfaces = Call::kSlot >= 125 && Call::kSlot <= 130;
        constexpr bool isCompute = Call::kSlot >= 132 && Call::kSlot <= 141;
        if constexpr (Call::kBinding != host::Binding::None && !withInterfaces && !isCompute) call.RepeatAll();
    });
}

void Application::Draw() {
    if (sends_ == Sends::AgainForEachDraw) SendAll(device);
    if (sends_ == Sends::InNewBatchForEachDraw) device.Flush(0, 0);
    const UINT count = 3 + UpTo(9), start = UpTo(3), instances = 1 + UpTo(3);
    switch (UpTo(4)) {
        case 0:
            return device.Draw(count, start);
        case 1:
            return device.DrawIndexed(count, start, UpTo(3));
        case 2:
            return device.DrawInstanced(count, instances, start, UpTo(2));
        default:
            return device.DrawIndexedInstanced(count, instances, start, UpTo(3), UpTo(2));
    }
}

// --- the test --------------------------------------------------------------------------------------------------------

class SUITE(LazyBinding) : public testing::Test {};

TEST_F(SUITE(LazyBinding), ChangesNoPicture) {
    constexpr int kSteps = 400, kStepsToLook = 20;
    const uint32_t seed = RandomSeed();
    for (const AdapterKind& kind : kCases) {
        SCOPED_TRACE(testing::Message() << kind.name << ", seed " << seed);
        Application lazy(kind, seed, Sends::AsNeeded);
        Application eager(kind, seed, Sends::AgainForEachDraw);
        Application forgetful(kind, seed, Sends::InNewBatchForEachDraw);
        for (int step = 0; step < kSteps && !HasFailure(); ++step) {
            for (Application* const application : {&lazy, &eager, &forgetful}) application->Step();
            if (step % kStepsToLook != 0) continue;
            SCOPED_TRACE(testing::Message() << "step " << step);
            const std::vector<Pixels> expected = forgetful.Pictures();
            EXPECT_EQ(lazy.Pictures(), expected);
            EXPECT_EQ(eager.Pictures(), expected);
        }
    }
}

}  // namespace
}  // namespace CORE
