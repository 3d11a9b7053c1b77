#include "driver/core/passes/copies/buffer_copy.h"

#include "driver/core/cmdbuf/graphics_call.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/resources/new_contents.h"
#include "driver/core/resources/surfaces/surface_state_template.h"

#include <bit>

namespace CORE {
namespace {

void NoteCopied(const BytePlace& to) {
    to.buffer->lateWrites.copied = to.memory.lastWriteFence;
}

// --- by commands -----------------------------------------------------------------------------------------------------

// A few dwords are copied sooner than drawn. The predicate would not hold these commands back.
bool IsFewDwords(const Device& device, const BytePlace& to, const BytePlace& from, uint32_t size) {
    constexpr uint32_t kMostBytes = 64;
    return size <= kMostBytes && !device.predicationEnabled && (to.offset | from.offset | size) % sizeof(uint32_t) == 0;
}

HRESULT CopyDwordsByCommands(Device& device, const BytePlace& to, const BytePlace& from, uint32_t size) {
    const uint32_t bytes = size / sizeof(uint32_t) * SizeOf<MiCopyMemMem> + 2 * kBarrierBytes;
    if (const HRESULT hr = BeginGraphicsCall(device, {.commands = bytes}); Failed(hr)) return hr;
    if (IsInBatch(device, to.memory) || IsInBatch(device, from.memory)) EmitBarrier(device, Barrier::FullCacheFlush);
    ReferenceAllocation(device, from.memory, false);
    ReferenceAllocation(device, to.memory, true);
    const bool isGlobal = IsGlobalAddress(device, MemoryUsage::MemoryCopy);
    for (uint32_t done = 0; done < size; done += sizeof(uint32_t)) {
        device.commands.stream.Write(
            MiCopyMemMem{AddressOf(to.memory, to.offset + done), AddressOf(from.memory, from.offset + done), isGlobal});
    }
    ForceBarrier(device, Barrier::ReadCacheInvalidate);
    device.commands.doneBarriers &= ~NoWorkYet;  // so that the batch may end for the memory that it refers to
    if (to.buffer) {
        NoteWritten(device, *to.buffer);
        NoteCopied(to);
    }
    return S_OK;
}

// --- by drawing ------------------------------------------------------------------------------------------------------

constexpr uint32_t kMostTexels = 16384;  // side by side or below one another

// Rows that follow one another without gaps are one piece of memory.
class ByteCopy {
public:
    ByteCopy(Device& device, const BytePlace& to, const BytePlace& from)
        : device_(device),
          to_(to),
          from_(from),
          pass_(device, {.kernel = kCopyTexelsKernel, .width = kMostTexels, .height = kMostTexels}) {}

    // The next bytes, in texels that both places are aligned for.
    void Copy(uint32_t bytes, uint32_t texelBytes) {
        for (uint32_t left = bytes / texelBytes, texels; left > 0; left -= texels) {
            texels = std::min(left, kMostCopyTexels);
            for (const CopyRectangle& rows : CopyRectanglesOf(texels, texelBytes))
                if (rows.width > 0) DrawRows(rows.width, rows.height, RawTexelsOf(texelBytes));
        }
    }

    HRESULT Finish() { return pass_.Finish(); }

private:
    void DrawRows(uint32_t width, uint32_t height, TexelFormat format) {
        const PassRectangle rows = RectangleOfTexels({0, 0, width, height}, {0, 0, width, height});
        const uint32_t pitch = width * format.bytes;
        PassSurface surfaces[] = {
            SurfaceOfRows(device_, to_, pitch, width, height, format, true),
            SurfaceOfRows(device_, from_, pitch, width, height, format, false),
        };
        pass_.SetRectangles({&rows, 1});
        pass_.Draw(surfaces);
        to_.offset += uint64_t{pitch} * height;
        from_.offset += uint64_t{pitch} * height;
    }

    Device& device_;
    BytePlace to_, from_;  // of the next bytes
    InternalPass pass_;
};

// Texels of 16 bytes where source and destination are aligned alike, else as wide as they can be.
HRESULT DrawBytes(Device& device, const BytePlace& to, const BytePlace& from, uint32_t size) {
    constexpr uint32_t kWidestTexel = 16;
    const auto first = static_cast<uint32_t>(to.offset), difference = first ^ static_cast<uint32_t>(from.offset);
    const uint32_t texelBytes = 1u << std::countr_zero(difference | kWidestTexel), inTexel = texelBytes - 1;
    const uint32_t head = std::min(size, -first & inTexel);
    const uint32_t tail = (size - head) & inTexel;

    ByteCopy copy(device, to, from);
    copy.Copy(head, 1);
    copy.Copy(size - head - tail, texelBytes);
    copy.Copy(tail, 1);
    if (to.buffer) NoteCopied(to);
    return copy.Finish();
}

}  // namespace

HRESULT CopyBytes(Device& device, const BytePlace& to, const BytePlace& from, uint32_t size) {
    if (size == 0) return S_OK;
    return IsFewDwords(device, to, from, size) ? CopyDwordsByCommands(device, to, from, size)
                                               : DrawBytes(device, to, from, size);
}

}  // namespace CORE
