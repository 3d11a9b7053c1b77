#include "platform/played/cryptography.h"

#include <gtest/gtest.h>

namespace {

using namespace platform;

// Bytes from pairs of digits.
template <size_t Count>
std::array<std::byte, Count> Hex(std::string_view digits) {
    std::array<std::byte, Count> bytes;
    for (size_t i = 0; i < Count; ++i)
        bytes[i] = static_cast<std::byte>(std::stoi(std::string(digits.substr(2 * i, 2)), nullptr, 16));
    return bytes;
}

std::span<const std::byte> BytesOf(std::string_view text) {
    return std::as_bytes(std::span(text));
}

TEST(Cryptography, HashesWithAndWithoutKey) {
    KeyedHash hash(BytesOf("key"));
    hash.Add(BytesOf("The quick brown fox "));
    hash.Add(BytesOf("jumps over the lazy dog"));
    EXPECT_EQ(hash.Finish(), Hex<32>("f7bc83f430538424b13298e6aa6fb143ef4d59a14946175997479dbc2d1a3cd8"));
    EXPECT_EQ(KeyedHash().Finish(), Hex<32>("b613679a0814d9ec772f95d778c35fc5ff1697c493715653c6c712144292c5ad"));
}

TEST(Cryptography, DecryptsOnlyWhatItsKeyEncrypted) {
    // A published example of this cipher, and how it looks when anything of it is changed.
    const auto key = Hex<32>("feffe9928665731c6d6a8f9467308308feffe9928665731c6d6a8f9467308308");
    const auto nonce = Hex<12>("cafebabefacedbaddecaf888");
    const auto plain = Hex<16>("d9313225f88406e5a55909c5aff5269a");
    const std::string text(reinterpret_cast<const char*>(plain.data()), plain.size());
    const Sealed sealed = Encrypt(key, nonce, text);
    const auto expected = Hex<16>("522dc1f099567d07f47f37a32a84427d");
    EXPECT_TRUE(std::ranges::equal(sealed.text, expected));
    EXPECT_EQ(Decrypt(key, sealed), text);

    const auto changed = [&](auto change) {
        Sealed other = sealed;
        change(other);
        return Decrypt(key, other);
    };
    EXPECT_FALSE(changed([](Sealed& other) { other.text[3] ^= std::byte{1}; }));
    EXPECT_FALSE(changed([](Sealed& other) { other.tag[15] ^= std::byte{1}; }));
    EXPECT_FALSE(changed([](Sealed& other) { other.nonce[0] ^= std::byte{1}; }));
    EXPECT_FALSE(changed([](Sealed& other) { other.text.pop_back(); }));
    EXPECT_FALSE(Decrypt(Hex<32>(std::string(64, '0')), sealed));
}

TEST(Cryptography, ChecksSignatures) {
    // From RFC 6979: the message "sample", signed with P-256 and SHA-256.
    const auto digest = Hex<32>("af2bdbe1aa9b6ec1e2ade1d694f41fc71a831d0268e9891562113d8a62add1bf");
    const auto key = Hex<64>(
        "60fed4ba255a9d31c961eb74c6356d68c049b8923b61fa6ce669622e60f29fb6"
        "7903fe1008b8bc99a41ae9e95628bc64f2f1b20c2d7e9f5177a3c294d4462299");
    auto signature = Hex<64>(
        "efd48b2aacb6a8fd1140dd9cd45e81d69d2c877b56aaf991c34d0ea84eaf3716"
        "f7cb1c942d657c41d436c7a1b6e29f65f3e900dbb9aff4064dc4ab2f843acda8");
    EXPECT_TRUE(IsSignatureOf(digest, signature, key));
    EXPECT_FALSE(IsSignatureOf(Digest{}, signature, key));
    EXPECT_FALSE(IsSignatureOf(digest, signature, Hex<64>(std::string(128, '1'))));  // no point of the curve
    signature[63] ^= std::byte{1};
    EXPECT_FALSE(IsSignatureOf(digest, signature, key));
    EXPECT_FALSE(IsSignatureOf(digest, std::array<std::byte, 64>{}, key));

    const SigningKey ours;
    EXPECT_TRUE(IsSignatureOf(digest, ours.Sign(digest), ours.PublicKey()));
    EXPECT_FALSE(IsSignatureOf(digest, ours.Sign(digest), key));
}

TEST(Cryptography, WritesBytesAsText) {
    for (const std::string_view text : {"", "f", "fo", "foo", "foob"}) {
        const auto bytes = FromBase64(ToBase64(BytesOf(text)));
        ASSERT_TRUE(bytes);
        EXPECT_TRUE(std::ranges::equal(*bytes, BytesOf(text))) << text;
    }
    EXPECT_EQ(ToBase64(BytesOf("foob")), "Zm9vYg==");
    for (const char* text : {"Zm9", "Zm9v*g==", "Zg===", "Z"}) EXPECT_FALSE(FromBase64(text)) << text;
}

}  // namespace
