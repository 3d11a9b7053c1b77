#include "driver/core/resources/resource.h"

#include "driver/common/exceptions.h"
#include "driver/common/round_up.h"
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/extensions/resource_extension.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/passes/clears/depth_stencil_clear.h"
#include "driver/core/passes/clears/target_clear.h"
#include "driver/core/passes/clears/unordered_access_clear.h"
#include "driver/core/queries/predication.h"
#include "driver/core/resources/cpu_access/map_state.h"
#include "driver/core/resources/pending_work.h"
#include "driver/core/resources/resource_counts.h"

#include <algorithm>
#include <utility>

namespace CORE {
namespace {

constexpr uint32_t kWritableByGpu =
    D3D10_DDI_BIND_RENDER_TARGET | D3D10_DDI_BIND_DEPTH_STENCIL | D3D11_DDI_BIND_UNORDERED_ACCESS;

// Other resources may show the same tiles, and wouldn't find the clear.
bool MayDeferClears(const ResourceDesc& desc) {
    return desc.Binds(kWritableByGpu) && !desc.IsTiled();
}

// Buffers that are often written anew have room for several contents from the start, as far as their last page goes.
DiscardRing RingFor(const ResourceDesc& desc) {
    constexpr uint32_t kSlotAlignment = 16;  // more than any binding wants of its first byte
    const bool isInput = desc.Binds(D3D10_DDI_BIND_VERTEX_BUFFER | D3D10_DDI_BIND_INDEX_BUFFER) &&
                         !desc.Binds(D3D10_DDI_BIND_STREAM_OUTPUT);
    const bool isRewritten = desc.usage == D3D10_DDI_USAGE_DEFAULT || desc.usage == D3D10_DDI_USAGE_DYNAMIC;
    if (desc.IsShared()) return {};  // others see the memory that it has now
    if (desc.IsTiled() || desc.IsTilePool()) return {};
    if (!desc.IsBuffer() || !isRewritten || !(isInput || desc.Binds(D3D10_DDI_BIND_CONSTANT_BUFFER))) return {};
    if (desc.ByteSize() == 0 || desc.ByteSize() > DiscardRing::kMostBytes) return {};

    const uint32_t slotSize = RoundUp(desc.ByteSize(), kSlotAlignment);
    return {.slotSize = slotSize, .capacity = RoundUp(slotSize, kPage), .nextOffset = slotSize};
}

}  // namespace

Resource::Resource(const ResourceDesc& description)
    : desc(description),
      ring(RingFor(desc)),
      depth(desc.IsDepthStencil() ? std::make_unique<DepthAux>(desc) : nullptr),
      pendingClear(MayDeferClears(desc) ? std::make_unique<PendingClear>() : nullptr) {}

Resource::~Resource() {
    if (!desc.IsShared() || tilePool) return;  // a pool's memory stays until nothing is mapped to it
    Device* const device = Allocations().front().device;
    if (device) DestroySharedAllocations(*device, Allocations(), hRTResource);
}

void NoteKind(Device& device, const Resource& resource) {
    const bool isSampled = resource.desc.Binds(D3D10_DDI_BIND_SHADER_RESOURCE);
    if (resource.depth && isSampled) device.resources.hadSampledDepth = true;
    if (resource.auxRecord) device.resources.hadCompressed = true;
}

bool IsInBatch(const Device& device, Resource& resource) {
    return std::ranges::any_of(resource.Allocations(),
                               [&](const GpuAllocation& memory) { return IsInBatch(device, memory); });
}

// --- getting it ready ------------------------------------------------------------------------------------------------

namespace {

// What is carried out prepares its resources in turn, which must not begin it again.
class ScopedBusy {
public:
    explicit ScopedBusy(bool& busy) : busy_(busy) { busy_ = true; }
    ~ScopedBusy() { busy_ = false; }
    ScopedBusy(const ScopedBusy&) = delete;
    ScopedBusy& operator=(const ScopedBusy&) = delete;

private:
    bool& busy_;
};

// Recorded calls come first, and may carry it out themselves. Whether it still waits then.
template <class Pending>
bool TakeTurn(Device& device, const Pending* pending) {
    if (!pending || !pending->IsWaiting()) return false;
    ReplayRecordedCalls(device);
    return pending->IsWaiting();
}

// Unless another one waits. The resource may have another handle by now.
void TakeBackClear(Resource& resource) {
    if (resource.pendingClear->IsWaiting()) return;
    resource.pendingClear->clear = std::exchange(resource.pendingClear->done, {});
    const auto setHandle = [&](auto& clear) {
        if constexpr (requires { clear.view; }) clear.view.hResource = resource.hResource;
    };
    std::visit(setHandle, resource.pendingClear->clear);
}

// One of its resources may be about to be destroyed, which must not end here.
HRESULT CarryOut(Device& device, const PendingCopy& pending) {
    try {
        return pending.copy(device);
    } catch (...) {
        const HRESULT hr = ResultOfException();
        ReportError(device, hr, ErrorSite::Memory);
        return hr;
    }
}

}  // namespace

// Blocks that are as their memory says lose nothing by it.
void TakeBackLostResolve(Device& device, Resource& resource) {
    const CommandBuffer& commands = device.commands;
    if (resource.resolvedIn > commands.lastRefusedFence) return;
    resource.resolvedIn = 0;
    const uint64_t clearedIn = resource.pendingClear ? resource.pendingClear->doneIn : 0;
    if (clearedIn >= commands.firstRefusedFence && clearedIn <= commands.lastRefusedFence) TakeBackClear(resource);
    resource.aux.resolvePending = resource.auxRecord != nullptr;
    resource.aux.writtenSinceResolve = resource.aux.compressed;
    if (resource.depth && resource.depth->IsHierarchical())
        for (uint32_t i = 0; i < resource.desc.SubresourceCount(); ++i) resource.depth->depthCleared.Set(i);
}

void ResolvePendingClear(Device& device, Resource& resource) {
    PendingClear* const pending = resource.pendingClear.get();
    if (!TakeTurn(device, pending)) return;

    const ScopedBusy busy(pending->busy);
    const ScopedPredicationOff predicationOff(device);
    auto clear = std::exchange(pending->clear, {});
    if (auto* const target = std::get_if<TargetClear>(&clear)) ClearTarget(device, target->view, target->color);
    if (auto* const depth = std::get_if<DepthStencilClear>(&clear))
        ClearDepthStencil(device, depth->view, depth->value);
    if (auto* const access = std::get_if<AccessClear>(&clear))
        ClearUnorderedAccess(device, access->view, access->texel);
    pending->done = std::move(clear);
    pending->doneIn = resource.resolvedIn = device.commands.batchFence;
}

HRESULT ResolvePendingCopy(Device& device, Resource& resource) {
    const std::shared_ptr<PendingCopy> pending = resource.pendingCopy;
    if (!TakeTurn(device, pending.get())) return S_OK;

    const ScopedBusy busy(pending->busy);
    const ScopedPredicationOff predicationOff(device);
    if (const HRESULT hr = CarryOut(device, *pending); Failed(hr)) return hr;
    pending->copy = {};
    resource.pendingCopy.reset();
    pending->destroyed.clear();
    return S_OK;
}

}  // namespace CORE
