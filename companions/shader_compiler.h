// The shader compiler library: it turns the runtime's shader tokens into kernels, and says of each program what the
// commands that run it have to carry.
//
// The driver writes the fields of a program into commands as they stand, unless a comment says otherwise; "code" marks
// a value that the driver translates by a table. Programs belong to the library and never change once they are made.
// Any thread may call any entry. An entry that fails answers false and leaves nothing behind; it may also throw.
#pragma once

#include "ddi/pipeline_records.h"
#include "ddi/types.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

inline constexpr char kShaderCompilerLibrary[] = "xsc32.dll";

// --- what is compiled ----------------------------------------------------------------------------------------------

// Lies in the caller's memory, and only for the call.
struct ShaderSource {
    // Version token, length in dwords, ... Null only for stream output without a geometry program: the vertices of the
    // previous stage are written, and the library answers success without a program.
    const UINT* code = nullptr;
    const D3D11_1DDIARG_TESSELLATION_IO_SIGNATURES* signatures = nullptr;  // patch constants: hull and domain alone
    const D3D11DDIARG_CREATEGEOMETRYSHADERWITHSTREAMOUTPUT* streamOutput = nullptr;  // its own pShaderCode is `code`
};

// Sets of dispatch widths, in lanes.
enum LaneWidth : uint32_t { kLanes8 = 1, kLanes16 = 2, kLanes32 = 4 };

// What a shader's constant is known to be.
struct KnownConstant {
    uint32_t buffer;  // slot
    uint32_t dword;   // in the buffer
    uint32_t value;
};

// One that decides about branches.
struct WatchedConstant {
    uint32_t buffer;
    uint32_t dword;
    uint32_t saves;  // instructions that a program can do without if it knows the value
};

// What was bound at a slot: the words that the driver wrote for the GPU, without those that say where and how it lies
// in memory. Where nothing was, they are those of the null surface.
struct BoundSampler {
    uint32_t slot;
    std::array<uint32_t, 4> state;
};
static_assert(sizeof(BoundSampler) == 20);
struct BoundView {
    uint32_t slot;
    std::array<uint32_t, 8> state;
};
static_assert(sizeof(BoundView) == 36);

// What an application asks of one pixel shader beyond its tokens.
struct ShaderRequest {
    bool isOwnProgram = false;     // which no other shader shares through the cache
    uint32_t shadersToFollow = 0;  // of which the same is asked
    uint32_t customFlags = 0;
    std::array<uint32_t, 4> customWords{};
};

// How a shader is compiled. Equal source and options give equal programs, so both make the key of the cache; the two
// fields at the end don't count.
struct CompileOptions {
    enum class Effort : uint32_t { Full = 0, Second = 1, Quick = 3 };

    Effort effort = Effort::Full;
    uint32_t widths = 0;        // pixel, compute: LaneWidth bits that are wanted; 0 leaves the choice to the library
    bool compilerNote = false;  // pixel: comes back as CompiledPixelProgram::compilerNote
    float tessellationScale = 1.0f;           // hull: multiplies all factors
    bool vertexOption = false;                // vertex: only asked for when a program `hasVertexOption`
    uint32_t sampleMode = 0;                  // pixel: only given to a program that `dependsOnRasterizer`; 0 to 3
    std::array<uint32_t, 8> targetClasses{};  // pixel, Kin9: of the bound render targets; 0 says nothing about one
    uint32_t variantWidth = 0;                // compute: what a program's `variant` asked for
    uint32_t variantParameter = 0;
    std::span<const KnownConstant> constants;  // of those that a program `watches`
    std::span<const BoundSampler> samplers;    // of the slots in a program's `specializedSamplers`
    std::span<const BoundView> views;          // of the slots in a program's `specializedViews`

    const ShaderRequest* request = nullptr;  // pixel
    uint32_t toolHandle = 0;                 // of an attached instrumentation tool
    const void* debugInfo = nullptr;         // chunk of the shader's container, header included
};

// --- what comes back -----------------------------------------------------------------------------------------------

