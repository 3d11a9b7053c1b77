#include "driver/postfx/display/color_pass.h"

#include "ddi/shader_container.h"
#include "driver/common/round_up.h"
#include "driver/postfx/display/display_targets.h"

#include <algorithm>
#include <cstring>
#include <limits>

namespace postfx {
namespace {

// --- settings ------------------------------------------------------------------------------------------------------

PlugInParameters ReadParameters(const platform::RegistryKey& key) {
    const auto number = [&](std::string_view name, uint32_t least, uint32_t most, uint32_t usual) {
        return static_cast<float>(std::clamp(ReadNumber(key, name).value_or(usual), least, most));
    };
    const bool isManual = ReadNumber(key, "EnabledManualMode").value_or(0) != 0;
    const auto isSet = [&](std::string_view name) { return isManual && ReadNumber(key, name).value_or(0) != 0; };
    return {{number("Brightness", 0, 100, 100), number("AmbientLux", 0, 5001, 300),
             number("AmbientKelvin", 2856, 6500, 6500), number("SkinTone", 0, 100, 100)},
            isSet("VideoCountForDPP"),
            isSet("FullScreenGame"),
            isManual};
}

// Which of them count depends on the plug-in. What is missing stays as it was.
ColorSettings ReadColorSettings(const PlugIn& plugIn, const platform::RegistryKey& key, const ColorSettings& before) {
    ColorSettings settings = before;
    settings.isEnabled = ReadNumber(key, "EnabledDPP").value_or(0) != 0;
    if (!settings.isEnabled) return settings;
    ++settings.changes;
    if (plugIn.IsLibrary()) settings.ofLibrary = ReadParameters(key);
    if (plugIn.Filters())
        settings.sharpness = std::min(ReadNumber(key, "SharpnessLevel").value_or(before.sharpness), 100u);
    settings.isPaused = ReadNumber(key, "DisableDPPTemporarily").value_or(0) != 0;
    return settings;
}

// --- objects -------------------------------------------------------------------------------------------------------

constexpr D3D10_DDI_SAMPLER_DESC kSampler = {.Filter = 0x15,  // linear within a level
                                             .AddressU = D3D10_DDI_TEXTURE_ADDRESS_CLAMP,
                                             .AddressV = D3D10_DDI_TEXTURE_ADDRESS_CLAMP,
                                             .AddressW = D3D10_DDI_TEXTURE_ADDRESS_CLAMP,
                                             .MaxAnisotropy = 1,
                                             .ComparisonFunc = D3D10_DDI_COMPARISON_NEVER,
                                             .MinLOD = std::numeric_limits<FLOAT>::lowest(),
                                             .MaxLOD = std::numeric_limits<FLOAT>::max()};

constexpr D3D10_DDI_DEPTH_STENCILOP_DESC kKeep = {D3D10_DDI_STENCIL_OP_KEEP, D3D10_DDI_STENCIL_OP_KEEP,
                                                  D3D10_DDI_STENCIL_OP_KEEP, D3D10_DDI_COMPARISON_ALWAYS};
constexpr D3D10_DDI_DEPTH_STENCIL_DESC kNoTests = {.DepthFunc = D3D10_DDI_COMPARISON_ALWAYS,
                                                   .StencilReadMask = 0xFF,
                                                   .StencilWriteMask = 0xFF,
                                                   .FrontFace = kKeep,
                                                   .BackFace = kKeep};

constexpr D3DWDDM2_0DDI_RASTERIZER_DESC kRasterizer = {
    {.FillMode = D3D10_DDI_FILL_SOLID, .CullMode = D3D10_DDI_CULL_BACK, .DepthClipEnable = TRUE}};

constexpr D3D11_1_DDI_BLEND_DESC kNoBlending = [] {
    D3D11_1_DDI_BLEND_DESC blend{};
    for (auto& target : blend.RenderTarget)
        target = {.SrcBlend = D3D10_DDI_BLEND_ONE,
                  .DestBlend = D3D10_DDI_BLEND_ZERO,
                  .BlendOp = D3D10_DDI_BLEND_OP_ADD,
                  .SrcBlendAlpha = D3D10_DDI_BLEND_ONE,
                  .DestBlendAlpha = D3D10_DDI_BLEND_ZERO,
                  .BlendOpAlpha = D3D10_DDI_BLEND_OP_ADD,
                  .LogicOp = D3D11_1_DDI_LOGIC_OP_NOOP,
                  .RenderTargetWriteMask = 0xF};
    return blend;
}();

struct Corner {
    float x, y, z, u, v;
};
constexpr std::array<Corner, 4> kCorners = {{{-1, 1, 0, 0, 0}, {1, 1, 0, 1, 0}, {-1, -1, 0, 0, 1}, {1, -1, 0, 1, 1}}};

constexpr std::array<D3D10DDIARG_INPUT_ELEMENT_DESC, 2> kElements = {
    {{.Format = DXGI_FORMAT_R32G32B32_FLOAT, .InputRegister = 0},
     {.AlignedByteOffset = offsetof(Corner, u), .Format = DXGI_FORMAT_R32G32_FLOAT, .InputRegister = 1}}};

constexpr std::string_view kPassCorners = R"(
    vs_4_0
    dcl_input v0.xyz
    dcl_input v1.xy
    dcl_output_siv o0.xyzw, position
    dcl_output o1.xy
    mov o0.xyz, v0.xyzx
    mov o0.w, l(1.0)
    mov o1.xy, v1.xyxx
    ret
)";

// Null without a shader in the plug-in's container.
D3D10DDI_HSHADER MakePixelShader(Objects& objects, const PlugInOutput& output) {
    constexpr UINT kFloat = 3;
    static constexpr D3D11_1DDIARG_SIGNATURE_ENTRY kCoordinates{0, 1, 3, kFloat, 0}, kColor{0, 0, 15, kFloat, 0};
    if (!output.shader) return {};
    const UINT* const tokens = FindTokens({static_cast<const std::byte*>(output.shader), output.shaderBytes});
    return tokens ? objects.CreatePixelShader(tokens, {&kCoordinates, 1, &kColor, 1}) : D3D10DDI_HSHADER();
}

// Tables are made for the values that the display gets.
DXGI_FORMAT WithoutEncoding(DXGI_FORMAT format) {
    switch (format) {
        case DXGI_FORMAT_R8G8B8A8_UNORM_SRGB:
            return DXGI_FORMAT_R8G8B8A8_UNORM;
        case DXGI_FORMAT_B8G8R8A8_UNORM_SRGB:
            return DXGI_FORMAT_B8G8R8A8_UNORM;
        case DXGI_FORMAT_B8G8R8X8_UNORM_SRGB:
            return DXGI_FORMAT_B8G8R8X8_UNORM;
        default:
            return format;
    }
}

// Of several displays with tables of their own, the last one's is shown.
std::optional<uint32_t> TableOfDisplays(PlugIn& plugIn) {
    constexpr size_t kMostDisplays = 3;
    std::vector<uint32_t> tables;
    const std::vector<uint32_t> targets = DisplayTargets();
    for (const uint32_t target : std::span(targets).first(std::min(targets.size(), kMostDisplays)))
        if (const auto table = plugIn.TableOf(target); table && !std::ranges::count(tables, *table))
            tables.push_back(*table);
    return tables.empty() ? std::nullopt : std::optional(tables.back());
}

}  // namespace

