// Whether the picture on the screen changes from one present to the next, as the GPU sees it.
#pragma once

#include "driver/core/memory/gpu_allocation.h"

#include <array>
#include <optional>

namespace CORE {

struct PassSurface;

// Keeps a small copy of each picture, draws how much the next one differs from it, and shrinks that to a few texels for
// the CPU. It reads them a present later, so that nobody waits for the GPU.
class FrameActivity {
public:
    // Makes the surfaces for pictures of this size.
    HRESULT Open(Device& device, uint32_t width, uint32_t height);

    // Has the GPU compare a picture with the one before, and returns what it found the last time: whether some part of
    // the picture had changed. Nothing when there was no comparison, or its result can't be read. The predicate must be
    // off.
    std::optional<bool> Compare(Device& device, const PassSurface& picture);

    // How long the GPU took for the last comparison that was read.
    uint64_t Microseconds() const { return microseconds_; }

private:
    struct Surface {
        GpuAllocation memory;
        uint32_t width = 0, height = 0;
        bool isWritten = false;  // with something that the next pass can go on with
    };
    HRESULT Create(Device& device, Surface& surface, uint32_t width, uint32_t height, bool isReadBack);
    HRESULT MakeRoom(Device& device) const;
    bool Draw(Device& device, const PassSurface& picture, Surface& result);
    std::optional<bool> Read(Device& device, Surface& result);

    // Each is written by every other call.
    std::array<Surface, 2> pictures_;
    std::array<Surface, 2> results_;  // a tile of texels, and two timestamps below
    std::array<Surface, 2> smaller_;  // the way from a picture to a result
    size_t turn_ = 0;
    uint64_t microseconds_ = 0;
};

}  // namespace CORE
