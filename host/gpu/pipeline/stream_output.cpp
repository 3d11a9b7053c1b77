/*
 * Appends the vertices of primitives to as many as four buffers, laid out by the stream-out
 * command and the declaration list, and tells which stream goes on to the rasterizer. Write
 * gathers the buffers that a stream's declarations name, then stores primitives in order until one
 * finds no room. The offsets it moves belong to the GpuContext, so the next call goes on where
 * this one stopped. The command is read once, in the constructor, while declarations and buffers
 * are looked up at each Write.
 */
#include "host/gpu/pipeline/stream_output.h"

#include "host/gpu/commands/state_codes.h"

#include <algorithm>

namespace host {

StreamOutput::StreamOutput(GpuContext& gpu)
    : gpu_(gpu), command_(gpu.RememberedOrZero(code::kStreamOut)), isOn_(Bits(command_[1], 31, 31)) {}

bool StreamOutput::RendersAny() const {
    // With stream output on, nothing is drawn if bit 30 is set or if the chosen stream is 3.
    constexpr uint32_t kNoStream = 3;
    return !isOn_ || (!Bits(command_[1], 30, 30) && Bits(command_[1], 28, 27) != kNoStream);
}

bool StreamOutput::Renders(uint32_t stream) const {
    return isOn_ ? RendersAny() && Bits(command_[1], 28, 27) == stream : stream == 0;
}

std::vector<StreamOutput::Declaration> StreamOutput::DeclarationsOf(uint32_t stream) const {
    const std::vector<uint32_t>& list = gpu_.outputDeclarations;
    if (list.empty()) throw Refusal{"3DSTATE_SO_DECL_LIST has to come first"};
    // Each stream has a byte in this dword, and bit 5 of it skips one pair of slots, so
    // declarations count from slot 0 or slot 2.
    const uint32_t firstSlot = Bits(command_[2], 8 * stream + 5, 8 * stream + 5) * 2;
    std::vector<Declaration> declarations(list[2] >> 8 * stream & 0xFF);
    for (uint32_t i = 0; i < declarations.size(); ++i) {
        // Two dwords hold the i-th declaration of four streams, 16 bits each: for i = 2 and stream
        // 3 that is the upper half of dword 3 + 4 + 1 = 8.
        const size_t dword = 3 + 2 * i + stream / 2;
        if (dword >= list.size()) throw Refusal{"3DSTATE_SO_DECL_LIST is shorter than it says"};
        const uint32_t entry = list[dword] >> stream % 2 * 16 & 0xFFFF;
        declarations[i] = {Bits(entry, 13, 12), firstSlot + Bits(entry, 9, 4), Bits(entry, 3, 0),
                           Bits(entry, 11, 11) != 0};
    }
    return declarations;
}

void StreamOutput::Write(uint32_t stream, const PrimitiveList& primitives) {
    if (!isOn_ || !primitives.Count()) return;
    const std::vector<Declaration> declarations = DeclarationsOf(stream);
    uint32_t used = 0;
    for (const Declaration& declaration : declarations) used |= 1u << declaration.buffer;
    if (!used) return;
    // Looked at for all used buffers before the first store, so that this refusal leaves no
    // primitive half written.
    ForEachBit(used, [&](uint32_t buffer) {
        const auto& [address, size, offset, record] = gpu_.outputBuffers[buffer];
        if (gpu_.renderCache.Of({address, address + size}) == RenderCache::State::Unflushed)
            throw Refusal{"puts vertices beneath what a cache still holds, at " + Hex(address)};
    });

    uint32_t written = 0;
    for (uint32_t i = 0; i < primitives.Count(); ++i) {
        // A primitive is written as a whole or not at all. A buffer that is missing has no room.
        const auto hasRoom = [&](uint32_t buffer) {
            const OutputBuffer& target = gpu_.outputBuffers[buffer];
            // The sum is taken in 64 bits so that it can't wrap. An exact fit is enough: from
            // offset 80, three vertices of 16 bytes end at 128, which a buffer of 128 bytes still
            // holds.
            return target.address &&
                   target.offset + uint64_t{primitives.verticesEach} * StrideOf(buffer) <= target.size;
        };
        bool fits = true;
        ForEachBit(used, [&](uint32_t buffer) { fits &= hasRoom(buffer); });
        // One full buffer stops the others too, which keeps them at the same number of primitives.
        if (!fits) break;
        WritePrimitive(primitives, i, declarations);
        // Offsets move after the whole primitive is stored, because WritePrimitive places its
        // vertices relative to them.
        ForEachBit(used, [&](uint32_t buffer) {
            gpu_.outputBuffers[buffer].offset += primitives.verticesEach * StrideOf(buffer);
        });
        ++written;
    }
    ForEachBit(used, [&](uint32_t buffer) {
        const OutputBuffer& target = gpu_.outputBuffers[buffer];
        if (target.address && target.record) gpu_.Store(target.record, target.offset);
    });
    if (!Bits(command_[1], 25, 25)) return;
    // The second counter also takes in the primitives that found no room, so the difference tells
    // how many were left out.
    gpu_.registers.Count(reg::kStreamPrimitivesWritten + 8 * stream, written);
    gpu_.registers.Count(reg::kStreamPrimitivesNeeded + 8 * stream, primitives.Count());
}

uint32_t StreamOutput::StrideOf(uint32_t buffer) const {
    // Two strides share a dword: that of buffer 3 is in the upper half of dword 3 + 1 = 4.
    return command_[3 + buffer / 2] >> buffer % 2 * 16 & 0xFFF;
}

void StreamOutput::WritePrimitive(const PrimitiveList& primitives, uint32_t primitive,
                                  const std::vector<Declaration>& declarations) const {
    const Slot* const* vertices = primitives.At(primitive);
    for (uint32_t vertex = 0; vertex < primitives.verticesEach; ++vertex) {
        // The next free byte within the vertex, for each buffer. It starts again at 0 with each
        // vertex, as the stride sets the distance between vertices.
        std::array<uint32_t, 4> next{};
        for (const auto& [buffer, slot, mask, isHole] : declarations) {
            const OutputBuffer& target = gpu_.outputBuffers[buffer];
            const uint64_t at = target.address + target.offset + uint64_t{vertex} * StrideOf(buffer);
            for (uint32_t i = 0; i < 4; ++i) {
                if (!(mask >> i & 1)) continue;
                // A hole, or a slot that the primitives don't have, stores nothing but still takes
                // its four bytes, so that what follows keeps its place. A first mask of 0b1011
                // puts components 0, 1 and 3 at bytes 0, 4 and 8.
                if (!isHole && slot < primitives.slots) gpu_.Store(at + next[buffer], vertices[vertex][slot][i]);
                next[buffer] += 4;
            }
        }
    }
}

}  // namespace host
