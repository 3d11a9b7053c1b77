// The batch that is being written.
#pragma once

#include "driver/common/debug_only.h"
#include "driver/common/write_combined.h"
#include "driver/core/hardware/commands/encoding.h"

#include <cassert>

namespace CORE {

struct CommandStream {
    CommandStream() = default;
    // Both in bytes; the reserve is kept free for what ends a batch.
    CommandStream(uint32_t* start, uint32_t bytes, uint32_t reserve)
        : base(start), next(start), end(start + (bytes - reserve) / sizeof *start), size(bytes) {}

    uint32_t* base = nullptr;
    uint32_t* next = nullptr;  // a pointer, so that the stores through it can't touch it and it stays in a register
    uint32_t* end = nullptr;   // where the reserve begins
    uint32_t size = 0;         // bytes of the whole buffer
    [[no_unique_address]] DebugOnly<uint32_t> promised = UINT32_MAX;  // where the room ends that was asked for

    uint32_t Offset() const { return static_cast<uint32_t>(next - base) * sizeof(uint32_t); }

    // Bytes that may be written before the reserve begins.
    uint32_t Room() const { return next < end ? static_cast<uint32_t>(end - next) * sizeof(uint32_t) : 0; }

    // The caller has made sure of room for all that it writes; only debug builds check again.
    template <Encodable... Commands>
    [[gnu::always_inline]] void Write(const Commands&... commands) {
        (StoreDwords(Take(commands.Dwords().size()), commands.Dwords()), ...);
    }

    // A command that lists so many entries behind its head.
    template <Encodable Head, class EntryAt>
    [[gnu::always_inline]] void WriteList(const Head& head, uint32_t count, const EntryAt& entryAt) {
        constexpr size_t kHead = sizeof(head.Dwords()) / sizeof(uint32_t);
        constexpr size_t kEntry = sizeof(entryAt(0).Dwords()) / sizeof(uint32_t);
        uint32_t* to = Take(kHead + count * kEntry);
        StoreDwords(to, head.Dwords());
        to += kHead;
        for (uint32_t i = 0; i < count; ++i, to += kEntry) StoreDwords(to, entryAt(i).Dwords());
    }

    // Dwords that a state object has ready: an array or a span.
    template <class Dwords>
    void WriteReady(const Dwords& dwords) {
        CopyDwords(Take(dwords.size()), dwords.data(), dwords.size());
    }

    // What is written next may take so much.
    void Promise(uint32_t bytes) { promised.Set(Offset() + bytes); }

    // Goes on behind what stands there from an earlier batch.
    void Keep(uint32_t bytes) { next += bytes / sizeof *next; }

private:
    [[gnu::always_inline]] uint32_t* Take(size_t dwords) {
        assert(Offset() + dwords * sizeof(uint32_t) <= size && "more written than there is room");
        assert(Offset() + dwords * sizeof(uint32_t) <= promised.Get() && "more written than room was asked for");
        return std::exchange(next, next + dwords);
    }
};

}  // namespace CORE
