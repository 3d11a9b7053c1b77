/*
 * Wraps a shader's tokens in a container with a single chunk, and finds tokens again in containers
 * that may hold other chunks too. Packing writes header and tokens back to back; finding ignores
 * the header's offsets and sizes and searches for the chunk's name instead.
 */
#include "ddi/shader_container.h"

#include <array>
#include <cstring>

namespace {

constexpr std::array<char, 4> kTokens = {'S', 'H', 'D', 'R'};

struct ChunkHeader {
    std::array<char, 4> name;
    uint32_t bytes;
};

// One chunk offset makes this part 36 bytes, where the chunk then starts; n tokens give 44 + 4n
// bytes.
struct ContainerHeader {
    std::array<char, 4> name = {'D', 'X', 'B', 'C'};
    std::array<uint32_t, 4> checksum{};
    uint32_t version = 1, bytes = 0, chunks = 1, firstChunk = 36;
    ChunkHeader chunk{kTokens, 0};
};
static_assert(sizeof(ContainerHeader) == 36 + sizeof(ChunkHeader));

}  // namespace

std::vector<std::byte> PackShader(const AssembledShader& shader) {
    ContainerHeader header;
    header.chunk.bytes = shader.tokens.size() * sizeof(UINT);
    header.bytes = sizeof header + header.chunk.bytes;
    std::vector<std::byte> packed(header.bytes);
    std::memcpy(packed.data(), &header, sizeof header);
    std::memcpy(packed.data() + sizeof header, shader.Code(), header.chunk.bytes);
    return packed;
}

// The tokens say themselves how many they are, behind their version.
const UINT* FindTokens(std::span<const std::byte> container) {
    constexpr size_t kLeastBytes = 2 * sizeof(UINT);
    for (size_t at = 0; at + sizeof(ChunkHeader) + kLeastBytes <= container.size(); at += sizeof(UINT)) {
        const std::span chunk = container.subspan(at + sizeof(ChunkHeader));
        UINT count;
        std::memcpy(&count, chunk.data() + sizeof count, sizeof count);
        // The name could also turn up inside other data, so the count must fit the remaining bytes
        // too.
        if (std::memcmp(container.data() + at, kTokens.data(), kTokens.size()) == 0 &&
            count <= chunk.size() / sizeof(UINT))
            return reinterpret_cast<const UINT*>(chunk.data());
    }
    return nullptr;
}
