// Which address space commands reach memory in. The surface-layout library tells the driver a kind for each access, and
// the GPU holds the driver to it.
#pragma once

#include "companions/surface_layout.h"

#include <algorithm>
#include <array>
#include <cstdint>

namespace host {

// A kind is a place in this list; other accesses share the last kind.
inline constexpr std::array kAddressSpaceKinds = {MemoryUsage::MemoryCopy, MemoryUsage::RegisterLoad,
                                                  MemoryUsage::FenceStore, MemoryUsage::RegisterStore,
                                                  MemoryUsage::PostSyncWrite};

constexpr uint8_t AddressSpaceKindOf(MemoryUsage access) {
    return static_cast<uint8_t>(std::ranges::find(kAddressSpaceKinds, access) - kAddressSpaceKinds.begin());
}

constexpr bool IsGlobalAddress(MemoryUsage access) {
    constexpr std::array kIsGlobal = {false, true, false, false, true, false};
    return kIsGlobal[AddressSpaceKindOf(access)];
}

}  // namespace host
