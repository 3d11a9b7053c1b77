/*
 * Wraps OpenSSL for HMAC-SHA-256 digests, AES-256-GCM text, ECDSA signatures on P-256 and Base64.
 * Keys and signatures pass in and out as bare 64-byte pairs of numbers, and are converted to the
 * library's own forms inside. Decrypt, IsSignatureOf and FromBase64 answer bad input with an empty
 * optional or false, while a failure that reaches Require throws std::bad_alloc. Library objects
 * are held by owners that free them on return and on a throw alike.
 */
#include "platform/played/cryptography.h"

#include <openssl/core_names.h>
#include <openssl/ecdsa.h>
#include <openssl/evp.h>

#include <algorithm>
#include <new>

namespace platform {
namespace {

// Makes a deleter type out of a library's free function, so an owner needs no function pointer at
// run time. unique_ptr doesn't call it for null.
template <auto release>
struct Release {
    void operator()(auto* object) const { release(object); }
};
template <class Object, auto release>
using Owned = std::unique_ptr<Object, Release<release>>;

unsigned char* Bytes(std::byte* data) {
    return reinterpret_cast<unsigned char*>(data);
}
const unsigned char* Bytes(const void* data) {
    return static_cast<const unsigned char*>(data);
}

// These calls fail for lack of memory alone.
void Require(bool succeeded) {
    if (!succeeded) throw std::bad_alloc();
}

}  // namespace

// --- hashes --------------------------------------------------------------------------------------------------------

struct KeyedHash::State {
    // Must stay before the context, which is made from it: members are initialized in the order of
    // their declaration.
    Owned<EVP_MAC, EVP_MAC_free> algorithm{EVP_MAC_fetch(nullptr, "HMAC", nullptr)};
    Owned<EVP_MAC_CTX, EVP_MAC_CTX_free> context{EVP_MAC_CTX_new(algorithm.get())};
};

KeyedHash::KeyedHash(std::span<const std::byte> key) : state_(std::make_unique<State>()) {
    // An array rather than a literal, as the parameter takes a pointer to non-const characters.
    // The length 0 below lets the library measure the string.
    char sha256[] = "SHA256";
    const OSSL_PARAM parameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_MAC_PARAM_DIGEST, sha256, 0),
                                     OSSL_PARAM_construct_end()};
    // To EVP_MAC_init a null key means the one set earlier, and an empty span may hold null. Any
    // other address serves, since no byte is read at length 0.
    const void* start = key.empty() ? sha256 : static_cast<const void*>(key.data());  // an empty key has a place, too
    Require(EVP_MAC_init(state_->context.get(), Bytes(start), key.size(), parameters));
}

// Defined here, where State is complete, because destroying state_ needs the full type.
KeyedHash::~KeyedHash() = default;

void KeyedHash::Add(std::span<const std::byte> data) {
    Require(EVP_MAC_update(state_->context.get(), Bytes(data.data()), data.size()));
}

// Ends the calculation. Nothing here starts the context again, so an object gives one digest,
// after its last Add.
Digest KeyedHash::Finish() {
    Digest digest;
    size_t size;
    Require(EVP_MAC_final(state_->context.get(), Bytes(digest.data()), &size, digest.size()));
    return digest;
}

// Goes through KeyedHash, so the result is an HMAC and differs from a bare SHA-256 of the same
// data.
Digest DigestOf(std::span<const std::byte> data) {
    KeyedHash hash;
    hash.Add(data);
    return hash.Finish();
}

// --- encrypted text ------------------------------------------------------------------------------------------------

namespace {

using Cipher = Owned<EVP_CIPHER_CTX, EVP_CIPHER_CTX_free>;

// Sets up one pass in either direction. No nonce length is passed on, so the nonce must have the
// 12 bytes that GCM assumes by default.
Cipher Start(const CipherKey& key, const CipherNonce& nonce, bool encrypts) {
    static_assert(CipherNonce().size() == 12, "the cipher's own length");
    Cipher cipher(EVP_CIPHER_CTX_new());
    Require(cipher && EVP_CipherInit_ex(cipher.get(), EVP_aes_256_gcm(), nullptr, Bytes(key.data()),
                                        Bytes(nonce.data()), encrypts));
    return cipher;
}

}  // namespace

