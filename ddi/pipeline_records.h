// Argument records for pipeline state, shaders and queries.
#pragma once

#include "ddi/formats.h"
#include "ddi/types.h"

#include <cstddef>

// Patch lists take the values 33 to 64, of which just the two ends have names. The number of
// control points is the value minus 32, so 35 means patches of 3 points. The fixed underlying type
// keeps the unnamed values valid, and a switch needs a range check for them.
enum D3D10_DDI_PRIMITIVE_TOPOLOGY : uint32_t {
    D3D10_DDI_PRIMITIVE_TOPOLOGY_UNDEFINED = 0,
    D3D10_DDI_PRIMITIVE_TOPOLOGY_POINTLIST = 1,
    D3D10_DDI_PRIMITIVE_TOPOLOGY_LINELIST = 2,
    D3D10_DDI_PRIMITIVE_TOPOLOGY_LINESTRIP = 3,
    D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLELIST = 4,
    D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP = 5,
    D3D10_DDI_PRIMITIVE_TOPOLOGY_LINELIST_ADJ = 10,
    D3D10_DDI_PRIMITIVE_TOPOLOGY_LINESTRIP_ADJ = 11,
    D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLELIST_ADJ = 12,
    D3D10_DDI_PRIMITIVE_TOPOLOGY_TRIANGLESTRIP_ADJ = 13,
    D3D11_DDI_PRIMITIVE_TOPOLOGY_1_CONTROL_POINT_PATCHLIST = 33,
    D3D11_DDI_PRIMITIVE_TOPOLOGY_32_CONTROL_POINT_PATCHLIST = 64,
};

// The numbers 0, 12 and 13 name no factor, so a table indexed by the factor needs 20 entries with
// gaps. The SRC1 factors read the second colour that the pixel shader writes.
enum D3D10_DDI_BLEND : uint32_t {
    D3D10_DDI_BLEND_ZERO = 1,
    D3D10_DDI_BLEND_ONE = 2,
    D3D10_DDI_BLEND_SRC_COLOR = 3,
    D3D10_DDI_BLEND_INV_SRC_COLOR = 4,
    D3D10_DDI_BLEND_SRC_ALPHA = 5,
    D3D10_DDI_BLEND_INV_SRC_ALPHA = 6,
    D3D10_DDI_BLEND_DEST_ALPHA = 7,
    D3D10_DDI_BLEND_INV_DEST_ALPHA = 8,
    D3D10_DDI_BLEND_DEST_COLOR = 9,
    D3D10_DDI_BLEND_INV_DEST_COLOR = 10,
    D3D10_DDI_BLEND_SRC_ALPHA_SAT = 11,
    D3D10_DDI_BLEND_BLEND_FACTOR = 14,
    D3D10_DDI_BLEND_INV_BLEND_FACTOR = 15,
    D3D10_DDI_BLEND_SRC1_COLOR = 16,
    D3D10_DDI_BLEND_INV_SRC1_COLOR = 17,
    D3D10_DDI_BLEND_SRC1_ALPHA = 18,
    D3D10_DDI_BLEND_INV_SRC1_ALPHA = 19,
};

// SUBTRACT takes the destination from the source, REV_SUBTRACT the source from the destination.
enum D3D10_DDI_BLEND_OP : uint32_t {
    D3D10_DDI_BLEND_OP_ADD = 1,
    D3D10_DDI_BLEND_OP_SUBTRACT = 2,
    D3D10_DDI_BLEND_OP_REV_SUBTRACT = 3,
    D3D10_DDI_BLEND_OP_MIN = 4,
    D3D10_DDI_BLEND_OP_MAX = 5,
};

