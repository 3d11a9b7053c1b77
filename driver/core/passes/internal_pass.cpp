/*
 * Draws rectangles with built-in kernels for the driver's own work, in the same command stream as
 * the application's draws. InternalPass::Draw makes room, writes the state once for each batch,
 * then vertices, depth and surfaces as needed, and at last the primitive. Finish ends the pass
 * with its closing barrier and marks what it replaced as dirty, so that the application's state is
 * sent again. What the last pass left is noted in the device's lastPass, and a pass that follows
 * directly can go on with its state, waits and binding table. The first failure stays in the pass,
 * and later draws then do nothing.
 */
#include "driver/core/passes/internal_pass.h"

#include "driver/core/bindings/bindings.h"
#include "driver/core/bindings/target_states.h"
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/cmdbuf/hardware_modes.h"
#include "driver/core/cmdbuf/primitive.h"
#include "driver/core/cmdbuf/vertex_fetch.h"
#include "driver/core/device/live_functions.h"
#include "driver/core/hardware/commands/bindings.h"
#include "driver/core/hardware/commands/pipe_control.h"
#include "driver/core/hardware/commands/state_pointers.h"
#include "driver/core/hardware/records/blend.h"
#include "driver/core/hardware/records/viewport.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/passes/pass_in_force.h"
#include "driver/core/resources/new_contents.h"
#include "driver/core/resources/views/surface_states.h"
#include "kernel_driver/adapter_fields.h"

