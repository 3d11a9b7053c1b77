// State objects: the application's descriptions, turned into the dwords that binding them copies. They never change.
#pragma once

#include "driver/core/device/device.h"
#include "driver/core/device/handles.h"
#include "driver/core/extensions/object_registry.h"
#include "driver/core/hardware/commands/depth_stencil.h"
#include "driver/core/hardware/records/blend.h"
#include "driver/core/hardware/records/sampler.h"
#include "driver/core/state/blend_analysis.h"

namespace CORE {

struct alignas(16) BlendState : DeviceObject {
    BlendRecord::Ready record;
    PixelStageBlend::Ready pixelStage;  // but for whether a target can be written
    uint8_t writableTargets = 0;        // whose write mask isn't empty, one bit each
    bool alphaToCoverage = false;
    BlendAnalysis analysis;
    Registration registration;
};

struct alignas(16) DepthStencilState : DeviceObject {
    DepthStencilTests::Ready tests;
    // For references that applications like: whether the stencil buffer can change at all.
    bool writesStencilAtZero = false;
    bool writesStencilAtFull = false;
    bool usesDepthStencil = false;
    bool testsStencil = false;
    bool testsStencilAlone = false;
    Registration registration;
};

struct alignas(16) RasterizerState : DeviceObject {
    ClipState::Ready clip;  // but for what the bound shaders decide
    SetupState::Ready setup;
    RasterState::Ready raster;
    CullMode cull{};
    uint32_t forcedSamples = 0;
    bool isWireframe = false;
    bool isConservative = false;
    Registration registration;
};

// Whoever puts it into a table gives the border colour a place in the same heap, where there is one to see.
struct alignas(16) SamplerState : DeviceObject {
    SamplerRecord::Ready record;
    std::array<float, 4> borderColor{};
    bool usesBorder = false;
    Registration registration;
};

template <class Object, class Handle>
Object* StateFrom(Handle handle) {
    return ObjectIn<Object>(handle.pDrvPrivate);
}
inline SamplerState* SamplerFrom(D3D10DDI_HSAMPLER handle) {
    return ObjectIn<SamplerState>(handle.pDrvPrivate);
}

}  // namespace CORE