struct Kernel {
    const void* code = nullptr;  // null: there is none
    uint32_t size = 0;           // bytes
    uint32_t grfStart = 0;       // first register of the vertex, patch or attribute data
    std::array<uint32_t, 3> toolWords{};

    explicit operator bool() const { return code && size; }
};

// A vector of a constant buffer that is pushed into registers instead of being read by the kernel. A stage's push
// constants are these vectors in their order, two to a 32-byte register, behind the number of the targets' samples if
// the program `wantsSampleCount`: that one takes a whole register.
struct PushedVector {
    uint16_t slot : 4;
    uint16_t vector : 12;
};
static_assert(sizeof(PushedVector) == 2);

// Everything that a stage's commands, tables and constants need of any program.
//
// Kernels reach memory through the stage's binding table: shader resource s at entry 16 + s, unordered access view u at
// 144 + u, constant buffer c at 208 + c, `immediateConstants` at 223, the interface data at 225, and a pixel kernel
// writes render target t at 1 + t. Samplers lie in the stage's sampler table by their slot.
struct CompiledProgram {
    uint32_t stage = 0;  // program type of the tokens: 0 pixel, 1 vertex, 2 geometry, 3 hull, 4 domain, 5 compute

    // One; domain and compute programs may have a second one. Pixel programs: for 8, 16 and 32 lanes, whichever exist.
    std::array<Kernel, 3> kernels{};
    uint32_t programFlow = 0;       // code: 1 and 4 of 0 to 5 are single program flow
    uint32_t maximumThreads = 0;    // less one. Kin11 takes the adapter's counts instead
    uint32_t scratchPerThread = 0;  // bytes: 0 or a power of two from 1024

    std::span<const std::byte> immediateConstants;  // empty: nothing at entry 223
    uint32_t interfaceDataSize = 0;                 // 0: the shader has no interfaces, and nothing at entry 225

    std::span<const PushedVector> pushed;
    uint32_t usedConstantBuffers = 0;  // slots, pushed ones included
    uint32_t usedSamplers = 0;
    std::array<uint32_t, 4> usedViews{};      // shader resources, 128 slots
    std::array<uint32_t, 4> comparedViews{};  // those of them whose texels are compared
    uint64_t usedUavs = 0;
    bool accessesUavs = false;
    bool writesUavs = false;

    // What would make a better variant, if it were known. Nothing here: the program is as good as it gets.
    std::span<const WatchedConstant> watches;  // ordered by buffer
    uint32_t specializedSamplers = 0;
    std::array<uint32_t, 4> specializedViews{};

    uint32_t identifier = 0;  // of a shader that the application profile layer knows
    std::span<const std::byte> statistics;

    bool HasKernel() const { return kernels[0] || kernels[1] || kernels[2]; }
};

// Programs before the rasterizer write vertices. Lengths and offsets count pairs of 16-byte slots.
struct VertexOutput {
    uint32_t slots = 0;       // that a vertex takes in the vertex data space
    uint32_t readOffset = 0;  // where the set-up begins to read, and how much
    uint32_t readLength = 0;
    uint32_t clipMask = 0;  // of the eight distances
    uint32_t cullMask = 0;
    bool writesTargetSlice = false;
    bool writesViewport = false;
};

struct VertexInput {
    uint32_t readOffset = 0;
    uint32_t readLength = 0;
};

struct CompiledVertexProgram : CompiledProgram {
    // A value that vertex fetch adds to an element, which the kernel reads as it does any other.
    struct GeneratedValue {
        bool used = false;
        uint32_t element = 0;        // among those that are fetched
        uint32_t componentMask = 0;  // 1, 2, 4 or 8
    };

    VertexInput input;
    VertexOutput output;
    bool lanes8 = true;
    bool singleInstance = false;  // Kin11
    // Components that the kernel reads of each input register. Registers with none aren't fetched: the others follow
    // one another without gaps.
    std::array<uint8_t, 32> elements{};
    GeneratedValue vertexId;
    GeneratedValue instanceId;
    bool dependsOnInstancing = false;  // must be bound again when draws change between one instance and several
    bool hasVertexOption = false;
};

