// What an application has written for a buffer, on its way there. The contents lie behind the call.
#pragma once

#include "driver/common/copy.h"
#include "driver/common/made_objects.h"
#include "driver/common/write_combined.h"
#include "driver/core/core_interface.h"
#include "driver/layers/threading/threading_device.h"

#include <new>

// Both are false when there is no room: then the caller has to write the buffer himself.

struct QueuedRefill : QueuedCall {
    D3D10DDI_HRESOURCE hBuffer;

    // Contents of the layer's own, where there is room for whole lines.
    static bool Queue(CallQueue& queue, D3D10DDI_HRESOURCE hBuffer, const std::byte* contents, uint32_t contentBytes) {
        const uint32_t bytes = sizeof(QueuedRefill) + RoundUp<uint32_t>(contentBytes, kLineBytes);
        void* const place = queue.Place(bytes);
        if (!place) return false;
        auto* const to =
            reinterpret_cast<std::byte*>(new (place) QueuedRefill{{CarryOut, bytes}, LastingHandle(hBuffer)} + 1);
        for (uint32_t i = 0; i < contentBytes; i += kLineBytes)
            CopyLine(to + i, reinterpret_cast<const uint32_t*>(contents + i));
        return true;
    }

private:
    static void CarryOut(ThreadingDevice& device, const QueuedCall& call) {
        const auto& refill = static_cast<const QueuedRefill&>(call);
        device.core->refill(device.hDevice, refill.hBuffer, &refill + 1);
    }
};

struct QueuedUpdate : QueuedCall {
    D3D10DDI_HRESOURCE hBuffer;
    UINT copyFlags;
    bool hasPart;
    D3D10_DDI_BOX part;

    // Nothing is read for a part that lies outside, nor for a buffer whose size isn't known.
    static bool Queue(CallQueue& queue, D3D10DDI_HRESOURCE hBuffer, uint32_t bufferBytes, const D3D10_DDI_BOX* part,
                      const void* contents, UINT copyFlags) {
        const uint32_t contentBytes = part ? BytesInside(bufferBytes, *part) : bufferBytes;
        if (contentBytes == 0 || !contents) return false;
        const uint32_t bytes = sizeof(QueuedUpdate) + RoundUp(contentBytes, kVectorBytes);
        void* const place = queue.Place(bytes);
        if (!place) return false;
        auto* const update =
            new (place) QueuedUpdate{{CarryOut, bytes}, LastingHandle(hBuffer), copyFlags, part != nullptr};
        if (part) update->part = *part;
        FastMemCopy(update + 1, contents, contentBytes);
        return true;
    }

private:
    static uint32_t BytesInside(uint32_t bufferBytes, const D3D10_DDI_BOX& part) {
        const bool isInside = part.left >= 0 && part.left < part.right && part.right <= static_cast<INT>(bufferBytes);
        return isInside ? part.right - part.left : 0;
    }
    static void CarryOut(ThreadingDevice& device, const QueuedCall& call) {
        const auto& update = static_cast<const QueuedUpdate&>(call);
        device.next.pfnDefaultConstantBufferUpdateSubresourceUP(device.hDevice, update.hBuffer, 0,
                                                                update.hasPart ? &update.part : nullptr, &update + 1, 0,
                                                                0, update.copyFlags);
    }
};
