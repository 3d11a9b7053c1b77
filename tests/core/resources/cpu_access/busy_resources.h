// Resources that the GPU reads late, while the CPU goes on writing them.
#pragma once

#include "driver/core/cmdbuf/space.h"
#include "driver/core/hardware/commands/mi.h"
#include "driver/core/resources/resource.h"
#include "tests/core/core_test.h"
#include "tests/resource_contents.h"

namespace CORE {

// Adds a command to the batch that copies a dword as soon as the GPU gets there.
inline void CopyDwordByGpu(Device& core, D3D10DDI_HRESOURCE to, uint32_t toByte, D3D10DDI_HRESOURCE from,
                           uint32_t fromByte) {
    ASSERT_EQ(EnsureSpace(core, {.commands = SizeOf<MiCopyMemMem>}), S_OK);
    Resource &target = *ResourceFrom(to), &source = *ResourceFrom(from);
    ReferenceAllocation(core, target.main, true);
    ReferenceAllocation(core, source.main, false);
    core.commands.stream.Write(MiCopyMemMem{AddressOf(target.main, toByte),
                                            AddressOf(source.main, source.currentOffset + fromByte),
                                            IsGlobalAddress(core, MemoryUsage::MemoryCopy)});
}

class BusyResourceTest : public CoreTest {
protected:
    BusyResourceTest() { adapter.kernel.SetGpuPace(host::Pace::Late); }

    // What the GPU finds when it runs the batch. The size is a multiple of 4.
    void ReadByGpu(D3D10DDI_HRESOURCE resource, uint32_t size, uint32_t at = 0) {
        for (uint32_t byte = 0; byte < size; byte += 4)
            CopyDwordByGpu(core, seen, seenBytes + byte, resource, at + byte);
        seenBytes += size;
    }

    // All that the GPU has read so far, in order.
    ByteVector Seen() { return ReadMapped(device, seen, {std::exchange(seenBytes, 0)}); }

    static constexpr UINT kSeenSize = 1 << 20;
    const D3D10DDI_HRESOURCE seen = device.Create(host::Buffer{.size = kSeenSize, .usage = D3D10_DDI_USAGE_STAGING});
    uint32_t seenBytes = 0;
};

}  // namespace CORE