ColorPass::ColorPass(Device& device, const Runtime& runtime, std::shared_ptr<PlugIn> plugIn)
    : ReplacingEffect(device, runtime.interfaceVersion),
      plugIn_(std::move(plugIn)),
      settings_(plugIn_.Of().Settings(),
                [of = &plugIn_.Of()](const auto& key, const ColorSettings& before) {
                    return ReadColorSettings(*of, key, before);
                }),
      objects_(device),
      sampler_(objects_.Create(kSampler)),
      depthStencil_(objects_.Create(kNoTests)),
      rasterizer_(objects_.Create(kRasterizer)),
      blend_(objects_.Create(kNoBlending)),
      layout_(objects_.Create(D3D10DDIARG_CREATEELEMENTLAYOUT{kElements.data(), kElements.size()})),
      vertices_(objects_.CreateBuffer(sizeof kCorners, D3D10_DDI_BIND_VERTEX_BUFFER, kCorners.data())),
      vertexShader_(objects_.CreateVertexShader(AssembleShader(kPassCorners))),
      pixelShader_(plugIn_.IsReady() ? MakePixelShader(objects_, plugIn_.Output()) : D3D10DDI_HSHADER()) {}

bool ColorPass::Make(const D3D11DDIARG_CREATERESOURCE& creation, D3D10DDI_HRESOURCE surface, ColoredSurface& colored) {
    if (IsFloat(creation.Format) || !TableOfDisplays(plugIn_.Of())) return false;  // tables end at 1
    const DXGI_FORMAT format = WithoutEncoding(creation.Format);
    MakeResult(creation, surface, format, 0, colored);
    colored.target =
        colored.ofResult.Create(D3D10DDIARG_CREATERENDERTARGETVIEW{.hDrvResource = colored.result,
                                                                   .Format = format,
                                                                   .ResourceDimension = D3D10DDIRESOURCE_TEXTURE2D,
                                                                   .Tex2D = {.ArraySize = 1}});
    const D3D10DDI_MIPINFO& size = *creation.pMipInfoList;
    colored.viewport = {0, 0, static_cast<float>(size.TexelWidth), static_cast<float>(size.TexelHeight), 0, 1};
    return true;
}

