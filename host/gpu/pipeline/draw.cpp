// Primitives: rectangles of internal passes go to their built-in kernels, everything else through the whole pipeline.
#include "host/gpu/pipeline/draw.h"

#include "host/gpu/commands/execute.h"
#include "host/gpu/commands/state_codes.h"
#include "host/gpu/passes/pass_drawing.h"
#include "host/gpu/pipeline/constant_gathering.h"
#include "host/gpu/pipeline/geometry_stage.h"
#include "host/gpu/pipeline/input_assembly.h"
#include "host/gpu/pipeline/rasterizer.h"
#include "host/gpu/pipeline/stream_output.h"
#include "host/gpu/pipeline/tessellation.h"
#include "host/gpu/pipeline/vertex_stage.h"

namespace host {
namespace {

// What stream output has written, in vertices of the first buffer.
uint32_t CountFromOutput(const GpuContext& gpu) {
    const uint32_t stride = gpu.vertexBuffers[0].stride;
    // Whole vertices only: 100 bytes at a stride of 16 give 6. A stride of 0 gives none instead of
    // a division by zero.
    return stride ? gpu.registers.Get(reg::kDrawAutoSize) / stride : 0;
}

DrawCounts CountsOf(const GpuContext& gpu, CommandDwords command) {
    const Registers& registers = gpu.registers;
    const bool indexed = Bits(command[1], 8, 8), drawAuto = Bits(command[1], 9, 9);
    // Indirect is checked first, so the registers win over both the command's counts and drawAuto.
    // Whether indices are used still comes from the command.
    if (Bits(command[0], 10, 10)) {
        return {registers.Get(reg::kVertexCount),
                registers.Get(reg::kStartVertex),
                registers.Get(reg::kInstanceCount),
                registers.Get(reg::kStartInstance),
                indexed,
                static_cast<int32_t>(registers.Get(reg::kBaseVertex))};
    }
    return {drawAuto ? CountFromOutput(gpu) : command[2],
            command[3],
            command[4],
            command[5],
            indexed,
            static_cast<int32_t>(command[6])};
}

// The pixel kernel, if one is bound that the GPU stands in for.
const PixelKernel* BoundPassKernel(const GpuContext& gpu) {
    // While no pixel kernel is on, the remembered address means nothing and must not be looked up.
    if (!Bits(gpu.Remembered(code::kPsExtra)[1], 31, 31)) return nullptr;
    return FindPixelKernel(gpu, gpu.instructions + AddressIn(gpu.Remembered(code::kPs), 1, 6));
}

// An application's draw: all stages that are on, one after another.
class ApplicationDraw {
public:
    explicit ApplicationDraw(GpuContext& gpu)
        : gpu_(gpu), topology_(Bits(gpu.Remembered(code::kTopology)[1], 5, 0)), vertexStage_(gpu), streamOutput_(gpu) {
        // A stage that no command has set up reads as zero and so counts as off. Its optional
        // stays empty, which is what Run and Shape test.
        if (Bits(gpu.RememberedOrZero(code::kHs)[2], 31, 31)) tessellation_.emplace(gpu);
        if (Bits(gpu.RememberedOrZero(code::kGs)[7], 0, 0)) geometry_.emplace(gpu);
        // If no stream is rendered, the pixel stage and the rasterizer are not made, and the draw
        // only feeds stream output.
        if (!streamOutput_.RendersAny()) return;
        pixels_.emplace(gpu);
        rasterizer_.emplace(gpu, *pixels_, LastVertexOutput(gpu));
    }

