#include "driver/core/draw/multi_draws.h"

#include "driver/core/cmdbuf/call_recorder.h"
#include "driver/core/draw/validation.h"
#include "driver/core/resources/resource.h"

#include <cstring>

namespace CORE {
namespace {

// From here on the GPU works the primitives out by itself, since the CPU's work would grow with them.
constexpr uint32_t kLeastDrawsForGpu = 16;

// Waits for the GPU. What can't be read counts as no draws.
uint32_t ReadCount(Device& device, const MultiDrawRequest& request) {
    ReplayRecordedCalls(device);  // they may write it
    const BufferRest count = RestOf(device, request.count, request.countOffset);
    uint32_t value = 0;
    if (!count.memory || !count.Has(sizeof value)) return 0;
    CpuMapping mapping;
    const HRESULT hr = mapping.Lock(device, LockFlags::Read, *count.memory);
    if (Failed(hr))
        ReportError(device, hr, ErrorSite::ExtensionUpdate);
    else
        std::memcpy(&value, mapping.Bytes() + count.offset, sizeof value);
    return value;
}

void DrawByGpu(Device& device, const MultiDrawRequest& request) {
    IndirectDraws draws{.arguments = RestOf(device, request.arguments, request.argumentsOffset),
                        .stride = request.stride,
                        .drawCount = request.drawCount};
    if (request.IsCounted()) draws.countInMemory = RestOf(device, request.count, request.countOffset);
    if (!draws.arguments.memory || (request.IsCounted() && !draws.countInMemory.memory)) return;

    // The primitives have to know the programs that they will run.
    if (!ValidateDrawState(device, false)) return;
    draws.primitive = AsBound(device, {.indexed = request.IsIndexed()});
    if (Failed(PrepareIndirectDraws(device, draws)) || !ValidateDrawState(device, false)) return;
    RunIndirectDraws(device);
    FinishDraw(device);
}

}  // namespace

BufferRest RestOf(Device& device, D3D10DDI_HRESOURCE hBuffer, uint64_t offset) {
    Resource* const buffer = ResourceFrom(hBuffer);
    if (!buffer || !buffer->desc.IsBuffer()) return {};
    PrepareResourceForUse(device, *buffer);
    return {.memory = &buffer->main,
            .size = uint64_t{buffer->currentOffset} + buffer->desc.ByteSize(),
            .offset = buffer->currentOffset + offset};
}

bool RunMultiDraw(Device& device) {
    if (device.draws.multiDraw.kind == MultiDrawKind::None) return false;
    const MultiDrawRequest request = std::exchange(device.draws.multiDraw, {});
    if (request.drawCount >= kLeastDrawsForGpu) {
        DrawByGpu(device, request);
        return true;
    }
    uint32_t draws = request.drawCount;
    if (request.IsCounted()) draws = std::min(draws, ReadCount(device, request));
    for (uint64_t draw = 0; draw < draws; ++draw)
        DrawIndirect(device, request.arguments, request.argumentsOffset + draw * request.stride, request.IsIndexed());
    return true;
}

}  // namespace CORE
