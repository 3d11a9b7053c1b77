// Argument records for resources and views.
#pragma once

#include "ddi/formats.h"
#include "ddi/types.h"

#include <cstddef>

// These are consecutive numbers, not bits. BUFFEREX names a kind of view on a buffer, with flags,
// rather than another kind of memory.
enum D3D10DDIRESOURCE_TYPE : uint32_t {
    D3D10DDIRESOURCE_BUFFER = 1,
    D3D10DDIRESOURCE_TEXTURE1D = 2,
    D3D10DDIRESOURCE_TEXTURE2D = 3,
    D3D10DDIRESOURCE_TEXTURE3D = 4,
    D3D10DDIRESOURCE_TEXTURECUBE = 5,
    D3D11DDIRESOURCE_BUFFEREX = 6,
};

enum D3D10_DDI_RESOURCE_USAGE : uint32_t {
    D3D10_DDI_USAGE_DEFAULT = 0,
    D3D10_DDI_USAGE_IMMUTABLE = 1,
    D3D10_DDI_USAGE_DYNAMIC = 2,
    D3D10_DDI_USAGE_STAGING = 3,
};

// Single bits that combine: a texture that is drawn to and then sampled has 0x20 | 0x8 = 0x28.
enum D3D10_DDI_RESOURCE_BIND_FLAG : uint32_t {
    D3D10_DDI_BIND_VERTEX_BUFFER = 0x1,
    D3D10_DDI_BIND_INDEX_BUFFER = 0x2,
    D3D10_DDI_BIND_CONSTANT_BUFFER = 0x4,
    D3D10_DDI_BIND_SHADER_RESOURCE = 0x8,
    D3D10_DDI_BIND_STREAM_OUTPUT = 0x10,
    D3D10_DDI_BIND_RENDER_TARGET = 0x20,
    D3D10_DDI_BIND_DEPTH_STENCIL = 0x40,
    D3D10_DDI_BIND_PRESENT = 0x80,
    D3D11_DDI_BIND_UNORDERED_ACCESS = 0x100,
    D3D11_DDI_BIND_DECODER = 0x200,
    D3D11_DDI_BIND_VIDEO_ENCODER = 0x400,
    D3D11_DDI_BIND_CAPTURE = 0x800,
};

enum D3D10_DDI_RESOURCE_MISC_FLAG : uint32_t {
    D3D10_DDI_RESOURCE_MISC_SHARED = 0x2,
    D3D11_DDI_RESOURCE_MISC_DRAWINDIRECT_ARGS = 0x10,
    D3D11_DDI_RESOURCE_MISC_BUFFER_ALLOW_RAW_VIEWS = 0x20,
    D3D11_DDI_RESOURCE_MISC_BUFFER_STRUCTURED = 0x40,
    D3D11_1DDI_RESOURCE_MISC_RESTRICTED_CONTENT = 0x800,
    D3D11_1DDI_RESOURCE_MISC_RESTRICT_SHARED = 0x1000,
    kResourceMiscCrossAdapter = 0x2000,  // another GPU reads and writes it as it lies
    D3DWDDM1_3DDI_RESOURCE_MISC_TILED = 0x4000,
    D3DWDDM1_3DDI_RESOURCE_MISC_TILE_POOL = 0x8000,
    kResourceMiscProtected = 0x10000,
    kResourceMiscTreatedAsPrimary = 0x20000,
    kResourceMisc40000 = 0x40000,
};

// Numbers, not flags, although READWRITE happens to equal READ | WRITE. WRITE_NOOVERWRITE is 5, so
// a test of bit 0 would take it for a read. Compare with whole values.
enum D3D10_DDI_MAP : uint32_t {
    D3D10_DDI_MAP_READ = 1,
    D3D10_DDI_MAP_WRITE = 2,
    D3D10_DDI_MAP_READWRITE = 3,
    D3D10_DDI_MAP_WRITE_DISCARD = 4,
    D3D10_DDI_MAP_WRITE_NOOVERWRITE = 5,
};

// Row pitches of cross-adapter resources are multiples of this: a row of 100 texels with 4 bytes
// each has 400 bytes and takes up 512.
inline constexpr UINT kCrossAdapterPitchStep = 128;  // bytes

