// What an application asks a device to create. Every field has the value that most tests want; a test names the rest.
#pragma once

#include "ddi/pipeline_records.h"
#include "ddi/resource_records.h"
#include "ddi/shader_assembler.h"

#include <cstdint>
#include <optional>
#include <vector>

namespace host {

struct Buffer {
    UINT size = 0;
    UINT bind = 0;
    UINT usage = D3D10_DDI_USAGE_DEFAULT;
    UINT misc = 0;
    UINT stride = 0;  // of a structured buffer's elements
};

struct Texture {
    UINT width = 1;
    UINT height = 1;
    UINT depth = 1;
    DXGI_FORMAT format = DXGI_FORMAT_R8G8B8A8_UNORM;
    UINT bind = 0;
    UINT usage = D3D10_DDI_USAGE_DEFAULT;
    UINT misc = 0;
    UINT mips = 1;
    UINT slices = 1;  // six a cube
    UINT samples = 1;
    D3D10DDIRESOURCE_TYPE dimension = D3D10DDIRESOURCE_TEXTURE2D;
    std::optional<DXGI_DDI_PRIMARY_DESC> primary;
};

// A view of a buffer's elements, of array slices or of depth slices. A count of 0 takes all from the first one on.
template <class Handle>
struct View {
    D3D10DDI_HRESOURCE resource;
    DXGI_FORMAT format = DXGI_FORMAT_UNKNOWN;  // the resource's
    UINT mip = 0;
    UINT mips = 0;  // shader resources only; 0: all below
    UINT first = 0;
    UINT count = 0;
    UINT flags = 0;
    std::optional<D3D10DDIRESOURCE_TYPE> dimension;  // the resource's
};
using ShaderResourceView = View<D3D10DDI_HSHADERRESOURCEVIEW>;
using RenderTargetView = View<D3D10DDI_HRENDERTARGETVIEW>;
using DepthStencilView = View<D3D10DDI_HDEPTHSTENCILVIEW>;
using UnorderedAccessView = View<D3D11DDI_HUNORDEREDACCESSVIEW>;

// The token stream says which stage it is for: device.Create(AssembleShader("ps_4_0 ...")).
using Shader = AssembledShader;

struct StreamOutputShader {
    Shader geometry;  // without tokens the vertices pass through
    std::vector<D3D11DDIARG_STREAM_OUTPUT_DECLARATION_ENTRY> declaration;
    std::vector<UINT> strides;
    UINT rasterizedStream = 0xFFFFFFFF;
};

// The states that hold while an application binds none of its own.
extern const D3D11_1_DDI_BLEND_DESC kDefaultBlend;
extern const D3D10_DDI_DEPTH_STENCIL_DESC kDefaultDepthStencil;
extern const D3DWDDM2_0DDI_RASTERIZER_DESC kDefaultRasterizer;
extern const D3D10_DDI_SAMPLER_DESC kDefaultSampler;

// A resource's record with all that it points to.
class ResourceRecord {
public:
    explicit ResourceRecord(const Buffer& buffer);
    explicit ResourceRecord(const Texture& texture);

    // Valid as long as this object stays where it is.
    D3D11DDIARG_CREATERESOURCE Get(const D3D10_DDIARG_SUBRESOURCE_UP* initialData = nullptr);

    const D3D11DDIARG_CREATERESOURCE& Record() const { return record_; }
    const D3D10DDI_MIPINFO& Mip(UINT mip) const { return mips_[mip]; }
    bool IsBuffer() const { return record_.ResourceDimension == D3D10DDIRESOURCE_BUFFER; }
    bool IsPrimary() const { return primary_.has_value(); }

private:
    D3D11DDIARG_CREATERESOURCE record_{};
    std::vector<D3D10DDI_MIPINFO> mips_;
    std::optional<DXGI_DDI_PRIMARY_DESC> primary_;
};

// The runtime's records of views.
D3D11DDIARG_CREATESHADERRESOURCEVIEW RecordOf(const ShaderResourceView& view, const ResourceRecord& resource);
D3D10DDIARG_CREATERENDERTARGETVIEW RecordOf(const RenderTargetView& view, const ResourceRecord& resource);
D3D11DDIARG_CREATEDEPTHSTENCILVIEW RecordOf(const DepthStencilView& view, const ResourceRecord& resource);
D3D11DDIARG_CREATEUNORDEREDACCESSVIEW RecordOf(const UnorderedAccessView& view, const ResourceRecord& resource);

}  // namespace host
