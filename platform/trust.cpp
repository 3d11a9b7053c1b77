#include "platform/played/trust.h"

#include "platform/cryptography.h"
#include "platform/file.h"

#include <map>
#include <mutex>

namespace platform {
namespace {

struct Signatures {
    std::mutex mutex;
    std::map<Digest, std::string> publishers;
};

Signatures& TheSignatures() {
    static Signatures signatures;
    return signatures;
}

std::optional<Digest> HashOf(const File& file) {
    KeyedHash hash;
    std::vector<std::byte> piece(64 * 1024);
    size_t size = piece.size();
    for (uint64_t offset = 0; size == piece.size(); offset += size) {
        if (file.Read(offset, piece, size) != 0) return std::nullopt;
        hash.Add(std::span(piece).first(size));
    }
    return hash.Finish();
}

}  // namespace

std::optional<std::string> PublisherOf(const File& file) {
    const auto hash = HashOf(file);
    const std::scoped_lock lock(TheSignatures().mutex);
    const auto found = hash ? TheSignatures().publishers.find(*hash) : TheSignatures().publishers.end();
    return found == TheSignatures().publishers.end() ? std::nullopt : std::optional(found->second);
}

void Sign(const File& file, const std::string& publisher) {
    const auto hash = HashOf(file);
    const std::scoped_lock lock(TheSignatures().mutex);
    if (hash) TheSignatures().publishers[*hash] = publisher;
}

}  // namespace platform
