// What the driver draws for itself. Every clear, copy and resolve is such a pass: rectangles, drawn with a kernel of
// the driver's own, while nothing of the application's state takes part.
//
//     InternalPass pass(device, {.kernel = kClearTargetKernel, .width = 64, .height = 64});
//     pass.SetRectangles(rectangles);
//     for (const PassSurface& slice : slices)
//         if (Failed(pass.Draw({&slice, 1}))) return;
#pragma once

#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/hardware/records/sampler.h"
#include "driver/core/hardware/records/surface_state.h"
#include "driver/core/passes/builtin_kernels.h"
#include "driver/core/passes/pass_commands.h"
#include "driver/core/resources/views/views.h"

namespace CORE {

// What it refers to has to outlive the pass.
struct PassDescription {
    const BuiltinKernel& kernel;
    Simd lanes = Simd::k16;  // pixels that it works on at a time
    const PassCommands& commands = kPlainPass;
    StageMask gatherOff = kAllGraphicsStages;  // stages that stop gathering constants, with hardware binding tables

    // The target, in pixels.
    uint32_t width = 1;
    uint32_t height = 1;
    uint32_t samples = 1;
    bool isPrimary = false;

    // For passes that write depth or stencil, as their commands say.
    DepthStencilView* depthTarget = nullptr;
    float depth = 1;  // of all vertices

    // What the kernel reads beside its surfaces.
    const SamplerRecord* sampler = nullptr;
    std::span<const uint32_t> constants = {};  // in whole registers

    Barrier closing = Barrier::TextureInvalidate;  // for whoever uses the result
};

// In pixels of the target, with what the kernel finds at three of the corners. Nothing is set by itself: a pass may
// keep room for many of them.
struct PassRectangle {
    using Attribute = std::array<uint32_t, 4>;

    float left, top, right, bottom;
    Attribute atRightBottom, atLeftBottom, atLeftTop;
};

// One entry of the binding table.
struct PassSurface {
    SurfaceState& state;  // its address is filled in
    GpuAllocation& memory;
    Resource* resource;  // whose auxiliary surface the state may name; null for the driver's own memory
    bool isWritten = false;
    uint64_t offset = 0;  // of the surface in its memory
};

class InternalPass {
public:
    static constexpr uint32_t kMostRectangles = 64;
    static constexpr uint32_t kMostSurfaces = 8;

    InternalPass(Device& device, const PassDescription& description) : device_(device), description_(description) {}
    ~InternalPass();
    InternalPass(const InternalPass&) = delete;
    InternalPass& operator=(const InternalPass&) = delete;

    // What each draw from here on draws. The rectangles stay the caller's.
    void SetRectangles(std::span<const PassRectangle> rectangles) {
        assert(rectangles.size() <= kMostRectangles);
        rectangles_ = rectangles;
        verticesBatch_ = 0;
    }

    // The first surface is the target. Makes room, and begins anew after a flush. A failure is reported already, and
    // ends the pass.
    HRESULT Draw(std::span<const PassSurface> surfaces, uint32_t instances = 1);

private:
    SpaceNeed Need(size_t surfaces) const;
    PassInForce InForceHere() const;
    void StartState();
    void WriteState();
    void WriteRecords();
    void WriteKernel();
    void WriteVertices();
    void BindSurfaces(std::span<const PassSurface> surfaces);
    void WriteBindingTable(std::span<const uint32_t> surfaceStates);

    Device& device_;
    const PassDescription description_;
    std::span<const PassRectangle> rectangles_;
    uint64_t stateBatch_ = 0;  // the batch that has the pass's state, and the one that has its vertices
    uint64_t verticesBatch_ = 0;
    bool restoresBit5Of7004_ = false;
};

}  // namespace CORE
