// Argument records for pipeline state, shaders and queries.
#pragma once

#include "ddi/formats.h"
#include "ddi/types.h"

#include <cstddef>

enum D3D10_DDI_PRIMITIVE_TOPOLOGY : uint32_t {
    D3D10_DDI_PRIMITIVE_TOPOLOGY_UNDEFINED = 0,
    D3D10_DDI_PRIMITIVE_TOPOLOGY_POINTLIST = 1,
    D3D10_DDI_PRIMITIVE_TOPOLOGY_LINELIST = 2,
    D3D10_DDI_PRIMITIVE_TOPOLOGY_LINESTRIP = 3,
    D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLELIST = 4,
    D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP = 5,
    D3D10_DDI_PRIMITIVE_TOPOLOGY_LINELIST_ADJ = 10,
    D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP_ADJ = 13,
    D3D11_DDI_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST = 33,
    D3D11_DDI_PRIMITIVE_TOPOLOGY_32_CONTROL_POINT_PATCHLIST = 64,
};

struct D3D11_1_DDI_RENDER_TARGET_BLEND_DESC {
    BOOL BlendEnable;
    BOOL LogicOpEnable;
    UINT SrcBlend, DestBlend, BlendOp;
    UINT SrcBlendAlpha, DestBlendAlpha, BlendOpAlpha;
    UINT LogicOp;
    UINT8 RenderTargetWriteMask;
};
static_assert(sizeof(D3D11_1_DDI_RENDER_TARGET_BLEND_DESC) == 40);

struct D3D11_1_DDI_BLEND_DESC {
    BOOL AlphaToCoverageEnable;
    BOOL IndependentBlendEnable;
    D3D11_1_DDI_RENDER_TARGET_BLEND_DESC RenderTarget[8];
};
static_assert(sizeof(D3D11_1_DDI_BLEND_DESC) == 328);

struct D3D10_DDI_DEPTH_STENCILOP_DESC {
    UINT StencilFailOp, StencilDepthFailOp, StencilPassOp, StencilFunc;
};

struct D3D10_DDI_DEPTH_STENCIL_DESC {
    BOOL DepthEnable;
    UINT DepthWriteMask;
    UINT DepthFunc;
    BOOL StencilEnable;
    BOOL FrontEnable;
    BOOL BackEnable;
    UINT8 StencilReadMask;
    UINT8 StencilWriteMask;
    D3D10_DDI_DEPTH_STENCILOP_DESC FrontFace;
    D3D10_DDI_DEPTH_STENCILOP_DESC BackFace;
};
static_assert(sizeof(D3D10_DDI_DEPTH_STENCIL_DESC) == 60 && offsetof(D3D10_DDI_DEPTH_STENCIL_DESC, FrontFace) == 28);

struct D3D11_1_DDI_RASTERIZER_DESC {
    UINT FillMode, CullMode;
    BOOL FrontCounterClockwise;
    INT DepthBias;
    FLOAT DepthBiasClamp, SlopeScaledDepthBias;
    BOOL DepthClipEnable, ScissorEnable, MultisampleEnable, AntialiasedLineEnable;
    UINT ForcedSampleCount;
};
static_assert(sizeof(D3D11_1_DDI_RASTERIZER_DESC) == 44);

struct D3D10_DDI_SAMPLER_DESC {
    UINT Filter;
    UINT AddressU, AddressV, AddressW;
    FLOAT MipLODBias;
    UINT MaxAnisotropy;
    UINT ComparisonFunc;
    FLOAT BorderColor[4];
    FLOAT MinLOD, MaxLOD;
};
static_assert(sizeof(D3D10_DDI_SAMPLER_DESC) == 52);

struct D3D10DDIARG_INPUT_ELEMENT_DESC {
    UINT InputSlot, AlignedByteOffset;
    DXGI_FORMAT Format;
    UINT InputSlotClass, InstanceDataStepRate, InputRegister;
};
static_assert(sizeof(D3D10DDIARG_INPUT_ELEMENT_DESC) == 24);

struct D3D10DDIARG_CREATEELEMENTLAYOUT {
    const D3D10DDIARG_INPUT_ELEMENT_DESC* pVertexElements;
    UINT NumElements;
};

struct D3D10_DDI_VIEWPORT {
    FLOAT TopLeftX, TopLeftY, Width, Height, MinDepth, MaxDepth;
};
static_assert(sizeof(D3D10_DDI_VIEWPORT) == 24);

