// The surface-layout library: it decides how a surface lies in memory, and knows cache policies and address spaces.
// The driver loads it with an adapter and asks it through one client object.
#pragma once

#include "ddi/types.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <initializer_list>
#include <span>
#include <type_traits>

inline constexpr char kSurfaceLayoutLibrary[] = "qmdpml32.dll";

// --- what a surface is ---------------------------------------------------------------------------------------------

enum class LayoutType : uint32_t { Texture1D = 1, Texture2D = 2, Texture3D = 3, Cube = 4, Buffer = 6 };

// What memory is for, as the library and the kernel driver number it. Commands are asked about too: the first five are
// accesses that a command makes, whatever the memory. Some numbers have no name; MemoryUsage{80} is one.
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
    CommandBuffer = 50,  // also save areas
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
    CrossAdapter = 240,
};

// The library's own format codes; they are no surface formats of the GPU. The library keeps them for whoever opens the
// surface later: how large an element is stands beside them.
enum class LayoutFormat : uint32_t {
    Stencil = 106,
    Bytes = 325,
    Auxiliary32 = 328,  // auxiliary surfaces by the element size of their main surface
    Auxiliary64 = 330,
    Auxiliary128 = 332,
    FirstDxgi = 512,  // and up: the runtime's formats, then the driver's private ones
};
constexpr LayoutFormat LayoutFormatOf(uint32_t dxgiFormat) {
    return LayoutFormat{static_cast<uint32_t>(LayoutFormat::FirstDxgi) + dxgiFormat};
}
// 0 when it is a format of the library's own.
constexpr uint32_t DxgiFormatOf(LayoutFormat format) {
    return format < LayoutFormat::FirstDxgi
               ? 0
               : static_cast<uint32_t>(format) - static_cast<uint32_t>(LayoutFormat::FirstDxgi);
}

// What a surface is for, where its memory lies and how it is tiled: bits of the four flag words F0 to F3. Without a
// tile mode the library chooses one. Most flags are there for the kernel driver and for whoever opens the surface
// later.
enum class LayoutFlag : uint8_t {
    // F0
    Capture = 0,
    Compressible = 1,  // has an auxiliary surface, or is one
    ConstantBuffer = 5,
    DepthStencil = 6,
    Primary = 7,
    HierarchicalDepth = 10,
    IndexBuffer = 11,
    ShaderKernels = 13,
    CrossContext = 16,
    FilledSize = 18,  // the counter of a stream-output buffer
    RenderTarget = 20,
    DriverData = 22,
    DriverSurface = 23,  // the application does not know it
    Scratch = 28,
    Stencil = 29,
    Heap = 30,
    // F1
    StreamOutput = 32,
    Hidden = 34,  // with DriverSurface
    TiledResource = 35,
    Staging = 36,
    RenderCompression = 37,
    VertexBuffer = 38,
    // F2
    CpuCached = 66,
    ExistingMemory = 69,
    Linear = 83,
    LocalMemory = 88,
    AuxiliaryTable = 90,  // its auxiliary data is found through the device's table
    CrossProcess = 94,
    // F3
    CpuBacked = 98,  // by memory that the driver owns
    TileW = 101,
    TileX = 102,
    TileY = 103,
    Compressed = 113,
    DriverBuffer = 115,     // only the driver uses it
    AuxiliaryInside = 118,  // the auxiliary surface follows the main surface in the same allocation
    NotKeptMapped = 122,
};

class LayoutFlags {
public:
    constexpr LayoutFlags() = default;
    constexpr LayoutFlags(std::initializer_list<LayoutFlag> flags) {
        for (LayoutFlag flag : flags) Set(flag);
    }

    constexpr bool Has(LayoutFlag flag) const { return words_[Word(flag)] & Bit(flag); }
    constexpr void Set(LayoutFlag flag, bool on = true) {
        uint32_t& word = words_[Word(flag)];
        word = on ? word | Bit(flag) : word & ~Bit(flag);
    }
    friend constexpr bool operator==(const LayoutFlags&, const LayoutFlags&) = default;

private:
    static constexpr uint32_t Word(LayoutFlag flag) { return static_cast<uint32_t>(flag) / 32; }
    static constexpr uint32_t Bit(LayoutFlag flag) { return 1u << static_cast<uint32_t>(flag) % 32; }

