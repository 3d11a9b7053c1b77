// Every command once, so that each family proves its encodings and lengths.
#include "driver/core/hardware/commands/bindings.h"
#include "driver/core/hardware/commands/blending.h"
#include "driver/core/hardware/commands/compute.h"
#include "driver/core/hardware/commands/constants.h"
#include "driver/core/hardware/commands/depth_stencil.h"
#include "driver/core/hardware/commands/geometry_stages.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/hardware/commands/pipe_control.h"
#include "driver/core/hardware/commands/pipeline.h"
#include "driver/core/hardware/commands/pixel_stage.h"
#include "driver/core/hardware/commands/primitive.h"
#include "driver/core/hardware/commands/raster.h"
#include "driver/core/hardware/commands/state_pointers.h"
#include "driver/core/hardware/commands/stream_output.h"
#include "driver/core/hardware/commands/vertex_input.h"

namespace CORE {
namespace {

// The bytes that a header announces: this is how the GPU finds the next command.
constexpr uint32_t AnnouncedBytes(const auto& command) {
    const uint32_t header = command.Dwords()[0];
    const bool commandStreamer = GetBits<31, 29>(header) == 0;
    if (commandStreamer && GetBits<28, 23>(header) < 0x10) return 4;
    if (!commandStreamer && GetBits<28, 27>(header) == 1) return 4;
    return 4 * (GetBits<7, 0>(header) + 2);
}

template <Encodable... Commands>
consteval bool LengthsFit() {
    return ((AnnouncedBytes(Commands{}) == SizeOf<Commands>) && ...);
}

static_assert(
    LengthsFit<MiNoop, MiSetPredicate, MiWaitForFlip, MiArbCheck, MiRsControl, MiBatchBufferEnd, MiBatchBufferStart,
               MiPredicate, MiStoreQword, MiLoadRegisterImm, MiStoreRegisterMem, MiLoadRegisterMem, MiCopyMemMem>());
static_assert(LengthsFit<PipeControl, PipelineSelect, StateBaseAddress, StateSip, GpgpuCsrBaseAddress,
                         BindingTablePoolAlloc, GatherPoolAlloc, PushConstantAlloc, ThreeDMode>());
static_assert(LengthsFit<BindingTablePointers, SamplerStatePointers, MonofilterSize, PushConstants>());
static_assert(
    LengthsFit<ColorCalcPointer, ScissorPointer, SfClipViewportPointer, CcViewportPointer, BlendPointer, ExtraState>());
static_assert(
    LengthsFit<VfInstancing, IndexBuffer, VfState, VfSgvs, VfComponentPacking, VfStatistics, VfTopology, Primitive>());
static_assert(LengthsFit<VertexStage, HullStage, Tessellator, DomainStage, GeometryStage, UrbAllocation>());
static_assert(LengthsFit<StreamOutput, StreamOutputBuffer>());
static_assert(
    LengthsFit<ClipState, SetupState, RasterState, MultisampleState, SampleMask, SamplePositions, DrawingRectangle>());
static_assert(LengthsFit<AttributeSetup, AttributeSwizzle, WmState, PixelStage, PixelStageExtra, PixelStageBlend,
                         CoarsePixelShading>());
static_assert(LengthsFit<DepthBuffer, StencilBuffer, HierDepthBuffer, ClearParams, DepthStencilTests, WmHzOp>());
static_assert(LengthsFit<MediaVfeState, MediaInterfaceDescriptorLoad, MediaStateFlush, GpgpuWalker>());

// Heads of lists announce their entries too.
static_assert(AnnouncedBytes(MiStoreDwords{.count = 4}) == SizeOf<MiStoreDwords> + 16);
static_assert(AnnouncedBytes(VertexBuffers{3}) == SizeOf<VertexBuffers> + 3 * SizeOf<VertexBuffer>);
static_assert(AnnouncedBytes(VertexElements{3}) == SizeOf<VertexElements> + 3 * SizeOf<VertexElement>);
static_assert(AnnouncedBytes(GatherConstants{.entries = 5}) == SizeOf<GatherConstants> + 3 * SizeOf<GatherEntries>);
static_assert(AnnouncedBytes(BindingTableEdits{.count = 3}) ==
              SizeOf<BindingTableEdits> + 3 * SizeOf<BindingTableEdit>);
static_assert(AnnouncedBytes(StreamOutputDeclarations{.rows = 3}) ==
              SizeOf<StreamOutputDeclarations> + 3 * SizeOf<StreamOutputRow>);

// The programmable stages with every field in use.
constexpr StageProgram kProgram{.enabled = true,
                                .statistics = true,
                                .accessesUav = true,
                                .kernel = 0x1000,
                                .scratch = 0x2000,
                                .scratchBytes = 4096,
                                .lastThread = 0x85,
                                .grfStart = 0x21,
                                .urbReadLength = 3,
                                .urbReadOffset = 2};
constexpr StageOutput kOutput{.readLength = 1, .readOffset = 2, .clipMask = 3, .cullMask = 4};
static_assert(Encodes(VertexStage{kProgram, kOutput, true, true, true}, 0x78100007, 0x1000, 0,
                      ByFamily(0x80001000u, 0x1000u), 0x2002, 0, 0x00101820, ByFamily(0x42800405, 0x21400605),
                      0x00410304));
static_assert(Encodes(HullStage{kProgram, 2, 4, true, true, true}, 0x781B0007, 0, 0xA0008503, 0x1000, 0, 0x2002, 0,
                      0x1B0C1821, 0));
static_assert(Encodes(DomainStage{kProgram, kOutput, 0x3000, 2, true, true}, 0x781D0009, 0x1000, 0, 0x4000, 0x2002, 0,
                      0x00101820, 0x10A00417, 0x00410304, 0x3000, 0));
static_assert(Encodes(GeometryStage{kProgram, kOutput, 3, 2, 3, 5, 4, 2, true, 1, true, 9, true, true, true, true},
                      0x78110008, 0x1000, 0, 0x80001003, 0x2002, 0, 0x418A1C21, 0x0020BC1B, 0xC0090085, 0x00410304));
static_assert(Encodes(PixelStage{{{{0x40, 1}, {0x80, 2}, {0xC0, 3}}},
                                 5,
                                 9,
                                 true,
                                 true,
                                 true,
                                 0x400,
                                 8192,
                                 true,
                                 2,
                                 true,
                                 FastClearResolve::Full},
                      0x7820000A, 0x40, 0, 0xC4000000, 0x0403, 0, ByFamily(0x048009D5, 0x04800995), 0x00010203, 0x80, 0,
                      0xC0, 0));

}  // namespace
}  // namespace CORE