// This and the next constant are separate bits of the same flags, so both can be set in one call.
inline constexpr UINT D3D10_DDI_MAP_FLAG_DONOTWAIT = 0x100000;
inline constexpr UINT kMapFlagFailInsteadOfFlushing = 0x1;
inline constexpr UINT D3D11_1DDI_COPY_NO_OVERWRITE = 1;
inline constexpr UINT D3D11_1DDI_COPY_DISCARD = 2;
// Four constants share the value 0xFFFFFFFF but belong to different arguments. Test for them
// before any arithmetic: a first mip of 2 plus 0xFFFFFFFF wraps round to 1.
inline constexpr UINT kKeepHiddenCounter = 0xFFFFFFFF;    // an initial count that leaves a view's counter as it is
inline constexpr UINT kAppendToStream = 0xFFFFFFFF;       // a start offset that goes on where stream output stopped
inline constexpr UINT kWholeConstantBuffer = 0xFFFFFFFF;  // a number of constants
inline constexpr UINT kAllInView = 0xFFFFFFFF;            // a number of mips or slices: all from the first one on

// The numbers have gaps, so a table indexed by the handle type needs empty entries between 4 and
// 12 and between 12 and 16.
enum D3D11DDI_HANDLETYPE : uint32_t {
    D3D10DDI_HT_RESOURCE = 0,
    D3D10DDI_HT_SHADERRESOURCEVIEW = 1,
    D3D10DDI_HT_RENDERTARGETVIEW = 2,
    D3D10DDI_HT_DEPTHSTENCILVIEW = 3,
    D3D10DDI_HT_SHADER = 4,
    D3D11DDI_HT_UNORDEREDACCESSVIEW = 12,
    D3D11_1DDI_HT_VIDEODECODEROUTPUTVIEW = 16,
    D3D11_1DDI_HT_VIDEOPROCESSORINPUTVIEW = 17,
    D3D11_1DDI_HT_VIDEOPROCESSOROUTPUTVIEW = 18,
};

// The two sizes differ for block-compressed formats, whose physical size is rounded up to whole
// blocks: with blocks of 4 by 4, a mip 5 texels wide is physically 8 wide. Memory sizes follow
// from the physical one.
struct D3D10DDI_MIPINFO {
    UINT TexelWidth, TexelHeight, TexelDepth;
    UINT PhysicalWidth, PhysicalHeight, PhysicalDepth;
};
static_assert(sizeof(D3D10DDI_MIPINFO) == 24);

// Row y of depth slice z begins at pSysMem + z * SysMemSlicePitch + y * SysMemPitch. For
// block-compressed formats a row is a row of blocks.
struct D3D10_DDIARG_SUBRESOURCE_UP {
    const void* pSysMem;
    UINT SysMemPitch;
    UINT SysMemSlicePitch;
};
static_assert(sizeof(D3D10_DDIARG_SUBRESOURCE_UP) == 12);

struct DXGI_SAMPLE_DESC {
    UINT Count;
    UINT Quality;
};

// From IDENTITY on, the value minus 1 counts quarter turns: ROTATE270 is 4, thus 3 turns.
// UNSPECIFIED is 0 and has to be handled before that subtraction.
enum DXGI_DDI_MODE_ROTATION : uint32_t {
    DXGI_DDI_MODE_ROTATION_UNSPECIFIED = 0,
    DXGI_DDI_MODE_ROTATION_IDENTITY = 1,
    DXGI_DDI_MODE_ROTATION_ROTATE90 = 2,
    DXGI_DDI_MODE_ROTATION_ROTATE180 = 3,
    DXGI_DDI_MODE_ROTATION_ROTATE270 = 4,
};

struct DXGI_DDI_MODE_DESC {
    UINT Width, Height;
    DXGI_FORMAT Format;
    // A fraction, so that rates such as 60000 / 1001, about 59.94 Hz, stay exact.
    struct {
        UINT Numerator, Denominator;
    } RefreshRate;
    UINT ScanlineOrdering;
    DXGI_DDI_MODE_ROTATION Rotation;
    UINT Scaling;
};
static_assert(sizeof(DXGI_DDI_MODE_DESC) == 32);

inline constexpr UINT DXGI_DDI_PRIMARY_NONPREROTATED = 0x2;
inline constexpr UINT DXGI_DDI_PRIMARY_INDIRECT = 0x8;
// This bit belongs in DriverFlags, the two before it in Flags. The fields are separate sets of
// bits, so the value 1 has no meaning in common with Flags.
inline constexpr UINT DXGI_DDI_PRIMARY_DRIVER_FLAG_NO_SCANOUT = 0x1;

struct DXGI_DDI_PRIMARY_DESC {
    UINT Flags;
    UINT VidPnSourceId;
    DXGI_DDI_MODE_DESC ModeDesc;
    UINT DriverFlags;  // out
};
static_assert(sizeof(DXGI_DDI_PRIMARY_DESC) == 44);

