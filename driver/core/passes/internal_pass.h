// What the driver draws for itself. Every clear, copy and resolve is such a pass: rectangles, drawn with a kernel of
// the driver's own, while nothing of the application's state takes part.
//
//     const PassRectangle rectangle = RectangleOfTexels({0, 0, 64, 64}, {0, 0, 64, 64});
//     InternalPass pass(device, {.kernel = kCopyTexelsKernel, .width = 64, .height = 64});
//     pass.SetRectangles({&rectangle, 1});
//     for (uint32_t slice = 0; slice < slices; ++slice) {
//         PassSurface surfaces[] = {SurfaceOf(device, to, {.subresource = slice}, RawTexelsOf(4), true),
//                                   SurfaceOf(device, from, {.subresource = slice}, RawTexelsOf(4), false)};
//         pass.Draw(surfaces);
//     }
//     return pass.Finish();
//
// The pass makes room, flushes when it must and then begins anew, waits for what the batch did to its surfaces before,
// and lets others know what it has written. The caller has prepared the surfaces for use.
#pragma once

#include "driver/core/cmdbuf/barriers.h"
#include "driver/core/cmdbuf/hardware_modes.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/hardware/records/sampler.h"
#include "driver/core/hardware/records/surface_state.h"
#include "driver/core/passes/builtin_kernels.h"
#include "driver/core/passes/pass_commands.h"
#include "driver/core/resources/views/views.h"

#include <optional>

namespace CORE {

// What it refers to has to outlive the pass.
struct PassDescription {
    const BuiltinKernel& kernel;
    Simd lanes = Simd::k16;                          // pixels that it works on at a time
    const PassCommands& commands = kernel.commands;  // others where the pass works on blocks
    StageMask gatherOff = kAllGraphicsStages;  // stages that stop gathering constants, with hardware binding tables
    uint32_t lastThread = 0;                   // of those that may run at once; 0: as many as the adapter says

    // What is drawn to, in pixels.
    uint32_t width = 1;
    uint32_t height = 1;
    uint32_t samples = 1;
    float depth = 1;  // of all vertices
    bool isPrimary = false;
    bool hasNewClearValue = false;  // Kin11: the GPU may keep the value that the target had before

    // What the kernel reads beside its surfaces.
    const SamplerRecord* sampler = nullptr;
    std::span<const ConstantRegister> constants = {};

    Barrier closing = Barrier::TextureInvalidate;  // for whoever uses the result
};

// At the edges of a surface, nothing comes from the opposite side.
constexpr SamplerRecord PassSampler(TexelFilter filter) {
    return {.magnify = filter, .minify = filter, .address = {2, 2, 2}, .roundAddress = {}};
}
inline constexpr SamplerRecord kNearestTexel = PassSampler(TexelFilter::Point);
inline constexpr SamplerRecord kLinearTexels = PassSampler(TexelFilter::Linear);

// In pixels of the target, with what the kernel finds at three of the corners. Nothing is set by itself: a pass may
// keep room for many of them.
struct PassRectangle {
    using Attribute = std::array<uint32_t, 4>;

    float left, top, right, bottom;
    Attribute atRightBottom, atLeftBottom, atLeftTop;
};

struct TexelArea {
    uint32_t left, top, width, height;
};

// A rectangle whose corners carry where its texels are in a source, which may have another size. No surface reaches so
// far that the sign would matter, and numbers with one are converted sooner.
constexpr PassRectangle RectangleOfTexels(const TexelArea& target, const TexelArea& source) {
    const auto number = [](uint32_t value) { return static_cast<float>(static_cast<int32_t>(value)); };
    const auto texel = [&](uint32_t x, uint32_t y) {
        return PassRectangle::Attribute{FloatBits(number(x)), FloatBits(number(y))};
    };
    const uint32_t right = source.left + source.width, bottom = source.top + source.height;
    return {.left = number(target.left),
            .top = number(target.top),
            .right = number(target.left + target.width),
            .bottom = number(target.top + target.height),
            .atRightBottom = texel(right, bottom),
            .atLeftBottom = texel(source.left, bottom),
            .atLeftTop = texel(source.left, source.top)};
}

// One entry of the binding table. Without memory nothing stands there. The first that is written is the target; a pass
// for depth or stencil alone has none.
//
// slice_surface.h makes them: SurfaceOf of any part of a resource, in a format of the pass's choice, and SurfaceOfRows of
// bytes. Only who writes as the application would, format and all, takes the surface state of its view.
struct PassSurface {
    SurfaceState state{};  // but for its addresses
    GpuAllocation* memory = nullptr;
    Resource* resource = nullptr;  // whose contents lie there; null for the driver's own memory
    bool isWritten = false;
    uint64_t offset = 0;  // of the surface in its memory
};

// What draws do to depth and stencil.
struct PassDepthStencil {
    DepthStencilView& view;
    uint32_t slice = 0;         // of the resource
    DepthStencilTests tests{};  // writes and the reference included
};

class InternalPass {
public:
    static constexpr uint32_t kMostRectangles = 64;
    static constexpr uint32_t kMostSurfaces = PassInForce::kMostSurfaces;

