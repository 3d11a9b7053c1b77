// What the GPU's shader cores run. The shader compiler writes it, the cores interpret it, and neither knows more of the
// other than stands here.
//
// A kernel lies in memory as one block, 64-byte aligned:
//     KernelHeader | Instruction × instructions | Literal × literals | Phase × phases
//
// A core runs 8, 16 or 32 lanes at once (pixels: quads of 2 × 2, one after another). Registers have four 32-bit
// components, and every lane has its own set, all zero at the start.
//
// Flow. Every lane has its own instruction number. In each step the lanes that are furthest behind run together: those
// in the deepest call first, among them those with the lowest instruction number. Code is laid out so that lanes which
// part in a branch or a loop meet again behind it; while all lanes agree, there is nothing to choose.
//
// Out of bounds. Reads of a surface, constant buffer or register array outside its bounds give 0, writes do nothing.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace host::isa {

// ---------------------------------------------------------------------------------------------------------- operands

// Vertices, as they travel between the stages, are rows of 16-byte slots:
//     0          y: render target slice, z: viewport
//     1          position
//     2, 3       clip and cull distances 0 to 7
//     4 + n      output register n, position and distances included
// Those of a geometry kernel begin its registers at slot 2 instead, unless it writes distances. A stage's command says
// where its successor begins to read ("output read offset", "URB read offset", in pairs of slots), so that a successor
// finds register n in its input slot n.
//
// A patch is a row of slots too:
//     0          tessellation factors of the edges: quad u=0, v=0, u=1, v=1; triangle u=0, v=0, w=0;
//                isolines: how many, then into how many pieces each
//     1          tessellation factors of the inside: quad u, v; triangle x
//     2 + n      patch constant register n
//     then       the control points, each with as many slots as the hull kernel writes; register n in slot n
enum class File : uint8_t {
    None,
    Temporary,  // [register]
    Array,      // [register] indexable ones; in scratch memory when the header asks for some
    Literal,    // [number] behind the instructions
    Input,      // [slot][vertex] Vertex kernel: the vertex element. Hull, geometry: [vertex] of the primitive. Domain:
                //   [vertex] is the control point. Pixel: the attribute, interpolated as the header says
    Output,     // [slot] of the vertex or control point that is being written; can be read back.
                //   Pixel kernel: slot 0 x depth, y stencil reference, z coverage mask; slots 1 to 8 the colour for the
                //   binding-table entry of the same number
    ControlPoint,  // [slot][vertex] hull kernel, later phases: what the first phase has written
    Patch,         // [slot] hull kernel, later phases: written and read; domain kernel: read
    System,        // [SystemValue]
    Push,          // [vector] the push constants: the buffers 0, 1, 2, 3 of the stage's constant command one after
                   //   another, each as many 32-byte registers long as the command says; two vectors a register.
                   //   Compute kernel: the walker's constant data
    Table,         // [vector][binding-table entry] a constant buffer, 16 bytes a vector
    Count
};

enum class SystemValue : uint8_t {
    PrimitiveId,     // hull, domain, geometry: x. (Pixel kernels read it as an attribute: 3DSTATE_SBE overrides it.)
    InstanceId,      // geometry: x, its instance; hull: x, the instance of the phase
    ControlPointId,  // hull, first phase: x, the control point that this lane writes
    DomainLocation,  // domain: xyz
    Position,        // pixel: xy its centre or sample, z depth, w as the vertex kernel wrote it, interpolated
    FrontFacing,     // pixel: x, all bits set or clear
    SampleIndex,     // pixel: x
    Coverage,        // pixel: x, the samples that the primitive covers
    InnerCoverage,   // pixel: x, 1 if the whole pixel lies inside
    ThreadGroupId,   // compute: xyz
    LaneInGroup,     // compute: x, counted through the whole group. Code works thread ids out itself
    Clock,           // xy, a counter that only rises
    Count
};

constexpr uint16_t kNoRegister = 0xFFFF;

// An index that a register adds to, unsigned and modulo 2³².
struct Index {
    uint16_t base = 0;
    uint16_t relative = kNoRegister;  // temporary register << 2 | component