// These begin at 0, unlike the blend factors and operations, so a zeroed record names CLEAR and
// not COPY. That matters once LogicOpEnable is set.
enum D3D11_1_DDI_LOGIC_OP : uint32_t {
    D3D11_1_DDI_LOGIC_OP_CLEAR = 0,
    D3D11_1_DDI_LOGIC_OP_SET = 1,
    D3D11_1_DDI_LOGIC_OP_COPY = 2,
    D3D11_1_DDI_LOGIC_OP_COPY_INVERTED = 3,
    D3D11_1_DDI_LOGIC_OP_NOOP = 4,
    D3D11_1_DDI_LOGIC_OP_INVERT = 5,
    D3D11_1_DDI_LOGIC_OP_AND = 6,
    D3D11_1_DDI_LOGIC_OP_NAND = 7,
    D3D11_1_DDI_LOGIC_OP_OR = 8,
    D3D11_1_DDI_LOGIC_OP_NOR = 9,
    D3D11_1_DDI_LOGIC_OP_XOR = 10,
    D3D11_1_DDI_LOGIC_OP_EQUIV = 11,
    D3D11_1_DDI_LOGIC_OP_AND_REVERSE = 12,
    D3D11_1_DDI_LOGIC_OP_AND_INVERTED = 13,
    D3D11_1_DDI_LOGIC_OP_OR_REVERSE = 14,
    D3D11_1_DDI_LOGIC_OP_OR_INVERTED = 15,
};

// Nine fields of 4 bytes and the 1-byte mask make 37 bytes, padded to 40. The last 3 bytes have no
// defined content, so compare or hash records by their fields and not as raw memory.
struct D3D11_1_DDI_RENDER_TARGET_BLEND_DESC {
    BOOL BlendEnable;
    BOOL LogicOpEnable;
    D3D10_DDI_BLEND SrcBlend, DestBlend;
    D3D10_DDI_BLEND_OP BlendOp;
    D3D10_DDI_BLEND SrcBlendAlpha, DestBlendAlpha;
    D3D10_DDI_BLEND_OP BlendOpAlpha;
    D3D11_1_DDI_LOGIC_OP LogicOp;
    // Bit 0 stands for red, 1 for green, 2 for blue and 3 for alpha, so 0xF writes the whole
    // colour.
    UINT8 RenderTargetWriteMask;
};
static_assert(sizeof(D3D11_1_DDI_RENDER_TARGET_BLEND_DESC) == 40);

// When IndependentBlendEnable is 0, RenderTarget[0] holds for all eight targets and the other
// entries do not count. The size is 8 + 8 * 40 = 328 bytes.
struct D3D11_1_DDI_BLEND_DESC {
    BOOL AlphaToCoverageEnable;
    BOOL IndependentBlendEnable;
    D3D11_1_DDI_RENDER_TARGET_BLEND_DESC RenderTarget[8];
};
static_assert(sizeof(D3D11_1_DDI_BLEND_DESC) == 328);

// The value minus 1 is a set of bits: 1 passes on less, 2 on equal, 4 on greater. LESS_EQUAL is 4,
// and 4 - 1 = 3 = 1 | 2. Renumbering would break code that uses this.
enum D3D10_DDI_COMPARISON_FUNC : uint32_t {
    D3D10_DDI_COMPARISON_NEVER = 1,
    D3D10_DDI_COMPARISON_LESS = 2,
    D3D10_DDI_COMPARISON_EQUAL = 3,
    D3D10_DDI_COMPARISON_LESS_EQUAL = 4,
    D3D10_DDI_COMPARISON_GREATER = 5,
    D3D10_DDI_COMPARISON_NOT_EQUAL = 6,
    D3D10_DDI_COMPARISON_GREATER_EQUAL = 7,
    D3D10_DDI_COMPARISON_ALWAYS = 8,
};

// The SAT forms stop at the ends of the 8-bit range, the plain ones wrap: from 255, INCR_SAT stays
// at 255 and INCR goes to 0.
enum D3D10_DDI_STENCIL_OP : uint32_t {
    D3D10_DDI_STENCIL_OP_KEEP = 1,
    D3D10_DDI_STENCIL_OP_ZERO = 2,
    D3D10_DDI_STENCIL_OP_REPLACE = 3,
    D3D10_DDI_STENCIL_OP_INCR_SAT = 4,
    D3D10_DDI_STENCIL_OP_DECR_SAT = 5,
    D3D10_DDI_STENCIL_OP_INVERT = 6,
    D3D10_DDI_STENCIL_OP_INCR = 7,
    D3D10_DDI_STENCIL_OP_DECR = 8,
};

