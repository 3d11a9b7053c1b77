// The dynamic profile library puts functions of its own in front of those of a driver and its runtime. All devices of
// the process share its tables, which it writes in place at any time. All are null until a library is loaded.
#pragma once

#include "companions/profile_library.h"
#include "ddi/table_lengths.h"

#include <array>
#include <atomic>
#include <bit>

// Of an entry in its table.
template <class Table, class Function>
uint32_t PlaceOf(Function Table::* entry) {
    return std::bit_cast<uint32_t>(entry) / sizeof(void*);
}

// What was read of an entry: null, or the function to call. By then the entry may hold another.
class LibraryHook {
public:
    LibraryHook(const std::atomic<void*>& entry) : function_(entry.load(std::memory_order_relaxed)) {}

    explicit operator bool() const { return function_ != nullptr; }

    template <class... Arguments>
    uint32_t operator()(Arguments... arguments) const {
        return reinterpret_cast<uint32_t(DDI_CALL*)(Arguments...)>(function_)(arguments...);
    }

private:
    void* function_;
};

// How many bytes an answer asks for. A failure, which is negative, wants none.
inline uint32_t BytesWanted(uint32_t answer) {
    return static_cast<int32_t>(answer) < 0 ? 0 : answer;
}

template <size_t count>
using HookTable = std::array<std::atomic<void*>, count>;

struct ProfileHooks {
    // In the order of the runtime's tables, but for two: a relocation has an entry for each length of the device
    // functions' table, and the DXGI functions' older order is kept.
    HookTable<kProfileDeviceHooks> device{};
    HookTable<kProfileDxgiHooks> dxgi{};
    HookTable<kProfileCoreLayerHooks> coreLayer{};

    // The library has refused to have them in a device, and isn't asked again until it makes a new offer.
    std::atomic<bool> areRefused = false;

    void Clear();

    LibraryHook OfDeviceFunction(uint32_t slot) const {
        return device[slot < DeviceSlot::RelocateDeviceFuncs ? slot : slot + 3];
    }
    LibraryHook OfRelocation(uint32_t interfaceVersion) const;
    LibraryHook OfDxgiFunction(uint32_t slot, uint32_t interfaceVersion) const;
};
extern constinit ProfileHooks profileHooks;
