// The CPU's access to resources while the GPU is late.
#pragma once

#define CORE kin9
#define CORE_FAMILY 9
#include "driver/core/cmdbuf/commands/mi.h"
#include "driver/core/cmdbuf/space.h"
#include "driver/core/draw/call_recorder.h"
#include "driver/core/memory/gpu_access.h"
#include "driver/core/resources/resource.h"
#include "tests/device_test.h"

#include <cstring>
#include <numeric>
#include <vector>

using Bytes = std::vector<uint8_t>;

// Different in every place, and for every seed.
inline Bytes Pattern(size_t size, uint32_t seed) {
    Bytes bytes(size);
    std::ranges::generate(bytes, [value = seed * 2654435761u + 1]() mutable {
        value = value * 1664525 + 1013904223;
        return static_cast<uint8_t>(value >> 24);
    });
    return bytes;
}

// Adds a command to the batch that copies a dword as soon as the GPU gets there. Devices and resources of both families
// hold the same fields, so that these can be Kin9's.
inline void CopyDwordByGpu(kin9::Device& core, kin9::Resource& to, uint32_t toByte, kin9::Resource& from,
                           uint32_t fromByte) {
    kin9::ReferenceAllocation(core, to.main, true);
    kin9::ReferenceAllocation(core, from.main, false);
    core.commands.stream.Write(kin9::MiCopyMemMem{kin9::AddressOf(to.main, toByte),
                                                  kin9::AddressOf(from.main, from.currentOffset + fromByte),
                                                  IsGlobalAddress(core, MemoryUsage::MemoryCopy)});
}

class AccessTest : public DeviceTest {
protected:
    AccessTest() { adapter.kernel.SetGpuPace(host::Pace::Late); }

    // What the GPU finds when it runs the batch. The size is a multiple of 4.
    void ReadByGpu(D3D10DDI_HRESOURCE resource, uint32_t size, uint32_t at = 0) {
        for (uint32_t byte = 0; byte < size; byte += 4) {
            if (core.commands.stream.Room() < kin9::kKeptFreeCommands) device.Flush(0, 0);
            CopyDwordByGpu(core, *kin9::ResourceFrom(seen), seenBytes + byte, *kin9::ResourceFrom(resource), at + byte);
        }
        seenBytes += size;
    }

    // All that the GPU has read so far, in order.
    Bytes Seen() {
        const Bytes bytes = Mapped(seen, seenBytes);
        seenBytes = 0;
        return bytes;
    }

    Bytes Mapped(D3D10DDI_HRESOURCE buffer, uint32_t size) {
        const auto mapped = device.Map(buffer, D3D10_DDI_MAP_READ);
        if (!mapped.pData) return {};
        const auto* bytes = static_cast<const uint8_t*>(mapped.pData);
        const Bytes copy(bytes, bytes + size);
        device.Unmap(buffer);
        return copy;
    }

    void Write(D3D10DDI_HRESOURCE buffer, D3D10_DDI_MAP type, const Bytes& bytes, uint32_t at = 0) {
        const auto mapped = device.Map(buffer, type);
        ASSERT_TRUE(mapped.pData);
        std::memcpy(static_cast<uint8_t*>(mapped.pData) + at, bytes.data(), bytes.size());
        device.Unmap(buffer);
    }

    static constexpr UINT kSeenSize = 1 << 20;
    const D3D10DDI_HRESOURCE seen = device.Create(host::Buffer{.size = kSeenSize, .usage = D3D10_DDI_USAGE_STAGING});
    uint32_t seenBytes = 0;
    kin9::Device& core = kin9::DeviceFrom(device.tables.hDevice);
};

template <class... Ranges>
Bytes Joined(const Ranges&... ranges) {
    Bytes all;
    (all.insert(all.end(), ranges.begin(), ranges.end()), ...);
    return all;
}
