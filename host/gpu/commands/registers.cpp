/*
 * Holds the table of registers that batches may name and finds the entry that covers an offset. An
 * entry spans one or more dwords, so the search looks for the last entry that starts at or before
 * the offset and then checks that the offset lies within it. This needs the table to be sorted by
 * offset, which the static_assert enforces when an entry is added.
 */
#include "host/gpu/commands/registers.h"

#include <algorithm>

namespace host {
namespace {

// Short names that keep the table's columns narrow.
constexpr auto kOn9 = Core::Kin9;
constexpr auto kOn11 = Core::Kin11;
constexpr auto kOnBoth = Core::Both;

// clang-format off
constexpr RegisterInfo kRegisters[] = {
    {0x2248, 1, kOnBoth, false, "media workaround"},
    {0x2290, 2, kOnBoth, false, "CS_INVOCATION_COUNT"},
    {0x2300, 2, kOnBoth, false, "HS_INVOCATION_COUNT"},
    {0x2308, 2, kOnBoth, false, "DS_INVOCATION_COUNT"},
    {0x2310, 2, kOnBoth, false, "IA_VERTICES_COUNT"},
    {0x2318, 2, kOnBoth, false, "IA_PRIMITIVES_COUNT"},
    {0x2320, 2, kOnBoth, false, "VS_INVOCATION_COUNT"},
    {0x2328, 2, kOnBoth, false, "GS_INVOCATION_COUNT"},
    {0x2330, 2, kOnBoth, false, "GS_PRIMITIVES_COUNT"},
    {0x2338, 2, kOnBoth, false, "CL_INVOCATION_COUNT"},
    {0x2340, 2, kOnBoth, false, "CL_PRIMITIVES_COUNT"},
    {0x2348, 2, kOnBoth, false, "PS_INVOCATION_COUNT"},
    {0x2400, 2, kOnBoth, false, "MI_PREDICATE_SRC0"},
    {0x2408, 2, kOnBoth, false, "MI_PREDICATE_SRC1"},
    {0x2418, 1, kOnBoth, false, "MI_PREDICATE_RESULT"},
    {0x2420, 1, kOnBoth, false, "3DPRIM_END_OFFSET"},
    {0x2430, 1, kOnBoth, false, "start vertex"},
    {0x2434, 1, kOnBoth, false, "vertex count"},
    {0x2438, 1, kOnBoth, false, "instance count"},
    {0x243C, 1, kOnBoth, false, "start instance"},
    {0x2440, 1, kOnBoth, false, "base vertex"},
    {0x2478, 2, kOn11,   false, "CPS_INVOCATION_COUNT"},
    {0x2500, 1, kOnBoth, false, "GPGPU_DISPATCHDIMX"},
    {0x2504, 1, kOnBoth, false, "GPGPU_DISPATCHDIMY"},
    {0x2508, 1, kOnBoth, false, "GPGPU_DISPATCHDIMZ"},
    {0x2580, 1, kOn11,   true,  "preemption control"},
    {0x2600, 1, kOn9,    false, "dispatch workaround"},
    {0x2630, 2, kOnBoth, false, "general purpose 6"},
    {0x5200, 8, kOnBoth, false, "SO_NUM_PRIMS_WRITTEN"},    // a pair for each stream
    {0x5240, 8, kOnBoth, false, "SO_PRIM_STORAGE_NEEDED"},
    {0x7000, 1, kOn9,    true,  "stencil optimisation"},
    {0x7004, 1, kOnBoth, true,  "cache mode"},
    {0x7008, 1, kOn9,    true,  "slice hashing"},
    {0x7034, 1, kOnBoth, false, "L3 partition"},
    {0x7300, 1, kOn11,   true,  "batch start"},
    {0x7304, 1, kOn9,    true,  "pipeline switch"},
    {0x7308, 1, kOn11,   true,  "batch start"},
    {0xB0A4, 1, kOnBoth, false, "L3 partition, second value"},
    {0xE48C, 1, kOn11,   true,  "pipeline switch"},
    {0xE660, 1, kOn11,   false, "before compute"},
};
// clang-format on

static_assert(std::ranges::is_sorted(kRegisters, {}, &RegisterInfo::offset));

}  // namespace

const RegisterInfo* FindRegister(uint32_t offset, Core core) {
    // The first entry that starts beyond the offset; the one before it is the candidate. For
    // 0x2294 that is 0x2300, so the candidate is 0x2290.
    const auto* next = std::ranges::upper_bound(kRegisters, offset, {}, &RegisterInfo::offset);
    // The offset lies before the first entry, so there is nothing at next[-1].
    if (next == kRegisters) return nullptr;
    const RegisterInfo& found = next[-1];
    // Two dwords from 0x2290 end at 0x2298: 0x2294 is inside, 0x2298 is not, and 0x2292 fails
    // because it is not at a dword.
    const bool inside = offset % 4 == 0 && offset < found.offset + found.dwords * 4u;
    return inside && Includes(found.cores, core) ? &found : nullptr;
}

}  // namespace host
