// The commands of an internal pass that are known before it runs, ready to be copied.
#pragma once

#include "driver/core/hardware/commands/blending.h"
#include "driver/core/hardware/commands/constants.h"
#include "driver/core/hardware/commands/depth_stencil.h"
#include "driver/core/hardware/commands/geometry_stages.h"
#include "driver/core/hardware/commands/pixel_stage.h"
#include "driver/core/hardware/commands/primitive.h"
#include "driver/core/hardware/commands/raster.h"
#include "driver/core/hardware/commands/stream_output.h"
#include "driver/core/hardware/commands/vertex_input.h"

#include <algorithm>
#include <tuple>

namespace CORE {

// What differs from pass to pass. As it stands it is what most of them write.
struct PassState {
    bool hasAttribute = true;  // each vertex carries four more numbers behind its position
    VfSgvs generatedIds{};
    DepthStencilTests depthStencil{};  // see PassDepthStencil
    ClipState clip{};
    AttributeSetup attributes{};
    WmState wm{};
    PixelStageExtra pixelExtra{};
    PixelStage pixel{};  // the pass adds its kernel
};

// Nothing before the rasterizer does anything, and every pixel is written as it was drawn. The elements of a vertex
// are the header, the position, the position again as attribute 0, and attribute 1.
constexpr auto CommandsOf(const PassState& state) {
    return std::tuple{VfStatistics{},
                      VfTopology{kRectangleList},
                      VertexElements{4},
                      kVertexHeader,
                      FourFloatsAt(0),
                      FourFloatsAt(0),
                      state.hasAttribute ? FourFloatsAt(16) : kVertexHeader,
                      VfInstancing{0},
                      VfInstancing{1},
                      VfInstancing{2},
                      VfInstancing{3},
                      state.generatedIds,
                      VfComponentPacking{},
                      VertexStage{},
                      PushConstants{Stage::Vertex},
                      HullStage{},
                      PushConstants{Stage::Hull},
                      Tessellator{},
                      DomainStage{},
                      PushConstants{Stage::Domain},
                      GeometryStage{},
                      PushConstants{Stage::Geometry},
                      StreamOutput{},
                      DepthBuffer{},
                      StencilBuffer{},
                      HierDepthBuffer{},
                      state.depthStencil,
                      state.clip,
                      SetupState{},
                      RasterState{},
                      SampleMask{},
                      state.attributes,
                      AttributeSwizzle{},
                      PixelStageBlend{},
                      state.wm,
                      state.pixelExtra};
}

template <Encodable... Commands>
constexpr auto Join(const std::tuple<Commands...>& commands) {
    std::array<uint32_t, SizeOf<Commands...> / sizeof(uint32_t)> joined{};
    std::apply([next = joined.begin()](
                   const auto&... command) mutable { ((next = std::ranges::copy(command.Dwords(), next).out), ...); },
               commands);
    return joined;
}

// Passes with the same commands are known by their address, so these exist only as constants:
//
//     constexpr PassCommands kWithSampler{{.wm = {.barycentrics = kPerspectivePixel}}};
struct PassCommands {
    consteval explicit PassCommands(const PassState& state = {})
        : dwords(Join(CommandsOf(state))),
          pixel(state.pixel.Dwords()),
          hasAttribute(state.hasAttribute),
          isOnBlocks(state.pixel.fastClear || state.pixel.resolve != FastClearResolve::None) {}

    decltype(Join(CommandsOf({}))) dwords;
    std::array<uint32_t, 12> pixel;
    bool hasAttribute;
    bool isOnBlocks;  // of the auxiliary surface, whose marks are its caller's
};

inline constexpr PassCommands kPlainPass;

}  // namespace CORE