struct CompiledHullProgram : CompiledProgram {
    enum class Domain : uint32_t { Quad, Triangle, Isoline };
    enum class Partitioning : uint32_t { Integer, PowersOfTwo, FractionalOdd, FractionalEven };
    enum class Topology : uint32_t { Points, Lines, Clockwise, CounterClockwise };

    VertexInput input;
    bool enabled = true;
    uint32_t dispatchMode = 0;  // code, 0 to 4
    uint32_t instances = 1;
    bool includesPrimitiveId = false;
    bool includesVertexHandles = false;
    Domain domain{};
    Partitioning partitioning{};
    Topology topology{};
    uint32_t inputControlPoints = 0;
    uint32_t outputControlPoints = 0;
    uint32_t controlPointSlots = 0;   // 16 bytes each
    uint32_t patchConstantSlots = 0;  // tessellation factors included
};

struct CompiledDomainProgram : CompiledProgram {
    VertexInput input;  // of the patch
    VertexOutput output;
    bool enabled = true;
    uint32_t dispatchMode = 0;  // code, 0 to 2
    bool computesW = false;     // the third coordinate of a triangle
    bool disablesCache = false;
};

struct CompiledGeometryProgram : CompiledProgram {
    // Where an entry of the stream-output declaration finds its data.
    struct StreamSource {
        uint32_t slot;
        uint8_t mask;
    };

    VertexInput input;
    VertexOutput output;
    bool enabled = true;
    uint32_t dispatchMode = 0;  // code, 0 to 3
    uint32_t expectedVertices = 0;
    uint32_t instances = 1;
    bool includesPrimitiveId = false;
    bool includesVertexHandles = false;
    bool discardsAdjacency = false;
    uint32_t topology = 1;           // as the runtime numbers them: points 1, line strip 3, triangle strip 5
    uint32_t vertexSlots = 0;        // 16 bytes each
    uint32_t maximumVertices = 0;    // of an instance
    uint32_t controlDataSize = 0;    // pairs of slots before the vertices
    uint32_t controlDataFormat = 0;  // code: 1 and 4 of 0 to 5 name a stream for each vertex, others cut strips
    uint32_t defaultStream = 0;
    bool staticOutput = false;  // every instance writes `staticVertices`
    uint32_t staticVertices = 0;
    bool rectangles = false;                     // each strip is a rectangle that could be drawn as one
    std::span<const StreamSource> streamOutput;  // one an entry; empty: register r is slot r + 2
};

struct CompiledPixelProgram : CompiledProgram {
    // What 3DSTATE_SBE does for an attribute.
    struct Attribute {
        uint8_t source = 0;  // slot of the vertex, counted from the set-up's read offset
        bool constant = false;
    };

    // Inputs.
    uint32_t attributeCount = 0;
    std::array<Attribute, 32> attributes{};
    bool overridesPrimitiveId = false;  // an attribute holds the primitive's number
    uint32_t primitiveIdAttribute = 0;
    uint32_t primitiveIdComponents = 0;  // mask
    uint32_t barycentricModes =
        0;  // bit 0 perspective pixel, 1 centroid, 2 sample; 3 to 5 the same without perspective
    bool pullsBarycentrics = false;
    uint32_t positionOffset = 0;  // code, 0 to 3
    uint32_t positionZw = 0;      // code, 0 to 2: pixel, centroid, sample
    bool readsDepth = false;
    bool readsW = false;
    uint32_t inputCoverage = 0;  // 0 none, 1 normal, 2 inner
    bool wantsSampleCount = false;
    bool usesUavTable = false;  // push constants hold the table of unordered access parameters

    // How it runs.
    bool vectorMask = false;
    bool perSample = false;
    bool discards = false;
    uint32_t earlyDepthStencil = 0;    // 0 as the state allows, 1 after the kernel, 2 before it
    uint32_t dependsOnRasterizer = 0;  // must be bound again when the rasterizer state changes
    uint32_t secondEntry = 0;          // Kin9: bytes to where some adapters begin each kernel, a multiple of 64
    bool fixedWidths = false;          // compiling it for other widths gains nothing
    bool compilerNote = false;
    bool keepsEffort = false;  // a quick compile that is as good as a full one

