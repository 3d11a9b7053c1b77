// Objects of the driver that belong to an effect. They are destroyed in the reverse order of their creation.
#pragma once

#include "ddi/shader_assembler.h"
#include "driver/postfx/device.h"

#include <memory_resource>
#include <string_view>
#include <vector>

namespace postfx {

class Objects {
public:
    explicit Objects(Device& device) : device_(device) {}
    ~Objects() { Clear(); }
    Objects(const Objects&) = delete;

    // After the first that fails nothing is created any more, so that whoever creates many looks once.
    bool AreComplete() const { return areComplete_; }

    D3D10DDI_HRESOURCE Create(const D3D11DDIARG_CREATERESOURCE& resource);
    D3D10DDI_HSHADERRESOURCEVIEW Create(const D3D11DDIARG_CREATESHADERRESOURCEVIEW& view);
    D3D10DDI_HRENDERTARGETVIEW Create(const D3D10DDIARG_CREATERENDERTARGETVIEW& view);
    D3D11DDI_HUNORDEREDACCESSVIEW Create(const D3D11DDIARG_CREATEUNORDEREDACCESSVIEW& view);
    D3D10DDI_HSAMPLER Create(const D3D10_DDI_SAMPLER_DESC& sampler);
    D3D10DDI_HBLENDSTATE Create(const D3D11_1_DDI_BLEND_DESC& state);
    D3D10DDI_HDEPTHSTENCILSTATE Create(const D3D10_DDI_DEPTH_STENCIL_DESC& state);
    D3D10DDI_HRASTERIZERSTATE Create(const D3DWDDM2_0DDI_RASTERIZER_DESC& state);
    D3D10DDI_HELEMENTLAYOUT Create(const D3D10DDIARG_CREATEELEMENTLAYOUT& layout);
    // Without contents it holds anything.
    D3D10DDI_HRESOURCE CreateBuffer(UINT bytes, UINT bindFlags, const void* contents = nullptr, UINT miscFlags = 0,
                                    UINT stride = 0);
    D3D10DDI_HQUERY Create(const D3D10DDIARG_CREATEQUERY& query);
    D3D10DDI_HSHADER CreateComputeShader(std::string_view text);
    D3D10DDI_HSHADER CreateVertexShader(const AssembledShader& shader);
    D3D10DDI_HSHADER CreatePixelShader(const UINT* code, const D3D11_1DDIARG_STAGE_IO_SIGNATURES& signatures);

    void Clear();

private:
    template <class Handle, class Creator>
    Handle Make(SIZE_T bytes, Creator create, void (*destroy)(const Device&, void*));

    struct Object {
        void* memory;
        void (*destroy)(const Device&, void*);
    };

    Device& device_;
    std::pmr::monotonic_buffer_resource memory_{1024};
    std::vector<Object> objects_;
    bool areComplete_ = true;
};

}  // namespace postfx