// --- what the plug-in writes ---------------------------------------------------------------------------------------

namespace {

void MarkChanged(PlugInOutput& output) {
    output.haveTablesChanged = output.haveConstantsChanged = 1;
    for (PlugInTable& table : output.tables) table.hasChanged = 1;
}

}  // namespace

void ColorPass::TakeOutput(const ColoredSurface& surface, const ColorSettings& settings) {
    PlugInOutput& output = plugIn_.Output();
    const bool isNew = appliedChanges_ != settings.changes || LacksTable(surface);
    PlugInParameters parameters = settings.ofLibrary;
    if (!plugIn_.Of().IsLibrary()) {
        if (isNew) output.haveTablesChanged = output.haveConstantsChanged = 1;
        if (plugIn_.Of().Filters())
            parameters.values = {surface.viewport.Width, surface.viewport.Height,
                                 static_cast<float>(settings.sharpness)};
    }
    // If the plug-in fails, what it wrote last still holds, be it for no frame in particular.
    const bool isDescribed = !(isNew || plugIn_.Of().Filters()) || plugIn_.DescribeFrame(parameters);
    if (isDescribed) appliedChanges_ = settings.changes;
    if (std::exchange(mayHaveLostOutput_, false))
        MarkChanged(output);
    else if (!isDescribed && constants_.pDrvPrivate)
        return;
    if (output.haveTablesChanged) TakeTables();
    if (output.haveConstantsChanged) TakeConstants();
    output.haveTablesChanged = output.haveConstantsChanged = 0;
}

ColorPass::Table ColorPass::MakeTable(const PlugInTable& described) {
    const UINT width = described.width, height = described.height, depth = described.depth;
    const auto format = static_cast<DXGI_FORMAT>(described.format);
    const auto dimension = depth ? D3D10DDIRESOURCE_TEXTURE3D : D3D10DDIRESOURCE_TEXTURE2D;
    const D3D10DDI_MIPINFO size{width, height, std::max(depth, 1u), width, height, std::max(depth, 1u)};
    const D3D10DDI_HRESOURCE texture =
        tableObjects_->Create(D3D11DDIARG_CREATERESOURCE{.pMipInfoList = &size,
                                                         .ResourceDimension = dimension,
                                                         .BindFlags = D3D10_DDI_BIND_SHADER_RESOURCE,
                                                         .Format = format,
                                                         .SampleDesc = {1, 0},
                                                         .MipLevels = 1,
                                                         .ArraySize = 1});
    D3D11DDIARG_CREATESHADERRESOURCEVIEW view{texture, format, dimension, {}};
    if (depth)
        view.Tex3D = {0, 1};
    else
        view.Tex2D = {.MipLevels = 1, .ArraySize = 1};
    return {width, height, depth, described.format, texture, tableObjects_->Create(view)};
}