namespace CORE {
namespace {

// Records of the dynamic-state heap, in one piece that is aligned for the first.
constexpr uint32_t kBlendAt = 0, kColorCalcAt = 128, kCcViewportAt = 160, kScissorAt = 192, kSfClipViewportAt = 256,
                   kSamplerAt = 320, kConstantsAt = 384;
// One alignment does for the whole piece, because the records lie at fixed offsets in it. The
// second is for a viewport that StartState takes alone.
constexpr uint32_t kRecordAlignment = 128, kViewportAlignment = 64;
// The records that are the same for all passes, laid out when the driver is built and copied in
// one go. They end where the viewport begins, at 256 / 4 = 64 dwords, since that one depends on
// the target. Gaps stay zero.
constexpr auto kRecords = [] {
    std::array<uint32_t, kSfClipViewportAt / 4> records{};
    const auto place = [&](const auto& record, uint32_t at) {
        std::ranges::copy(record.Dwords(), records.begin() + at / 4);
    };
    place(BlendRecord{}, kBlendAt);
    place(ColorCalcRecord{}, kColorCalcAt);
    place(CcViewport{}, kCcViewportAt);
    place(ScissorRecord{}, kScissorAt);
    return records;
}();

// --- sizes -----------------------------------------------------------------------------------------------------------

constexpr uint32_t kStateBytes =
    sizeof kPlainPass.dwords + kGraphicsStages * SizeOf<GatherConstants> +
    SizeOf<DomainStage, DrawingRectangle, DepthBuffer, StencilBuffer, HierDepthBuffer, MultisampleState, PixelStage,
           PushConstants, ScissorPointer, SfClipViewportPointer, CcViewportPointer, ExtraState, BlendPointer,
           ColorCalcPointer, SamplerStatePointers, VertexBuffers, VertexBuffer> +
    kBarrierBytes;
// The most that one draw writes beside the state. Need promises room by these sums and nothing
// asks again in the middle of a draw, so a command or barrier that is added to a draw has to be
// counted here.
constexpr uint32_t kDrawBytes =
    SizeOf<DepthBuffer, StencilBuffer, HierDepthBuffer, ClearParams, DepthStencilTests, BindingTableEdits, Primitive> +
    InternalPass::kMostSurfaces * SizeOf<BindingTableEdit> + kTablePointerBytes + 6 * kBarrierBytes + 3 * kModeBytes;

constexpr uint32_t kKernelAlignment = 64;

constexpr uint32_t kCorners = 3;  // of a rectangle; the GPU finds the fourth
constexpr uint32_t kPositionBytes = 16;
constexpr uint32_t kMostVertexBytes = kPositionBytes + sizeof(PassRectangle::Attribute);

constexpr uint32_t VertexBytes(const PassCommands& commands) {
    return commands.hasAttribute ? kMostVertexBytes : kPositionBytes;
}

SfClipViewportPointer WriteViewport(const PassDescription& pass, const HeapSpace& record) {
    // Goes through a signed number, so sizes have to be below 2^31.
    const auto number = [](uint32_t pixels) { return static_cast<float>(static_cast<int32_t>(pixels)); };
    const Extent extent{.right = number(pass.width), .bottom = number(pass.height)};
    StoreDwords(reinterpret_cast<uint32_t*>(record.cpu), SfClipViewport{extent}.Dwords());
    return {record.offset};
}

const PassSurface* TargetAmong(std::span<const PassSurface> surfaces) {
    for (const PassSurface& surface : surfaces)
        if (surface.isWritten) return &surface;
    return nullptr;
}

// Slices of a volume may lie side by side.
bool HasSlicesApart(const PassSurface& surface) {
    // Surfaces without a resource count as not apart, which makes WaitForEarlierUse wait before
    // each draw.
    return surface.resource && !surface.resource->desc.IsVolume();
}

// What a pass writes beside its target are other slices of it, which no pass reads.
bool ReadsItsTarget(std::span<const PassSurface> surfaces) {
    const PassSurface* const target = TargetAmong(surfaces);
    // Compares memory and not subresources: drawing one mip from another of the same allocation
    // counts as well.
    for (const PassSurface& surface : surfaces)
        if (target && !surface.isWritten && surface.memory == target->memory) return true;
    return false;
}

// Between earlier writes and those of a pass. Depth and unordered access have caches of their own, which would write
// old contents over the new ones.
Barrier BarrierAfterWrites(const Resource* resource) {
    constexpr uint32_t kOtherCaches =
        D3D10_DDI_BIND_DEPTH_STENCIL | D3D11_DDI_BIND_UNORDERED_ACCESS | D3D10_DDI_BIND_STREAM_OUTPUT;
    // Without a resource nothing is known of its caches, so all of them are flushed.
    return resource && !resource->desc.Binds(kOtherCaches) ? Barrier::RenderTargetFlush : Barrier::FullCacheFlush;
}

// Pixels are spread for the surface that they are drawn to; depth surfaces all have the same tiling.
TileMode TilingOfTarget(std::span<const PassSurface> surfaces) {
    const PassSurface* const target = TargetAmong(surfaces);
    return target ? TileMode{target->state.Get<surface::kTileMode>()} : TileMode::TileY;
}

// What a pass leaves behind isn't the application's.
constexpr StateMask kReplacedState = MaskOf({
    StateGroup::InputLayout,
    StateGroup::Topology,
    StateGroup::VertexBuffersSaved,
    StateGroup::Rasterizer,
    StateGroup::Scissors,
    StateGroup::Viewports,
    StateGroup::PsSamplers,
    StateGroup::Blend,
    StateGroup::DepthStencil,
    StateGroup::Outputs,
});

}  // namespace

// The barrier comes first, while the pass is still the last thing drawn. Statistics go on again,
// which were off so that the pass's vertices don't count for the application. Only the pixel stage
// loses its binding table, as passes write no other, but all graphics stages and their constants
// have to be sent again.
void EndInternalPass(Device& device, Barrier closing, bool bit5Of7004) {
    EmitBarrier(device, closing);
    device.commands.stream.Write(VfStatistics{true});
    RestoreDrawModes(device, bit5Of7004);
    device.live.sent.Lose(device.marks.stateDirty, kReplacedState);
    device.marks.stageDirty |= kAllGraphicsStages;
    device.marks.bindingTableDirty |= MaskOf(Stage::Pixel);
    device.marks.cbRangesDirty |= kAllGraphicsStages;
}

HRESULT ForgetOldTexels(Device& device) {
    // Asks for room first; if there is none, no barrier is written and the caller gets the
    // failure.
    const HRESULT hr = EnsureSpace(device, {.commands = kBarrierBytes});
    if (Succeeded(hr)) EmitBarrier(device, Barrier::TextureInvalidate);
    return hr;
}

HRESULT InternalPass::Finish() {
    isFinished_.Set(true);
    // Batch 0 means that no draw got as far as writing state, so there is nothing to close or
    // restore.
    if (batch_ == 0 || device_.removed) return result_;
    // A batch that was refused between two draws is followed by an empty one, where nobody has asked for room yet.
    if (Failed(result_)) Promise(device_.commands, {.commands = kPassEndBytes});
    EndInternalPass(device_, description_.closing, restoresBit5Of7004_);
    // The next pass may go on from here only if the batch is still the one that holds the state.
    // The position is taken after the closing commands, so that any command after them shows as a
    // difference in IsInForce.
    const bool isOver = batch_ != device_.commands.batchFence;
    device_.lastPass.end = isOver || HasStateOfItsOwn() ? nullptr : device_.commands.stream.next;
    return result_;
}

HRESULT InternalPass::MakeRoom() {
    // A failure sticks: once a call was refused, no later draw of the pass asks again.
    if (Succeeded(result_)) result_ = BeginGraphicsCall(device_, Need());
    return result_;
}

void InternalPass::Draw(std::span<PassSurface> surfaces, uint32_t instances) {
    assert(surfaces.size() <= kMostSurfaces);
    assert((depthStencil_ || std::ranges::count(surfaces, true, &PassSurface::isWritten)) &&
           "a pass notes its target as written");
    if (Failed(MakeRoom())) return;
    // Making room may have begun another batch, which knows nothing of this pass. StartState then
    // also clears the notes on vertices and depth, so that both are written again. That is why
    // room comes before this test.
    if (batch_ != device_.commands.batchFence) StartState();
    if (!hasVertices_) WriteVertices();
    if (depthStencil_ && !hasDepthStencil_) WriteDepthStencil();
    BindSurfaces(surfaces);
    if (description_.isPrimary) WaitForFlip(device_);
    WritePrimitive(device_, {.vertices = kCorners * static_cast<uint32_t>(rectangles_.size()),
                             .start = firstVertex_,
                             .instances = instances,
                             .predicated = device_.predicationEnabled});
}

inline SpaceNeed InternalPass::Need() const {
    // An offset of 0 stands for a kernel that the instruction heap doesn't hold yet. WriteKernel
    // goes by the same rule, so room for the code is asked for exactly when it will be copied.
    const bool hasKernel = description_.kernel.OffsetIn(device_.kernelOffsets, description_.lanes) != 0;
    const KernelBinary& binary = description_.kernel.For(description_.lanes);
    // Counts the whole state even where the last pass's is still in force. Heaps get one alignment
    // more than their records take, for what is lost in front of them: 10 rectangles ask for 30
    // vertices of the largest size and one for padding.
    return {
        .commands = kStateBytes + kDrawBytes + kPassEndBytes,
        .dynamic = kRecordAlignment + kConstantsAt + static_cast<uint32_t>(description_.constants.size_bytes()),
        .surfaces = (kMostSurfaces + 1) * sizeof(SurfaceState) + kPassTableBytes,
        .tables = device_.traits.HasTablePool() ? kPassTableBytes : 0,
        .vertices = static_cast<uint32_t>(rectangles_.size()) * kCorners * kMostVertexBytes + kMostVertexBytes,
        .kernels = hasKernel ? 0 : static_cast<uint32_t>(binary.code.size_bytes()) + kKernelAlignment,
    };
}

HRESULT MakeRoomForPasses(Device& device, uint32_t count) {
    // Ties the size of a pass to what is kept free, since the request below reckons with that much
    // for each pass.
    static_assert(kStateBytes + kDrawBytes + kPassEndBytes + kPipelineSwitchBytes <= kKeptFreeCommands);
    const CommandBuffer& commands = device.commands;
    return EnsureSpace(device, {.commands = count * kKeptFreeCommands,
                                .dynamic = count * commands.dynamicHeap.limits.keptFree,
                                .surfaces = count * commands.surfaceHeap.limits.keptFree,
                                .tables = count * commands.bindingTablePool.limits.keptFree,
                                .vertices = count * kPage});
}

// --- state ---------------------------------------------------------------------------------------------------------

// Its state is of use to no other pass.
inline bool InternalPass::HasStateOfItsOwn() const {
    // Such a pass neither takes over the state of the one before nor leaves its own to the next:
    // IsInForce and Finish both ask here.
    return depthStencil_ || description_.sampler || !description_.constants.empty();
}

// But for the size of the target.
inline bool InternalPass::IsInForce() const {
    const PassDescription& pass = description_;
    const PassInForce& last = device_.lastPass;
    // The same position in the stream and the same batch mean that nothing was written since the
    // last pass ended. Kernels and commands are compared by address, so they have to be lasting
    // objects and not copies.
    return last.end == device_.commands.stream.next && last.batch == device_.commands.batchFence &&
           last.kernel == &pass.kernel && last.commands == &pass.commands && last.samples == pass.samples &&
           last.lanes == pass.lanes && last.gatherOff == pass.gatherOff && last.lastThread == pass.lastThread &&
           !HasStateOfItsOwn();
}

// A target of another size takes another viewport, and nothing else.
inline void InternalPass::StartState() {
    // Has to be found out before LeaveDrawModes, which may write commands and so move the end of
    // the stream.
    const bool isInForce = IsInForce();
    batch_ = device_.commands.batchFence;
    hasVertices_ = hasDepthStencil_ = false;
    restoresBit5Of7004_ |= LeaveDrawModes(device_);
    if (!isInForce) return WriteState();

    // The end of the last pass has turned the statistics on again.
    device_.commands.stream.Write(VfStatistics{});
    PassInForce& last = device_.lastPass;
    if (last.width == description_.width && last.height == description_.height) return;
    last.width = description_.width;
    last.height = description_.height;
    // Only the viewport is taken anew, 320 - 256 = 64 bytes. The other records in the heap stay in
    // use.
    const HeapSpace record = device_.commands.dynamicHeap.Take(kSamplerAt - kSfClipViewportAt, kViewportAlignment);
    device_.commands.stream.Write(WriteViewport(description_, record));
}

void InternalPass::WriteState() {
    CommandStream& stream = device_.commands.stream;
    stream.WriteReady(description_.commands.dwords);
    if (device_.info.Has(adapter_info::kNoDomainCache)) stream.Write(DomainStage{.cacheDisable = true});
    if (device_.traits.hardwareTables) {
        // One bit for each stage: a mask of binary 101 turns gathering off for stages 0 and 2.
        for (uint32_t stage = 0; stage < kGraphicsStages; ++stage)
            if (description_.gatherOff >> stage & 1) stream.Write(GatherConstants{Stage(stage)});
    }
    if constexpr (kFamily == Family::Kin9) stream.Write(DrawingRectangle{});
    stream.Write(MultisampleState{description_.samples});
    WriteRecords();
    WriteKernel();
    SpanVertices();
    // What isn't named here goes back to its initial value, waitedFor and table among it, so that
    // the first draw after new state waits and binds afresh.
    device_.lastPass = {.kernel = &description_.kernel,
                        .lanes = description_.lanes,
                        .commands = &description_.commands,
                        .gatherOff = description_.gatherOff,
                        .lastThread = description_.lastThread,
                        .width = description_.width,
                        .height = description_.height,
                        .samples = description_.samples,
                        .batch = batch_};
}

void InternalPass::WriteRecords() {
    CommandBuffer& commands = device_.commands;
    const auto constantBytes = static_cast<uint32_t>(description_.constants.size_bytes());
    const HeapSpace records = commands.dynamicHeap.Take(kConstantsAt + constantBytes, kRecordAlignment);
    const auto at = [&](uint32_t offset) { return reinterpret_cast<uint32_t*>(records.cpu + offset); };

    // Fills the first 256 bytes. The viewport follows at 256, a sampler at 320 and the constants
    // at 384; the last two are written only if the pass has them.
    CopyDwords(at(0), kRecords.data(), kRecords.size());
    commands.stream.Write(
        ScissorPointer{records.offset + kScissorAt},
        WriteViewport(description_, {records.cpu + kSfClipViewportAt, records.offset + kSfClipViewportAt}),
        CcViewportPointer{records.offset + kCcViewportAt});
    if (kFamily == Family::Kin11 && device_.info.Has(adapter_info::kExtraState)) commands.stream.Write(ExtraState{});
    commands.stream.Write(BlendPointer{records.offset + kBlendAt}, ColorCalcPointer{records.offset + kColorCalcAt});

    if (description_.sampler) {
        StoreDwords(at(kSamplerAt), description_.sampler->Dwords());
        commands.stream.Write(SamplerStatePointers{Stage::Pixel, records.offset + kSamplerAt});
    }
    PushConstants constants{Stage::Pixel};
    if (constantBytes > 0) {
        CopyDwords(at(kConstantsAt), description_.constants.data()->data(), constantBytes / sizeof(uint32_t));
        constants.memoryControl = MemoryControl(device_, MemoryUsage::PushConstants);
        // The size counts constants, not bytes.
        constants.buffers[0] = {records.offset + kConstantsAt, static_cast<uint32_t>(description_.constants.size())};
    }
    // Written without constants too, so that the pixel stage no longer reads the application's
    // buffers.
    commands.stream.Write(constants);
}

void InternalPass::WriteKernel() {
    const BuiltinKernel& kernel = description_.kernel;
    const KernelBinary& binary = kernel.For(description_.lanes);
    StateHeap& heap = device_.commands.instructionHeap;
    // A reference into the device's table, so that the offset set below serves later passes, which
    // then don't copy the code again.
    uint32_t& offset = kernel.OffsetIn(device_.kernelOffsets, description_.lanes);
    if (offset == 0) {
        const HeapSpace space = heap.Take(static_cast<uint32_t>(binary.code.size_bytes()), kKernelAlignment);
        CopyDwords(reinterpret_cast<uint32_t*>(space.cpu), binary.code.data(), binary.code.size());
        offset = space.offset;
    }

    const uint32_t threads = kFamily == Family::Kin11 ? device_.info.Get(adapter_info::kPixelThreads) : 0;
    // Half of the threads, given as the number of the last one: 64 give 31. Fewer than 2 give 0
    // rather than wrapping around, and so do the other families. A pass that names its own last
    // thread overrides this.
    const uint32_t lastThread = threads < 2 ? 0 : threads / 2 - 1;
    device_.commands.stream.Write(
        PixelStageWithKernel{.ready = description_.commands.pixel,
                             .kernel = {heap.Address(offset), binary.grfStart},
                             .lanes = description_.lanes,
                             .lastThread = description_.lastThread ? description_.lastThread : lastThread,
                             .pushConstants = !description_.constants.empty()});
}

// One buffer for the vertices of all passes in a row: each draws from where its own begin.
void InternalPass::SpanVertices() {
    // Binds the whole ring, so that passes in a row need no new vertex buffer: the primitive's
    // first vertex picks out their own.
    const StateHeap& ring = device_.commands.vertexRing;
    if constexpr (kFamily == Family::Kin9) ForgetOldVertices(device_);
    device_.commands.stream.Write(VertexBuffers{1},
                                  VertexBuffer{.memoryControl = MemoryControl(device_, MemoryUsage::VertexBuffer),
                                               .stride = VertexBytes(description_.commands),
                                               .address = ring.Address(),
                                               .size = ring.size});
}

// --- rectangles and surfaces ---------------------------------------------------------------------------------------

inline void InternalPass::WriteVertices() {
    const bool hasAttribute = description_.commands.hasAttribute;
    const uint32_t vertexBytes = VertexBytes(description_.commands);
    const uint32_t vertices = static_cast<uint32_t>(rectangles_.size()) * kCorners;
    // Aligned for the largest vertex, whatever the stride, so that the offset is a whole number of
    // vertices. With attributes of 16 bytes, offset 320 is vertex 10 with them and vertex 20
    // without.
    const HeapSpace space = device_.commands.vertexRing.Take(vertices * vertexBytes, kMostVertexBytes);
    firstVertex_ = space.offset / (hasAttribute ? kMostVertexBytes : kPositionBytes);
    hasVertices_ = true;

    auto* next = reinterpret_cast<uint32_t*>(space.cpu);
    const auto write = [&](float x, float y, const PassRectangle::Attribute& attribute) {
        StoreDwords(next, std::array{FloatBits(x), FloatBits(y), FloatBits(description_.depth), FloatBits(1)});
        if (hasAttribute) Copy16Bytes(next + kPositionBytes / sizeof *next, attribute.data());
        next += vertexBytes / sizeof *next;
    };
    for (const PassRectangle& rectangle : rectangles_) {
        // The order counts: from the lower right, lower left and upper left corners the GPU works
        // out the upper right one.
        write(rectangle.right, rectangle.bottom, rectangle.atRightBottom);
        write(rectangle.left, rectangle.bottom, rectangle.atLeftBottom);
        write(rectangle.left, rectangle.top, rectangle.atLeftTop);
    }
}

// A slice at a time: the views of the application may show several.
void InternalPass::WriteDepthStencil() {
    // Done once for each batch, as StartState clears the note.
    hasDepthStencil_ = true;
    const auto& [view, slice, tests] = *depthStencil_;
    Resource& resource = *view.cachedResource;
    device_.marks.stateDirty |= resource.boundMask;
    // A copy, so that the changes for this pass don't get into the application's view.
    DepthBuffer depth = view.depthBuffer;
    depth.depthWrite = true;  // also where the application may only read
    depth.stencilWrite = bool(resource.depth->stencil);
    depth.firstSlice = depth.lastSlice = slice;
    depth.slices = 1;
    const DepthStencilSurfaces surfaces = RelocateDepthStencil(device_, resource, depth);
    // The GPU has to be done with earlier depth work before its depth buffer is exchanged.
    EmitBarrier(device_, Barrier::DepthStall);
    device_.commands.stream.Write(surfaces.depth, surfaces.stencil, surfaces.hierarchical,
                                  ClearParams{resource.depth->marks->clearDepth, depth.hierarchical}, tests);
}

// What the batch did before to the memory that is now read or written. Once is enough for passes in a row, unless one
// reads the memory that it writes: that waits for the passes before, but none of its slices for one another.
inline void InternalPass::WaitForEarlierUse(std::span<const PassSurface> surfaces) {
    const bool readsOwnWrites = surfaces.size() > 1 && ReadsItsTarget(surfaces);
    // The first such draw of a pass goes on and waits. Later ones return here if the slices of the
    // first surface lie apart; with a volume the note stays false, and each draw waits.
    if (readsOwnWrites && std::exchange(hasWaitedForItself_, HasSlicesApart(surfaces[0]))) return;
    for (size_t i = 0; i < surfaces.size(); ++i) {
        const auto& [state, memory, resource, isWritten, offset] = surfaces[i];
        // Where a pass reads what it writes, no memory is noted, so that the next pass doesn't
        // take the wait for done. The first dword of the state belongs to the note, and the same
        // memory with another one is looked at again.
        const PassInForce::Use use{readsOwnWrites ? nullptr : memory, state.dwords[0]};
        const bool isKnown = std::exchange(device_.lastPass.waitedFor[i], use) == use && !readsOwnWrites;
        if (!memory || isKnown) continue;
        const bool wasWritten = memory->lastWriteFence == batch_;
        // Reading needs a wait only after a write in this batch: the flush brings the new contents
        // to memory, then the invalidation drops old texels. Reads after reads go on without one.
        if (!isWritten && wasWritten) {
            EmitBarrier(device_, Barrier::FullCacheFlush);
            EmitBarrier(device_, Barrier::TextureInvalidate);
        } else if (isWritten && IsInBatch(device_, *memory)) {
            // Memory that the batch has only read needs no flush, but those reads have to end
            // before it is overwritten.
            EmitBarrier(device_, wasWritten ? BarrierAfterWrites(resource) : Barrier::CsStall);
        }
    }
}

// What the resource has beside the surface, and what others have to know of it when the pass draws there.
inline void InternalPass::UseResource(PassSurface& surface) {
    Resource& resource = *surface.resource;
    const bool hasAuxiliary = surface.state.Get<surface::kAuxiliaryMode>() != 0;
    if (hasAuxiliary) RelocateAuxiliary(device_, resource, surface.state, surface.isWritten);
    if (!surface.isWritten) {
        if constexpr (kFamily == Family::Kin9) TrackSurfaceFormatChange(device_, resource, surface.state.Format());
    } else if (!description_.commands.isOnBlocks) {
        // Drawing through an auxiliary surface is noted apart from the write itself. Passes with
        // isOnBlocks note neither.
        if (hasAuxiliary) resource.NoteDrawnTo(device_);
        NoteWritten(device_, resource);
    }
}

// Says where the surfaces lie now, and whether all of them are as they were in the draw before.
inline bool InternalPass::Relocate(std::span<PassSurface> surfaces) {
    bool areKnown = true;
    for (size_t i = 0; i < surfaces.size(); ++i) {
        PassSurface& surface = surfaces[i];
        if (surface.memory) {
            RelocateSurfaceState(device_, surface.state, *surface.memory, surface.offset, surface.isWritten);
            if (surface.resource) UseResource(surface);
            // Doesn't stop at the first difference, since each surface needs its address and its
            // note. A slot without memory makes the answer false, and the table is then written
            // again.
            areKnown &= device_.targetStates.Note(i, surface.state);
        } else {
            areKnown = false;
        }
    }
    return areKnown;
}

// The table of the draw before stays where it would be the same.
inline void InternalPass::BindSurfaces(std::span<PassSurface> surfaces) {
    // Waits come before Relocate, which notes this pass's own writes.
    WaitForEarlierUse(surfaces);
    const PassInForce::Table table{device_.bindings.surfacePlace, static_cast<uint32_t>(surfaces.size())};
    const bool areKnown = Relocate(surfaces) && !description_.hasNewClearValue;
    // The exchange stands first so that the new table is noted even if a surface has changed. The
    // old one is kept only if it had the same place and count, and all of its surfaces are as
    // before.
    if (std::exchange(device_.lastPass.table, table) == table && areKnown) return;

    SetSliceHashing(device_, TilingOfTarget(surfaces));
    if (surfaces.empty()) return;
    std::array<uint32_t, kMostSurfaces> offsets;
    // A slot without memory gets the null surface, so that the others keep their numbers.
    for (size_t i = 0; i < surfaces.size(); ++i)
        offsets[i] = surfaces[i].memory ? AllocSurfaceState(device_, surfaces[i].state) : kNullSurface;
    // A new clear value must not meet surface states or texels that the GPU has cached with the
    // old one.
    if (kFamily == Family::Kin11 && description_.hasNewClearValue)
        device_.commands.stream.Write(PipeControl{StateInvalidate | TextureInvalidate});
    WriteBindingTable(std::span(offsets).first(surfaces.size()));
    if constexpr (kFamily == Family::Kin11) FlushTargetStateCache(device_);
}

void InternalPass::WriteBindingTable(std::span<const uint32_t> surfaceStates) {
    if (kFamily == Family::Kin11 || !device_.traits.hardwareTables)
        return EmitTableInMemory(device_, Stage::Pixel, surfaceStates);
    // Edits the hardware's table in place: 3 surfaces overwrite slots 0 to 2 of the application's
    // pixel table. They are noted as overwritten, so that its own entries are written there again.
    const auto count = static_cast<uint32_t>(surfaceStates.size());
    device_.commands.stream.Write(BindingTableEdits{Stage::Pixel, count});
    for (uint32_t i = 0; i < count; ++i) device_.commands.stream.Write(BindingTableEdit{i, surfaceStates[i]});
    EmitEditedTable(device_, Stage::Pixel);
    device_.bindings.At(Stage::Pixel).table.NoteOverwritten(count);
}

}  // namespace CORE