// MipLevels and ArraySize give the lengths of the two lists: MipLevels entries of sizes, shared by
// all slices, and MipLevels * ArraySize entries of initial data. With 3 mips, mip 2 of slice 1 is
// entry 1 * 3 + 2 = 5.
struct D3D11DDIARG_CREATERESOURCE {
    const D3D10DDI_MIPINFO* pMipInfoList;               // one a mip
    const D3D10_DDIARG_SUBRESOURCE_UP* pInitialDataUP;  // slice by slice, or null
    D3D10DDIRESOURCE_TYPE ResourceDimension;
    // Usage and the flag fields are plain UINTs, so joined bits fit in without a cast, but the
    // compiler does not notice a flag of the wrong set.
    UINT Usage;
    UINT BindFlags;
    UINT MapFlags;
    UINT MiscFlags;
    DXGI_FORMAT Format;
    DXGI_SAMPLE_DESC SampleDesc;
    UINT MipLevels;
    UINT ArraySize;
    // Not const, unlike the two lists above, because DriverFlags inside it is an answer.
    DXGI_DDI_PRIMARY_DESC* pPrimaryDesc;
    UINT ByteStride;
    UINT DecoderBufferType;
    UINT TextureLayout;
};
static_assert(sizeof(D3D11DDIARG_CREATERESOURCE) == 64);

struct D3DDDI_OPENALLOCATIONINFO {
    D3DKMT_HANDLE hAllocation;
    const void* pPrivateDriverData;
    UINT PrivateDriverDataSize;
};
static_assert(sizeof(D3DDDI_OPENALLOCATIONINFO) == 12);

// Private data comes at two levels: one block for the resource here, and one for each of the
// NumAllocations entries. Each has its own size.
struct D3D10DDIARG_OPENRESOURCE {
    UINT NumAllocations;
    const D3DDDI_OPENALLOCATIONINFO* pOpenAllocationInfo;
    D3DKMT_HANDLE hKMResource;
    const void* pPrivateDriverData;
    UINT PrivateDriverDataSize;
};
static_assert(sizeof(D3D10DDIARG_OPENRESOURCE) == 20);

struct D3D10DDI_MAPPED_SUBRESOURCE {
    void* pData;
    UINT RowPitch;
    UINT DepthPitch;
};
static_assert(sizeof(D3D10DDI_MAPPED_SUBRESOURCE) == 12);

// Right, bottom and back lie just outside the box: left 2 and right 5 cover the texels 2, 3 and 4.
// A box whose end does not exceed its start is empty.
struct D3D10_DDI_BOX {
    INT left, top, front, right, bottom, back;
};
static_assert(sizeof(D3D10_DDI_BOX) == 24);

struct D3D10_DDI_RECT {
    INT left, top, right, bottom;
};
static_assert(sizeof(D3D10_DDI_RECT) == 16);

// --- views -----------------------------------------------------------------------------------------------------

struct D3D10DDIARG_BUFFER_VIEW {
    // Counted in elements, not bytes: with elements of 16 bytes, FirstElement 4 begins at byte 64.
    UINT FirstElement, NumElements;
};
// Begins with the same two fields as D3D10DDIARG_BUFFER_VIEW, so where both share a union the
// element range can be read through either.
struct D3D11DDIARG_BUFFEREX_VIEW {
    UINT FirstElement, NumElements, Flags;
};

inline constexpr UINT D3D11_DDI_BUFFER_UAV_FLAG_RAW = 1;
inline constexpr UINT D3D11_DDI_BUFFER_UAV_FLAG_APPEND = 2;
inline constexpr UINT D3D11_DDI_BUFFER_UAV_FLAG_COUNTER = 4;
inline constexpr UINT D3D11_DDI_BUFFEREX_SRV_FLAG_RAW = 1;

// ResourceDimension decides which member of the union holds. Their orders differ: the second
// number is FirstArraySlice for Tex1D and Tex2D, but MipLevels for Tex3D and TexCube.
struct D3D11DDIARG_CREATESHADERRESOURCEVIEW {
    D3D10DDI_HRESOURCE hDrvResource;
    DXGI_FORMAT Format;
    D3D10DDIRESOURCE_TYPE ResourceDimension;
    union {
        D3D10DDIARG_BUFFER_VIEW Buffer;
        D3D11DDIARG_BUFFEREX_VIEW BufferEx;
        struct {
            UINT MostDetailedMip, FirstArraySlice, MipLevels, ArraySize;
        } Tex1D;
        struct {
            UINT MostDetailedMip, FirstArraySlice, MipLevels, ArraySize, PlaneSlice;
        } Tex2D;
        struct {
            UINT MostDetailedMip, MipLevels;
        } Tex3D;
        struct {
            // First2DArrayFace counts faces, NumCubes whole cubes of six faces. The third cube of
            // an array begins at face 12.
            UINT MostDetailedMip, MipLevels, First2DArrayFace, NumCubes;
        } TexCube;
    };
};