    std::array<uint32_t, 4> words_{};
};

enum class SamplePattern : uint32_t { None = 0, Standard = 1, Centre = 2, Quality1 = 3 };

// Bits of LayoutRequest::sharing.
inline constexpr uint32_t kNotMappable = 0x80;
inline constexpr uint32_t kRestrictedContent = 0x4000'0000;
inline constexpr uint32_t kRestrictedSharing = 0x8000'0000;

// A surface to lay out. As it stands it asks for a buffer, and lacks only its usage, width and flags.
struct LayoutRequest {
    LayoutType type = LayoutType::Buffer;
    LayoutFormat format = LayoutFormat::Bytes;
    LayoutFlags flags{};
    uint32_t workaroundFlags = 0;
    SamplePattern samplePattern{};
    uint32_t sampleCount = 1;
    MemoryUsage usage{};
    uint32_t protection = 0;
    uint32_t reserved44 = 0;
    uint64_t width = 0;  // texels, or bytes of a buffer
    uint32_t height = 1;
    uint32_t depth = 1;
    uint32_t maxLod = 0;
    uint32_t arraySize = 1;       // cubes of a cube texture
    uint32_t baseAlignment = 0;   // 0: the library's choice
    uint32_t structureBytes = 0;  // of a structured buffer: for whoever opens it
    uint32_t refreshNumerator = 0;
    uint32_t refreshDenominator = 0;
    uint32_t sharing = 0;
    uint32_t elementBytes = 1;  // of a texel, or of a block of a compressed or packed format
    uint32_t vidPnSourceId = 0;
    uint32_t rotated = 0;
    uint64_t existingMemory = 0;
    uint64_t existingMemorySize = 0;
    uint32_t blockWidth = 1;  // texels of an element
    uint32_t blockHeight = 1;
    uint32_t planeCount = 1;  // 2: a plane of half the size with both colour differences follows
    uint32_t valid = 1;
    uint32_t extraWidth = 0;  // of width and height: what the adapter needs beyond the contents
    uint32_t extraHeight = 0;
    std::array<uint32_t, 12> reserved144{};
};
static_assert(sizeof(LayoutRequest) == 192 && offsetof(LayoutRequest, width) == 48);
static_assert(offsetof(LayoutRequest, existingMemory) == 104 && offsetof(LayoutRequest, valid) == 132);

// --- how it lies ---------------------------------------------------------------------------------------------------

// The tile mode of a surface state.
enum class TileMode : uint32_t { Linear = 0, TileW = 1, TileX = 2, TileY = 3 };

// One surface as the library laid it out. The same bytes are the allocation's private data, which the kernel driver
// keeps and hands to whoever opens the allocation.
struct SurfaceLayout {
    static constexpr uint32_t kSignature = 0x4C4D5051;

    uint32_t signature = kSignature;
    uint32_t reserved4 = 0;
    LayoutRequest request{};  // what was asked for

    TileMode tileMode{};
    uint32_t rowPitch = 0;             // bytes
    uint32_t sliceRows = 0;            // rows of elements between array or depth slices, a multiple of 4
    uint32_t horizontalAlignment = 1;  // of mips, in the code of surface states: 1 is 4 elements
    uint32_t verticalAlignment = 1;
    uint32_t mipTailStart = 15;  // 15: none
    uint32_t pageSize = 0;       // of its GPU mapping, and the alignment of its address: a power of two
    uint32_t auxiliaryPitch = 0;
    uint32_t auxiliarySliceRows = 0;
    uint32_t tiledResourceMode = 0;  // 1: a texture in tiles of 64 KiB, whatever the tile mode
    uint64_t mainSize = 0;
    uint64_t auxiliaryOffset = 0;  // of an auxiliary surface in the same allocation; 0 without one
    uint64_t auxiliarySize = 0;
    uint64_t reservedAddress = 0;  // of a tiled resource, which has no other memory
    std::array<uint32_t, 480> reserved272{};

