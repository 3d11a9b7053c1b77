/*
 * Steps back from a shader's tokens, byte by byte, to the beginning of the container around them,
 * then walks the container's chunk table and copies out the debug chunk. Offsets and sizes found
 * in the data are compared with the bytes at hand before they are followed.
 */
#include "driver/core/shaders/debug_info.h"

#include "platform/memory.h"

#include <algorithm>
#include <cstring>
#include <span>

namespace CORE {
namespace {

// The first character lands in the lowest byte, as WordAt reads it on a little-endian CPU: "DXBC"
// becomes 0x43425844.
constexpr uint32_t Code(const char (&text)[5]) {
    return uint32_t{static_cast<uint8_t>(text[3])} << 24 | static_cast<uint8_t>(text[2]) << 16 |
           static_cast<uint8_t>(text[1]) << 8 | static_cast<uint8_t>(text[0]);
}

constexpr size_t kFarthest = 65536;  // that a container's beginning is looked for
constexpr size_t kSizeAt = 24, kChunkCountAt = 28, kChunksAt = 32;
constexpr size_t kChunkHeader = 8;  // code and size

// Copies instead of dereferencing, because the search tries offsets of any alignment. The caller
// makes sure that four bytes are there.
uint32_t WordAt(std::span<const std::byte> bytes, size_t offset) {
    uint32_t word;
    std::memcpy(&word, bytes.data() + offset, sizeof word);
    return word;
}

std::vector<std::byte> DebugChunkOf(std::span<const std::byte> container) {
    const size_t count = WordAt(container, kChunkCountAt);
    // Dividing the room avoids an overflow of count times 4. A container of 100 bytes has room for
    // 17 offsets.
    if (count > (container.size() - kChunksAt) / sizeof(uint32_t)) return {};
    for (size_t i = 0; i < count; ++i) {
        const size_t offset = WordAt(container, kChunksAt + i * sizeof(uint32_t));
        if (offset > container.size() - kChunkHeader || WordAt(container, offset) != Code("SPDB")) continue;
        const size_t size = WordAt(container, offset + sizeof(uint32_t));
        // The check above ensures that the offset is at most the size less 8, so this subtraction
        // can't wrap.
        if (size > container.size() - kChunkHeader - offset) return {};
        const auto chunk = container.subspan(offset, kChunkHeader + size);
        return {chunk.begin(), chunk.end()};
    }
    return {};
}

}  // namespace

std::vector<std::byte> FindDebugInfo(const uint32_t* code) {
    const auto* const tokens = reinterpret_cast<const std::byte*>(code);
    const std::span<const std::byte> readable = platform::ReadableAround(tokens);
    if (readable.empty()) return {};
    const auto tokensAt = static_cast<size_t>(tokens - readable.data());
    // Starting at 32 bytes leaves room for all header fields between the beginning and the tokens,
    // so the reads below stay inside the readable range.
    for (size_t distance = kChunksAt; distance <= std::min(tokensAt, kFarthest); ++distance) {
        const auto container = readable.subspan(tokensAt - distance);
        // The first match decides. If its size doesn't reach past the tokens or exceeds what is
        // readable, the result is empty and the search doesn't go on.
        if (WordAt(container, 0) != Code("DXBC")) continue;
        const size_t size = WordAt(container, kSizeAt);
        const bool holdsTokens = size > distance && size <= container.size();
        return holdsTokens ? DebugChunkOf(container.first(size)) : std::vector<std::byte>();
    }
    return {};
}

}  // namespace CORE
