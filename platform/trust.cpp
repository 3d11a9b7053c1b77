/*
 * Remembers publishers by the digest of the contents they signed, so equal bytes have the same
 * publisher wherever they lie, and contents that nobody signed in this process have none.
 */
#include "platform/played/trust.h"

#include "platform/cryptography.h"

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

}  // namespace

std::optional<std::string> PublisherOf(std::span<const std::byte> contents) {
    // Computed before locking, so long contents keep nobody waiting.
    const Digest digest = DigestOf(contents);
    const std::scoped_lock lock(TheSignatures().mutex);
    const auto found = TheSignatures().publishers.find(digest);
    return found == TheSignatures().publishers.end() ? std::nullopt : std::optional(found->second);
}

void Sign(std::span<const std::byte> contents, const std::string& publisher) {
    const Digest digest = DigestOf(contents);
    const std::scoped_lock lock(TheSignatures().mutex);
    // Signing the same contents again replaces the publisher.
    TheSignatures().publishers[digest] = publisher;
}

}  // namespace platform