    constexpr bool IsRelative() const { return relative != kNoRegister; }
    constexpr uint32_t Register() const { return relative >> 2; }
    constexpr uint32_t Component() const { return relative & 3; }
    friend constexpr bool operator==(const Index&, const Index&) = default;
};

enum Modifier : uint8_t { kPlain = 0, kNegative = 1, kAbsolute = 2 };  // absolute first, then negative

inline constexpr uint8_t kIdentity = 0xE4;  // the swizzle xyzw

// As a source, `components` is a swizzle: two bits for each component of the result, x in the lowest. As a result it is
// a write mask, bit 0 for x.
struct Operand {
    File file = File::None;
    uint8_t components = 0;
    uint8_t modifiers = kPlain;  // of sources, in the sense of their type; Type::Uint negates like Int
    uint8_t reserved = 0;
    Index index;
    Index second;

    constexpr explicit operator bool() const { return file != File::None; }
    constexpr uint32_t Swizzle(uint32_t component) const { return components >> 2 * component & 3; }
    friend constexpr bool operator==(const Operand&, const Operand&) = default;
};
static_assert(sizeof(Operand) == 12);

// ------------------------------------------------------------------------------------------------------ instructions

// How an instruction understands its components. A double takes a pair, xy or zw, the low half first. Where only one
// side of an instruction is double (conversions, comparisons), its nth pair goes with the nth component of the other.
enum class Type : uint8_t { Float, Int, Uint, Double, Count };

// Of jumps, calls, returns, ends and discards: looks at from[0].x of each lane.
enum class Condition : uint8_t { Always, IfZero, IfNotZero };

// Memory that an instruction reaches through the stage's binding table.
enum class Access : uint8_t {
    None,
    Texture,     // filtered or fetched; address xyz as `dimension` says
    Typed,       // read and written texel by texel, through the surface's format
    Raw,         // from[0].x is a byte offset
    Structured,  // from[0].x is the element, from[1].x the byte in it; `stride` as the shader declared it
    Shared,      // the thread group's own memory; from[0].x is a byte offset. No binding-table entry
    Target,      // the render targets' samples. No binding-table entry
};

// The address has this many components; arrays have their index behind them.
enum class Dimension : uint8_t {
    None,
    Buffer,     // x
    Texture1D,  // x
    Texture1DArray,
    Texture2D,  // xy
    Texture2DArray,
    Texture2DMultisampled,
    Texture2DMultisampledArray,
    Texture3D,    // xyz
    TextureCube,  // xyz, a direction
    TextureCubeArray,
    Count
};

struct Surface {
    Access access = Access::None;
    Dimension dimension = Dimension::None;
    uint8_t components = kIdentity;  // reads: swizzle of what was read; writes: mask of the components that are written
    uint8_t reserved = 0;
    Index entry;  // of the binding table
    uint32_t stride = 0;
    friend constexpr bool operator==(const Surface&, const Surface&) = default;
};

enum BarrierFlags : uint8_t {
    kBarrierGroup = 1,   // every lane of the thread group arrives before one goes on
    kBarrierShared = 2,  // writes to shared memory are seen
    kBarrierUavs = 4,    // writes to surfaces are seen by the group
    kBarrierGlobal = 8,  // by everybody
};

