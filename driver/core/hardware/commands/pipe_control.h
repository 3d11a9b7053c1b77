// Flushes, invalidations and stalls, and the value that the GPU stores once the work before them is done.
#pragma once

#include "driver/core/hardware/commands/encoding.h"

namespace CORE {

enum PipeControlFlags : uint32_t {
    DepthCacheFlush = 1u << 0,
    StallAtPixelScoreboard = 1u << 1,
    StateInvalidate = 1u << 2,
    ConstantInvalidate = 1u << 3,
    VertexFetchInvalidate = 1u << 4,
    DataCacheFlush = 1u << 5,
    IndirectStatePointersDisable = 1u << 9,
    TextureInvalidate = 1u << 10,
    InstructionInvalidate = 1u << 11,
    RenderTargetFlush = 1u << 12,
    DepthStall = 1u << 13,
    WriteImmediate = 1u << 14,  // post-sync writes: one of these three
    WriteDepthCount = 2u << 14,
    WriteTimestamp = 3u << 14,
    PostSyncMask = 3u << 14,
    MediaStateClear = 1u << 16,
    TlbInvalidate = 1u << 18,
    CsStall = 1u << 20,
    TileCacheFlush = 1u << 28,  // Kin11
};

// PIPE_CONTROL
struct PipeControl {
    uint32_t flags = 0;      // PipeControlFlags
    GpuAddress address = 0;  // of the post-sync write
    uint64_t value = 0;      // what WriteImmediate stores
    bool global = false;     // the address lies in the global address space

    constexpr std::array<uint32_t, 6> Dwords() const {
        return {0x7A000004,     flags | Bit<24>(AddressTypeBit()), LowHalf(address), HighHalf(address), LowHalf(value),
                HighHalf(value)};
    }

private:
    // Kin11 wants the bit beside stalls and state invalidations too, where no write gives it a meaning.
    constexpr bool AddressTypeBit() const {
        if (flags & PostSyncMask) return global;
        return kFamily == Family::Kin11 && flags & (CsStall | StateInvalidate);
    }
};

static_assert(Encodes(PipeControl{CsStall | StallAtPixelScoreboard}, 0x7A000004, ByFamily(0x00100002, 0x01100002), 0, 0,
                      0, 0));
static_assert(Encodes(PipeControl{CsStall | RenderTargetFlush | WriteImmediate, 0x4'0000'1000, 0x5'0000'0007, true},
                      0x7A000004, 0x01105000, 0x00001000, 4, 7, 5));

}  // namespace CORE