    // Outputs.
    uint32_t writtenTargets = 0;  // mask
    bool writesCoverage = false;
    uint32_t computedDepth = 0;  // 0 none, 1 any, 2 not less, 3 not greater than the primitive's
    bool writesStencil = false;

    // Kin11.
    std::array<bool, 6> moreFlags{};
    std::array<uint32_t, 2> sizeFigures{};
};

// Dispatches in a row that pass two images back and forth can run as one, where a program has a second kernel for that:
// each of its groups keeps to one row of the images, or to one column, and does there what all the dispatches would do.
// That kernel's constant data begins with this. Only programs whose groups are as high as they are wide have one.
//
// It reads and writes the images as unordered access views alone: those that the first, the third ... dispatch write at
// their usual entries of the binding table, those of the others at entries that compute programs have no other use for.
struct FusedThreadData {
    static constexpr uint32_t kOddImages = 1;        // entry of slot 0; slot 1 follows
    static constexpr uint32_t kConstantBuffers = 4;  // slots whose contents may differ between the dispatches

    uint32_t dispatches = 0;
    uint32_t groups = 0;
    uint32_t lanes = 0;  // of a thread
    uint32_t reserved = 0;
    std::array<uint32_t, kConstantBuffers> constantSteps{};  // vectors from one dispatch's constants to the next one's
};

struct CompiledComputeProgram : CompiledProgram {
    enum class Fusing : uint32_t { No, Rows, Columns };

    uint32_t width = 0;         // 0, 1, 2: 8, 16, 32 lanes
    uint32_t lanesInGroup = 0;  // product of the group's dimensions
    uint32_t threadsInGroup = 0;
    uint32_t floatMode = 0;  // code: 1 of 0 to 3 is the alternative mode
    uint32_t roundingMode = 0;
    bool usesBarrier = false;
    uint32_t sharedBytes = 0;  // 0 or a power of two from 1024
    bool noPreemption = false;

    // The walker's constant data; a compute program has no `pushed` vectors.
    std::span<const std::byte> threadData;
    uint32_t constantReadOffset = 0;
    uint32_t constantReadLength = 0;
    uint32_t crossThreadLength = 0;
    uint32_t urbEntries = 0;
    uint32_t urbEntrySize = 0;
    bool resetsGatewayTimer = false;  // Kin9

    uint32_t groupScaleX = 0;  // both 0: groups are counted as the application does
    uint32_t groupScaleY = 0;
    bool swapsGroups = false;  // X and Y

    Fusing fusing = Fusing::No;  // what a group of the second kernel keeps to
    std::array<uint32_t, FusedThreadData::kConstantBuffers> fusedConstants{};  // bytes that it reads of each buffer

    bool wantsVariant = false;  // the same shader with these two options may be faster
    uint32_t variantWidth = 0;
    uint32_t variantParameter = 0;
};

// The stages of a pipeline that were compiled together; the order is that of the pipeline.
enum class LinkedStage : uint32_t { Vertex, Hull, Domain, Geometry, Pixel, Count };
using LinkSources = std::array<const ShaderSource*, static_cast<size_t>(LinkedStage::Count)>;  // null: unbound
using LinkedPrograms = std::array<const CompiledProgram*, static_cast<size_t>(LinkedStage::Count)>;

// Code that the GPU runs by itself when a kernel faults, and the memory that it needs.
struct SystemRoutine {
    const void* code = nullptr;
    uint32_t size = 0;
    uint32_t saveAreaSize = 0;  // not 0: it saves the state of all threads; the driver knows how much that takes
    uint32_t dataSize = 0;
};

// --- entries -------------------------------------------------------------------------------------------------------

struct CompilerContext;

// The codes by which stages are stored.
enum class CacheCode : uint32_t { Vertex, Geometry, Pixel, Hull, Domain, Compute };

using PfnAllocateBlob = void*(DDI_CALL*)(uint32_t size);

using PfnCreateCompilerContext = bool(DDI_CALL*)(CompilerContext** context);
using PfnDestroyCompilerContext = void(DDI_CALL*)(CompilerContext* context);
using PfnCompile = bool(DDI_CALL*)(CompilerContext* context, const ShaderSource* source, const CompileOptions* options,
                                   const CompiledProgram** program);
