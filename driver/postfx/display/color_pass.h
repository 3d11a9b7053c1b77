// Draws each picture once more before it is shown, with the plug-in's shader, tables and constants.
#pragma once

#include "driver/postfx/display/display_settings.h"
#include "driver/postfx/display/plug_in.h"
#include "driver/postfx/display/replacing_effect.h"

namespace postfx {

struct ColoredSurface : ReplacedSurface {
    using ReplacedSurface::ReplacedSurface;

    D3D10DDI_HRENDERTARGETVIEW target{};
    D3D10_DDI_VIEWPORT viewport{};
    std::optional<uint32_t> table;  // that its displays have
    uint32_t changes = 0;           // of the settings, when they were asked
};

struct ColorSettings {
    bool isEnabled = false, isPaused = false;
    PlugInParameters ofLibrary{};
    uint32_t sharpness = 0;  // in percent
    uint32_t changes = 0;    // of anything: files of tables change without a number
};

class ColorPass : public ReplacingEffect<ColoredSurface> {
public:
    ColorPass(Device& device, const Runtime& runtime, std::shared_ptr<PlugIn> plugIn);

    bool IsReady() const { return plugIn_.IsReady() && objects_.AreComplete() && pixelShader_.pDrvPrivate; }

    D3D10DDI_HRESOURCE Run(const Showing& showing) override;
    void HearOfFailure() override { mayHaveLostOutput_ = true; }
    bool ReplacesSurfaces() const override { return !IsOff() && settings_.Get().isEnabled; }

private:
    bool Make(const D3D11DDIARG_CREATERESOURCE& creation, D3D10DDI_HRESOURCE surface, ColoredSurface& colored) override;

    struct Table {
        UINT width, height, depth, format;
        D3D10DDI_HRESOURCE texture;
        D3D10DDI_HSHADERRESOURCEVIEW view;
    };

    bool LacksTable(const ColoredSurface& surface) const {
        return plugIn_.Of().LooksUp() && *surface.table >= tables_.size();
    }

    // While the plug-in is locked.
    void TakeOutput(const ColoredSurface& surface, const ColorSettings& settings);
    void TakeTables();
    Table MakeTable(const PlugInTable& described);
    void TakeConstants();

    void Draw(const ColoredSurface& surface);

    PlugIn::User plugIn_;
    const WatchedSettings<ColorSettings> settings_;
    uint32_t appliedChanges_ = 0;

    Objects objects_;
    const D3D10DDI_HSAMPLER sampler_;
    const D3D10DDI_HDEPTHSTENCILSTATE depthStencil_;
    const D3D10DDI_HRASTERIZERSTATE rasterizer_;
    const D3D10DDI_HBLENDSTATE blend_;
    const D3D10DDI_HELEMENTLAYOUT layout_;
    const D3D10DDI_HRESOURCE vertices_;
    const D3D10DDI_HSHADER vertexShader_, pixelShader_;

    // As the plug-in has described them; made anew when their sizes change.
    std::optional<Objects> tableObjects_, constantObjects_;
    std::vector<Table> tables_;
    D3D10DDI_HRESOURCE constants_{};
    UINT constantBytes_ = 0;
    bool mayHaveLostOutput_ = false;  // what was written of it, with a refused batch
};

}  // namespace postfx
