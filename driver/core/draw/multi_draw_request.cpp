#include "driver/core/draw/multi_draw_request.h"

#include "driver/core/device/device.h"
#include "driver/core/extensions/request_record.h"
#include "platform/memory.h"

#include <optional>

namespace CORE {
namespace {

constexpr INT kLeastBytes = 32;

// Arguments. The kind of the request stands there too. Counted draws come in two parts, each by an update of the buffer
// that it speaks of.
constexpr size_t kKindAt = 2, kPartAt = 3, kCountAt = 4, kOffsetAt = 5, kStrideAt = 6;
constexpr uint32_t kArgumentsPart = 0, kCountPart = 1;

bool MayHoldRequest(UINT subresource, const D3D10_DDI_BOX* box, const void* contents) {
    return subresource == 0 && contents && box && box->right >= kLeastBytes && box->left == 0 && box->top == 0 &&
           box->front == 0 && box->bottom == 1 && box->back == 1;
}

bool HasStateTag(const RequestRecord& record) {
    const RequestTag tag = record.Tag();
    return tag == RequestTag::State || tag == RequestTag::SecondState || tag == RequestTag::FirstState;
}

bool IsKind(uint32_t code) {
    return code >= static_cast<uint32_t>(MultiDrawKind::Plain) &&
           code <= static_cast<uint32_t>(MultiDrawKind::IndexedCounted);
}

bool IsCountPart(const RequestRecord& record) {
    const MultiDrawRequest request{.kind = MultiDrawKind{record.Argument(kKindAt)}};
    return request.IsCounted() && record.Argument(kPartAt) == kCountPart;
}

// A box ends with its buffer, which may be shorter than the request: that goes on behind the box then.
RequestRecord ReadRecord(const void* contents, size_t boxBytes) {
    const RequestRecord record(contents, boxBytes);
    if (!HasStateTag(record) || record.HasArgument(kStrideAt)) return record;
    const size_t bytes = record.EndOfArgument(kStrideAt);
    return platform::IsReadable(contents, bytes) ? RequestRecord(contents, bytes) : record;
}

// Contents that end within a request are none.
bool IsRequest(const RequestRecord& record) {
    return HasStateTag(record) && record.HasArgument(IsCountPart(record) ? kOffsetAt : kStrideAt);
}

// What the waiting request becomes. Nothing when the record says nothing that counts: it is validated whole first.
std::optional<MultiDrawRequest> ReadRequest(const RequestRecord& record, D3D10DDI_HRESOURCE buffer,
                                            MultiDrawRequest waiting) {
    if (!IsKind(record.Code()) || !IsKind(record.Argument(kKindAt))) return {};
    const bool isFirst = waiting.kind == MultiDrawKind::None;
    if (!isFirst && record.Code() != static_cast<uint32_t>(waiting.kind)) return {};

    const MultiDrawRequest wanted{.kind = MultiDrawKind{record.Argument(kKindAt)},
                                  .drawCount = record.Argument(kCountAt),
                                  .arguments = buffer,
                                  .argumentsOffset = record.Argument(kOffsetAt),
                                  .stride = record.Argument(kStrideAt)};
    if (!wanted.IsCounted()) return wanted;

    if (IsCountPart(record)) {
        if (isFirst) return {};
        waiting.drawCount = wanted.drawCount;
        waiting.count = buffer;
        waiting.countOffset = wanted.argumentsOffset;
        return waiting;
    }
    if (record.Argument(kPartAt) != kArgumentsPart) return {};
    waiting.kind = wanted.kind;
    waiting.arguments = buffer;
    waiting.argumentsOffset = wanted.argumentsOffset;
    waiting.stride = wanted.stride;
    return waiting;
}

}  // namespace

bool TakeMultiDrawRequest(Device& device, D3D10DDI_HRESOURCE hDst, UINT dstSubresource, const D3D10_DDI_BOX* pDstBox,
                          const void* pSysMem) {
    if (!MayHoldRequest(dstSubresource, pDstBox, pSysMem)) return false;
    const RequestRecord record = ReadRecord(pSysMem, pDstBox->right);
    if (!IsRequest(record)) return false;
    MultiDrawRequest& waiting = device.draws.multiDraw;
    waiting = ReadRequest(record, LastingHandle(hDst), waiting).value_or(waiting);
    return true;
}

void DropMultiDrawRequest(Device& device, const Resource& buffer) {
    MultiDrawRequest& waiting = device.draws.multiDraw;
    if (waiting.arguments.pDrvPrivate == &buffer || waiting.count.pDrvPrivate == &buffer) waiting = {};
}

}  // namespace CORE