struct D3D10_DDI_DEPTH_STENCILOP_DESC {
    D3D10_DDI_STENCIL_OP StencilFailOp, StencilDepthFailOp, StencilPassOp;
    D3D10_DDI_COMPARISON_FUNC StencilFunc;
};

// Six 4-byte fields and the two masks end at byte 26. Two bytes of padding follow, so FrontFace
// begins at 28, and two faces of 16 bytes each bring the size to 60.
struct D3D10_DDI_DEPTH_STENCIL_DESC {
    BOOL DepthEnable;
    UINT DepthWriteMask;  // 1: depth is written
    D3D10_DDI_COMPARISON_FUNC DepthFunc;
    BOOL StencilEnable;
    BOOL FrontEnable;
    BOOL BackEnable;
    UINT8 StencilReadMask;
    UINT8 StencilWriteMask;
    D3D10_DDI_DEPTH_STENCILOP_DESC FrontFace;
    D3D10_DDI_DEPTH_STENCILOP_DESC BackFace;
};
static_assert(sizeof(D3D10_DDI_DEPTH_STENCIL_DESC) == 60 && offsetof(D3D10_DDI_DEPTH_STENCIL_DESC, FrontFace) == 28);

enum D3D10_DDI_FILL_MODE : uint32_t {
    D3D10_DDI_FILL_WIREFRAME = 2,
    D3D10_DDI_FILL_SOLID = 3,
};

enum D3D10_DDI_CULL_MODE : uint32_t {
    D3D10_DDI_CULL_NONE = 1,
    D3D10_DDI_CULL_FRONT = 2,
    D3D10_DDI_CULL_BACK = 3,
};

// Eleven fields of 4 bytes. The enums have a 32-bit underlying type, which this layout needs.
struct D3D11_1_DDI_RASTERIZER_DESC {
    D3D10_DDI_FILL_MODE FillMode;
    D3D10_DDI_CULL_MODE CullMode;
    BOOL FrontCounterClockwise;
    // An integer count of depth steps, not a depth. What one step is worth depends on the depth
    // format, while the slope-scaled bias beside it is a float.
    INT DepthBias;
    FLOAT DepthBiasClamp, SlopeScaledDepthBias;
    BOOL DepthClipEnable, ScissorEnable, MultisampleEnable, AntialiasedLineEnable;
    // 0 forces nothing, and the sample count then comes from the render targets.
    UINT ForcedSampleCount;
};
static_assert(sizeof(D3D11_1_DDI_RASTERIZER_DESC) == 44);

// What newer interfaces pass in its place.
struct D3DWDDM2_0DDI_RASTERIZER_DESC : D3D11_1_DDI_RASTERIZER_DESC {
    // It follows the 44 bytes of the older record, so code that knows just that record can read
    // this one through its base. The reverse does not hold: this field lies past the end of an
    // older record.
    UINT ConservativeRasterizationMode;  // 1: on
};
static_assert(sizeof(D3DWDDM2_0DDI_RASTERIZER_DESC) == 48);

// The modes begin at 1, so a zeroed sampler record holds no valid address mode.
enum D3D10_DDI_TEXTURE_ADDRESS_MODE : uint32_t {
    D3D10_DDI_TEXTURE_ADDRESS_WRAP = 1,
    D3D10_DDI_TEXTURE_ADDRESS_MIRROR = 2,
    D3D10_DDI_TEXTURE_ADDRESS_CLAMP = 3,
    D3D10_DDI_TEXTURE_ADDRESS_BORDER = 4,
    D3D10_DDI_TEXTURE_ADDRESS_MIRRORONCE = 5,
};

struct D3D10_DDI_SAMPLER_DESC {
    UINT Filter;
    D3D10_DDI_TEXTURE_ADDRESS_MODE AddressU, AddressV, AddressW;
    FLOAT MipLODBias;
    UINT MaxAnisotropy;
    D3D10_DDI_COMPARISON_FUNC ComparisonFunc;
    FLOAT BorderColor[4];
    FLOAT MinLOD, MaxLOD;
};
static_assert(sizeof(D3D10_DDI_SAMPLER_DESC) == 52);