enum class Op : uint8_t {
    // Arithmetic, component by component. to[0] = f(from[0], from[1], from[2]).
    Move,
    Select,  // from[0] is not 0 ? from[1] : from[2]. Double: x of from[0] chooses the first pair, y the second
    SwapIf,  // from[0] is not 0: to[0] = from[2], to[1] = from[1]; else to[0] = from[1], to[1] = from[2]
    Add,
    Multiply,      // Int, Uint: the low 32 bits
    MultiplyWide,  // Int, Uint: to[0] the high, to[1] the low 32 bits
    MultiplyAdd,   // from[0] * from[1] + from[2]; Double rounds once
    Divide,        // Float, Double; Uint: to[0] quotient, to[1] remainder, both all ones for a divisor of 0
    Minimum,       // of a number and a NaN: the number
    Maximum,
    Equal,  // comparisons: all bits set or clear; with a NaN only NotEqual holds
    NotEqual,
    Less,
    GreaterEqual,
    Dot2,  // the sum in every component that is written
    Dot3,
    Dot4,
    Reciprocal,
    ReciprocalRoot,
    Root,
    Exp2,
    Log2,
    SineCosine,    // to[0] sine, to[1] cosine
    Fraction,      // from[0] - its floor
    RoundNearest,  // halves to even
    RoundDown,
    RoundUp,
    RoundToZero,
    // Bits.
    And,
    Or,
    Xor,
    Not,
    ShiftLeft,   // by the low 5 bits of from[1]
    ShiftRight,  // Int: keeps the sign
    AddCarry,    // to[0] sum, to[1] carry 0 or 1
    SubtractBorrow,
    CountBits,
    HighestBit,  // counted from the highest; Int: the first that differs from the sign. None: all ones
    LowestBit,   // counted from the lowest. None: all ones
    ReverseBits,
    ExtractBits,     // width from[0], offset from[1], both their low 5 bits, of from[2]; Int: extends the sign
    InsertBits,      // width from[0], offset from[1], low bits of from[2] into from[3]
    MaskedDistance,  // adds |a - b| of the bytes of from[0] and from[1] to from[2], where that of from[0] isn't 0
    // Conversions from the named type to `type`. To integers they round to zero and stay in
    // range; NaN gives 0.
    FromFloat,
    FromInt,
    FromUint,
    FromDouble,
    FromHalf,  // the low 16 bits
    ToHalf,    // into the low 16 bits
    // Flow.
    Jump,  // `when` holds: to the instruction `target`
    Call,
    Return,   // behind the last call
    End,      // the lane is done (with this phase)
    Barrier,  // `detail`: BarrierFlags
    // Pixels.
    Discard,      // the lane writes nothing any more, but runs on as long as its quad needs it for differences
    DerivativeX,  // right less left of the quad. `detail` 0: the same pair for the whole quad, 1: each row its own
    DerivativeY,  // lower less upper
    AttributeAtCentroid,  // from[0] is an Input, evaluated there instead of where the header says
    AttributeAtSample,    // from[1].x
    AttributeAtOffset,    // from[1].xy, in sixteenths of a pixel from its centre, -8 to 7
    // Textures. from[0] address; to[1], if any: all bits set when every texel lay in mapped memory; `offset` in texels;
    // from[3].x, if any: the lowest level of detail that may be used.
    Sample,
    SampleBias,      // from[1].x is added to the level
    SampleLevel,     // from[1].x
    SampleGradient,  // from[1] and from[2]: change of the address to the right and downwards
    SampleCompare,   // from[1].x is compared with each texel
    SampleCompareLevelZero,
    LevelOfDetail,   // to[0].x clamped, y not clamped
    Gather,          // component `detail` of the four texels: lower left, lower right, upper right, upper left.
                     //   from[1].xy, if any: offset in texels, its low 6 bits with their sign
    GatherCompare,   // the same; from[2].x is the reference
    Load,            // Texture: integer address, level in w, sample in from[1].x. Other accesses: see Access
    Store,           // from[2] is the value
    ResourceInfo,    // level from[0].x: width, height, depth or slices, levels. Float: as numbers, and with `detail` 1
                     //   the three sizes as reciprocals (never the number of slices)
    BufferInfo,      // to[0].x: elements, or bytes of a Raw buffer
    SampleCount,     // of a Texture or the Target
    SamplePosition,  // from[0].x: xy, -0.5 to 0.5 from the pixel's centre; beyond the last sample 0
    // Atomics on 32 bits: address as Access says, from[2] value. to[0], if any, gets what was there before.
    AtomicAnd,
    AtomicOr,
    AtomicXor,
    AtomicAdd,
    AtomicMinimum,  // Int, Uint
    AtomicMaximum,
    AtomicExchange,
    AtomicCompareExchange,  // stores from[2] where from[3] is found
    CounterUp,              // of a surface: to[0].x what it was before
    CounterDown,            // to[0].x what it is afterwards
    // Geometry kernel. `detail`: the stream.
    Emit,  // the outputs are a vertex of the stream; they are undefined afterwards
    Cut,   // the stream's strip ends
    Count
};

