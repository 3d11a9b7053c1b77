/*
 * Turns the code of one shader stage into a finished program with its kernels and the facts needed
 * to run it. Building a Compilation reads the shader, fits it to the known resources and
 * constants, plans and translates it. Run() then fills in the description, first what all stages
 * share and then the stage's own part, which ends by assembling kernels. Until OwnedProgram copies
 * it, the description points into the Compilation. ReadInputs() yields the masks with which the
 * preceding stage can drop outputs.
 */
#include "host/companions/shader_compiler/compile.h"

#include "host/companions/shader_compiler/bound_resources.h"
#include "host/companions/shader_compiler/fusing.h"
#include "host/companions/shader_compiler/owned_program.h"
#include "host/companions/shader_compiler/plan.h"

#include <algorithm>
#include <bit>

namespace host::compiler {
namespace {

using namespace tokens;

// The index of a width here is also its bit in a mask of widths and, for pixel programs, its place
// among the kernels.
constexpr uint32_t kLanes[] = {8, 16, 32};
constexpr uint32_t kPushRegisterVectors = 2;
constexpr uint32_t kHalvesGroups = 1;  // what a compute program's variant may be asked to do

// Rounds up, so 5 slots make 3 pairs and 0 make none.
constexpr uint32_t InPairs(uint32_t slots) {
    return (slots + 1) / 2;
}

// A shader on its way to a program.
class Compilation {
public:
    // Members are initialized in the order of their declaration below, and each step uses the ones
    // before it: MakePlan() needs the shader and may still change the declarations, and the
    // translator needs both as well as the plan. Moving a field can break this without any change
    // here.
    Compilation(tokens::Program stage, const ShaderSource& source, const CompileOptions& options,
                const NeededOutputs* needed)
        : source_(source),
          options_(options),
          shader_(Read(stage, source, options)),
          declarations_(shader_),
          plan_(MakePlan(needed)),
          translator_(shader_, declarations_, plan_),
          used_(translator_.Used()) {}

    ProgramPointer Run();

private:
    // Bound resources come before dead branches, because a size that has become a constant may
    // decide a branch. The stage is checked first, so that a mismatched shader is refused before
    // any rewriting.
    static TokenShader Read(tokens::Program stage, const ShaderSource& source, const CompileOptions& options) {
        TokenShader shader = ReadShader(source.code);
        if (shader.program != stage) throw CompileError("the shader belongs to another stage");
        UseBoundResources(shader, options.samplers, options.views);
        DropDeadBranches(shader, options.constants);
        return shader;
    }
    Plan MakePlan(const NeededOutputs* needed);
    void DropOutputs(const NeededOutputs& needed);

    void Describe(CompiledVertexProgram& program);
    void Describe(CompiledHullProgram& program);
    void Describe(CompiledDomainProgram& program);
    void Describe(CompiledGeometryProgram& program);
    void Describe(CompiledPixelProgram& program);
    void Describe(CompiledComputeProgram& program);
    void DescribeAttributes(CompiledPixelProgram& program);
    void DescribeAll(CompiledProgram& program);
    VertexOutput DescribeOutput() const;
    uint32_t CountPatchSlots() const { return kPatchHeader + CountRegisters(declarations_.patchConstants); }

    void AddKernel(CompiledProgram& program, size_t place, uint32_t lanes) {
        AddKernel(program, place, lanes, translator_);
    }
    void AddKernel(CompiledProgram& program, size_t place, uint32_t lanes, const Translator& translator);
    void AddFusedKernel(CompiledComputeProgram& program);
    bool CanHalveGroups() const;
    isa::KernelHeader HeaderFor(uint32_t lanes, const Translator& translator) const;
    uint32_t VerticesOfPrimitive() const;
    uint32_t ScratchFor(uint32_t lanes) const;
    uint32_t ChooseWidths() const;

    // Both refer to the caller's objects, which must outlive this one. Compile() sees to that by
    // building and running it in a single expression.
    const ShaderSource& source_;
    const CompileOptions& options_;
    TokenShader shader_;
    Declarations declarations_;
    Plan plan_;
    Translator translator_;
    // Refers into translator_, so a copied or moved Compilation would still look at the old one.
    const Usage& used_;