// An element is tied to the vertex shader by the number InputRegister; no semantic name is passed.
// InstanceDataStepRate has a meaning for per-instance slots alone.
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

// The extent is given as width and height, unlike D3D10_DDI_RECT with its right and bottom edges,
// and may be fractional.
struct D3D10_DDI_VIEWPORT {
    FLOAT TopLeftX, TopLeftY, Width, Height, MinDepth, MaxDepth;
};
static_assert(sizeof(D3D10_DDI_VIEWPORT) == 24);

// Three bytes of padding follow Mask. The shader assembler fills such entries: one for each pair
// of register and system value, with the masks of repeated declarations joined.
struct D3D11_1DDIARG_SIGNATURE_ENTRY {
    UINT SystemValue;
    UINT Register;
    UINT8 Mask;
    UINT RegisterComponentType;
    UINT MinPrecision;
};
static_assert(sizeof(D3D11_1DDIARG_SIGNATURE_ENTRY) == 20);

// The asserted 16 bytes hold for 4-byte pointers, as do the sizes of the other records here that
// contain pointers. A build with 8-byte pointers stops at these asserts.
struct D3D11_1DDIARG_STAGE_IO_SIGNATURES {
    const D3D11_1DDIARG_SIGNATURE_ENTRY* pInputSignature;
    UINT NumInputSignatureEntries;
    const D3D11_1DDIARG_SIGNATURE_ENTRY* pOutputSignature;
    UINT NumOutputSignatureEntries;
};
static_assert(sizeof(D3D11_1DDIARG_STAGE_IO_SIGNATURES) == 16);

// The first four fields match D3D11_1DDIARG_STAGE_IO_SIGNATURES; the patch constants are appended
// after them.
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

// The two arrays have lengths of their own: NumEntries belongs to the declaration, NumStrides to
// the strides. Neither count may be used for the other array.
struct D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT {
    const UINT* pShaderCode;  // may be null
    const D3D11DDIARG_STREAM_OUTPUT_DECLARATION_ENTRY* pOutputStreamDecl;
    UINT NumEntries;
    const UINT* BufferStridesInBytes;
    UINT NumStrides;
    UINT RasterizedStream;  // 0xFFFFFFFF: none
};
static_assert(sizeof(D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT) == 24);

// What `this` is in the methods of a class instance. The driver passes it on and never reads it.
struct D3D11DDIARG_POINTERDATA {
    UINT ConstantBuffer, ConstantBufferVector, Texture, Sampler;  // where its own ones begin
};
static_assert(sizeof(D3D11DDIARG_POINTERDATA) == 16);

// Declared without a body: pointers to them can be passed on, but no field can be read and no size
// taken.
struct D3D11DDIARG_CREATEDEFERREDCONTEXT;
struct D3D11DDIARG_CREATECOMMANDLIST;

// The queries of one kind for the four streams are adjacent, so the stream is added to the first:
// statistics of stream 2 are 9 + 2 = 11, its overflow predicate 13 + 2 = 15. The last two values
// lie far outside this run, so check the range before using a query as an index.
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
    D3D11DDI_QUERY_STREAMOUTPUTSTATS_STREAM0 = 9,         // 10 to 12: of the other streams
    D3D11DDI_QUERY_STREAMOVERFLOWPREDICATE_STREAM0 = 13,  // 14 to 16: of the other streams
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
// The two bits combine: 3 clears depth and stencil in one call.
inline constexpr UINT D3D10_DDI_CLEAR_DEPTH = 0x1;
inline constexpr UINT D3D10_DDI_CLEAR_STENCIL = 0x2;

// Flags and context types of pfnFlush.
inline constexpr UINT D3D11_1DDI_FLUSH_UNLESS_NO_COMMANDS = 0x1;
inline constexpr UINT kFlushReleaseTemporaryMemory = 0x2;
// A context type and not a third flag, although 4 would be the next free bit after 0x2.
inline constexpr UINT kFlushContextVideo = 4;