void ColorPass::TakeTables() {
    PlugInOutput& output = plugIn_.Output();
    const size_t count = output.tableCount;
    const auto described = std::span(output.tables).first(std::min(count, output.tables.size()));
    const bool areSame = std::ranges::equal(tables_, described, [](const Table& table, const PlugInTable& now) {
        return table.width == now.width && table.height == now.height && table.depth == now.depth &&
               table.format == now.format;
    });
    if (!areSame) {
        constexpr std::array<D3D10DDI_HSHADERRESOURCEVIEW, std::tuple_size_v<decltype(output.tables)>> kNone{};
        device_.PsSetShaderResources(1, kNone.size(), kNone.data());  // another plane may have had the old ones
        tables_.clear();
        tableObjects_.emplace(device_);
        for (const PlugInTable& table : described) tables_.push_back(MakeTable(table));
        if (!tableObjects_->AreComplete()) return TurnOff();
    }
    for (size_t i = 0; i < described.size(); ++i) {
        if (!described[i].texels) return TurnOff();
        const auto& [width, height, depth, format, texture, view] = tables_[i];
        if (described[i].hasChanged || !areSame)
            device_.ResourceUpdateSubresourceUP(texture, 0, nullptr, described[i].texels, width * 4, width * height * 4,
                                                0);
        described[i].hasChanged = 0;
    }
}

void ColorPass::TakeConstants() {
    const PlugInOutput& output = plugIn_.Output();
    if (!output.constants || output.constantBytes == 0) return;
    constexpr UINT kVector = 16;
    const UINT bytes = output.constantBytes;
    if (bytes != constantBytes_) {
        constants_ = {};  // until there are others
        constantBytes_ = 0;
        constantObjects_.emplace(device_);
        constants_ = constantObjects_->CreateBuffer(RoundUp(bytes, kVector), D3D10_DDI_BIND_CONSTANT_BUFFER);
        if (!constantObjects_->AreComplete()) return TurnOff();
        constantBytes_ = bytes;
    }
    std::vector<std::byte> whole(RoundUp(bytes, kVector));
    std::memcpy(whole.data(), output.constants, bytes);
    device_.DefaultConstantBufferUpdateSubresourceUP(constants_, 0, nullptr, whole.data(), whole.size(), whole.size(),
                                                     0);
}

// --- drawing -------------------------------------------------------------------------------------------------------

D3D10DDI_HRESOURCE ColorPass::Run(const Showing& showing) {
    const ColorSettings settings = settings_.Get();
    ColoredSurface* const surface = Find(showing.surface);
    if (!surface || !showing.isFlip || !settings.isEnabled || settings.isPaused) return showing.surface;
    if (std::exchange(surface->changes, settings.changes) != settings.changes)
        surface->table = TableOfDisplays(plugIn_.Of());
    if (!surface->table) return showing.surface;
    {
        const auto lock = plugIn_.Lock();
        TakeOutput(*surface, settings);
    }
    if (IsOff() || !constants_.pDrvPrivate || LacksTable(*surface)) return showing.surface;
    Draw(*surface);
    return surface->result;
}

void ColorPass::Draw(const ColoredSurface& surface) {
    std::vector<D3D10DDI_HSHADERRESOURCEVIEW> textures = {surface.picture};
    for (size_t i = 0; i < tables_.size(); ++i)
        if (plugIn_.Of().IsLibrary() || i == *surface.table) textures.push_back(tables_[i].view);
    const std::vector samplers(std::max<size_t>(textures.size(), 2), sampler_);
    constexpr UINT kStride = sizeof(Corner), kOffset = 0;
    constexpr std::array<FLOAT, 4> kFactor{};

    device_.IaSetInputLayout(layout_);
    device_.IaSetVertexBuffers(0, 1, &vertices_, &kStride, &kOffset);
    device_.IaSetTopology(D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP);
    device_.VsSetShader(vertexShader_);
    device_.HsSetShader({});
    device_.DsSetShader({});
    device_.GsSetShader({});
    device_.PsSetShader(pixelShader_);
    device_.PsSetConstantBuffers(0, 1, &constants_, nullptr, nullptr);
    device_.PsSetSamplers(0, samplers.size(), samplers.data());
    device_.SetRasterizerState(rasterizer_);
    device_.SetViewports(1, 0, &surface.viewport);
    device_.SetBlendState(blend_, kFactor.data(), 0xFFFFFFFF);
    device_.SetDepthStencilState(depthStencil_, 1);
    device_.SetRenderTargets(&surface.target, 1, 7, {}, nullptr, nullptr, 0, 0, 0, 0);
    device_.PsSetShaderResources(0, textures.size(), textures.data());
    device_.Draw(4, 0);
}

}  // namespace postfx