using PfnReleaseProgram = void(DDI_CALL*)(const CompiledProgram** program);  // clears the pointer
using PfnSerialize = bool(DDI_CALL*)(const CompiledProgram* program, CacheCode code, PfnAllocateBlob allocate,
                                     void** data, uint32_t* size);
using PfnDeserialize = bool(DDI_CALL*)(const void* data, uint32_t size, CacheCode code,
                                       const CompiledProgram** program);
// Writes `interfaceDataSize` bytes for the class instances that were chosen; both arrays are the runtime's own.
using PfnFillInterfaceData = void(DDI_CALL*)(const CompiledProgram* program, UINT classInstances,
                                             const UINT* interfaces, const D3D11DDIARG_POINTERDATA* pointers,
                                             void* destination);
using PfnLinkPipeline = bool(DDI_CALL*)(CompilerContext* context, const LinkSources* sources,
                                        const CompileOptions* options, LinkedPrograms* programs);
using PfnReleaseLinked = void(DDI_CALL*)(LinkedPrograms* programs);  // clears the pointers
using PfnSerializeLinked = bool(DDI_CALL*)(const LinkedPrograms* programs, PfnAllocateBlob allocate, void** data,
                                           uint32_t* size);
using PfnDeserializeLinked = bool(DDI_CALL*)(const void* data, uint32_t size, LinkedPrograms* programs);
using PfnCreateSystemRoutine = bool(DDI_CALL*)(CompilerContext* context, uint32_t kind, const SystemRoutine** routine);
using PfnReleaseSystemRoutine = void(DDI_CALL*)(const SystemRoutine** routine);  // clears the pointer

struct CompilerInterface {
    PfnCreateCompilerContext createContext;    // 0
    PfnDestroyCompilerContext destroyContext;  // 1
    PfnReleaseSystemRoutine releaseSystemRoutine;
    PfnCompile compileVertex;  // 3
    PfnReleaseProgram releaseVertex;
    PfnCompile compileGeometry;              // 5
    PfnCompile compileGeometryStreamOutput;  // `source` has its arguments
    PfnReleaseProgram releaseGeometry;
    PfnCompile compilePixel;  // 8
    PfnReleaseProgram releasePixel;
    PfnCompile compileHull;  // 10
    PfnReleaseProgram releaseHull;
    PfnCompile compileDomain;  // 12
    PfnReleaseProgram releaseDomain;
    PfnCompile compileCompute;  // 14
    PfnReleaseProgram releaseCompute;
    PfnSerialize serialize;  // 16
    PfnDeserialize deserialize;
    PfnLinkPipeline link;  // 18
    PfnSerializeLinked serializeLinked;
    PfnFillInterfaceData fillVertexInterfaces;  // 20
    PfnFillInterfaceData fillHullInterfaces;
    PfnFillInterfaceData fillDomainInterfaces;  // 22
    PfnFillInterfaceData fillGeometryInterfaces;
    PfnFillInterfaceData fillPixelInterfaces;  // 24
    PfnFillInterfaceData fillComputeInterfaces;
    PfnDeserializeLinked deserializeLinked;      // 26
    PfnCreateSystemRoutine createSystemRoutine;  // `kind` is 2
    void* reserved[2];                           // 28
    PfnReleaseLinked releaseLinked;              // 30
};
static_assert(sizeof(CompilerInterface) == 31 * sizeof(void*));

struct OpenCompilerArguments {
    uint32_t interfaceVersion;           // of the runtime's device
    std::array<std::byte, 48> platform;  // the adapter info's platform record
    uint32_t tag;                        // kCompilerTag
    CompilerInterface* functions;        // filled by the library
};
static_assert(offsetof(OpenCompilerArguments, tag) == 52);

inline constexpr uint32_t kCompilerTag = 0xF6FE4;
inline constexpr char kOpenCompiler[] = "OpenCompiler10";
using PfnOpenCompiler = bool(DDI_CALL*)(const OpenCompilerArguments* arguments);  // false: nothing to be used
