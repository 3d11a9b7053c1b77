#include "driver/core/resources/resource.h"

#include "driver/common/exceptions.h"
#include "driver/common/round_up.h"
#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/cmdbuf/predication_off.h"
#include "driver/core/extensions/resource_extension.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/passes/clears/depth_stencil_clear.h"
#include "driver/core/passes/clears/target_clear.h"
#include "driver/core/passes/clears/unordered_access_clear.h"
#include "driver/core/passes/copies/region_copy.h"
#include "driver/core/resources/cpu_access/map_state.h"
#include "driver/core/resources/resource_counts.h"
#include "driver/core/resources/waiting_work.h"

#include <algorithm>
#include <utility>

namespace CORE {
namespace {

constexpr uint32_t kWritableByGpu =
    D3D10_DDI_BIND_RENDER_TARGET | D3D10_DDI_BIND_DEPTH_STENCIL | D3D11_DDI_BIND_UNORDERED_ACCESS;

// Other resources may show the same tiles, and wouldn't find the clear. Into buffers for draws, the CPU writes without
// waiting for anything.
bool MayAwaitClears(const ResourceDesc& desc) {
    constexpr uint32_t kInputs =
        D3D10_DDI_BIND_VERTEX_BUFFER | D3D10_DDI_BIND_INDEX_BUFFER | D3D10_DDI_BIND_CONSTANT_BUFFER;
    return desc.Binds(kWritableByGpu) && !desc.Binds(kInputs) && !desc.IsTiled();
}

// Buffers that are often written anew have room for several contents from the start, as far as their last page goes.
DiscardRing RingFor(const ResourceDesc& desc) {
    constexpr uint32_t kSlotAlignment = 16;  // more than any binding wants of its first byte
    if (!desc.IsBuffer() || desc.IsTiled() || desc.IsTilePool()) return {};
    if (desc.IsShared() || desc.Binds(D3D11_DDI_BIND_DECODER)) return {};  // others see the memory that it has now
    const bool isInput = desc.Binds(D3D10_DDI_BIND_VERTEX_BUFFER | D3D10_DDI_BIND_INDEX_BUFFER) &&
                         !desc.Binds(D3D10_DDI_BIND_STREAM_OUTPUT);
    const bool isUpdated =
        desc.usage == D3D10_DDI_USAGE_DEFAULT && (isInput || desc.Binds(D3D10_DDI_BIND_CONSTANT_BUFFER));
    if (!isUpdated && desc.usage != D3D10_DDI_USAGE_DYNAMIC) return {};
    if (desc.ByteSize() == 0 || desc.ByteSize() > DiscardRing::kMostBytes) return {};

    const uint32_t slotSize = RoundUp(desc.ByteSize(), kSlotAlignment);
    return {.slotSize = slotSize, .capacity = RoundUp(slotSize, kPage), .nextOffset = slotSize};
}

}  // namespace

Resource::Resource(const ResourceDesc& description)
    : desc(description),
      ring(RingFor(desc)),
      depth(desc.IsDepthStencil() ? std::make_unique<DepthAux>(desc) : nullptr),
      waitingClear(MayAwaitClears(desc) ? std::make_unique<WaitingClear>() : nullptr) {
    if (!desc.Binds(D3D10_DDI_BIND_PRESENT | D3D10_DDI_BIND_RENDER_TARGET)) return;
    identity = std::make_unique<Resource*>(this);
    hResource = {identity.get()};
}

Resource::~Resource() {
    const std::span allocations = Allocations();
    Device* const device = allocations.empty() ? nullptr : allocations.front().device;
    if (!device) return;
    if (hasChangedPlaces) std::erase(device->resources.changedPlaces, this);

    const bool isSeenByOthers = desc.IsShared() && hRTResource;  // they open it through the runtime
    if (!isSeenByOthers) return;
    // A pool's memory stays until nothing is mapped to it, but the runtime forgets its name now.
    if (tilePool && tilePool.use_count() > 1) {
        for (GpuAllocation& chunk : allocations) chunk.kernelResource = nullptr;
        return;
    }
    DestroySharedAllocations(*device, allocations, hRTResource);
    if (waitingCopy) waitingCopy->Forget();  // a refused batch may have had it
}

void Resource::ShowToOthers(Device& device) {
    if (!desc.IsShared() || !auxRecord->shared.IsAlone()) return;
    auxRecord->shared.resource = this;
    auxRecord->shared.EnterBefore(device.resources.shownToOthers);
}

void NoteKind(Device& device, const Resource& resource) {
    const bool isSampled = resource.desc.Binds(D3D10_DDI_BIND_SHADER_RESOURCE);
    if (resource.depth && isSampled) device.resources.hadSampledDepth = true;
    if (resource.auxRecord) device.resources.hadCompressed = true;
}

bool IsInBatch(const Device& device, Resource& resource) {
    const auto isUsed = [&](const GpuAllocation& memory) { return IsInBatch(device, memory); };
    return std::ranges::any_of(resource.Allocations(), isUsed) ||
           (resource.resolveSurface && isUsed(*resource.resolveSurface));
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
template <class Work>
bool TakeTurn(Device& device, const Work* waiting) {
    if (!waiting || !waiting->IsWaiting()) return false;
    ReplayRecordedCalls(device);
    return waiting->IsWaiting();
}

// The resource may have another handle by now.
HRESULT CarryOut(Device& device, Resource& resource, AnyClear clear) {
    if (const auto* const kept = std::get_if<KeptContents>(&clear)) return CopyResource(device, resource, *kept->place);
    const auto setHandle = [&](auto& any) {
        if constexpr (requires { any.view; }) any.view.hResource = resource.hResource;
    };
    std::visit(setHandle, clear);
    if (auto* const target = std::get_if<TargetClear>(&clear)) return ClearTarget(device, target->view, target->color);
    if (auto* const depth = std::get_if<DepthStencilClear>(&clear))
        return ClearDepthStencil(device, depth->view, depth->value);
    auto& [view, texel] = std::get<AccessClear>(clear);
    return ClearUnorderedAccess(device, view, texel);
}

[[gnu::noinline]] HRESULT CarryOut(Device& device, Resource& resource, WaitingClear& waiting) {
    if (!TakeTurn(device, &waiting)) return S_OK;
    const ScopedBusy busy(waiting.busy);
    const ScopedPredicationOff predicationOff(device);
    const HRESULT hr = CarryOut(device, resource, *waiting.clear);
    if (Succeeded(hr)) waiting.clear.Change(device.commands.journal) = {};
    return hr;
}

// One of its resources may be about to be destroyed, which must not end here.
HRESULT CarryOut(Device& device, const WaitingCopy& waiting) {
    try {
        return waiting.copy(device);
    } catch (...) {
        const HRESULT hr = ResultOfException();
        ReportError(device, hr, ErrorSite::Memory);
        return hr;
    }
}

}  // namespace

HRESULT CarryOutClear(Device& device, Resource& resource) {
    return resource.waitingClear->IsWaiting() ? CarryOut(device, resource, *resource.waitingClear) : S_OK;
}

HRESULT CarryOutCopy(Device& device, Resource& resource) {
    const std::shared_ptr<WaitingCopy> waiting = resource.waitingCopy;
    if (!waiting->IsNeeded()) resource.waitingCopy.reset();
    if (!TakeTurn(device, waiting.get())) return S_OK;

    using enum WaitingCopy::State;
    waiting->state = Busy;
    const ScopedPredicationOff predicationOff(device);
    const HRESULT hr = CarryOut(device, *waiting);
    waiting->state = Succeeded(hr) ? InBatch : Waiting;
    if (waiting->IsUnseen() || (Succeeded(hr) && !IsInBatch(device, waiting->destination)))
        waiting->Forget();
    else if (Succeeded(hr))
        device.commands.journal.Note(*waiting);
    return hr;
}

bool IsCopied(const Resource& resource) {
    return resource.waitingCopy && resource.waitingCopy->IsNeeded();
}

void DropClear(Resource& resource) {
    if (!resource.waitingClear || resource.waitingClear->busy || IsCopied(resource)) return;
    resource.waitingClear->clear.ChangeForGood([](AnyClear& clear) { clear = {}; });
}

}  // namespace CORE
