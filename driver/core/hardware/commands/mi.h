// Commands of the command streamer itself: registers, memory, predicates and the flow of batches.
#pragma once

#include "driver/core/hardware/commands/encoding.h"
#include "driver/core/hardware/registers.h"

namespace CORE {

// In all of them `global` says that the address lies in the global address space.

// MI_NOOP
struct MiNoop {
    constexpr std::array<uint32_t, 1> Dwords() const { return {0}; }
};

// MI_SET_PREDICATE: the commands that follow obey the predicate, or stop obeying it.
struct MiSetPredicate {
    bool obey = false;

    constexpr std::array<uint32_t, 1> Dwords() const { return {0x00800000u | (obey ? 3 : 0)}; }
};
static_assert(Encodes(MiSetPredicate{true}, 0x00800003) && Encodes(MiSetPredicate{false}, 0x00800000));

// MI_WAIT_FOR_EVENT, and the display wait that took its place on Kin11: waits for the flip of a display pipe.
struct MiWaitForFlip {
    uint32_t pipe = 0;

    constexpr std::array<uint32_t, 1> Dwords() const {
        if constexpr (kFamily == Family::Kin11) return {0x02000000 | Bits<5, 0>(pipe)};
        return {0x01800000 | Bit<1>(pipe == 1) | Bit<9>(pipe == 2) | Bit<15>(pipe == 3)};
    }
};
static_assert(Encodes(MiWaitForFlip{3}, ByFamily(0x01808000, 0x02000003)));

// MI_ARB_CHECK: lets the kernel driver preempt here (Kin9, after compute work).
struct MiArbCheck {
    constexpr std::array<uint32_t, 1> Dwords() const { return {0x02800000}; }
};

// MI_RS_CONTROL: starts or stops the resource streamer, which serves hardware binding tables.
struct MiRsControl {
    bool start = false;

    constexpr std::array<uint32_t, 1> Dwords() const { return {0x03000000 | Bit<0>(start)}; }
};

// MI_BATCH_BUFFER_END
struct MiBatchBufferEnd {
    constexpr std::array<uint32_t, 1> Dwords() const { return {0x05000000}; }
};

// MI_BATCH_BUFFER_START: runs a second-level batch, whose end returns here.
struct MiBatchBufferStart {
    GpuAddress address = 0;

    constexpr std::array<uint32_t, 3> Dwords() const { return {0x18C00101, LowHalf(address), HighHalf(address)}; }
};

// MI_PREDICATE: compares the predicate's sources, joins the outcome to the last one, and takes it over or not.
enum class PredicateLoad : uint8_t { Keep = 0, Take = 2, TakeInverted = 3 };
enum class PredicateCombine : uint8_t { Set = 0, And = 1, Or = 2 };
enum class PredicateCompare : uint8_t { SourcesEqual = 2, DeltasEqual = 3 };

struct MiPredicate {
    PredicateLoad load = PredicateLoad::Take;
    PredicateCombine combine = PredicateCombine::Set;
    PredicateCompare compare = PredicateCompare::SourcesEqual;

    constexpr std::array<uint32_t, 1> Dwords() const {
        return {0x06000000 | Bits<7, 6>(load) | Bits<4, 3>(combine) | Bits<1, 0>(compare)};
    }
};
static_assert(Encodes(MiPredicate{}, 0x06000082));
static_assert(Encodes(MiPredicate{PredicateLoad::TakeInverted, PredicateCombine::And, PredicateCompare::DeltasEqual},
                      0x060000CB));

// MI_STORE_DATA_IMM of one 64-bit value at a multiple of 8: fences, offsets of stream output.
struct MiStoreQword {
    GpuAddress address = 0;
    uint64_t value = 0;
    bool global = false;

    constexpr std::array<uint32_t, 5> Dwords() const {
        return {0x10200003 | Bit<22>(global), LowHalf(address) & ~7u, HighHalf(address), LowHalf(value),
                HighHalf(value)};
    }
};
static_assert(Encodes(MiStoreQword{0x4'0000'1018, 0x1'0000'0002, true}, 0x10600003, 0x00001018, 4, 2, 1));

// MI_STORE_DATA_IMM of several dwords; `count` of them follow.
struct MiStoreDwords {
    uint32_t count = 0;
    GpuAddress address = 0;
    bool global = false;
    bool clearColor = false;  // set for the four dwords of a clear colour

    constexpr std::array<uint32_t, 3> Dwords() const {
        return {0x10000000 | Bit<22>(global) | Bit<10>(clearColor) | Bits<9, 0>(count + 1), LowHalf(address) & ~3u,
                HighHalf(address)};
    }
};
static_assert(Encodes(MiStoreDwords{.count = 4, .clearColor = true}, 0x10000405, 0, 0));

// MI_LOAD_REGISTER_IMM
struct MiLoadRegisterImm {
    Register target{};
    uint32_t value = 0;

    constexpr std::array<uint32_t, 3> Dwords() const { return {0x11000001, static_cast<uint32_t>(target), value}; }
};

// MI_STORE_REGISTER_MEM
struct MiStoreRegisterMem {
    Register source{};
    GpuAddress address = 0;
    bool global = false;

    constexpr std::array<uint32_t, 4> Dwords() const {
        return {0x12000002 | Bit<22>(global), static_cast<uint32_t>(source), LowHalf(address), HighHalf(address)};
    }
};

// MI_LOAD_REGISTER_MEM
struct MiLoadRegisterMem {
    Register target{};
    GpuAddress address = 0;
    bool global = false;
    bool moreFollow = false;  // all loads of a group but the last may finish later

    constexpr std::array<uint32_t, 4> Dwords() const {
        return {0x14800002 | Bit<22>(global) | Bit<21>(moreFollow), static_cast<uint32_t>(target), LowHalf(address),
                HighHalf(address)};
    }
};

// MI_COPY_MEM_MEM: copies one dword.
struct MiCopyMemMem {
    GpuAddress destination = 0;
    GpuAddress source = 0;
    bool global = false;

    constexpr std::array<uint32_t, 5> Dwords() const {
        return {0x17000003 | Bit<22>(global) | Bit<21>(global), LowHalf(destination), HighHalf(destination),
                LowHalf(source), HighHalf(source)};
    }
};

}  // namespace CORE
