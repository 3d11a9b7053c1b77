/*
 * Carries out a request for several indirect draws that waits in the device. RunMultiDraw takes
 * the request out, then chooses by its number of draws: below 16 the CPU issues them one by one,
 * otherwise the GPU makes the primitives from the argument records. For a counted request the
 * CPU's way reads the count and waits for it, while the GPU's way only passes on where the count
 * lies.
 */
#include "driver/core/draw/multi_draws.h"

#include "driver/core/draw/argument_records.h"
#include "driver/core/draw/validation.h"
#include "driver/core/resources/resource.h"

#include <cstring>

namespace CORE {
namespace {

// From here on the GPU works the primitives out by itself, since the CPU's work would grow with them.
constexpr uint32_t kLeastDrawsForGpu = 16;

uint32_t ReadCount(Device& device, const MultiDrawRequest& request) {
    const BufferRest count = RestOf(device, request.count, request.countOffset);
    if (!count.memory || !count.Has(sizeof(uint32_t))) return 0;
    return ReadForDraw(device, *count.memory, count.offset, ErrorSite::ExtensionUpdate);
}

// Its memory may be gone before it is.
bool IsReleased(D3D10DDI_HRESOURCE hBuffer) {
    const Resource* const buffer = ResourceFrom(hBuffer);
    return buffer && buffer->IsReleased();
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
    // The preparation comes between the first validation and the primitives, so the state is
    // validated again before they run.
    if (Failed(PrepareIndirectDraws(device, draws)) || !ValidateDrawState(device, false)) return;
    {
        const ProfiledCall call(device, Stage::Pixel);
        RunIndirectDraws(device);
    }
    FinishDraw(device);
}

}  // namespace

// The offset isn't checked against the memory's size here; ReadCount does that before it calls.
uint32_t ReadForDraw(Device& device, GpuAllocation& memory, uint64_t offset, ErrorSite site) {
    uint32_t value = 0;
    CpuMapping mapping;
    if (const HRESULT hr = mapping.Lock(device, LockFlags::Read, memory); Failed(hr))
        ReportError(device, hr, site);
    else
        std::memcpy(&value, mapping.Bytes() + offset, sizeof value);
    return value;
}

bool RunMultiDraw(Device& device) {
    if (device.draws.multiDraw.kind == MultiDrawKind::None) return false;
    // Taken out before anything can return, so that no request runs twice.
    const MultiDrawRequest request = std::exchange(device.draws.multiDraw, {});
    if (IsReleased(request.arguments) || IsReleased(request.count)) return false;
    if (request.drawCount >= kLeastDrawsForGpu) {
        DrawByGpu(device, request);
        return true;
    }
    uint32_t draws = request.drawCount;
    // The count can only lower the number: 10 draws with a count of 3 make 3, with a count of 50
    // still 10.
    if (request.IsCounted()) draws = std::min(draws, ReadCount(device, request));
    // Counted in 64 bits, so that the product with the stride doesn't wrap. With offset 64 and
    // stride 20, draw 3 reads its arguments at 124.
    for (uint64_t draw = 0; draw < draws; ++draw)
        DrawIndirect(device, request.arguments, request.argumentsOffset + draw * request.stride, request.IsIndexed());
    return true;
}

}  // namespace CORE
