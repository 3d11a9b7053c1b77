/*
 * Makes the ready commands of geometry programs, writes stream output and handles programs that
 * make rectangles. PrepareGeometry puts the program's own topology into the commands, and
 * NoteGeometry records whether the bound program makes rectangles. FitRectangles then changes the
 * topology inside those ready commands to suit the blending, fill mode and depth test of the
 * moment.
 */
#include "driver/core/device/device.h"
#include "driver/core/shaders/stages/stage_parts.h"
#include "driver/core/shaders/stream_output_state.h"
#include "driver/core/state/pipeline_facts.h"

namespace CORE {
namespace {

void PrepareGeometry(const Device& device, const PlacedProgram& placed, CommandWriter commands) {
    const auto& program = placed.As<CompiledGeometryProgram>();
    commands.Write(GeometryStage{.program = StageProgramOf(device, placed, program.input),
                                 .output = StageOutputOf(program.output),
                                 .dispatchMode = kGeometryDispatchMode[program.dispatchMode],
                                 .instances = program.instances,
                                 .expectedVertices = program.expectedVertices,
                                 .outputTopology = TopologyCode(program.topology),
                                 .outputVertexSize = program.vertexSlots,
                                 .controlDataHeaderSize = program.controlDataSize,
                                 .controlDataFormat = kSingleProgramFlow[program.controlDataFormat],
                                 .defaultStream = program.defaultStream,
                                 .staticOutput = program.staticOutput,
                                 .staticVertices = program.staticVertices,
                                 .singleProgramFlow = kSingleProgramFlow[program.programFlow],
                                 .vertexHandles = program.includesVertexHandles,
                                 .primitiveId = program.includesPrimitiveId,
                                 .discardAdjacency = program.discardsAdjacency});
}
constexpr auto kWithoutGeometry = Join(kUnboundGeometryStage);

// Null stands for no geometry program and clears the fact, so that it doesn't outlast the program
// that set it.
void NoteGeometry(Device& device, const CompiledProgram* program) {
    device.facts.makesRectangles = program && static_cast<const CompiledGeometryProgram*>(program)->rectangles;
}

void FitGeometry(const Device&, const CompiledProgram&, VariantWish&) {}

// Where the topology stands in the ready commands.
constexpr uint32_t kTopologyDword = 6;

}  // namespace

const StageParts kGeometryParts = {kWithoutGeometry, 4,           KernelAt<1>, PrepareGeometry,
                                   NoteGeometry,     FitGeometry, ThreadsOf};

// Changes the placed program's commands in place. True means that they differ from before, so that
// what was sent of them earlier is out of date.
bool FitRectangles(const Device& device, PlacedProgram& program) {
    const auto& geometry = program.As<CompiledGeometryProgram>();
    if (!geometry.rectangles) return false;
    const PipelineFacts& facts = device.facts;
    // Depth counts only if it is both switched on and bound: a depth state without a depth buffer
    // doesn't rule rectangles out.
    const bool testsDepth = facts.usesDepthStencil && facts.hasDepthStencil;
    const bool allowed = facts.isAdditive && !facts.isWireframe && !testsDepth;
    uint32_t& dword = program.commands.dwords[kTopologyDword];
    const uint32_t before = dword;
    // Bits 17 to 22 are written in both cases. A program that was switched to rectangles earlier
    // thus gets its own topology back once blending, wireframe or depth no longer allow them.
    SetBits<22, 17>(dword, allowed ? kRectangleList : TopologyCode(geometry.topology));
    return dword != before;
}

void WriteStreamOutput(Device& device, const ShaderObject* shader) {
    CommandStream& stream = device.commands.stream;
    // No shader and a shader without stream output are treated alike: both write the unbound
    // commands, which replace what an earlier shader has set.
    const StreamOutputState* const output = shader ? shader->streamOutput.get() : nullptr;
    if (!output) return stream.Write(kUnboundStreamOutput);
    stream.Write(output->declarations);
    for (const StreamOutputRow& row : output->rows) stream.Write(row);
    stream.Write(output->output);
}

}  // namespace CORE
