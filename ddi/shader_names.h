// The words of the assembly notation. Where one begins with another, the longer one stands first.
#pragma once

#include "ddi/shader_text.h"
#include "ddi/shader_tokens.h"

namespace tokens {

// The first word of a shader begins with one of these: ps_4_0 gives ps and leaves _4_0 for the
// version. None begins with another, so their order is free.
inline constexpr Name kPrograms[] = {{"ps", Program::Pixel}, {"vs", Program::Vertex}, {"gs", Program::Geometry},
                                     {"hs", Program::Hull},  {"ds", Program::Domain}, {"cs", Program::Compute}};

// For texture2dmsarray, a search by beginnings must meet the full name before texture2dms and
// texture2d. With texture2d first it would stop there, leave msarray unread and yield the wrong
// dimension. The array forms of texture1d and texturecube stand ahead of the plain ones for the
// same reason.
inline constexpr Name kDimensions[] = {
    {"buffer", Dimension::Buffer},
    {"texture1darray", Dimension::Texture1DArray},
    {"texture1d", Dimension::Texture1D},
    {"texture2dmsarray", Dimension::Texture2DMsArray},
    {"texture2dms", Dimension::Texture2DMs},
    {"texture2darray", Dimension::Texture2DArray},
    {"texture2d", Dimension::Texture2D},
    {"texture3d", Dimension::Texture3D},
    {"texturecubearray", Dimension::TextureCubeArray},
    {"texturecube", Dimension::TextureCube},
};

// A typed resource names one of these for each of its four components, as in
// (float,float,float,float).
inline constexpr Name kReturnTypes[] = {{"unorm", ReturnType::Unorm},  {"snorm", ReturnType::Snorm},
                                        {"sint", ReturnType::Sint},    {"uint", ReturnType::Uint},
                                        {"float", ReturnType::Float},  {"mixed", ReturnType::Mixed},
                                        {"double", ReturnType::Double}};

// Tessellation factors are named one by one: six for a quad (four edges, two inside), four for a
// triangle (three edges, one inside) and two for a line. The spelling changes at sampleIndex from
// words with underscores to joined words, so a new entry has to copy the notation exactly.
inline constexpr Name kSystemNames[] = {
    {"position", SystemName::Position},
    {"clip_distance", SystemName::ClipDistance},
    {"cull_distance", SystemName::CullDistance},
    {"rendertarget_array_index", SystemName::RenderTargetArrayIndex},
    {"viewport_array_index", SystemName::ViewportArrayIndex},
    {"vertex_id", SystemName::VertexId},
    {"primitive_id", SystemName::PrimitiveId},
    {"instance_id", SystemName::InstanceId},
    {"is_front_face", SystemName::IsFrontFace},
    {"sampleIndex", SystemName::SampleIndex},
    {"finalQuadUeq0EdgeTessFactor", SystemName::QuadEdgeU0},
    {"finalQuadVeq0EdgeTessFactor", SystemName::QuadEdgeV0},
    {"finalQuadUeq1EdgeTessFactor", SystemName::QuadEdgeU1},
    {"finalQuadVeq1EdgeTessFactor", SystemName::QuadEdgeV1},
    {"finalQuadUInsideTessFactor", SystemName::QuadInsideU},
    {"finalQuadVInsideTessFactor", SystemName::QuadInsideV},
    {"finalTriUeq0EdgeTessFactor", SystemName::TriangleEdgeU0},
    {"finalTriVeq0EdgeTessFactor", SystemName::TriangleEdgeV0},
    {"finalTriWeq0EdgeTessFactor", SystemName::TriangleEdgeW0},
    {"finalTriInsideTessFactor", SystemName::TriangleInside},
    {"finalLineDetailTessFactor", SystemName::LineDetail},
    {"finalLineDensityTessFactor", SystemName::LineDensity},
};

// Modifiers belong to the name, with one space between words, so a whole mode is one entry. Plain
// linear must stay last: ahead of the others it would match the start of "linear noperspective
// centroid v1.xy" and leave noperspective where the register should be.
inline constexpr Name kInterpolations[] = {
    {"constant", Interpolation::Constant},
    {"linear noperspective centroid", Interpolation::LinearNoPerspectiveCentroid},
    {"linear noperspective sample", Interpolation::LinearNoPerspectiveSample},
    {"linear noperspective", Interpolation::LinearNoPerspective},
    {"linear centroid", Interpolation::LinearCentroid},
    {"linear sample", Interpolation::LinearSample},
    {"linear", Interpolation::Linear},
};

// These values are bits, not alternatives: a shader can list several, as in refactoringAllowed |
// skipOptimization, and they combine into one set.
inline constexpr Name kGlobalFlagNames[] = {
    {"refactoringAllowed", kRefactoringAllowed},
    {"enableDoublePrecisionFloatOps", kDoubles},
    {"forceEarlyDepthStencil", kForceEarlyDepthStencil},
    {"enableRawAndStructuredBuffers", kRawAndStructuredBuffers},
    {"skipOptimization", kSkipOptimization},
    {"enableMinimumPrecision", kMinimumPrecision},
    {"enable11_1DoubleExtensions", kDoubleExtensions},
    {"enable11_1ShaderExtensions", kShaderExtensions},
};

// Written behind the register, as in "dcl_sampler s0, mode_default". Sampling with a depth
// comparison needs a sampler declared with mode_comparison.
inline constexpr Name kSamplerModes[] = {{"mode_default", SamplerMode::Default},
                                         {"mode_comparison", SamplerMode::Comparison},
                                         {"mode_mono", SamplerMode::Mono}};
// What one geometry shader call receives. The adjacency forms bring more vertices, 4 instead of 2
// for a line and 6 instead of 3 for a triangle, so reading line_adj as line would also get the
// input's size wrong.
inline constexpr Name kGsPrimitives[] = {{"point", GsPrimitive::Point},
                                         {"line_adj", GsPrimitive::LineAdj},
                                         {"line", GsPrimitive::Line},
                                         {"triangle_adj", GsPrimitive::TriangleAdj},
                                         {"triangle", GsPrimitive::Triangle}};
// Geometry shaders emit lines and triangles as strips, so separate triangles need a cut after
// every third vertex.
inline constexpr Name kGsTopologies[] = {{"pointlist", GsTopology::PointList},
                                         {"linestrip", GsTopology::LineStrip},
                                         {"trianglestrip", GsTopology::TriangleStrip}};
// The domain decides which tessellation factors apply: domain_tri goes with the finalTri names
// above, domain_quad with finalQuad and domain_isoline with finalLine.
inline constexpr Name kTessDomains[] = {
    {"domain_isoline", TessDomain::Isoline}, {"domain_tri", TessDomain::Triangle}, {"domain_quad", TessDomain::Quad}};
// How a factor becomes segments: with partitioning_integer, 2.5 is rounded up to 3, while the
// fractional kinds let segments grow gradually between odd or even counts.
inline constexpr Name kTessPartitionings[] = {{"partitioning_integer", TessPartitioning::Integer},
                                              {"partitioning_pow2", TessPartitioning::PowerOfTwo},
                                              {"partitioning_fractional_odd", TessPartitioning::FractionalOdd},
                                              {"partitioning_fractional_even", TessPartitioning::FractionalEven}};
// The two triangle forms differ only in winding. Neither begins with the other, since ccw parts
// from cw at its second letter, so they may stand in either order.
inline constexpr Name kTessOutputs[] = {{"output_point", TessOutput::Point},
                                        {"output_line", TessOutput::Line},
                                        {"output_triangle_cw", TessOutput::TriangleCw},
                                        {"output_triangle_ccw", TessOutput::TriangleCcw}};

// Registers. Those with one component are written without it.
struct RegisterName {
    // Only the letters, without index or mask: v1.xy is stored as v.
    std::string_view text;
    OperandType type;
    // Settles what may follow the register: with Four a mask or swizzle, with One or None neither.
    ComponentCount components;
};

// Here short names come before longer ones that begin with them, such as v before vPrim, o before
// oDepth and t before this. A lookup must therefore compare the whole name; taking the first
// beginning that fits would read vPrim as an input register. Two types have two spellings, cb and
// CB for constant buffers, vicp and vcp for input control points. The letter l is a label here,
// but l(0.5, 0.5, 0.5, 1.0) is a literal, so the name alone can't tell those two apart.
inline constexpr RegisterName kRegisters[] = {
    {"r", OperandType::Temp, ComponentCount::Four},
    {"v", OperandType::Input, ComponentCount::Four},
    {"o", OperandType::Output, ComponentCount::Four},
    {"x", OperandType::IndexableTemp, ComponentCount::Four},
    {"s", OperandType::Sampler, ComponentCount::None},
    {"t", OperandType::Resource, ComponentCount::Four},
    {"cb", OperandType::ConstantBuffer, ComponentCount::Four},
    {"CB", OperandType::ConstantBuffer, ComponentCount::Four},
    {"icb", OperandType::ImmediateConstantBuffer, ComponentCount::Four},
    {"l", OperandType::Label, ComponentCount::None},
    {"vPrim", OperandType::InputPrimitiveId, ComponentCount::One},
    {"oDepth", OperandType::OutputDepth, ComponentCount::One},
    {"null", OperandType::Null, ComponentCount::None},
    {"rasterizer", OperandType::Rasterizer, ComponentCount::Four},
    {"oMask", OperandType::OutputCoverageMask, ComponentCount::One},
    {"m", OperandType::Stream, ComponentCount::None},
    {"fb", OperandType::FunctionBody, ComponentCount::None},
    {"ft", OperandType::FunctionTable, ComponentCount::None},
    {"fp", OperandType::Interface, ComponentCount::None},
    {"vOutputControlPointID", OperandType::OutputControlPointId, ComponentCount::One},
    {"vForkInstanceID", OperandType::ForkInstanceId, ComponentCount::One},
    {"vJoinInstanceID", OperandType::JoinInstanceId, ComponentCount::One},
    {"vicp", OperandType::InputControlPoint, ComponentCount::Four},
    {"vcp", OperandType::InputControlPoint, ComponentCount::Four},
    {"vocp", OperandType::OutputControlPoint, ComponentCount::Four},
    {"vpc", OperandType::InputPatchConstant, ComponentCount::Four},
    {"vDomain", OperandType::DomainPoint, ComponentCount::Four},
    {"this", OperandType::ThisPointer, ComponentCount::Four},
    {"u", OperandType::Uav, ComponentCount::Four},
    {"g", OperandType::SharedMemory, ComponentCount::Four},
    {"vThreadID", OperandType::ThreadId, ComponentCount::Four},
    {"vThreadGroupID", OperandType::ThreadGroupId, ComponentCount::Four},
    {"vThreadIDInGroup", OperandType::ThreadIdInGroup, ComponentCount::Four},
    {"vCoverageMask", OperandType::InputCoverageMask, ComponentCount::One},
    {"vThreadIDInGroupFlattened", OperandType::ThreadIdInGroupFlattened, ComponentCount::One},
    {"vGSInstanceID", OperandType::GsInstanceId, ComponentCount::One},
    {"oDepthGE", OperandType::OutputDepthGreaterEqual, ComponentCount::One},
    {"oDepthLE", OperandType::OutputDepthLessEqual, ComponentCount::One},
    {"vCycleCounter", OperandType::CycleCounter, ComponentCount::Four},
    {"oStencilRef", OperandType::OutputStencilRef, ComponentCount::One},
    {"vInnerCoverage", OperandType::InnerCoverage, ComponentCount::One},
};

}  // namespace tokens
