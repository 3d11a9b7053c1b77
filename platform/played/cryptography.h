// The other side of cryptography: of those who encrypt and sign what the driver reads.
#pragma once

#include "platform/cryptography.h"

namespace platform {

Sealed Encrypt(const CipherKey& key, const CipherNonce& nonce, std::string_view text);

// Makes signatures for IsSignatureOf, with a key of its own.
class SigningKey {
public:
    SigningKey();
    ~SigningKey();
    SigningKey(const SigningKey&) = delete;

    std::array<std::byte, 64> PublicKey() const;
    std::array<std::byte, 64> Sign(const Digest& digest) const;

private:
    struct State;
    std::unique_ptr<State> state_;
};

std::string ToBase64(std::span<const std::byte> bytes);

}  // namespace platform
