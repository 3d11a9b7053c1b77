// Shader code as the runtime hands it over: a stream of 32-bit tokens.
//
//     version | length of the stream in tokens, these two included | instructions
//
// An instruction is an opcode token, extended tokens while bit 31 is set, then its operands, each one token, extended
// tokens, and its indices or immediate values.
#pragma once

#include <cstdint>
#include <iterator>
#include <string_view>

namespace tokens {

// Bits high to low of a token, as a value that can be read and written.
struct Field {
    uint32_t high, low;
    // As many ones as the field is wide: {10, 0} shifts by 21 and gives 0x7FF. `high` must be at
    // most 31 and not below `low`, or the shift count leaves its range.
    constexpr uint32_t Mask() const { return ~0u >> (31 - high + low); }
    // The bits come out unsigned; a signed field such as a texel offset has to be sign-extended by
    // the reader.
    constexpr uint32_t In(uint32_t token) const { return token >> low & Mask(); }
    // Bits that don't fit are dropped instead of spilling into neighbouring fields: 130 in
    // kLength, which has seven bits, leaves 2.
    constexpr uint32_t Of(uint32_t value) const { return (value & Mask()) << low; }
    // Lets enumerators and signed numbers in without a cast at the call: -1 in {12, 9} becomes
    // 0x1E00. A uint32_t picks the overload above, so the call inside doesn't recurse.
    template <class Value>
    constexpr uint32_t Of(Value value) const {
        return Of(static_cast<uint32_t>(value));
    }
};

// --- version token
inline constexpr Field kProgramType = {31, 16}, kMajorVersion = {7, 4}, kMinorVersion = {3, 0};

enum class Program : uint32_t { Pixel, Vertex, Geometry, Hull, Domain, Compute };

// --- opcode token
enum class Opcode : uint32_t {
#define SHADER_OPCODE(number, name, text, results, sources) name = number,
#include "ddi/shader_opcodes.def"
#undef SHADER_OPCODE
};

struct OpcodeRow {
    Opcode opcode;
    std::string_view text;
    uint8_t results, sources;

