// Every record once, so that each family proves its encodings.
#include "driver/core/hardware/records/blend.h"
#include "driver/core/hardware/records/interface_descriptor.h"
#include "driver/core/hardware/records/sampler.h"
#include "driver/core/hardware/records/surface_state.h"
#include "driver/core/hardware/records/uav_parameters.h"
#include "driver/core/hardware/records/viewport.h"

namespace CORE {
namespace {

// Checks at compile time the surface fields that are split over several places, each time starting
// from the null surface.
constexpr SurfaceState WithEntries(uint32_t count) {
    SurfaceState state;
    state.SetEntryCount(count);
    return state;
}
static_assert(WithEntries(1).dwords[2] == 0 && WithEntries(1).EntryCount() == 1);
// The last index, 1 << 21, is stored, not the count. Its bit lies above the 7 + 14 bits of dword
// 2, so only dword 3 changes.
static_assert(WithEntries((1 << 21) + 1).dwords[2] == 0 && WithEntries((1 << 21) + 1).dwords[3] == 1 << 21);
static_assert(WithEntries(0x7654321).EntryCount() == 0x7654321);

constexpr SurfaceState WithFormat(uint32_t code) {
    SurfaceState state;
    state.SetFormat(SurfaceFormat(code));
    return state;
}
// Bit 12 of the code goes to bit 27, and 0xD7 to bits 26 to 18.
static_assert(WithFormat(0x10D7).dwords[0] == 0xEB5D4000 && WithFormat(0x10D7).Format() == SurfaceFormat(0x10D7));

}  // namespace
}  // namespace CORE
