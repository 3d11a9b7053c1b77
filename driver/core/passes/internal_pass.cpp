#include "driver/core/passes/internal_pass.h"

#include "driver/core/bindings/surface_states.h"
#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/cmdbuf/hardware_modes.h"
#include "driver/core/hardware/commands/bindings.h"
#include "driver/core/hardware/commands/state_pointers.h"
#include "driver/core/hardware/records/blend.h"
#include "driver/core/hardware/records/viewport.h"
#include "driver/core/memory/gpu_access.h"

namespace CORE {
namespace {

// Records of the dynamic-state heap, in one piece that is aligned for the first.
constexpr uint32_t kBlendAt = 0, kColorCalcAt = 128, kCcViewportAt = 160, kScissorAt = 192, kSfClipViewportAt = 256,
                   kSamplerAt = 320, kConstantsAt = 384;
constexpr uint32_t kRecordAlignment = 128;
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
           ColorCalcPointer, SamplerStatePointers>;
constexpr uint32_t kDrawBytes =
    SizeOf<VertexBuffers, VertexBuffer, BindingTableEdits, BindingTablePointers, VfTopology, Primitive, VfStatistics> +
    InternalPass::kMostSurfaces * SizeOf<BindingTableEdit> + 2 * kBarrierBytes + 4 * kModeBytes;

constexpr uint32_t kKernelAlignment = 64;

constexpr uint32_t kCorners = 3;  // of a rectangle; the GPU finds the fourth
constexpr uint32_t kPositionBytes = 16;
constexpr uint32_t kMostVertexBytes = kPositionBytes + sizeof(PassRectangle::Attribute);
constexpr uint32_t kVertexAlignment = 32;

constexpr uint32_t kTableAlignment = ByFamily(32, 256);
constexpr uint32_t kHardwareTableBytes = 512;
constexpr uint32_t kHardwareTableAlignment = 64;

// What a pass leaves behind is the runtime's to send again.
constexpr StateMask kReplacedState = MaskOf({
    StateGroup::InputLayout,
    StateGroup::Topology,
    StateGroup::VertexBuffersSaved,
    StateGroup::VsShader,
    StateGroup::GsShader,
    StateGroup::HsShader,
    StateGroup::DsShader,
    StateGroup::Rasterizer,
    StateGroup::Scissors,
    StateGroup::Viewports,
    StateGroup::PsSamplers,
    StateGroup::PsResourcesSaved,
    StateGroup::PsShader,
    StateGroup::Blend,
    StateGroup::DepthStencil,
    StateGroup::Outputs,
});

}  // namespace

InternalPass::~InternalPass() {
    if (stateBatch_ == 0 || Failed(EnsureSpace(device_, {.commands = kDrawBytes}))) return;
    EmitBarrier(device_, description_.closing);
    device_.commands.stream.Write(VfStatistics{true});
    RestoreDrawModes(device_, restoresBit5Of7004_);
    device_.lastPass = stateBatch_ == device_.commands.batchFence ? InForceHere() : PassInForce{};
    device_.marks.stateDirty |= kReplacedState;
    device_.marks.bindingTableDirty |= MaskOf(Stage::Pixel);
    device_.marks.cbRangesDirty |= kAllGraphicsStages;
}

HRESULT InternalPass::Draw(std::span<const PassSurface> surfaces, uint32_t instances) {
    if (const HRESULT hr = BeginGraphicsCall(device_, Need(surfaces.size())); Failed(hr)) return hr;
    const uint64_t batch = device_.commands.batchFence;
    if (std::exchange(stateBatch_, batch) != batch) StartState();
    if (std::exchange(verticesBatch_, batch) != batch) WriteVertices();
    BindSurfaces(surfaces);
    SetSliceHashing(device_, TileMode{surfaces[0].state.Get<surface::kTileMode>()});
    if (description_.isPrimary) WaitForFlip(device_);
    device_.commands.stream.Write(VfTopology{kRectangleList});
    WritePrimitive(device_, {.vertices = 3 * static_cast<uint32_t>(rectangles_.size()),
                             .instances = instances,
                             .predicated = device_.predicationEnabled});
    return S_OK;
}

SpaceNeed InternalPass::Need(size_t surfaces) const {
    const auto count = static_cast<uint32_t>(surfaces);
    const bool hasKernel = device_.kernelOffsets[static_cast<size_t>(description_.kernel.id)] != 0;
    const std::span<const uint32_t> code = description_.kernel.For(description_.lanes).code;
    return {
        .commands = kStateBytes + kDrawBytes,
        .dynamic = kRecordAlignment + kConstantsAt + static_cast<uint32_t>(description_.constants.size_bytes()),
        .surfaces = (count + 1) * sizeof(SurfaceState) + 2 * kTableAlignment,
        .tables = device_.traits.HasTablePool() ? kHardwareTableBytes + kTableAlignment : 0,
        .vertices = static_cast<uint32_t>(rectangles_.size()) * kCorners * kMostVertexBytes + kVertexAlignment,
        .kernels = hasKernel ? 0 : static_cast<uint32_t>(code.size_bytes()) + kKernelAlignment,
    };
}

// --- state ---------------------------------------------------------------------------------------------------------

// Null for a pass with things of its own: its state is nobody else's.
PassInForce InternalPass::InForceHere() const {
    const PassDescription& pass = description_;
    if (pass.depthTarget || pass.sampler || !pass.constants.empty()) return {};
    return {.kernel = &pass.kernel,
            .lanes = pass.lanes,
            .commands = &pass.commands,
            .gatherOff = pass.gatherOff,
            .width = pass.width,
            .height = pass.height,
            .samples = pass.samples,
            .batch = device_.commands.batchFence,
            .end = device_.commands.stream.next};
}

void InternalPass::StartState() {
    const PassInForce wanted = InForceHere();
    const bool isInForce = wanted.kernel && wanted == device_.lastPass;
    restoresBit5Of7004_ |= LeaveDrawModes(device_);
    if (isInForce)
        device_.commands.stream.Write(VfStatistics{});
    else
        WriteState();
}

void InternalPass::WriteState() {
    CommandStream& stream = device_.commands.stream;
    stream.WriteReady(description_.commands.dwords);
    if (device_.adapter.info.Has(adapter_info::kNoDomainCache)) stream.Write(DomainStage{.cacheDisable = true});
    if (device_.traits.hardwareTables) {
        for (uint32_t stage = 0; stage < kGraphicsStages; ++stage)
            if (description_.gatherOff >> stage & 1) stream.Write(GatherConstants{Stage(stage)});
    }
    if constexpr (kFamily == Family::Kin9) stream.Write(DrawingRectangle{});
    if (description_.depthTarget) {
        const DepthStencilSurfaces surfaces = RelocateDepthStencil(device_, *description_.depthTarget);
        stream.Write(surfaces.depth, surfaces.stencil, surfaces.hierarchical);
    }
    stream.Write(MultisampleState{description_.samples});
    WriteRecords();
    WriteKernel();
}

void InternalPass::WriteRecords() {
    CommandBuffer& commands = device_.commands;
    const auto constantBytes = static_cast<uint32_t>(description_.constants.size_bytes());
    const HeapSpace records = commands.dynamicHeap.Take(kConstantsAt + constantBytes, kRecordAlignment);
    const auto at = [&](uint32_t offset) { return reinterpret_cast<uint32_t*>(records.cpu + offset); };

    const Extent extent{.right = static_cast<float>(description_.width),
                        .bottom = static_cast<float>(description_.height)};
    CopyDwords(at(0), kRecords.data(), kRecords.size());
    StoreDwords(at(kSfClipViewportAt), SfClipViewport{extent}.Dwords());
    commands.stream.Write(ScissorPointer{records.offset + kScissorAt},
                          SfClipViewportPointer{records.offset + kSfClipViewportAt},
                          CcViewportPointer{records.offset + kCcViewportAt});
    if (kFamily == Family::Kin11 && device_.adapter.info.Has(adapter_info::kExtraState))
        commands.stream.Write(ExtraState{});
    commands.stream.Write(BlendPointer{records.offset + kBlendAt}, ColorCalcPointer{records.offset + kColorCalcAt});

    if (description_.sampler) {
        StoreDwords(at(kSamplerAt), description_.sampler->Dwords());
        commands.stream.Write(SamplerStatePointers{Stage::Pixel, records.offset + kSamplerAt});
    }
    PushConstants constants{Stage::Pixel};
    if (constantBytes > 0) {
        CopyDwords(at(kConstantsAt), description_.constants.data(), description_.constants.size());
        constants.memoryControl = MemoryControl(device_, MemoryUsage::PushConstants);
        constants.buffers[0] = {records.offset + kConstantsAt, constantBytes / kConstantRegisterBytes};
    }
    commands.stream.Write(constants);
}

void InternalPass::WriteKernel() {
    const BuiltinKernel& kernel = description_.kernel;
    const KernelBinary& binary = kernel.For(description_.lanes);
    StateHeap& heap = device_.commands.instructionHeap;
    uint32_t& offset = device_.kernelOffsets[static_cast<size_t>(kernel.id)];
    if (offset == 0) {
        const HeapSpace space = heap.Take(static_cast<uint32_t>(binary.code.size_bytes()), kKernelAlignment);
        CopyDwords(reinterpret_cast<uint32_t*>(space.cpu), binary.code.data(), binary.code.size());
        offset = space.offset;
    }

    const uint32_t threads = kFamily == Family::Kin11 ? device_.adapter.info.Get(adapter_info::kPixelThreads) : 0;
    device_.commands.stream.Write(PixelStageWithKernel{.ready = description_.commands.pixel,
                                                       .kernel = {heap.Address(offset), binary.grfStart},
                                                       .lanes = description_.lanes,
                                                       .lastThread = threads < 2 ? 0 : threads / 2 - 1});
}

// --- rectangles and surfaces ---------------------------------------------------------------------------------------

void InternalPass::WriteVertices() {
    CommandBuffer& commands = device_.commands;
    const uint32_t vertexBytes = description_.commands.hasAttribute ? kMostVertexBytes : kPositionBytes;
    const uint32_t bytes = static_cast<uint32_t>(rectangles_.size()) * kCorners * vertexBytes;
    const HeapSpace space = commands.vertexRing.Take(bytes, kVertexAlignment);

    auto* next = reinterpret_cast<uint32_t*>(space.cpu);
    for (const PassRectangle& rectangle : rectangles_) {
        const auto write = [&](float x, float y, const PassRectangle::Attribute& attribute) {
            const std::array position = {FloatBits(x), FloatBits(y), FloatBits(description_.depth), FloatBits(1)};
            StoreDwords(std::exchange(next, next + vertexBytes / sizeof(uint32_t)), position);
            if (description_.commands.hasAttribute) StoreDwords(next - attribute.size(), attribute);
        };
        write(rectangle.right, rectangle.bottom, rectangle.atRightBottom);
        write(rectangle.left, rectangle.bottom, rectangle.atLeftBottom);
        write(rectangle.left, rectangle.top, rectangle.atLeftTop);
    }

    if constexpr (kFamily == Family::Kin9) EmitBarrier(device_, Barrier::VertexFetchInvalidate);
    commands.stream.Write(VertexBuffers{1},
                          VertexBuffer{.memoryControl = MemoryControl(device_, MemoryUsage::VertexBuffer),
                                       .stride = vertexBytes,
                                       .address = commands.vertexRing.Address(space.offset),
                                       .size = bytes});
}

void InternalPass::BindSurfaces(std::span<const PassSurface> surfaces) {
    assert(surfaces.size() <= kMostSurfaces);
    std::array<uint32_t, kMostSurfaces> offsets;
    for (size_t i = 0; i < surfaces.size(); ++i) {
        const PassSurface& surface = surfaces[i];
        RelocateSurfaceState(device_, surface.state, surface.memory, surface.offset, surface.isWritten);
        if (surface.resource) RelocateAuxiliary(device_, *surface.resource, surface.state, surface.isWritten);
        offsets[i] = AllocSurfaceState(device_, surface.state);
        if constexpr (kFamily == Family::Kin11) device_.targetStates.Note(i, surface.state);
    }
    WriteBindingTable(std::span(offsets).first(surfaces.size()));
    if constexpr (kFamily == Family::Kin11) FlushTargetStateCache(device_);
}

void InternalPass::WriteBindingTable(std::span<const uint32_t> surfaceStates) {
    CommandBuffer& commands = device_.commands;
    if (kFamily == Family::Kin9 && device_.traits.hardwareTables) {
        commands.stream.Write(BindingTableEdits{Stage::Pixel, static_cast<uint32_t>(surfaceStates.size())});
        for (uint32_t i = 0; i < surfaceStates.size(); ++i)
            commands.stream.Write(BindingTableEdit{i, surfaceStates[i]});
        const HeapSpace table = commands.bindingTablePool.Take(kHardwareTableBytes, kHardwareTableAlignment);
        commands.stream.Write(BindingTablePointers{Stage::Pixel, table.offset, true});
        return;
    }
    StateHeap& heap =
        kFamily == Family::Kin11 && device_.traits.HasTablePool() ? commands.bindingTablePool : commands.surfaceHeap;
    const HeapSpace table = heap.Take(static_cast<uint32_t>(surfaceStates.size_bytes()), kTableAlignment);
    CopyDwords(reinterpret_cast<uint32_t*>(table.cpu), surfaceStates.data(), surfaceStates.size());
    commands.stream.Write(BindingTablePointers{Stage::Pixel, table.offset});
}

}  // namespace CORE