    // What the program points to until it is copied.
    std::array<std::vector<std::byte>, 3> kernels_;
    std::vector<WatchedConstant> watches_;
    std::vector<CompiledGeometryProgram::StreamSource> streamOutput_;
    std::array<uint32_t, 16> threadData_{};
    std::array<uint32_t, 4> statistics_{};
    // Filled by DescribeAttributes() and copied into the kernel header by HeaderFor(). Other
    // stages leave the defaults.
    std::array<isa::Interpolation, isa::kMostAttributes> attributes_{};
};

// Called from the constructor, between the declarations and the translator, so that outputs
// dropped or added here are settled before translation and before registers are counted.
Plan Compilation::MakePlan(const NeededOutputs* needed) {
    if (needed) DropOutputs(*needed);
    // A hull shader that passes its control points on doesn't declare them.
    const auto isPhase = [](const Statement& statement) { return statement.Is(Opcode::HsControlPointPhase); };
    if (shader_.program == Program::Hull && source_.signatures && std::ranges::none_of(shader_.statements, isPhase)) {
        // Several entries may share a register, so their masks are joined: 3 and 4 make 7. Entries
        // numbered past the last register are skipped, as they would fall outside the array. This
        // follows DropOutputs(), so masks added here are not trimmed.
        const auto& signatures = *source_.signatures;
        for (const auto& entry : std::span(signatures.pOutputSignature, signatures.NumOutputSignatureEntries))
            if (entry.Register < kRegisters) declarations_.outputs[entry.Register].mask |= entry.Mask;
    }

    Plan plan;
    plan.constants.assign(options_.constants.begin(), options_.constants.end());
    plan.tessellationScale = options_.tessellationScale;
    if (shader_.program == Program::Vertex) plan.elements = FindElements(shader_, declarations_);
    // Effort affects the plan through the pushed vectors alone. Compute programs get none either
    // way; their thread data takes that place.
    const bool isThorough = options_.effort != CompileOptions::Effort::Quick;
    if (shader_.program != Program::Compute && isThorough) plan.pushed = ChoosePushedVectors(shader_);
    return plan;
}

// Registers that are written by number alone can go; what the pipeline itself reads stays.
void Compilation::DropOutputs(const NeededOutputs& needed) {
    // A declared index range means that outputs may be written through a computed index, so all of
    // them are kept.
    for (const Statement& statement : shader_.statements)
        if (statement.Is(Opcode::DclIndexRange) && statement.operands[0].type == OperandType::Output) return;
    for (uint32_t i = 0; i < kRegisters; ++i) {
        StageRegister& output = declarations_.outputs[i];
        // Only components without a system name can be lost. With a mask of 15 whose w has a
        // system name and needed 3, the plain ones are 7, and 15 & (3 | ~7) leaves 11: x, y and w.
        output.mask &= static_cast<uint8_t>(needed[i] | ~output.MaskOf(SystemName::Undefined));
    }
}

ProgramPointer Compilation::Run() {
    // ForStage supplies the program type that belongs to the stage; the pointer serves just to
    // carry that type. The copy has to be made here, while the vectors that the program points to
    // still exist.
    return ForStage(static_cast<uint32_t>(shader_.program), [&]<class Program>(const Program*) {
        Program program;
        DescribeAll(program);
        Describe(program);
        return ProgramPointer(new OwnedProgram<Program>(program));
    });
}

// --- kernels

uint32_t Compilation::VerticesOfPrimitive() const {
    // Indexed by the number of the primitive; numbers 4 and 5 name none and give 0. Patches follow
    // the table and are counted from Patch1, so the third patch type has 3 vertices.
    constexpr std::array<uint8_t, 8> kVertices = {0, 1, 2, 3, 0, 0, 4, 6};
    const auto primitive = static_cast<uint32_t>(declarations_.inputPrimitive);
    const auto firstPatch = static_cast<uint32_t>(GsPrimitive::Patch1);
    return primitive >= firstPatch ? primitive - firstPatch + 1 : kVertices[primitive];
}

// Small arrays stay in registers.
uint32_t Compilation::ScratchFor(uint32_t lanes) const {
    constexpr uint32_t kMostInRegisters = 16, kLeast = 1024;
    if (translator_.Arrays() <= kMostInRegisters) return 0;
    // Each lane needs a whole literal of 16 bytes per array register. With 20 registers and 8
    // lanes that is 2560 bytes, rounded up to 4096.
    return std::max<uint32_t>(std::bit_ceil(translator_.Arrays() * lanes * uint32_t{sizeof(isa::Literal)}), kLeast);
}

// Temporaries and arrays come from the translator passed in, since a fused kernel has its own.
// Inputs, outputs and patch sizes come from the declarations and are adjusted by stage below.
isa::KernelHeader Compilation::HeaderFor(uint32_t lanes, const Translator& translator) const {
    isa::KernelHeader header;
    header.stage = static_cast<isa::Stage>(shader_.program);
    header.lanes = static_cast<uint8_t>(lanes);
    header.pushVectors = static_cast<uint16_t>(plan_.pushed.size());
    header.temporaries = static_cast<uint16_t>(translator.Temporaries());
    header.arrays = static_cast<uint16_t>(translator.Arrays());
    header.inputs = static_cast<uint16_t>(CountRegisters(declarations_.inputs));
    header.outputs = static_cast<uint16_t>(CountRegisters(declarations_.outputs));
    header.scratchBytes = ScratchFor(lanes);
    header.sharedBytes = declarations_.sharedBytes;
    header.attributes = attributes_;
    switch (shader_.program) {
        case Program::Vertex:
            // Replaces the declared count by the number of registers with fetched elements, in
            // agreement with the count made in Describe() for vertex programs.
            header.inputs = static_cast<uint16_t>(kRegisters - std::ranges::count(plan_.elements, 0));
            header.outputs += kVertexHeader;
            break;
        case Program::Geometry:
            // The header of a geometry shader's vertices can be shorter than kVertexHeader, so the
            // translator is asked for its size.
            header.outputs += static_cast<uint16_t>(translator_.VertexHeader());
            header.inputVertices = static_cast<uint16_t>(VerticesOfPrimitive());
            header.outputVertices = static_cast<uint16_t>(declarations_.maximumVertices);
            break;
        case Program::Hull:
            header.patch = static_cast<uint16_t>(CountPatchSlots());
            header.inputVertices = static_cast<uint16_t>(declarations_.inputControlPoints);
            header.outputVertices = static_cast<uint16_t>(declarations_.outputControlPoints);
            break;
        case Program::Domain:
            header.patch = static_cast<uint16_t>(CountPatchSlots());
            header.inputVertices = static_cast<uint16_t>(declarations_.inputControlPoints);
            header.outputs += kVertexHeader;
            break;
        case Program::Pixel:
            header.outputs += 1;  // the first is for depth, stencil and coverage
            header.writtenTargets = static_cast<uint8_t>(used_.targets);
            break;
        case Program::Compute:
            // Thread data is pushed up to and including the vector with the group's size, which
            // Describe() writes to threadData_.
            header.pushVectors = kGroupSizeVector + 1;
            break;
    }
    return header;
}

void Compilation::AddKernel(CompiledProgram& program, size_t place, uint32_t lanes, const Translator& translator) {
    constexpr uint32_t kThreadHeader = 1;
    // The bytes stay in kernels_, because the program gets just a pointer and a size.
    kernels_[place] = translator.Code().Assemble(HeaderFor(lanes, translator), translator.Phases());
    const auto pushed = static_cast<uint32_t>(plan_.pushed.size());
    // The third value counts the registers taken by the thread header and the pushed vectors, two
    // vectors to a register. Three vectors give 1 + 2 = 3, none give 1.
    program.kernels[place] = {kernels_[place].data(),
                              static_cast<uint32_t>(kernels_[place].size()),
                              kThreadHeader + (pushed + 1) / kPushRegisterVectors,
                              {}};
    // All widths share one setting, so the largest need wins.
    program.scratchPerThread = std::max(program.scratchPerThread, ScratchFor(lanes));
}

// More lanes leave fewer registers to each.
uint32_t Compilation::ChooseWidths() const {
    constexpr uint32_t kMostFor32 = 32, kMostFor16 = 96;
    // Widths that were asked for win over the estimate. Otherwise 32 temporaries still allow all
    // three widths, 40 allow 8 and 16 lanes, and 97 just 8.
    if (options_.widths) return options_.widths;
    if (translator_.Temporaries() <= kMostFor32) return kLanes8 | kLanes16 | kLanes32;
    return translator_.Temporaries() <= kMostFor16 ? kLanes8 | kLanes16 : uint32_t{kLanes8};
}

// --- what all programs have

void Compilation::DescribeAll(CompiledProgram& program) {
    constexpr uint32_t kThreads = 223;  // less one
    constexpr uint32_t kInterfaceBytes = 2 * sizeof(isa::Literal);
    program.stage = static_cast<uint32_t>(shader_.program);
    program.maximumThreads = kThreads;
    program.immediateConstants = std::as_bytes(declarations_.immediateConstants);
    // The highest element of any interface sets the size: one that starts at 2 with 3 elements
    // needs 5 * 32 = 160 bytes.
    for (const auto& [first, interface] : declarations_.interfaces)
        program.interfaceDataSize = std::max(program.interfaceDataSize, (first + interface.elements) * kInterfaceBytes);

    program.pushed = plan_.pushed;
    // The usage comes from the translator, so it describes the shader after known resources were
    // put in and dead branches dropped.
    program.usedConstantBuffers = used_.constantBuffers;
    program.usedSamplers = used_.samplers;
    program.usedViews = used_.views;
    program.comparedViews = used_.comparedViews;
    program.usedUavs = used_.uavs;
    program.accessesUavs = used_.accessesUavs;
    program.writesUavs = used_.writesUavs;

    // Constants and slots are looked for in the shader as Read() left it. A size query that has
    // already become a constant is a move by now and no longer marks its slot.
    watches_ = FindDecidingConstants(shader_);
    program.watches = watches_;
    const DecidingSlots slots(shader_);
    program.specializedSamplers = slots.samplers;
    program.specializedViews = slots.views;
    statistics_ = {translator_.Code().Position(), translator_.Temporaries(), translator_.Arrays(),
                   static_cast<uint32_t>(plan_.pushed.size())};
    program.statistics = std::as_bytes(std::span<const uint32_t>(statistics_));
}

VertexOutput Compilation::DescribeOutput() const {
    VertexOutput output;
    const uint32_t registers = CountRegisters(declarations_.outputs);
    output.slots = translator_.VertexHeader() + registers;
    // Offset and length count pairs of slots, so a reader starts behind the vertex header.
    output.readOffset = translator_.VertexHeader() / 2;
    output.readLength = InPairs(registers);
    uint32_t firstDistance = 0;
    for (const StageRegister& one : declarations_.outputs) {
        const uint32_t clips = one.MaskOf(SystemName::ClipDistance), culls = one.MaskOf(SystemName::CullDistance);
        output.clipMask |= clips << firstDistance;
        output.cullMask |= culls << firstDistance;
        // A register with distances takes four places however many components it uses. If the
        // first clips with 15 and the second culls with 1, clipMask is 0x0F and cullMask 0x10.
        if (clips | culls) firstDistance += 4;
        output.writesTargetSlice |= one.MaskOf(SystemName::RenderTargetArrayIndex) != 0;
        output.writesViewport |= one.MaskOf(SystemName::ViewportArrayIndex) != 0;
    }
    return output;
}

// --- stages

void Compilation::Describe(CompiledVertexProgram& program) {
    program.elements = plan_.elements;
    program.output = DescribeOutput();
    // Counts the registers actually fetched, which lie packed together. If registers 0 and 2 are
    // fetched, register 2 is at place 1, and that is the place a generated value must name.
    uint32_t fetched = 0;
    for (uint32_t i = 0; i < kRegisters; ++i) {
        if (!plan_.elements[i]) continue;
        const auto generated = [&](SystemName name, CompiledVertexProgram::GeneratedValue& value) {
            // Components that are declared but not read ask for no generated value.
            const uint32_t mask = declarations_.inputs[i].MaskOf(name) & plan_.elements[i];
            if (mask) value = {true, fetched, mask};
        };
        generated(SystemName::VertexId, program.vertexId);
        generated(SystemName::InstanceId, program.instanceId);
        ++fetched;
    }
    program.input = {0, InPairs(fetched)};
    AddKernel(program, 0, kLanes[0]);
}

void Compilation::Describe(CompiledHullProgram& program) {
    using Hull = CompiledHullProgram;
    // Indexed by the declared domain. The first entry stands for an undefined one, which is
    // treated as a quad.
    constexpr std::array kDomains = {Hull::Domain::Quad, Hull::Domain::Isoline, Hull::Domain::Triangle,
                                     Hull::Domain::Quad};
    program.input = {kVertexHeader / 2, InPairs(CountRegisters(declarations_.inputs))};
    program.domain = kDomains[static_cast<size_t>(declarations_.domain)];
    // The program's numbers are one less than the declared ones. Undefined has no counterpart
    // there, so the program's default stays.
    if (declarations_.partitioning != TessPartitioning::Undefined)
        program.partitioning = static_cast<Hull::Partitioning>(static_cast<uint32_t>(declarations_.partitioning) - 1);
    if (declarations_.tessOutput != TessOutput::Undefined)
        program.topology = static_cast<Hull::Topology>(static_cast<uint32_t>(declarations_.tessOutput) - 1);
    program.inputControlPoints = declarations_.inputControlPoints;
    program.outputControlPoints = declarations_.outputControlPoints;
    program.controlPointSlots = CountRegisters(declarations_.outputs);
    program.patchConstantSlots = CountPatchSlots();
    program.includesPrimitiveId = used_.Reads(isa::SystemValue::PrimitiveId);
    // An instance handles eight control points, so 10 points take 2 instances. A shader that
    // declares none still gets one.
    program.instances = std::max((declarations_.outputControlPoints + kLanes[0] - 1) / kLanes[0], 1u);
    AddKernel(program, 0, kLanes[0]);
}

void Compilation::Describe(CompiledDomainProgram& program) {
    constexpr uint32_t kEightPoints = 1;
    // Reads from the start of the patch, so its header is included, unlike the vertex header in
    // other stages.
    program.input = {0, InPairs(CountPatchSlots())};
    program.output = DescribeOutput();
    program.dispatchMode = kEightPoints;
    // Of the domains, a triangle has a third coordinate, and it is worth computing only when the
    // shader reads its location.
    program.computesW = declarations_.domain == TessDomain::Triangle && used_.Reads(isa::SystemValue::DomainLocation);
    AddKernel(program, 0, kLanes[0]);
}

void Compilation::Describe(CompiledGeometryProgram& program) {
    constexpr uint32_t kEightPrimitives = 3, kStreamFormat = 1, kCutFormat = 0;
    constexpr uint32_t kPairBits = 256;
    program.input = {kVertexHeader / 2, InPairs(CountRegisters(declarations_.inputs))};
    program.output = DescribeOutput();
    program.dispatchMode = kEightPrimitives;
    program.expectedVertices = VerticesOfPrimitive();
    program.instances = declarations_.geometryInstances;
    program.includesPrimitiveId = used_.Reads(isa::SystemValue::PrimitiveId);
    program.topology = static_cast<uint32_t>(declarations_.topology);
    program.vertexSlots = program.output.slots;
    program.maximumVertices = declarations_.maximumVertices;
    // Stream 0 alone doesn't count as using streams, so its bit is masked out.
    const bool hasStreams = declarations_.streams & ~1u;
    program.controlDataFormat = hasStreams ? kStreamFormat : kCutFormat;
    // Each vertex takes two bits to name its stream, or one to mark a cut, counted in units of 256
    // bits. With 200 vertices, streams need 400 bits and so 2 units, cuts just 1.
    program.controlDataSize = (declarations_.maximumVertices * (hasStreams ? 2 : 1) + kPairBits - 1) / kPairBits;
    // Source slots are counted from the start of the vertex, so the header is added to each
    // register. With the short header the list stays empty.
    if (source_.streamOutput && translator_.VertexHeader() != kShortVertexHeader) {
        for (const auto& entry : std::span(source_.streamOutput->pOutputStreamDecl, source_.streamOutput->NumEntries))
            streamOutput_.push_back({translator_.VertexHeader() + entry.RegisterIndex, entry.RegisterMask});
        program.streamOutput = streamOutput_;
    }
    AddKernel(program, 0, kLanes[0]);
}

// Attribute n is register n of the vertex.
void Compilation::DescribeAttributes(CompiledPixelProgram& program) {
    constexpr std::array kInterpolations = {
        isa::Interpolation::Perspective,         isa::Interpolation::Constant,     isa::Interpolation::Perspective,
        isa::Interpolation::PerspectiveCentroid, isa::Interpolation::Linear,       isa::Interpolation::LinearCentroid,
        isa::Interpolation::PerspectiveSample,   isa::Interpolation::LinearSample,
    };
    const auto barycentric = [](isa::Interpolation where) {
        // Bits count from Perspective, which is bit 0. Constant has no bit and must not be passed.
        return 1u << (static_cast<uint32_t>(where) - static_cast<uint32_t>(isa::Interpolation::Perspective));
    };
    for (uint32_t i = 0; i < kRegisters; ++i) {
        const StageRegister& input = declarations_.inputs[i];
        // Position, facing and sample index are not taken from vertex attributes, so a register
        // with nothing else is left out below.
        const uint8_t fromVertex =
            input.mask & ~(input.MaskOf(SystemName::Position) | input.MaskOf(SystemName::IsFrontFace) |
                           input.MaskOf(SystemName::SampleIndex));
        const isa::Interpolation where = kInterpolations[static_cast<size_t>(input.interpolation)];
        // Set before registers without attributes are skipped, so a position that is interpolated
        // per sample counts too.
        program.perSample |=
            where == isa::Interpolation::PerspectiveSample || where == isa::Interpolation::LinearSample;
        program.attributes[i].source = static_cast<uint8_t>(i);
        if (!fromVertex) continue;
        // The highest register used decides, with gaps included: registers 0 and 3 make 4
        // attributes.
        program.attributeCount = i + 1;
        attributes_[i] = where;
        program.attributes[i].constant = where == isa::Interpolation::Constant;
        if (!program.attributes[i].constant) program.barycentricModes |= barycentric(where);
        if (const uint8_t mask = input.MaskOf(SystemName::PrimitiveId)) {
            program.overridesPrimitiveId = true;
            program.primitiveIdAttribute = i;
            program.primitiveIdComponents = mask;
        }
    }
}

void Compilation::Describe(CompiledPixelProgram& program) {
    constexpr uint32_t kAtSample = 3, kDepthAtSample = 2;
    constexpr uint32_t kAfterKernel = 1, kBeforeKernel = 2;
    constexpr uint8_t kXy = 3, kZ = 4, kW = 8;
    // Has to come first: it may set perSample, which the choices below depend on, and it fills
    // attributes_ for the kernel headers.
    DescribeAttributes(program);
    program.perSample |= used_.Reads(isa::SystemValue::SampleIndex);
    program.pullsBarycentrics = used_.pullsAttributes;
    // Sample positions matter only when the kernel runs per sample and reads x or y; z and w are
    // decided separately in the same way.
    if (program.perSample && used_.positionComponents & kXy) program.positionOffset = kAtSample;
    if (program.perSample && used_.positionComponents & (kZ | kW)) program.positionZw = kDepthAtSample;
    program.readsDepth = used_.positionComponents & kZ;
    program.readsW = used_.positionComponents & kW;
    if (used_.Reads(isa::SystemValue::Coverage)) program.inputCoverage = 1;
    // Comes second, so inner coverage prevails if both are read.
    if (used_.Reads(isa::SystemValue::InnerCoverage)) program.inputCoverage = 2;

    program.discards = used_.discards;
    if (used_.writesUavs) program.earlyDepthStencil = kAfterKernel;
    // A shader that forces early tests overrides the choice made for its writes, so this line must
    // stay after the one above.
    if (declarations_.globalFlags & kForceEarlyDepthStencil) program.earlyDepthStencil = kBeforeKernel;
    program.fixedWidths = ChooseWidths() == kLanes8;
    program.compilerNote = options_.compilerNote;
    // When there is nothing to push, a thorough compilation would make the same plan as a quick
    // one.
    program.keepsEffort = ChoosePushedVectors(shader_).empty();

    program.writtenTargets = used_.targets;
    program.writesCoverage = declarations_.Has(OperandType::OutputCoverageMask);
    program.writesStencil = declarations_.Has(OperandType::OutputStencilRef);
    if (declarations_.Has(OperandType::OutputDepth)) program.computedDepth = 1;
    if (declarations_.Has(OperandType::OutputDepthGreaterEqual)) program.computedDepth = 2;
    if (declarations_.Has(OperandType::OutputDepthLessEqual)) program.computedDepth = 3;

    const uint32_t widths = ChooseWidths();
    // Kernels keep the place of their width, so a mask of 3 fills places 0 and 1 and leaves 2
    // empty.
    for (size_t i = 0; i < std::size(kLanes); ++i)
        if (widths >> i & 1) AddKernel(program, i, kLanes[i]);
}

// Adds a second kernel beside the ordinary one at place 0. It reads program.width, so that must be
// set before the call.
void Compilation::AddFusedKernel(CompiledComputeProgram& program) {
    constexpr uint32_t kLanesOfThread = 16;
    const CompiledComputeProgram::Fusing fusing = FindFusing(shader_, declarations_);
    if (fusing == CompiledComputeProgram::Fusing::No || kLanes[program.width] != kLanesOfThread) return;
    program.fusing = fusing;
    program.fusedConstants = CountFusedConstants(shader_);
    // The shader is translated again from a copy of the plan, which leaves plan_ and the ordinary
    // kernel untouched.
    Plan plan = plan_;
    plan.fusing = fusing;
    AddKernel(program, 1, kLanesOfThread, Translator(shader_, declarations_, plan));
}

// Half of a multiple of 16 still fills threads of eight lanes, and twice as many groups then cover
// the same threads. That goes unnoticed only if the shader reads no group numbers, has no barrier
// and shares no memory.
bool Compilation::CanHalveGroups() const {
    const auto& [x, y, z] = declarations_.threadGroup;
    const bool knowsGroup = declarations_.Has(OperandType::ThreadGroupId) ||
                            declarations_.Has(OperandType::ThreadIdInGroup) ||
                            declarations_.Has(OperandType::ThreadIdInGroupFlattened);
    return x % 16 == 0 && y * z == 1 && !knowsGroup && !used_.usesBarrier && declarations_.sharedBytes == 0;
}

void Compilation::Describe(CompiledComputeProgram& program) {
    constexpr uint32_t kMostThreads = 64, kLeastShared = 1024, kLeastForVariant = 256;
    constexpr uint32_t kThreadDataRegisters = 2;
    // A copy, so that halving leaves the declarations alone. Everything below, including the size
    // given to the kernel, uses the copy.
    std::array<uint32_t, 3> group = declarations_.threadGroup;
    // The parameter that this function offers through variantParameter comes back here when the
    // variant is compiled. A group of 32 becomes 16, and the scale of 2 tells that twice as many
    // groups are needed.
    if (options_.variantParameter == kHalvesGroups) {
        group[0] /= 2;
        program.groupScaleX = 2;
        program.groupScaleY = 1;
    }
    const auto& [x, y, z] = group;
    program.lanesInGroup = x * y * z;
    constexpr uint32_t kMostLanes = 1024;
    // The sides are tested as well as the product, which might wrap around with large ones. Within
    // their limits it is at most 2 to the power of 26.
    if (x > kMostLanes || y > kMostLanes || z > 64 || program.lanesInGroup > kMostLanes)
        throw CompileError("a thread group is too large");

    // Sixteen lanes unless a group needs more, or something else is asked for.
    const uint32_t asked = options_.variantWidth ? options_.variantWidth : options_.widths;
    // The lowest bit of the mask wins: a mask of 6 gives index 1, or 16 lanes. The remainder keeps
    // the index inside the table.
    program.width = asked ? static_cast<uint32_t>(std::countr_zero(asked)) % std::size(kLanes) : 1;
    const uint32_t lanes = kLanes[program.width];
    // Rounds up, so 100 lanes in sixteens take 7 threads. The largest group, 1024, takes exactly
    // 64 threads at that width but 128 with eight lanes, which is refused below.
    program.threadsInGroup = (program.lanesInGroup + lanes - 1) / lanes;
    if (program.threadsInGroup > kMostThreads) throw CompileError("a thread group needs wider threads");

    // Lanes that wait for one another lose less time in fewer threads.
    program.wantsVariant = !asked && used_.usesBarrier && program.lanesInGroup >= kLeastForVariant;
    if (program.wantsVariant) program.variantWidth = kLanes32;
    // Those that know nothing of their group need not wait for its end.
    if (!asked && CanHalveGroups()) {
        // Never overrides the choice above, since that one needs a barrier and CanHalveGroups()
        // rules barriers out.
        program.wantsVariant = true;
        program.variantWidth = kLanes8;
        program.variantParameter = kHalvesGroups;
    }

    program.usesBarrier = used_.usesBarrier;
    // Rounded up to a power of two: 1500 bytes become 2048, and 100 become 1024. The kernel header
    // keeps the declared size.
    if (declarations_.sharedBytes)
        program.sharedBytes = std::max(std::bit_ceil(declarations_.sharedBytes), kLeastShared);
    // Vectors are four words long, so the group's size starts at word 4 * kGroupSizeVector, where
    // the kernel's pushed data has it.
    std::ranges::copy(group, &threadData_[4 * kGroupSizeVector]);
    program.threadData = std::as_bytes(std::span<const uint32_t>(threadData_));
    program.constantReadLength = kThreadDataRegisters;
    program.crossThreadLength = kThreadDataRegisters;
    program.urbEntries = 2;
    program.urbEntrySize = kThreadDataRegisters;
    // The ordinary kernel always takes place 0 whatever its width, unlike those of pixel programs.
    AddKernel(program, 0, lanes);
    AddFusedKernel(program);
}

}  // namespace

// Throws CompileError when the code belongs to another stage or a thread group is too large for
// its threads. The result owns its data and doesn't depend on the source or the options.
ProgramPointer Compile(tokens::Program stage, const ShaderSource& source, const CompileOptions& options,
                       const NeededOutputs* needed) {
    return Compilation(stage, source, options, needed).Run();
}

// Works on the shader as declared, without bound resources or known constants, so the masks suit
// any specialized version of it. Register n of the result matches output n of the stage before.
NeededOutputs ReadInputs(const ShaderSource& source) {
    const TokenShader shader = ReadShader(source.code);
    const Declarations declarations(shader);
    NeededOutputs needed{};
    for (uint32_t i = 0; i < kRegisters; ++i) needed[i] = declarations.inputs[i].mask;
    return needed;
}

// Finds the concrete type again from the stage, so that the object is deleted as the type that
// Run() created. The stage of a program must therefore never change after that.
void ProgramDeleter::operator()(const CompiledProgram* program) const {
    ForStage(program->stage, [&]<class Program>(const Program*) {
        delete static_cast<const OwnedProgram<Program>*>(static_cast<const Program*>(program));
    });
}

}  // namespace host::compiler
