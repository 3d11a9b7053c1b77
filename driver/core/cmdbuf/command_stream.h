// The batch that is being written. Its memory is write-combined: every dword is stored once, in order, never read back.
#pragma once

#include "driver/core/cmdbuf/commands/encoding.h"

#include <cassert>
#include <span>

namespace CORE {

struct CommandStream {
    uint32_t* base = nullptr;
    uint32_t* next = nullptr;  // a pointer, so that the stores through it can't touch it and it stays in a register
    uint32_t size = 0;         // bytes of the whole buffer
    uint32_t reserve = 0;      // bytes kept free for what ends a batch

    uint32_t Offset() const { return static_cast<uint32_t>(next - base) * sizeof(uint32_t); }

    // Bytes that may be written before the reserve begins.
    uint32_t Room() const {
        const uint32_t used = Offset() + reserve;
        return used < size ? size - used : 0;
    }

    // The caller has made sure of room for all that it writes; only debug builds check again.
    template <Encodable... Commands>
    void Write(const Commands&... commands) {
        (Store(commands.Dwords()), ...);
    }

    // Dwords that a state object has ready.
    void Copy(std::span<const uint32_t> dwords) {
        uint32_t* out = Take(dwords.size());
        for (const uint32_t dword : dwords) *out++ = dword;
    }

private:
    uint32_t* Take(size_t dwords) {
        assert(Offset() + dwords * sizeof(uint32_t) <= size && "more written than room was made for");
        return std::exchange(next, next + dwords);
    }

    // Unrolled and volatile: plain 4-byte stores, never an image on the stack that is then copied.
    template <size_t Count>
    void Store(const std::array<uint32_t, Count>& dwords) {
        uint32_t* out = Take(Count);
        [&]<size_t... At>(std::index_sequence<At...>) {
            (StoreOnce(out[At], dwords[At]), ...);
        }
        (std::make_index_sequence<Count>());
    }

    static void StoreOnce(volatile uint32_t& to, uint32_t dword) { to = dword; }
};

}  // namespace CORE
