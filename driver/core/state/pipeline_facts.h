// What groups of state have to know of each other. Whoever binds something says here what it is, and the groups whose
// commands depend on that are marked. So a draw sends shaders first, then outputs, then the rest, and goes on until
// nothing is marked any more.
//
//     device.facts.choosesSlice.Set(device.marks.stateDirty, program.writesSlice);
#pragma once

#include "driver/core/device/state_groups.h"
#include "driver/core/hardware/commands/raster.h"

namespace CORE {

template <class Value, StateGroup... dependents>
class Fact {
public:
    const Value& Get() const { return value_; }
    operator const Value&() const { return value_; }

    // A change marks the dependents, unless it makes no difference to what is bound now.
    void Set(StateMask& stateDirty, const Value& value, bool matters = true) {
        if (value == value_) return;
        value_ = value;
        if (matters) stateDirty |= MaskOf({dependents...});
    }

private:
    Value value_{};
};

inline constexpr uint32_t kRenderTargets = 8;
inline constexpr uint32_t kMostViewports = 16;

struct PipelineFacts {
    // --- of the bound shaders ---------------------------------------------------------------------------------------

    // Registers that the vertex shader reads, one bit each; those that ids are put into count.
    Fact<uint32_t, StateGroup::InputLayout> vertexRegisters;

    Fact<bool, StateGroup::Rasterizer> interpolatesLinearly;  // the pixel shader, some input without perspective
    Fact<bool, StateGroup::Rasterizer> choosesSlice;          // the last stage before the rasterizer
    Fact<bool, StateGroup::Rasterizer, StateGroup::Viewports, StateGroup::Scissors> choosesViewport;  // the same
    Fact<uint8_t, StateGroup::Blend> pixelOutputs;       // targets that the pixel shader writes, one bit each
    Fact<bool, StateGroup::Blend> blendsWithoutTargets;  // it writes views alone, on adapters that blend all the same

    Fact<uint8_t, StateGroup::Topology> patchPoints;  // that the hull shader reads, where the topology has to fit; or 0

    bool dropsPixels = false;            // the pixel shader
    bool pixelsDependOnCulling = false;  // another program of the pixel shader fits better when triangles are culled
    bool makesRectangles = false;        // a geometry shader, where everything else allows it

    // --- of the bound targets ---------------------------------------------------------------------------------------

    Fact<uint8_t, StateGroup::Blend> boundTargets;  // one bit each
    Fact<std::array<uint8_t, kRenderTargets>, StateGroup::Blend> targetFormats;
    Fact<bool, StateGroup::GsShader> hasDepthStencil;  // matters to makesRectangles

    // --- of the bound state objects ---------------------------------------------------------------------------------

    std::array<float, 4> blendFactor{};

    bool dropsPixelsByAlpha = false;
    bool testsStencil = false;

    // How the pixel shader could leave out pixels that blending won't show, by target (BlendReduction).
    Fact<std::array<uint8_t, kRenderTargets>, StateGroup::PsShader> blendReductions;

    Fact<CullMode, StateGroup::PsShader> cull;                                // matters to pixelsDependOnCulling
    Fact<bool, StateGroup::PsShader> isConservative;                          // rasterization
    Fact<uint32_t, StateGroup::PsShader, StateGroup::Outputs> forcedSamples;  // 0: those of the targets
    Fact<bool, StateGroup::GsShader> isAdditive;                              // these three matter to makesRectangles
    Fact<bool, StateGroup::GsShader> isWireframe;
    Fact<bool, StateGroup::GsShader> usesDepthStencil;

    // --- of the input -----------------------------------------------------------------------------------------------

    D3D10DDI_HRESOURCE drawAutoSource;                // the buffer in slot 0, if stream output can have filled it
    uint32_t drawAutoOffset = 0, drawAutoStride = 0;  // of that slot
};

}  // namespace CORE