// The caller must bring a new nonce for each text under the same key; GCM protects neither secrecy
// nor integrity once one repeats. The nonce travels in the result, where Decrypt finds it.
Sealed Encrypt(const CipherKey& key, const CipherNonce& nonce, std::string_view text) {
    // GCM doesn't pad, so the encrypted text is as long as the plain one: 5 bytes stay 5.
    Sealed sealed{nonce, {}, std::vector<std::byte>(text.size())};
    const Cipher cipher = Start(key, nonce, true);
    int written;
    std::byte nothing[16];
    // The order matters: the tag exists only after the final call. That call adds no text in this
    // mode, but still gets a place to write to.
    Require(EVP_CipherUpdate(cipher.get(), Bytes(sealed.text.data()), &written, Bytes(text.data()),
                             static_cast<int>(text.size())) &&
            EVP_CipherFinal_ex(cipher.get(), Bytes(nothing), &written) &&
            EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_AEAD_GET_TAG, sealed.tag.size(), sealed.tag.data()));
    return sealed;
}

std::optional<std::string> Decrypt(const CipherKey& key, const Sealed& sealed) {
    std::string text(sealed.text.size(), '\0');
    const Cipher cipher = Start(key, sealed.nonce, false);
    // A copy, because the control call takes a pointer to non-const data.
    CipherTag tag = sealed.tag;
    int written;
    unsigned char nothing[16];
    // The tag has to be set before the final call, which compares it with the one calculated from
    // the text.
    const bool isWhole = EVP_CIPHER_CTX_ctrl(cipher.get(), EVP_CTRL_AEAD_SET_TAG, tag.size(), tag.data()) &&
                         EVP_CipherUpdate(cipher.get(), reinterpret_cast<unsigned char*>(text.data()), &written,
                                          Bytes(sealed.text.data()), static_cast<int>(sealed.text.size())) &&
                         EVP_CipherFinal_ex(cipher.get(), nothing, &written);
    // What was decrypted leaves only when the tag matched. With another key, or a changed nonce,
    // text or tag, it is dropped.
    return isWhole ? std::optional(std::move(text)) : std::nullopt;
}

// --- signatures ----------------------------------------------------------------------------------------------------

bool IsSignatureOf(const Digest& digest, std::span<const std::byte, 64> signature,
                   std::span<const std::byte, 64> publicKey) {
    // The library's uncompressed form of a point: one byte that names the form, then both
    // coordinates of 32 bytes, 65 in all.
    std::array<std::byte, 65> point{std::byte{POINT_CONVERSION_UNCOMPRESSED}};
    std::ranges::copy(publicKey, point.begin() + 1);
    char curve[] = "P-256";
    OSSL_PARAM parameters[] = {OSSL_PARAM_construct_utf8_string(OSSL_PKEY_PARAM_GROUP_NAME, curve, 0),
                               OSSL_PARAM_construct_octet_string(OSSL_PKEY_PARAM_PUB_KEY, point.data(), point.size()),
                               OSSL_PARAM_construct_end()};
    const Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free> import(EVP_PKEY_CTX_new_from_name(nullptr, "EC", nullptr));
    EVP_PKEY* imported = nullptr;
    Require(import && EVP_PKEY_fromdata_init(import.get()) > 0);
    if (EVP_PKEY_fromdata(import.get(), &imported, EVP_PKEY_PUBLIC_KEY, parameters) <= 0) return false;  // not a point
    // Takes ownership only now, as the import sets the pointer on success.
    const Owned<EVP_PKEY, EVP_PKEY_free> key(imported);

    // The library wants the two numbers in an envelope.
    const Owned<ECDSA_SIG, ECDSA_SIG_free> numbers(ECDSA_SIG_new());
    // The first 32 bytes are r and the rest s, both with the highest byte first. The signature
    // object takes both numbers over and frees them with itself.
    Require(numbers && ECDSA_SIG_set0(numbers.get(), BN_bin2bn(Bytes(signature.data()), 32, nullptr),
                                      BN_bin2bn(Bytes(signature.data() + 32), 32, nullptr)));
    // DER needs 72 bytes at most: each number up to 33 with a leading zero, plus 2 in front of it,
    // and 2 more in front of the pair.
    std::array<unsigned char, 80> envelope;
    unsigned char* end = envelope.data();
    // The call moves its pointer past the end, hence a separate one; the envelope's start is still
    // needed below.
    const int size = i2d_ECDSA_SIG(numbers.get(), &end);

    const Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free> check(EVP_PKEY_CTX_new(key.get(), nullptr));
    Require(size > 0 && check && EVP_PKEY_verify_init(check.get()) > 0);
    // Only 1 means a match. A wrong signature gives 0 and an error may give a negative number, and
    // both become false.
    return EVP_PKEY_verify(check.get(), envelope.data(), static_cast<size_t>(size), Bytes(digest.data()),
                           digest.size()) == 1;
}