    InternalPass(Device& device, const PassDescription& description) : device_(device), description_(description) {}
#ifndef NDEBUG
    ~InternalPass() { assert((batch_ == 0 || isFinished_.Get()) && "a pass that draws has to be finished"); }
#endif
    InternalPass(const InternalPass&) = delete;
    InternalPass& operator=(const InternalPass&) = delete;

    // What each draw from here on draws. The rectangles stay the caller's.
    void SetRectangles(std::span<const PassRectangle> rectangles) {
        assert(rectangles.size() <= kMostRectangles);
        rectangles_ = rectangles;
        hasVertices_ = false;
    }
    void SetDepthStencil(const PassDepthStencil& depthStencil) {
        depthStencil_.emplace(depthStencil);
        hasDepthStencil_ = false;
    }

    // For the next draw and the end of the pass, which then go into the batch being written. Only for whoever notes
    // what the draw changes before it is drawn: each draw makes room itself.
    HRESULT MakeRoom();

    // After a failure, which is reported already, nothing more is drawn.
    void Draw(std::span<PassSurface> surfaces, uint32_t instances = 1);

    // Every pass has to, in the batch of its last draw. Says whether all of it was drawn.
    HRESULT Finish();

private:
    SpaceNeed Need() const;
    bool HasStateOfItsOwn() const;
    bool IsInForce() const;
    void StartState();
    void WriteState();
    void WriteRecords();
    void WriteKernel();
    void SpanVertices();
    void WriteVertices();
    void WriteDepthStencil();
    void WaitForEarlierUse(std::span<const PassSurface> surfaces);
    void UseResource(PassSurface& surface);
    bool Relocate(std::span<PassSurface> surfaces);
    void BindSurfaces(std::span<PassSurface> surfaces);
    void WriteBindingTable(std::span<const uint32_t> surfaceStates);

    Device& device_;
    const PassDescription description_;
    std::span<const PassRectangle> rectangles_;
    std::optional<PassDepthStencil> depthStencil_;
    uint64_t batch_ = 0;  // the one that has the pass's state, and perhaps:
    bool hasVertices_ = false;
    bool hasDepthStencil_ = false;
    bool hasWaitedForItself_ = false;
    uint32_t firstVertex_ = 0;
    bool restoresBit5Of7004_ = false;
    [[no_unique_address]] DebugOnly<bool> isFinished_ = false;
    HRESULT result_ = S_OK;
};

// For passes of few rectangles that have to be in the same batch. Each goes on to make room itself.
HRESULT MakeRoomForPasses(Device& device, uint32_t count);

// --- passes without rectangles ---------------------------------------------------------------------------------------

// They begin with BeginGraphicsCall and LeaveDrawModes. This is the end, given what the latter answered. Room for
// kPassEndBytes must be there.
inline constexpr uint32_t kPassEndBytes = kBarrierBytes + kModeBytes + SizeOf<VfStatistics>;
void EndInternalPass(Device& device, Barrier closing, bool bit5Of7004);

// --- passes that change memory, but no texel -------------------------------------------------------------------------

// Nobody binds the texture anew for them, so samplers must not keep what lay there before. Comes last: it may flush.
HRESULT ForgetOldTexels(Device& device);

}  // namespace CORE
