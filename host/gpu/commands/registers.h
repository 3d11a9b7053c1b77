// The registers that batches may name.
#pragma once

#include "host/gpu/commands/commands.h"

#include <array>
#include <cstdint>

namespace host {

// One row of the table that FindRegister searches; a row can cover several registers that lie side
// by side.
struct RegisterInfo {
    uint16_t offset;
    // Length in dwords from offset on: 2 for a counter of 64 bits, 8 for four such counters.
    uint8_t dwords;
    Core cores;
    bool masked;  // bits 31 to 16 of a written value choose which of bits 15 to 0 take effect
    const char* name;
};

// Null for a register that this family's batches do not use.
const RegisterInfo* FindRegister(uint32_t offset, Core core);

// Register values by byte offset, all 0 at first. Nothing here checks an offset against the table
// of FindRegister.
class Registers {
public:
    uint32_t Get(uint32_t offset) const { return values_[Index(offset)]; }
    void Set(uint32_t offset, uint32_t value) { values_[Index(offset)] = value; }
    // The low half lies at the offset, the high half 4 bytes on.
    uint64_t GetWide(uint32_t offset) const { return Get(offset) | uint64_t{Get(offset + 4)} << 32; }
    // Adds to a counter of 64 bits.
    void Count(uint32_t offset, uint64_t more) {
        // Summed in 64 bits so that the carry reaches the high half: 0xFFFFFFFF + 1 leaves 0 in
        // the low dword and 1 in the high.
        const uint64_t sum = GetWide(offset) + more;
        Set(offset, static_cast<uint32_t>(sum));
        Set(offset + 4, static_cast<uint32_t>(sum >> 32));
    }

private:
    static constexpr uint32_t kSpace = 0x10000;
    // Wraps at 64 KiB, so each offset gives a valid index: 0x2290 and 0x12290 both give 0x8A4. The
    // lowest two bits drop out.
    static constexpr uint32_t Index(uint32_t offset) { return offset % kSpace / 4; }
    std::array<uint32_t, kSpace / 4> values_{};
};

namespace reg {
inline constexpr uint32_t kComputeInvocations = 0x2290;
inline constexpr uint32_t kHullInvocations = 0x2300;
inline constexpr uint32_t kDomainInvocations = 0x2308;
inline constexpr uint32_t kInputVertices = 0x2310;
inline constexpr uint32_t kInputPrimitives = 0x2318;
inline constexpr uint32_t kVertexInvocations = 0x2320;
inline constexpr uint32_t kGeometryInvocations = 0x2328;
inline constexpr uint32_t kGeometryPrimitives = 0x2330;
inline constexpr uint32_t kClipperInvocations = 0x2338;
inline constexpr uint32_t kClipperPrimitives = 0x2340;
inline constexpr uint32_t kPixelInvocations = 0x2348;
inline constexpr uint32_t kPredicateSource0 = 0x2400;
inline constexpr uint32_t kPredicateSource1 = 0x2408;
// GpuContext::Predicate reads bit 0 of it.
inline constexpr uint32_t kPredicateResult = 0x2418;
inline constexpr uint32_t kDrawAutoSize = 0x2420;
inline constexpr uint32_t kStartVertex = 0x2430;
inline constexpr uint32_t kVertexCount = 0x2434;
inline constexpr uint32_t kInstanceCount = 0x2438;
inline constexpr uint32_t kStartInstance = 0x243C;
inline constexpr uint32_t kBaseVertex = 0x2440;
inline constexpr uint32_t kGroupsX = 0x2500;
inline constexpr uint32_t kGroupsY = 0x2504;
inline constexpr uint32_t kGroupsZ = 0x2508;
// The second stream's counter is at 0x5208, the fourth's at 0x5218.
inline constexpr uint32_t kStreamPrimitivesWritten = 0x5200;  // of the first stream; 8 bytes each
inline constexpr uint32_t kStreamPrimitivesNeeded = 0x5240;
inline constexpr uint32_t kStencilOptimisation = 0x7000;
}  // namespace reg

}  // namespace host