struct SigningKey::State {
    // Each object makes a new key pair of its own.
    Owned<EVP_PKEY, EVP_PKEY_free> key{EVP_EC_gen("P-256")};
};

SigningKey::SigningKey() : state_(std::make_unique<State>()) {
    Require(state_->key != nullptr);
}
SigningKey::~SigningKey() = default;

std::array<std::byte, 64> SigningKey::PublicKey() const {
    std::array<std::byte, 65> point;  // its form stands in front
    size_t size;
    Require(EVP_PKEY_get_octet_string_param(state_->key.get(), OSSL_PKEY_PARAM_PUB_KEY, Bytes(point.data()),
                                            point.size(), &size));
    std::array<std::byte, 64> coordinates;
    // Drops the form byte and leaves the 64 bytes that IsSignatureOf expects as a public key.
    std::copy(point.begin() + 1, point.end(), coordinates.begin());
    return coordinates;
}

std::array<std::byte, 64> SigningKey::Sign(const Digest& digest) const {
    const Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free> context(EVP_PKEY_CTX_new(state_->key.get(), nullptr));
    std::array<unsigned char, 80> envelope;
    // Goes in as the room in the envelope and comes back as the length used, which varies with the
    // numbers.
    size_t size = envelope.size();
    Require(context && EVP_PKEY_sign_init(context.get()) > 0 &&
            EVP_PKEY_sign(context.get(), envelope.data(), &size, Bytes(digest.data()), digest.size()) > 0);
    const unsigned char* start = envelope.data();
    const Owned<ECDSA_SIG, ECDSA_SIG_free> numbers(d2i_ECDSA_SIG(nullptr, &start, static_cast<long>(size)));
    std::array<std::byte, 64> signature;
    // Pads with zeros in front, so that s always begins at byte 32: a number of 31 bytes gets one
    // zero.
    Require(numbers && BN_bn2binpad(ECDSA_SIG_get0_r(numbers.get()), Bytes(signature.data()), 32) > 0 &&
            BN_bn2binpad(ECDSA_SIG_get0_s(numbers.get()), Bytes(signature.data() + 32), 32) > 0);
    return signature;
}

// --- text ----------------------------------------------------------------------------------------------------------

std::string ToBase64(std::span<const std::byte> bytes) {
    // Four characters for each group of three bytes, even a begun one: 4 bytes make (4 + 2) / 3 *
    // 4 = 8, and one more place holds the zero.
    std::string text((bytes.size() + 2) / 3 * 4 + 1, '\0');  // it ends with a zero
    EVP_EncodeBlock(reinterpret_cast<unsigned char*>(text.data()), Bytes(bytes.data()), static_cast<int>(bytes.size()));
    text.pop_back();
    return text;
}

std::optional<std::vector<std::byte>> FromBase64(std::string_view text) {
    // Room for three bytes from every four characters, and three to spare; the true size is known
    // only after decoding.
    std::vector<std::byte> bytes(text.size() / 4 * 3 + 3);
    const Owned<EVP_ENCODE_CTX, EVP_ENCODE_CTX_free> decoder(EVP_ENCODE_CTX_new());
    Require(decoder != nullptr);
    EVP_DecodeInit(decoder.get());
    int size = 0, rest = 0;
    // Only negative results are errors; 0 says that the end of the data was reached. The final
    // call refuses characters left over from an incomplete group of four, so 6 without padding
    // give no result.
    if (EVP_DecodeUpdate(decoder.get(), Bytes(bytes.data()), &size, Bytes(text.data()), static_cast<int>(text.size())) <
            0 ||
        EVP_DecodeFinal(decoder.get(), Bytes(bytes.data()) + size, &rest) < 0) {
        return std::nullopt;
    }
    bytes.resize(static_cast<size_t>(size + rest));
    return bytes;
}

}  // namespace platform
