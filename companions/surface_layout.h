// The surface-layout library: it decides how a surface lies in memory, and knows cache policies and address spaces.
// The driver loads it with an adapter and asks it through one client object.
#pragma once

#include "ddi/types.h"

#include <array>
#include <cstddef>
#include <cstdint>

inline constexpr char kSurfaceLayoutLibrary[] = "qmdpml32.dll";

// --- requests and answers ------------------------------------------------------------------------------------------

enum class LayoutType : uint32_t { Texture1D = 1, Texture2D = 2, Texture3D = 3, Cube = 4, Buffer = 6 };

// What memory is for, as the library and the kernel driver number it. Commands are asked about too: the first five are
// accesses that a command makes, whatever the memory.
enum class MemoryUsage : uint32_t {
    None = 0,
    MemoryCopy = 5,
    RegisterLoad = 7,
    FenceStore = 12,
    RegisterStore = 14,
    PostSyncWrite = 16,

    BindingTablePool = 28,
    Auxiliary = 29,
    DepthStencil = 31,
    PrimarySurface = 32,  // also shown render targets and shader resources
    GatherPool = 34,
    SurfaceStateHeap = 35,
    DynamicStateHeap = 36,
    Scratch = 37,
    StatelessAccess = 39,
    IndirectObjects = 41,
    InstructionHeap = 42,
    HierarchicalDepth = 43,
    IndexBuffer = 44,
    PushConstants = 48,
    ConstantBuffer = 49,
    RenderTarget = 51,
    ShaderResource = 52,
    Staging = 53,
    Stencil = 54,
    StreamOutput = 55,
    TilePool = 56,
    TiledAuxiliary = 64,  // "tiled": of tiled resources
    TiledDepthStencil = 65,
    TiledHierarchicalDepth = 66,
    TiledRenderTarget = 68,
    TiledSampledTarget = 69,
    TiledShaderResource = 70,
    TiledUnorderedAccess = 71,
    VertexBuffer = 72,
    UnorderedAccess = 77,
    SampledTarget = 78,  // render target and shader resource
    SampledTargetAlternate = 79,
    RestrictedShared = 240,
};

// The library's own format codes; they are no surface formats of the GPU. The format table of the driver's resources
// leads from a DXGI format to one of them.
using LayoutFormat = uint32_t;
inline constexpr LayoutFormat kLayoutFormatBytes = 325;  // buffers and auxiliary surfaces

// Flag words F0 to F3 of requests and layouts.
using LayoutFlags = std::array<uint32_t, 4>;

struct LayoutRequest {
    LayoutType type{};
    LayoutFormat format = 0;
    LayoutFlags flags{};
    uint32_t workaroundFlags = 0;
    uint32_t samplePattern = 0;  // 1 standard, 2 centre
    uint32_t sampleCount = 0;
    MemoryUsage usage{};
    uint32_t protectionValue = 0;
    uint32_t reserved44 = 0;
    uint32_t width = 0;  // texels, or bytes of a buffer
    uint32_t widthHigh = 0;
    uint32_t height = 0;
    uint32_t depth = 0;
    uint32_t maxLod = 0;
    uint32_t arraySize = 0;
    uint32_t baseAlignment = 0;
    uint32_t reserved76 = 0;
    uint32_t refreshNumerator = 0;
    uint32_t refreshDenominator = 0;
    uint32_t miscBits = 0;
    uint32_t elementClass = 0;
    uint32_t vidPnSourceId = 0;
    uint32_t rotated = 0;
    uint64_t existingMemory = 0;
    uint64_t existingMemorySize = 0;
    std::array<uint32_t, 3> reserved120{};
    uint32_t valid = 1;
    std::array<uint32_t, 14> reserved136{};
};
static_assert(sizeof(LayoutRequest) == 192 && offsetof(LayoutRequest, existingMemory) == 104);
static_assert(offsetof(LayoutRequest, valid) == 132);

// How rows of a surface lie in memory.
enum class TileMode : uint32_t { Linear = 0, TileX = 2, TileY = 3, TileW = 1 };