    // Goes by the spelling alone, so the names in the list decide what counts as a declaration.
    constexpr bool IsDeclaration() const { return text.starts_with("dcl_"); }
};

inline constexpr OpcodeRow kOpcodes[] = {
#define SHADER_OPCODE(number, name, text, results, sources) {Opcode::name, text, results, sources},
#include "ddi/shader_opcodes.def"
#undef SHADER_OPCODE
};

// Null for a number that no model has.
constexpr const OpcodeRow* FindOpcode(Opcode opcode) {
    for (const OpcodeRow& row : kOpcodes)
        if (row.opcode == opcode) return &row;
    return nullptr;
}

inline constexpr Field kOpcode = {10, 0}, kLength = {30, 24}, kExtended = {31, 31};
// kSaturate and the three fields after kTestNonZero overlap in bits 11 to 14, so the opcode has to
// be known before one of them is chosen.
inline constexpr Field kSaturate = {13, 13}, kTestNonZero = {18, 18};
inline constexpr Field kResInfoType = {12, 11};  // ResInfoType
inline constexpr Field kSampleInfoIsUint = {11, 11};
inline constexpr Field kSyncFlags = {14, 11};        // SyncFlags
// Covers the bits of kLength and kExtended, so a token has to be recognised as custom data before
// either of those is read.
inline constexpr Field kCustomDataClass = {31, 11};  // CustomData; the next token is the length

enum class ResInfoType : uint32_t { Float, ReciprocalFloat, Uint };
enum SyncFlags : uint32_t { kSyncThreads = 1, kSyncShared = 2, kSyncUavGroup = 4, kSyncUavGlobal = 8 };
enum class CustomData : uint32_t { Comment = 0, DebugInfo = 1, Opaque = 2, ImmediateConstantBuffer = 3 };

// Extended opcode tokens.
inline constexpr Field kExtendedType = {5, 0};
enum class ExtendedOpcode : uint32_t { None, SampleControls, ResourceDimension, ResourceReturnType };
// Four bits each in two's complement, so -8 to 7: 0xF is -1.
inline constexpr Field kTexelOffsets[] = {{12, 9}, {16, 13}, {20, 17}};  // signed
inline constexpr Field kExtendedDimension = {10, 6}, kExtendedStride = {22, 11};
// Sixteen bits for four ReturnType codes of four bits, one per component, the first lowest.
inline constexpr Field kExtendedReturnTypes = {21, 6};

// --- declarations
inline constexpr Field kGlobalFlags = {23, 11};  // GlobalFlags
inline constexpr Field kResourceDimension = {15, 11}, kResourceSamples = {22, 16};
inline constexpr Field kDynamicallyIndexed = {11, 11};
inline constexpr Field kSamplerMode = {14, 11};
inline constexpr Field kInterpolation = {14, 11};
inline constexpr Field kGsPrimitive = {16, 11}, kGsTopology = {17, 11};
inline constexpr Field kControlPoints = {16, 11};
// Partitioning and output primitive use the same bits, each in a declaration of its own.
inline constexpr Field kTessDomain = {12, 11}, kTessPartitioning = {13, 11}, kTessOutput = {13, 11};
inline constexpr Field kGloballyCoherent = {16, 16}, kUavHasCounter = {23, 23};
inline constexpr Field kInterfaceTables = {15, 0}, kInterfaceArray = {31, 16};  // third token of an interface

// Values before the shift: kDoubles put into kGlobalFlags is 0x1000 in the token.
enum GlobalFlags : uint32_t {
    kRefactoringAllowed = 0x1,
    kDoubles = 0x2,
    kForceEarlyDepthStencil = 0x4,
    kRawAndStructuredBuffers = 0x8,
    kSkipOptimization = 0x10,
    kMinimumPrecision = 0x20,
    kDoubleExtensions = 0x40,
    kShaderExtensions = 0x80,
};

// The place of an enumerator, counted from 0, is its code in the token, so inserting one in the
// middle would change the meaning of those after it.
enum class Dimension : uint32_t {
    Unknown,
    Buffer,
    Texture1D,
    Texture2D,
    Texture2DMs,
    Texture3D,
    TextureCube,
    Texture1DArray,
    Texture2DArray,
    Texture2DMsArray,
    TextureCubeArray,
    RawBuffer,
    StructuredBuffer,
};

enum class ReturnType : uint32_t { None, Unorm, Snorm, Sint, Uint, Float, Mixed, Double };
enum class SamplerMode : uint32_t { Default, Comparison, Mono };

enum class Interpolation : uint32_t {
    Undefined,
    Constant,
    Linear,
    LinearCentroid,
    LinearNoPerspective,
    LinearNoPerspectiveCentroid,
    LinearSample,
    LinearNoPerspectiveSample,
};

// Patches run on by control points: n of them have the value 7 + n, from Patch1 = 8 to Patch32 =
// 39.
enum class GsPrimitive : uint32_t { Undefined, Point, Line, Triangle, LineAdj = 6, TriangleAdj, Patch1, Patch32 = 39 };
enum class GsTopology : uint32_t { Undefined, PointList, LineStrip = 3, TriangleStrip = 5 };
enum class TessDomain : uint32_t { Undefined, Isoline, Triangle, Quad };
enum class TessPartitioning : uint32_t { Undefined, Integer, PowerOfTwo, FractionalOdd, FractionalEven };
enum class TessOutput : uint32_t { Undefined, Point, Line, TriangleCw, TriangleCcw };

// What an input or output means to the pipeline; also in signatures.
enum class SystemName : uint32_t {
    Undefined,
    Position,
    ClipDistance,
    CullDistance,
    RenderTargetArrayIndex,
    ViewportArrayIndex,
    VertexId,
    PrimitiveId,
    InstanceId,
    IsFrontFace,
    SampleIndex,
    QuadEdgeU0,
    QuadEdgeV0,
    QuadEdgeU1,
    QuadEdgeV1,
    QuadInsideU,
    QuadInsideV,
    TriangleEdgeU0,
    TriangleEdgeV0,
    TriangleEdgeW0,
    TriangleInside,
    LineDetail,
    LineDensity,
};

// --- operand token
inline constexpr Field kComponentCount = {1, 0};  // ComponentCount
inline constexpr Field kSelection = {3, 2};       // Selection, of four components
// Overlapping views of the same bits; kSelection tells which one holds. A swizzle has two bits for
// each component, x lowest, so the unchanged order xyzw is 0xE4.
inline constexpr Field kMask = {7, 4}, kSwizzle = {11, 4}, kSelected = {5, 4};
inline constexpr Field kOperandType = {19, 12}, kIndexCount = {21, 20};
inline constexpr Field kIndexForms[] = {{24, 22}, {27, 25}, {30, 28}};  // IndexForm
inline constexpr Field kModifier = {13, 6};                             // of an extended token of type 1

// Codes and not counts: Four has the value 2.
enum class ComponentCount : uint32_t { None, One, Four };
enum class Selection : uint32_t { Mask, Swizzle, One };
enum class IndexForm : uint32_t { Immediate, Immediate64, Relative, ImmediateAndRelative, Immediate64AndRelative };
enum ModifierFlags : uint32_t { kNegative = 1, kAbsolute = 2 };

enum class OperandType : uint32_t {
    Temp,
    Input,
    Output,
    IndexableTemp,
    Immediate32,
    Immediate64,
    Sampler,
    Resource,
    ConstantBuffer,
    ImmediateConstantBuffer,
    Label,
    InputPrimitiveId,
    OutputDepth,
    Null,
    Rasterizer,
    OutputCoverageMask,
    Stream,
    FunctionBody,
    FunctionTable,
    Interface,
    FunctionInput,
    FunctionOutput,
    OutputControlPointId,
    ForkInstanceId,
    JoinInstanceId,
    InputControlPoint,
    OutputControlPoint,
    InputPatchConstant,
    DomainPoint,
    ThisPointer,
    Uav,
    SharedMemory,
    ThreadId,
    ThreadGroupId,
    ThreadIdInGroup,
    InputCoverageMask,
    ThreadIdInGroupFlattened,
    GsInstanceId,
    OutputDepthGreaterEqual,
    OutputDepthLessEqual,
    CycleCounter,
    OutputStencilRef,
    InnerCoverage,
    // Not a type but the number of them, 43, as long as no enumerator before it gets a value of
    // its own.
    Count
};

}  // namespace tokens
