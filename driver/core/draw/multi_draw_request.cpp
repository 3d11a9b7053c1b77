#include "driver/core/draw/multi_draw_request.h"

#include "driver/core/device/device.h"

#include <algorithm>
#include <cstring>
#include <optional>
#include <span>
#include <string_view>

namespace CORE {
namespace {

// Where each kind of contents has its two codes, counted in dwords. Both name the kind of the request.
struct RequestLayout {
    std::string_view tag;
    uint8_t functionCode, requestCode;
};
constexpr RequestLayout kLayouts[] = {
    {"DX11KLVXRESCFUNC", 7, 10},
    {"KLVXEXTNSTATEOBJ", 5, 8},
    {"DX11RESCEXTNFUNC", 5, 8},
};
constexpr size_t kTagBytes = 16;
constexpr INT kLeastBytes = 32;

// Counted from the request code. Counted draws come in two parts, each by an update of the buffer that it speaks of.
constexpr size_t kPartAt = 1, kCountAt = 2, kOffsetAt = 3, kStrideAt = 4;
constexpr uint32_t kArgumentsPart = 0, kCountPart = 1;

// The contents, which may end before a request does.
class Contents {
public:
    Contents(const void* bytes, size_t size) : bytes_(static_cast<const std::byte*>(bytes), size) {}

    const RequestLayout* Layout() const {
        const auto* layout = std::ranges::find_if(kLayouts, [&](const RequestLayout& row) {
            return std::memcmp(bytes_.data(), row.tag.data(), kTagBytes) == 0;
        });
        return layout == std::end(kLayouts) ? nullptr : layout;
    }
    bool Has(size_t dword) const { return (dword + 1) * sizeof(uint32_t) <= bytes_.size(); }
    uint32_t operator[](size_t dword) const {
        uint32_t value = 0;
        if (Has(dword)) std::memcpy(&value, &bytes_[dword * sizeof value], sizeof value);
        return value;
    }

private:
    std::span<const std::byte> bytes_;
};

bool MayHoldRequest(UINT subresource, const D3D10_DDI_BOX* box, const void* contents) {
    return subresource == 0 && contents && box && box->right >= kLeastBytes && box->left == 0 && box->top == 0 &&
           box->front == 0 && box->bottom == 1 && box->back == 1;
}

bool IsKind(uint32_t code) {
    return code >= static_cast<uint32_t>(MultiDrawKind::Plain) &&
           code <= static_cast<uint32_t>(MultiDrawKind::IndexedCounted);
}

// What the waiting request becomes. Nothing when the contents say nothing that counts: it is validated whole first.
std::optional<MultiDrawRequest> ReadRequest(const Contents& contents, const RequestLayout& layout,
                                            D3D10DDI_HRESOURCE buffer, MultiDrawRequest waiting) {
    const size_t request = layout.requestCode;
    if (!IsKind(contents[layout.functionCode]) || !IsKind(contents[request])) return {};
    const bool isFirst = waiting.kind == MultiDrawKind::None;
    if (!isFirst && contents[layout.functionCode] != static_cast<uint32_t>(waiting.kind)) return {};

    const MultiDrawRequest wanted{.kind = MultiDrawKind{contents[request]},
                                  .drawCount = contents[request + kCountAt],
                                  .arguments = buffer,
                                  .argumentsOffset = contents[request + kOffsetAt],
                                  .stride = contents[request + kStrideAt]};
    const bool isCountPart = wanted.IsCounted() && contents[request + kPartAt] == kCountPart;
    if (!contents.Has(request + (isCountPart ? kOffsetAt : kStrideAt))) return {};
    if (!wanted.IsCounted()) return wanted;

    if (isCountPart) {
        if (isFirst) return {};
        waiting.drawCount = wanted.drawCount;
        waiting.count = buffer;
        waiting.countOffset = wanted.argumentsOffset;
        return waiting;
    }
    if (contents[request + kPartAt] != kArgumentsPart) return {};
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
    const Contents contents(pSysMem, pDstBox->right);
    const RequestLayout* const layout = contents.Layout();
    if (!layout) return false;
    MultiDrawRequest& waiting = device.draws.multiDraw;
    waiting = ReadRequest(contents, *layout, hDst, waiting).value_or(waiting);
    return true;
}

void DropMultiDrawRequest(Device& device, D3D10DDI_HRESOURCE hBuffer) {
    MultiDrawRequest& waiting = device.draws.multiDraw;
    for (const D3D10DDI_HRESOURCE named : {waiting.arguments, waiting.count})
        if (named.pDrvPrivate && named.pDrvPrivate == hBuffer.pDrvPrivate) waiting = {};
}

}  // namespace CORE