// One surface as the library laid it out. The same bytes are the allocation's private data, which the kernel driver
// keeps and hands to whoever opens the allocation.
struct SurfaceLayout {
    std::array<uint32_t, 4> reserved0{};
    LayoutType type{};
    LayoutFormat format = 0;
    uint32_t elementBytes = 0;  // of a texel, or of a block of a compressed format
    LayoutFlags flags{};
    uint32_t elementWidth = 1;  // texels of an element, 4 for block-compressed formats
    uint64_t size = 0;          // bytes of the main surface
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t depth = 1;
    uint32_t arraySize = 1;
    uint32_t maxLod = 0;
    MemoryUsage usage{};
    TileMode tileMode{};
    uint32_t rowPitch = 0;   // bytes
    uint32_t sliceRows = 0;  // rows of elements between array or depth slices
    uint32_t horizontalAlignment = 0;  // of mips, in elements
    uint32_t verticalAlignment = 0;
    uint32_t sampleCount = 1;
    uint32_t mipTailStart = 15;  // 15: none
    uint32_t vidPnSourceId = 0;
    uint32_t baseAlignment = 0;
    uint32_t reserved29 = 0;
    uint64_t auxiliaryOffset = 0;
    uint64_t auxiliarySize = 0;
    uint64_t systemMemory = 0;  // the caller's memory, when the allocation is made of it
    std::array<uint32_t, 494> reserved36{};
    uint64_t reservedAddress = 0;  // GPU address range of tiled resources
    std::array<uint32_t, 16> reserved532{};
};
static_assert(sizeof(SurfaceLayout) == 2192);
static_assert(offsetof(SurfaceLayout, flags) == 7 * 4 && offsetof(SurfaceLayout, size) == 12 * 4);
static_assert(offsetof(SurfaceLayout, usage) == 19 * 4 && offsetof(SurfaceLayout, reservedAddress) == 530 * 4);

// Where one subresource lies inside its allocation.
struct SubresourcePlace {
    uint64_t offset = 0;  // of its first element in a linear surface; its slice's start in a tiled one
    uint32_t x = 0;       // bytes right of the offset, tiled surfaces only
    uint32_t y = 0;       // rows below it
    uint32_t rowPitch = 0;
    uint32_t slicePitch = 0;  // bytes between the depth slices of a volume
    uint32_t rowBytes = 0;
    uint32_t rows = 0;
    uint32_t slices = 0;
};

// --- the client ----------------------------------------------------------------------------------------------------

// One per adapter. Operations do not keep what they are given, unless they say so.
class SurfaceLayoutClient {
public:
    // The 7-bit cache control that commands carry for memory of this usage. Its lowest bit is clear: the driver sets it
    // for protected memory.
    virtual uint8_t CachePolicy(MemoryUsage usage) = 0;
    // The kind of address space of this usage, 0 to 5: an index into the table of global-address flags.
    virtual uint8_t AddressSpaceKind(MemoryUsage usage) = 0;
    // Adapter capabilities that only the library knows (answers of pfnGetCaps).
    virtual uint32_t DisplayCaps() = 0;
    virtual void DescribeOverlays(uint32_t descriptorTable, std::byte* data, uint32_t size) = 0;

    // Null when the request cannot be laid out or memory is short.
    virtual SurfaceLayout* CreateLayout(const LayoutRequest& request) = 0;
    virtual SurfaceLayout* CloneLayout(const SurfaceLayout& layout) = 0;
    // From the private data of an allocation that somebody else made; null when it is no such data.
    virtual SurfaceLayout* RestoreLayout(const void* privateData, size_t size) = 0;
    virtual void DestroyLayout(SurfaceLayout* layout) = 0;

    virtual SubresourcePlace PlaceSubresource(const SurfaceLayout& layout, uint32_t mip, uint32_t slice) = 0;
    // Copies rows between plain memory and a locked surface, whatever its tiling.
    virtual void CopyRows(const SurfaceLayout& layout, void* surface, const SubresourcePlace& place, uint32_t x, uint32_t y,
                          uint32_t z, void* rows, uint32_t pitch, uint32_t rowBytes, uint32_t rowCount, bool toSurface) = 0;

protected:
    ~SurfaceLayoutClient() = default;
};

// --- exports -------------------------------------------------------------------------------------------------------

struct SurfaceLayoutInit {
    std::array<std::byte, 48> platformRecord;
    const void* featureTable;
    const void* workaroundTable;
    const void* systemInfo;
    uint32_t busDeviceFunction;
    uint32_t reserved64;
    const char* driverKeyPath;
    uint32_t clientKind;
};
static_assert(sizeof(SurfaceLayoutInit) == 76);
inline constexpr uint32_t kLayoutClientDirect3D = 3;

inline constexpr char kInitializePml[] = "_InitializePml@8";
inline constexpr char kPmlAdapterDestroy[] = "_PmlAdapterDestroy@4";
using PfnInitializePml = uint32_t(DDI_CALL*)(const SurfaceLayoutInit* init, SurfaceLayoutClient** client);
using PfnPmlAdapterDestroy = uint32_t(DDI_CALL*)(SurfaceLayoutClient** client);
