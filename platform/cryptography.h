// The platform's cryptography: hashes, authenticated decryption, signatures, and the text form of such bytes.
#pragma once

#include <array>
#include <cstddef>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace platform {

using Digest = std::array<std::byte, 32>;

// A keyed SHA-256 of everything that is added: only who has the key, which may be empty, can make the same.
class KeyedHash {
public:
    explicit KeyedHash(std::span<const std::byte> key = {});
    ~KeyedHash();
    KeyedHash(const KeyedHash&) = delete;

    void Add(std::span<const std::byte> data);
    Digest Finish();

private:
    struct State;
    std::unique_ptr<State> state_;
};

Digest DigestOf(std::span<const std::byte> data);  // without a key

// Text that was encrypted with AES-256 in Galois/counter mode. The tag proves that it comes from an owner of the key.
using CipherKey = std::array<std::byte, 32>;
using CipherNonce = std::array<std::byte, 12>;
using CipherTag = std::array<std::byte, 16>;
struct Sealed {
    CipherNonce nonce;  // never twice with one key
    CipherTag tag;
    std::vector<std::byte> text;
};
std::optional<std::string> Decrypt(const CipherKey& key, const Sealed& sealed);

// ECDSA on the curve P-256: the key is a point's x and y, the signature r and s, all with their highest byte first.
bool IsSignatureOf(const Digest& digest, std::span<const std::byte, 64> signature,
                   std::span<const std::byte, 64> publicKey);

std::optional<std::vector<std::byte>> FromBase64(std::string_view text);

}  // namespace platform