// The mip and the slices that a render target or an unordered-access view covers.
struct D3D10DDIARG_TEXTURE_VIEW {
    UINT MipSlice, FirstArraySlice, ArraySize;
};
struct D3D10DDIARG_TEX2D_VIEW {
    UINT MipSlice, FirstArraySlice, ArraySize, PlaneSlice;
};
struct D3D10DDIARG_TEX3D_VIEW {
    // FirstW and WSize count depth slices of the chosen mip, which has fewer of them than mip 0.
    UINT MipSlice, FirstW, WSize;
};

struct D3D10DDIARG_CREATERENDERTARGETVIEW {
    D3D10DDI_HRESOURCE hDrvResource;
    DXGI_FORMAT Format;
    D3D10DDIRESOURCE_TYPE ResourceDimension;
    union {
        D3D10DDIARG_BUFFER_VIEW Buffer;
        D3D10DDIARG_TEXTURE_VIEW Tex1D;
        D3D10DDIARG_TEX2D_VIEW Tex2D;
        D3D10DDIARG_TEX3D_VIEW Tex3D;
        D3D10DDIARG_TEXTURE_VIEW TexCube;
    };
};

inline constexpr UINT D3D11_DDI_CREATE_DSV_READ_ONLY_DEPTH = 1;
// Joined with the depth bit, 3 makes both parts read-only, so that the texture can be read by
// shaders while it is bound.
inline constexpr UINT D3D11_DDI_CREATE_DSV_READ_ONLY_STENCIL = 2;

struct D3D11DDIARG_CREATEDEPTHSTENCILVIEW {
    D3D10DDI_HRESOURCE hDrvResource;
    DXGI_FORMAT Format;
    D3D10DDIRESOURCE_TYPE ResourceDimension;
    UINT Flags;
    D3D10DDIARG_TEXTURE_VIEW Texture;
};

// Buffer is the record with Flags here, since raw, append and counter views are told apart by
// them. There is no member for cubes.
struct D3D11DDIARG_CREATEUNORDEREDACCESSVIEW {
    D3D10DDI_HRESOURCE hDrvResource;
    DXGI_FORMAT Format;
    D3D10DDIRESOURCE_TYPE ResourceDimension;
    union {
        D3D11DDIARG_BUFFEREX_VIEW Buffer;
        D3D10DDIARG_TEXTURE_VIEW Tex1D;
        D3D10DDIARG_TEX2D_VIEW Tex2D;
        D3D10DDIARG_TEX3D_VIEW Tex3D;
    };
};

// --- tiled resources and layouts -------------------------------------------------------------------------------

struct D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE {
    // X, Y and Z count tiles, not texels.
    UINT X, Y, Z, Subresource;
};
static_assert(sizeof(D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE) == 16);

// With bUseBox set, the region is a box of Width * Height * Depth tiles, and NumTiles equals that
// product. Otherwise NumTiles tiles follow one another from the start coordinate and the three
// extents do not count.
struct D3DWDDM1_3DDI_TILE_REGION_SIZE {
    UINT NumTiles;
    BOOL bUseBox;
    UINT Width;
    UINT16 Height;
    UINT16 Depth;
};
static_assert(sizeof(D3DWDDM1_3DDI_TILE_REGION_SIZE) == 16);

// Of a range of tiles in a pool.
inline constexpr UINT kTileRangeNull = 1;
inline constexpr UINT kTileRangeSkip = 2;
inline constexpr UINT kTileRangeReuseSingleTile = 4;

inline constexpr UINT kTileMappingNoOverwrite = 1;
inline constexpr UINT kTileCopyNoOverwrite = 1;
// This and the next bit choose the direction of a copy between a buffer and tiles; the bit before
// them is independent of it.
inline constexpr UINT kTileCopyLinearToTiled = 2;
inline constexpr UINT kTileCopyTiledToLinear = 4;

struct D3DWDDM2_DDI_SUBRESOURCE_LAYOUT {
    // The alignment is forced because a 32-bit build may align 64-bit fields to 4 bytes, and the
    // layout has to be the same everywhere.
    DDI_ALIGN8 UINT64 Offset;
    UINT RowPitch;
    UINT DepthPitch;
    UINT PlanePitch[2];
    UINT Reserved[2];
};
static_assert(sizeof(D3DWDDM2_DDI_SUBRESOURCE_LAYOUT) == 32);
