// The kernel driver's adapter-info block, read and written by the names in adapter_fields.h.
#pragma once

#include "ddi/types.h"

#include <array>
#include <cstddef>
#include <cstring>
#include <string_view>
#include <type_traits>

// The render-core family decides which core serves the adapter.
enum class Family : uint32_t { Kin9 = 12, Kin11 = 15 };

// One value of the block; some lie at odd offsets.
template <class Value>
struct AdapterField {
    uint16_t byte;
};

// One flag of the block: a bit of the 32-bit word at a byte offset.
struct AdapterBit {
    uint16_t byte;
    uint8_t bit;
};

// One slice of the render core and its units.
struct [[gnu::packed]] AdapterSlice {
    struct [[gnu::packed]] Unit {
        uint8_t kind;  // 0: missing
        uint32_t value;
        uint32_t reserved;
    };
    uint8_t enabled;
    uint32_t unitCount;
    std::array<Unit, 21> units;
    uint8_t reserved;
};
static_assert(sizeof(AdapterSlice) == 195);

struct AdapterInfo {
    static constexpr uint32_t kQueriedSize = 4624;
    alignas(8) std::array<std::byte, kQueriedSize + 8> bytes{};

    template <class Value>
    Value Get(AdapterField<Value> field) const {
        Value value;
        std::memcpy(&value, bytes.data() + field.byte, sizeof value);
        return value;
    }
    template <class Value>
    void Set(AdapterField<Value> field, std::type_identity_t<Value> value) {
        std::memcpy(bytes.data() + field.byte, &value, sizeof value);
    }

    bool Has(AdapterBit flag) const { return Get(AdapterField<uint32_t>{flag.byte}) >> flag.bit & 1; }
    void Set(AdapterBit flag, bool on = true) {
        const AdapterField<uint32_t> word{flag.byte};
        const uint32_t mask = 1u << flag.bit;
        Set(word, on ? Get(word) | mask : Get(word) & ~mask);
    }

    template <class Record>
    const Record* At(AdapterField<Record> field) const {
        return reinterpret_cast<const Record*>(bytes.data() + field.byte);
    }

    // Need adapter_fields.h.
    inline std::string_view DriverKeyPath() const;
    inline void SetDriverKeyPath(std::string_view path);
    inline Family RenderCoreFamily() const;
    inline bool GpuUsesCpuAddresses() const;  // the GPU sees memory where the CPU does
};