// What an instruction's sources are: conversions start from another type than the instruction's own.
constexpr Type SourceType(Op op, Type type) {
    switch (op) {
        case Op::FromFloat:
        case Op::ToHalf:
            return Type::Float;
        case Op::FromInt:
            return Type::Int;
        case Op::FromUint:
        case Op::FromHalf:
            return Type::Uint;
        case Op::FromDouble:
            return Type::Double;
        default:
            return type;
    }
}

struct Instruction {
    Op op = Op::End;
    Type type = Type::Float;
    Condition when = Condition::Always;
    bool saturate = false;  // to[0], and to[1] of SineCosine, is clamped to 0 … 1; NaN gives 0
    uint8_t detail = 0;
    std::array<int8_t, 3> offset{};
    uint32_t target = 0;
    std::array<Operand, 2> to;  // all sources are read before the first result is written
    std::array<Operand, 4> from;
    Surface surface;
    Index sampler;  // in the stage's sampler table
    friend constexpr bool operator==(const Instruction&, const Instruction&) = default;
};
static_assert(sizeof(Instruction) == 100);

using Literal = std::array<uint32_t, 4>;

// ------------------------------------------------------------------------------------------------------------ kernel

// Where an attribute of a pixel kernel is interpolated. 3DSTATE_SBE alone says which attributes are constant.
enum class Interpolation : uint8_t {
    None,  // not read
    Perspective,
    PerspectiveCentroid,
    PerspectiveSample,
    Linear,
    LinearCentroid,
    LinearSample,
    Constant,
};

// A hull kernel runs in phases, each finished for the whole patch before the next begins. The first, if it is one of
// control points, has a lane for each output control point; every other one has `lanes` instances.
struct Phase {
    uint32_t start = 0;  // instruction
    uint16_t lanes = 0;
    bool writesControlPoints = false;
    uint8_t reserved = 0;
};
static_assert(sizeof(Phase) == 8);

inline constexpr uint32_t kMagic = 0x31444853;  // never that of a built-in kernel, whose highest byte is 0x4B
inline constexpr uint32_t kMostAttributes = 32;

enum class Stage : uint8_t { Pixel, Vertex, Geometry, Hull, Domain, Compute, Count };

// The state commands say everything that hardware has a field for; this says what the code itself needs.
struct KernelHeader {
    uint32_t magic = kMagic;
    uint32_t bytes = 0;  // of the whole kernel
    Stage stage = Stage::Pixel;
    uint8_t lanes = 8;
    uint16_t pushVectors = 0;  // the push constants that the code reads: fewer in the command are a driver's mistake
    uint32_t instructions = 0;
    uint32_t literals = 0;
    uint32_t phases = 0;       // hull kernels
    uint16_t temporaries = 0;  // registers of each file
    uint16_t arrays = 0;
    uint16_t inputs = 0;   // slots of a vertex or control point that it reads, counted from the command's read offset
    uint16_t outputs = 0;  // slots that it writes of a vertex, control point or pixel
    uint16_t patch = 0;    // slots of a patch before its control points
    uint16_t inputVertices = 0;   // of a primitive (geometry, hull) or patch (domain)
    uint16_t outputVertices = 0;  // control points of a hull kernel; the most that a geometry kernel emits
    uint8_t writtenTargets = 0;   // mask. A pixel kernel leaves the others as they are
    uint8_t reserved = 0;
    uint32_t scratchBytes = 0;  // a thread; the arrays lie there. A command that gives less is a driver's mistake
    uint32_t sharedBytes = 0;   // of a thread group
    std::array<Interpolation, kMostAttributes> attributes{};

    constexpr size_t LiteralsAt() const { return sizeof(KernelHeader) + instructions * sizeof(Instruction); }
    constexpr size_t PhasesAt() const { return LiteralsAt() + literals * sizeof(Literal); }
    constexpr size_t Size() const { return PhasesAt() + phases * sizeof(Phase); }
};
static_assert(sizeof(KernelHeader) == 80);

}  // namespace host::isa