    bool IsLinear() const { return tileMode == TileMode::Linear; }
    // With the auxiliary surface.
    uint64_t SurfaceSize() const { return auxiliarySize ? auxiliaryOffset + auxiliarySize : mainSize; }
    // In whole pages: what is allocated and mapped.
    uint64_t AllocationSize() const { return (SurfaceSize() + pageSize - 1) & -uint64_t{pageSize}; }
};
static_assert(sizeof(SurfaceLayout) == 2192 && std::has_unique_object_representations_v<SurfaceLayout>);

// Where one mip of one slice lies in its allocation. Rows are rows of elements.
struct SubresourcePlace {
    uint64_t offset = 0;      // bytes to its first row; in a tiled surface to the row of tiles that holds it
    uint32_t firstRow = 0;    // tiled surfaces: rows below the offset
    uint32_t firstBytes = 0;  // tiled surfaces: bytes of each row that lie left of it
    uint32_t rowPitch = 0;
    uint64_t slicePitch = 0;  // bytes from a linear surface's slice to the next
    uint32_t rowBytes = 0;
    uint32_t rows = 0;
    uint32_t slices = 1;  // of a volume
};

// A rectangle of elements in one slice. Slices count array slices with their cube faces, or depth slices.
struct LayoutRectangle {
    uint32_t mip = 0;
    uint32_t slice = 0;
    uint32_t plane = 0;
    uint32_t sample = 0;
    uint32_t x = 0;  // bytes
    uint32_t y = 0;
    uint32_t rowBytes = 0;
    uint32_t rows = 0;
};

// --- tiles of tiled resources ----------------------------------------------------------------------------------------

struct D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE;
struct D3DWDDM1_3DDI_TILE_REGION_SIZE;
struct D3DDDI_UPDATEGPUVIRTUALADDRESS_OPERATION;

inline constexpr uint32_t kTileBytes = 0x10000;

// Where in a resource, as the runtime says it. Without starts there is one region that begins at the first tile;
// without sizes a region is one tile, or with neither the whole resource.
struct TileRegions {
    uint32_t count;
    const D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE* starts;
    const D3DWDDM1_3DDI_TILE_REGION_SIZE* sizes;
};

// Which tiles of a pool they get, one after the other. Without flags these are 0; without counts the only range is as
// long as the regions.
struct TileRanges {
    uint32_t count;
    const uint32_t* flags;
    const uint32_t* poolOffsets;
    const uint32_t* tileCounts;
};

// One allocation of a pool, whose tiles follow those of the one before.
struct PoolMemory {
    D3DKMT_HANDLE hAllocation;
    uint32_t tiles;
};

struct PackedMips {
    uint32_t mips = 0;   // the smallest ones of each slice, which share tiles
    uint32_t tiles = 0;  // of a slice
};

// What the library has the driver do with GPU addresses.
enum class AddressAction : uint32_t {
    Reserve = 0,  // `size` bytes; sets `address`
    Release = 1,  // what was reserved, when the GPU no longer uses it
    Update = 2,   // in the order of the batches
};
struct AddressRequest {
    static constexpr uint32_t kType = 2, kCode = 19;

    uint32_t type = kType;
    uint32_t code = kCode;
    AddressAction action{};
    uint32_t operationCount = 0;
    const D3DDDI_UPDATEGPUVIRTUALADDRESS_OPERATION* operations = nullptr;
    uint64_t address = 0;
    uint64_t size = 0;
};
struct AddressServices {
    void* device;
    HRESULT(DDI_CALL* request)(void* device, AddressRequest* request);
};

// --- the client ----------------------------------------------------------------------------------------------------

// What the library calls to add commands to a device's current batch, for tables that only it knows: on the thread that
// draws, and no other. All return 1. Addresses and 64-bit values come as two halves, low first.
struct LayoutCommandCallbacks {
    uint32_t(DDI_CALL* ensureSpace)(void* device);
    uint32_t(DDI_CALL* storeDwords)(void* device, uint32_t count, uint32_t addressLow, uint32_t addressHigh,
                                    const uint32_t* values);
    uint32_t(DDI_CALL* storeQword)(void* device, uint32_t addressLow, uint32_t addressHigh, uint32_t low,
                                   uint32_t high);
    uint32_t(DDI_CALL* storeTableEntry)(void* device, uint32_t addressLow, uint32_t addressHigh, uint32_t low,
                                        uint32_t high);
    uint32_t(DDI_CALL* flushTlb)(void* device, uint32_t);
    uint32_t(DDI_CALL* copyMemory)(void* device, uint32_t destinationLow, uint32_t destinationHigh, uint32_t sourceLow,
                                   uint32_t sourceHigh);
    uint32_t(DDI_CALL* loadRegisters)(void* device, uint32_t value0, uint32_t value1, uint32_t register0,
                                      uint32_t register1);
};