struct D3D11_1DDIARG_SIGNATURE_ENTRY {
    UINT SystemValue;
    UINT Register;
    UINT8 Mask;
    UINT RegisterComponentType;
    UINT MinPrecision;
};
static_assert(sizeof(D3D11_1DDIARG_SIGNATURE_ENTRY) == 20);

struct D3D11_1DDIARG_STAGE_IO_SIGNATURES {
    const D3D11_1DDIARG_SIGNATURE_ENTRY* pInputSignature;
    UINT NumInputSignatureEntries;
    const D3D11_1DDIARG_SIGNATURE_ENTRY* pOutputSignature;
    UINT NumOutputSignatureEntries;
};
static_assert(sizeof(D3D11_1DDIARG_STAGE_IO_SIGNATURES) == 16);

struct D3D11_1DDIARG_TESSELLATION_IO_SIGNATURES {
    const D3D11_1DDIARG_SIGNATURE_ENTRY* pInputSignature;
    UINT NumInputSignatureEntries;
    const D3D11_1DDIARG_SIGNATURE_ENTRY* pOutputSignature;
    UINT NumOutputSignatureEntries;
    const D3D11_1DDIARG_SIGNATURE_ENTRY* pPatchConstantSignature;
    UINT NumPatchConstantSignatureEntries;
};
static_assert(sizeof(D3D11_1DDIARG_TESSELLATION_IO_SIGNATURES) == 24);

struct D3D11DDIARG_STREAM_OUTPUT_DECLARATION_ENTRY {
    UINT Stream, OutputSlot, RegisterIndex;
    UINT8 RegisterMask;
};
static_assert(sizeof(D3D11DDIARG_STREAM_OUTPUT_DECLARATION_ENTRY) == 16);

struct D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT {
    const UINT* pShaderCode;  // may be null
    const D3D11DDIARG_STREAM_OUTPUT_DECLARATION_ENTRY* pOutputStreamDecl;
    UINT NumEntries;
    const UINT* BufferStridesInBytes;
    UINT NumStrides;
    UINT RasterizedStream;  // 0xFFFFFFFF: none
};
static_assert(sizeof(D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT) == 24);

struct D3D11DDIARG_POINTERDATA {
    const void* pData;  // passed on, never read
};

struct D3D11DDIARG_CREATEDEFERREDCONTEXT;
struct D3D11DDIARG_CREATECOMMANDLIST;

enum D3D10DDI_QUERY : uint32_t {
    D3D10DDI_QUERY_EVENT = 0,
    D3D10DDI_QUERY_OCCLUSION = 1,
    D3D10DDI_QUERY_TIMESTAMP = 2,
    D3D10DDI_QUERY_TIMESTAMPDISJOINT = 3,
    D3D10DDI_QUERY_PIPELINESTATS = 4,
    D3D10DDI_QUERY_OCCLUSIONPREDICATE = 5,
    D3D10DDI_QUERY_STREAMOUTPUTSTATS = 6,
    D3D10DDI_QUERY_STREAMOVERFLOWPREDICATE = 7,
    D3D11DDI_QUERY_PIPELINESTATS = 8,
    D3D11DDI_QUERY_STREAMOUTPUTSTATS_STREAM0 = 9,
    D3D11DDI_QUERY_STREAMOVERFLOWPREDICATE_STREAM0 = 13,
    kQueryDeviceInformation = 0x40000000,
    kQueryPixelRateCounter = 0x40000001,
};

struct D3D10DDIARG_CREATEQUERY {
    D3D10DDI_QUERY Query;
    UINT MiscFlags;
};

struct D3D10DDI_COUNTER_INFO {
    UINT LastDeviceDependentCounter;
    UINT NumSimultaneousCounters;
    UINT8 NumDetectableParallelUnits;
};
static_assert(sizeof(D3D10DDI_COUNTER_INFO) == 12);

inline constexpr UINT D3D10_DDI_GET_DATA_DO_NOT_FLUSH = 1;
inline constexpr UINT D3D10_DDI_CLEAR_DEPTH = 0x1;
inline constexpr UINT D3D10_DDI_CLEAR_STENCIL = 0x2;

// Flags and context types of pfnFlush.
inline constexpr UINT D3D11_1DDI_FLUSH_UNLESS_NO_COMMANDS = 0x1;
inline constexpr UINT kFlushReleaseTemporaryMemory = 0x2;
inline constexpr UINT kFlushContextVideo = 4;