    void Run(const DrawCounts& counts) {
        // The order is the same for every instance, so it is found once. The vertex stage gets the
        // distinct vertices, and Assemble uses the order to put its rows together as primitives,
        // so a vertex shared by several need not be shaded again.
        const VertexOrder order = OrderOf(gpu_, counts);
        for (uint32_t instance = 0; instance < counts.instances; ++instance) {
            const VertexRows vertices = vertexStage_.Run(order.distinct, instance, counts);
            const PrimitiveList primitives = Assemble(topology_, order.order, vertices);
            if (gpu_.countsInput) {
                gpu_.registers.Count(reg::kInputVertices, counts.vertices);
                gpu_.registers.Count(reg::kInputPrimitives, primitives.Count());
            }
            // Patches are tessellated one by one, and each result goes down the rest of the
            // pipeline before the next patch. Without tessellation a patch list goes on as it is.
            if (IsPatch(topology_) && tessellation_)
                for (uint32_t patch = 0; patch < primitives.Count(); ++patch)
                    Shape(tessellation_->Run(primitives, patch).list);
            else
                Shape(primitives);
        }
        if (pixels_) pixels_->Finish();
    }

private:
    void Shape(const PrimitiveList& primitives) {
        // Four vertices are a line with its neighbours, six a triangle with its neighbours.
        // Without a geometry kernel nobody reads the neighbours, so they are dropped; with one,
        // the state decides.
        const bool isAdjacent = primitives.verticesEach == 4 || primitives.verticesEach == 6;
        if (!geometry_) return Finish(0, isAdjacent ? WithoutAdjacency(primitives) : primitives, topology_);
        const bool discards = Bits(gpu_.Remembered(code::kGs)[7], 1, 1);
        const auto streams = geometry_->Run(isAdjacent && discards ? WithoutAdjacency(primitives) : primitives);
        // From here on the topology is that of the geometry kernel's output, no longer that of the
        // draw.
        for (uint32_t i = 0; i < kStreams; ++i) Finish(i, streams[i].list, geometry_->Topology());
    }

    void Finish(uint32_t stream, const PrimitiveList& primitives, uint32_t topology) {
        // Comes before the test for rendering, so that primitives are recorded even if they are
        // not drawn.
        streamOutput_.Write(stream, primitives);
        if (!rasterizer_ || !streamOutput_.Renders(stream)) return;
        if (topology == kRectangleList)
            rasterizer_->DrawRectangles(primitives);
        else
            rasterizer_->Draw(primitives);
    }

    GpuContext& gpu_;
    const uint32_t topology_;
    VertexStage vertexStage_;
    StreamOutput streamOutput_;
    std::optional<TessellationStages> tessellation_;
    std::optional<GeometryStage> geometry_;
    // Declared before the rasterizer, which is built on it, and so destroyed after it.
    std::optional<PixelStage> pixels_;
    std::optional<Rasterizer> rasterizer_;
};

}  // namespace

void DrawPrimitive(GpuContext& gpu, CommandDwords command) {
    if (Bits(command[0], 8, 8) && !gpu.Predicate()) return;
    const DrawCounts counts = CountsOf(gpu, command);
    if (!counts.vertices || !counts.instances) return;
    const bool isCoherent = Bits(command[0], 9, 9);
    // Has to come before BeginWork, so that the wait is for earlier work and not for this draw.
    if (isCoherent) gpu.renderCache.WaitForWork();
    gpu.renderCache.BeginWork();
    // Internal passes branch off before the checks below, so they need no vertex kernel and gather
    // no constants.
    if (const PixelKernel* kernel = BoundPassKernel(gpu)) return DrawPass(gpu, command, counts, *kernel);
    const bool hasVertexKernel = Bits(gpu.RememberedOrZero(code::kVs)[7], 0, 0);
    const bool hasPixelKernel = Bits(gpu.Remembered(code::kPsExtra)[1], 31, 31);
    // With neither kernel there is nothing to run, and the draw is dropped quietly; a pixel kernel
    // alone is refused.
    if (!hasVertexKernel && !hasPixelKernel) return;
    if (!hasVertexKernel) throw Refusal{"an application's draw needs a vertex kernel"};
    // The pool must be filled before the stages are built and run, as their kernels expect these
    // constants in registers.
    GatherConstants(gpu);
    ApplicationDraw(gpu).Run(counts);
}

}  // namespace host
