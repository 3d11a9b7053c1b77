/*
 * Creates driver objects in memory that this class provides, and remembers with each one the
 * function that destroys it. All ways of creating end in Make, which asks for the memory, runs the
 * creation while listening for errors, and records the object if none came. The first error makes
 * every later call return an empty handle. Clear destroys what was recorded, then frees the memory
 * in one go.
 */
#include "driver/postfx/objects.h"

#include <ranges>

namespace postfx {

// Each thread has its own pointer, which starts as null.
thread_local OwnErrors* OwnErrors::current_ = nullptr;

// The size is worked out by the caller, before the check for earlier failures here. An object that
// fails is not recorded, so Clear won't destroy it; its memory stays taken until Clear releases
// everything.
template <class Handle, class Creator>
Handle Objects::Make(SIZE_T bytes, Creator create, void (*destroy)(const Device&, void*)) {
    if (!areComplete_) return {};
    // Room for the entry is made first, so that push_back can't throw once the driver's object
    // exists and leave it without anyone to destroy it.
    objects_.reserve(objects_.size() + 1);
    const Handle handle{memory_.allocate(bytes, alignof(std::max_align_t))};
    // Has to exist before the creation starts, because the creation returns nothing and its errors
    // are read from here afterwards.
    OwnErrors errors;
    create(handle);
    areComplete_ = !errors.HaveCome();
    if (!areComplete_) return {};
    objects_.push_back({handle.pDrvPrivate, destroy});
    return handle;
}

// The objects live in memory_, so it may be released only after the last of them is destroyed. A
// failure is not forgotten: areComplete_ stays false, and nothing can be created afterwards
// either.
void Objects::Clear() {
    for (const auto& [memory, destroy] : objects_ | std::views::reverse) destroy(device_, memory);
    objects_.clear();
    memory_.release();
}

// Every kind has three functions: for the size of its memory, for creation and for destruction.
#define CREATE(Handle, Record, size, create, destroy)                                                \
    Handle Objects::Create(const Record& record) {                                                   \
        return Make<Handle>(                                                                         \
            device_.size(&record), [&](Handle handle) { device_.create(&record, handle, nullptr); }, \
            [](const Device& device, void* memory) { device.destroy({memory}); });                   \
    }
// The type of the record picks the overload. The lambdas for destruction capture nothing, which
// lets them turn into the plain function pointers that Object holds.
CREATE(D3D10DDI_HRESOURCE, D3D11DDIARG_CREATERESOURCE, CalcPrivateResourceSize, CreateResource, DestroyResource)
CREATE(D3D10DDI_HSHADERRESOURCEVIEW, D3D11DDIARG_CREATESHADERRESOURCEVIEW, CalcPrivateShaderResourceViewSize,
       CreateShaderResourceView, DestroyShaderResourceView)
CREATE(D3D10DDI_HRENDERTARGETVIEW, D3D10DDIARG_CREATERENDERTARGETVIEW, CalcPrivateRenderTargetViewSize,
       CreateRenderTargetView, DestroyRenderTargetView)
CREATE(D3D11DDI_HUNORDEREDACCESSVIEW, D3D11DDIARG_CREATEUNORDEREDACCESSVIEW, CalcPrivateUnorderedAccessViewSize,
       CreateUnorderedAccessView, DestroyUnorderedAccessView)
CREATE(D3D10DDI_HSAMPLER, D3D10_DDI_SAMPLER_DESC, CalcPrivateSamplerSize, CreateSampler, DestroySampler)
CREATE(D3D10DDI_HBLENDSTATE, D3D11_1_DDI_BLEND_DESC, CalcPrivateBlendStateSize, CreateBlendState, DestroyBlendState)
CREATE(D3D10DDI_HDEPTHSTENCILSTATE, D3D10_DDI_DEPTH_STENCIL_DESC, CalcPrivateDepthStencilStateSize,
       CreateDepthStencilState, DestroyDepthStencilState)
CREATE(D3D10DDI_HRASTERIZERSTATE, D3DWDDM2_0DDI_RASTERIZER_DESC, CalcPrivateRasterizerStateSize, CreateRasterizerState,
       DestroyRasterizerState)
CREATE(D3D10DDI_HELEMENTLAYOUT, D3D10DDIARG_CREATEELEMENTLAYOUT, CalcPrivateElementLayoutSize, CreateElementLayout,
       DestroyElementLayout)
CREATE(D3D10DDI_HQUERY, D3D10DDIARG_CREATEQUERY, CalcPrivateQuerySize, CreateQuery, DestroyQuery)
#undef CREATE

D3D10DDI_HRESOURCE Objects::CreateBuffer(UINT bytes, UINT bindFlags, const void* contents, UINT miscFlags,
                                         UINT stride) {
    // A buffer is described as a single row: 64 bytes give a width and a pitch of 64, with height
    // and depth 1. The record points to this and to `initial`, so both must last until Create
    // returns.
    const D3D10DDI_MIPINFO size{bytes, 1, 1, bytes, 1, 1};
    const D3D10_DDIARG_SUBRESOURCE_UP initial{contents, 0, 0};
    return Create(D3D11DDIARG_CREATERESOURCE{.pMipInfoList = &size,
                                             .pInitialDataUP = contents ? &initial : nullptr,
                                             .ResourceDimension = D3D10DDIRESOURCE_BUFFER,
                                             .BindFlags = bindFlags,
                                             .MiscFlags = miscFlags,
                                             .SampleDesc = {1, 0},
                                             .MipLevels = 1,
                                             .ArraySize = 1,
                                             .ByteStride = stride});
}

namespace {
// Shared by compute, vertex and pixel shaders, which one function of the device destroys.
constexpr auto kDestroyShader = [](const Device& device, void* memory) { device.DestroyShader({memory}); };
}  // namespace

D3D10DDI_HSHADER Objects::CreateComputeShader(std::string_view text) {
    // Needed only until Make returns, since the code is read for the size and for the creation,
    // both of which happen within this call.
    const AssembledShader shader = AssembleShader(text);
    const D3D11_1DDIARG_STAGE_IO_SIGNATURES none{};
    return Make<D3D10DDI_HSHADER>(
        device_.CalcPrivateShaderSize(shader.Code(), &none),
        [&](D3D10DDI_HSHADER handle) { device_.CreateComputeShader(shader.Code(), handle, nullptr); }, kDestroyShader);
}

D3D10DDI_HSHADER Objects::CreateVertexShader(const AssembledShader& shader) {
    // Kept in a variable because the size and the creation must be based on the same signatures,
    // and both take their address.
    const D3D11_1DDIARG_STAGE_IO_SIGNATURES signatures = shader.Signatures();
    return Make<D3D10DDI_HSHADER>(
        device_.CalcPrivateShaderSize(shader.Code(), &signatures),
        [&](D3D10DDI_HSHADER handle) { device_.CreateVertexShader(shader.Code(), handle, nullptr, &signatures); },
        kDestroyShader);
}

D3D10DDI_HSHADER Objects::CreatePixelShader(const UINT* code, const D3D11_1DDIARG_STAGE_IO_SIGNATURES& signatures) {
    return Make<D3D10DDI_HSHADER>(
        device_.CalcPrivateShaderSize(code, &signatures),
        [&](D3D10DDI_HSHADER handle) { device_.CreatePixelShader(code, handle, nullptr, &signatures); },
        kDestroyShader);
}

}  // namespace postfx
