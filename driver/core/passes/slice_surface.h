// One plane of one slice of a mip as a surface of its own. Passes that move texels see all resources alike that way,
// whatever their dimension, mips and blocks.
#pragma once

#include "driver/core/passes/internal_pass.h"

namespace CORE {

// Bytes in linear memory.
struct BytePlace {
    GpuAllocation& memory;
    uint64_t offset = 0;
    Resource* buffer = nullptr;  // whose contents they are, if they aren't the driver's own

    friend BytePlace operator+(const BytePlace& place, uint64_t bytes) {
        return {place.memory, place.offset + bytes, place.buffer};
    }
};
inline BytePlace BytesOf(Resource& buffer, uint64_t offset) {
    return {buffer.main, buffer.currentOffset + offset, &buffer};
}

struct SlicePart {
    uint32_t subresource = 0;
    uint32_t depthSlice = 0;  // of a volume
    uint32_t plane = 0;
    GpuAllocation* copy = nullptr;  // memory beside the resource, in place of its own
};

// Depth and stencil in separate surfaces are two planes. A copy keeps them together.
uint32_t PlaneCountOf(const Resource& resource, const GpuAllocation* copy = nullptr);

// Bytes of an element in a plane.
uint32_t ElementBytesOf(const Resource& resource, uint32_t plane, const GpuAllocation* copy = nullptr);

// How the texels of such a surface are read or written. They may be narrower than the resource's.
struct TexelFormat {
    SurfaceFormat format;
    uint32_t bytes;
};

// Keeps every bit. Elements of 12 bytes are three texels.
TexelFormat RawTexelsOf(uint32_t elementBytes);

// The surface lies in the resource's own memory, which has to be settled: only several samples are read and written
// with their auxiliary surface. Its state says how many texels wide and high it is.
PassSurface SurfaceOf(Device& device, Resource& resource, const SlicePart& part, TexelFormat format, bool isWritten);

// The end of a pass that draws to such surfaces. Depth tests read memory past the caches of targets.
inline Barrier ClosingFor(const Resource& target) {
    return target.desc.IsDepthStencil() ? Barrier::FullCacheFlush : Barrier::TextureInvalidate;
}

// Rows of texels in linear memory.
PassSurface SurfaceOfRows(Device& device, const BytePlace& first, uint32_t pitch, uint32_t width, uint32_t height,
                          TexelFormat format, bool isWritten);

}  // namespace CORE