// A device whose batches the library may write to.
struct LayoutDevice {
    void* device;
    LayoutCommandCallbacks callbacks;
};

// One per adapter, for any thread. Operations do not keep what they are given, unless they say so.
class SurfaceLayoutClient {
public:
    // The 7-bit cache control that commands carry for memory of this usage. Its lowest bit is clear: the driver sets it
    // for protected memory.
    virtual uint8_t CachePolicy(MemoryUsage usage) = 0;
    // The kind of address space of this usage, 0 to 5: an index into the table of global-address flags.
    virtual uint8_t AddressSpaceKind(MemoryUsage usage) = 0;
    // Adapter capabilities that only the library knows (answers of pfnGetCaps).
    virtual uint32_t GpuAddressBits() = 0;
    virtual uint32_t VideoCaps(uint32_t dxgiFormat) = 0;  // bits of the answer to pfnCheckFormatSupport
    // Where the bytes of a tile lie, for whoever reads a surface in place.
    virtual void DescribeSwizzlePatterns(uint32_t descriptorTable, std::byte* data, uint32_t size) = 0;

    // Null when memory is short.
    virtual LayoutDevice* AttachDevice(void* device, const LayoutCommandCallbacks& callbacks) = 0;
    virtual void DetachDevice(LayoutDevice* device) = 0;

    // Null when the request cannot be laid out or memory is short.
    virtual SurfaceLayout* CreateLayout(const LayoutRequest& request) = 0;
    virtual SurfaceLayout* CloneLayout(const SurfaceLayout& layout) = 0;
    // From the private data of an allocation that somebody else made; null when it is no such data.
    virtual SurfaceLayout* RestoreLayout(const void* privateData, size_t size) = 0;
    virtual void DestroyLayout(SurfaceLayout* layout) = 0;

    // Subresources as the runtime numbers them inside a plane: mips of slice 0, then of slice 1; cube faces are slices.
    virtual SubresourcePlace PlaceSubresource(const SurfaceLayout& layout, uint32_t mip, uint32_t slice,
                                              uint32_t plane = 0) = 0;

    // Copy between a locked surface, whatever its tiling, and rows in plain memory that lie `pitch` bytes apart.
    // False, and nothing copied, when the rectangle is not inside the surface.
    virtual bool WriteRows(const SurfaceLayout& layout, void* surface, const LayoutRectangle& rectangle,
                           const void* rows, uint32_t pitch) = 0;
    virtual bool ReadRows(const SurfaceLayout& layout, const void* surface, const LayoutRectangle& rectangle,
                          void* rows, uint32_t pitch) = 0;

    // For layouts of tiled resources. The addresses last as long as the layout, and the library asks the same services
    // for all that concerns them.
    virtual HRESULT ReserveAddresses(SurfaceLayout& layout, const AddressServices& services) = 0;
    virtual PackedMips CountPackedMips(const SurfaceLayout& layout) = 0;

    // Point tiles at memory of a pool, or at that of other tiles. A resource that had another pool forgets all that it
    // had there. After a failure the tiles lead where they led before, as far as the driver has not updated them.
    virtual HRESULT UpdateTileMappings(const SurfaceLayout& layout, const TileRegions& regions,
                                       const TileRanges& ranges, std::span<const PoolMemory> pool, bool isNewPool) = 0;
    virtual HRESULT CopyTileMappings(const SurfaceLayout& to, const D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE& toStart,
                                     const SurfaceLayout& from,
                                     const D3DWDDM1_3DDI_TILED_RESOURCE_COORDINATE& fromStart,
                                     const D3DWDDM1_3DDI_TILE_REGION_SIZE& size, bool isNewPool) = 0;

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
