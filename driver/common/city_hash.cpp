/*
 * Computes the CityHash functions for 32, 64, 128 and 256 bits. The entry points choose a way by
 * size: short input is mixed in one go, long input runs through a state in blocks, and bytes that
 * don't fill a block are read together with some that were hashed already. Nothing is kept between
 * calls. Constants, rotations, size limits and the order of steps are all part of the result, so
 * after a change to them hashes stored earlier no longer match. Sums and products are meant to
 * wrap around.
 */
#include "driver/common/city_hash.h"

#include <algorithm>
#include <bit>
#include <cstring>
#include <utility>

namespace {

static_assert(std::endian::native == std::endian::little, "input is read as little-endian words");

constexpr uint64_t k0 = 0xC3A5C85C97CB3127, k1 = 0xB492B66FBE98F273, k2 = 0x9AE16A3B2F90404F;
constexpr uint32_t c1 = 0xCC9E2D51, c2 = 0x1B873593, c3 = 0xE6546B64;

template <class Word>
Word Fetch(const uint8_t* from) {
    Word word;
    // Copied, because the address may have any alignment and a cast pointer must not be read then.
    std::memcpy(&word, from, sizeof word);
    return word;
}
uint32_t Fetch32(const uint8_t* from) {
    return Fetch<uint32_t>(from);
}
uint64_t Fetch64(const uint8_t* from) {
    return Fetch<uint64_t>(from);
}

// (a, b, c) becomes (c, a, b).
template <class Word>
void Permute3(Word& a, Word& b, Word& c) {
    // With (1, 2, 3) the first swap gives (2, 1, 3) and the second (3, 1, 2), so the order of the
    // arguments matters.
    std::swap(a, b);
    std::swap(a, c);
}

// --- 32 bits -----------------------------------------------------------------------------------------------------

uint32_t FinalMix(uint32_t h) {
    h = (h ^ h >> 16) * 0x85EBCA6B;
    h = (h ^ h >> 13) * 0xC2B2AE35;
    return h ^ h >> 16;
}

uint32_t Scramble(uint32_t word) {
    return std::rotr(word * c1, 17) * c2;
}
uint32_t Stir(uint32_t h, int rotation) {
    return std::rotr(h, rotation) * 5 + c3;
}
uint32_t Mur(uint32_t a, uint32_t h) {
    return Stir(h ^ Scramble(a), 19);
}

uint32_t Hash32To4(const uint8_t* s, uint32_t size) {
    uint32_t b = 0, c = 9;
    for (uint32_t i = 0; i < size; ++i) {
        // The byte counts as signed: 0xFF adds 0xFFFFFFFF, not 255. Unsigned bytes would change
        // the hash of text beyond ASCII.
        b = b * c1 + static_cast<uint32_t>(static_cast<int8_t>(s[i]));
        c ^= b;
    }
    return FinalMix(Mur(b, Mur(size, c)));
}

uint32_t Hash32To12(const uint8_t* s, uint32_t size) {
    const uint32_t a = size + Fetch32(s);
    const uint32_t b = size * 5 + Fetch32(s + size - 4);
    // The offset is 0 for sizes 5 to 7 and 4 for 8 to 12. With 12 bytes the three reads start at
    // 0, 8 and 4; with fewer they overlap.
    const uint32_t c = 9 + Fetch32(s + (size >> 1 & 4));
    return FinalMix(Mur(c, Mur(b, Mur(a, size * 5))));
}

uint32_t Hash32To24(const uint8_t* s, uint32_t size) {
    uint32_t h = size;
    // With 24 bytes the six reads take each byte once. With 13 they start at 2, 4, 5, 6, 0 and 9
    // and overlap.
    for (const uint8_t* at : {s + (size >> 1) - 4, s + 4, s + size - 8, s + (size >> 1), s, s + size - 4}) {
        h = Mur(Fetch32(at), h);
    }
    return FinalMix(h);
}

// --- 64 bits -----------------------------------------------------------------------------------------------------

uint64_t ShiftMix(uint64_t value) {
    return value ^ value >> 47;
}

uint64_t HashLen16(uint64_t u, uint64_t v, uint64_t mul = 0x9DDFEA08EB382D69) {
    const uint64_t a = ShiftMix((u ^ v) * mul);
    return ShiftMix((v ^ a) * mul) * mul;
}

uint64_t Hash64To16(const uint8_t* s, size_t size) {
    // Eight zeros and nine zeros give the same words below, so the size has to tell them apart.
    // The factor stays odd, as k2 is, and multiplying by it loses nothing.
    const uint64_t mul = k2 + size * 2;
    if (size >= 8) {
        const uint64_t a = Fetch64(s) + k2, b = Fetch64(s + size - 8);
        return HashLen16(std::rotr(b, 37) * mul + a, (std::rotr(a, 25) + b) * mul, mul);
    }
    if (size >= 4) return HashLen16(size + (uint64_t{Fetch32(s)} << 3), Fetch32(s + size - 4), mul);
    // Empty input has to leave before s[0] is read, and its pointer may be null.
    if (size == 0) return k2;
    // First, middle and last byte: with size 1 they are the same one, with 3 they are s[0], s[1]
    // and s[2].
    const uint32_t y = s[0] + (uint32_t{s[size >> 1]} << 8);
    const uint32_t z = static_cast<uint32_t>(size) + (uint32_t{s[size - 1]} << 2);
    return ShiftMix(y * k2 ^ z * k0) * k2;
}

// Needs at least 16 bytes. Two words from each end cover up to 32; with 17 bytes the two halves
// share 15.
uint64_t Hash64To32(const uint8_t* s, size_t size) {
    const uint64_t mul = k2 + size * 2;
    const uint64_t a = Fetch64(s) * k1, b = Fetch64(s + 8);
    const uint64_t c = Fetch64(s + size - 8) * mul, d = Fetch64(s + size - 16) * k2;
    return HashLen16(std::rotr(a + b, 43) + std::rotr(c, 30) + d, a + std::rotr(b + k2, 18) + c, mul);
}

// Four words from each end cover up to 64 bytes. Below 32 the reads would leave the input.
uint64_t Hash64To64(const uint8_t* s, size_t size) {
    const uint64_t mul = k2 + size * 2;
    const uint64_t a = Fetch64(s) * k2, b = Fetch64(s + 8);
    const uint64_t c = Fetch64(s + size - 24), d = Fetch64(s + size - 32);
    const uint64_t e = Fetch64(s + 16) * k2, f = Fetch64(s + 24) * 9;
    const uint64_t g = Fetch64(s + size - 8), h = Fetch64(s + size - 16) * mul;
    const uint64_t u = std::rotr(a + g, 43) + (std::rotr(b, 30) + c) * 9;
    const uint64_t v = ((a + g) ^ d) + f + 1;
    const uint64_t w = __builtin_bswap64((u + v) * mul) + h;
    const uint64_t x = std::rotr(e + f, 42) + c;
    const uint64_t y = (__builtin_bswap64((v + w) * mul) + g) * mul;
    const uint64_t z = e + f + c;
    const uint64_t last = __builtin_bswap64((x + z) * mul + y) + b;
    return ShiftMix((z + last) * mul + d + h) * mul + x;
}

struct Pair {
    uint64_t first, second;
};

// Mixes 32 bytes into two seeds by additions and rotations alone, which is quick; the multiplying
// is left to the callers.
Pair WeakHash32(const uint8_t* s, uint64_t a, uint64_t b) {
    a += Fetch64(s);
    const uint64_t start = a, last = Fetch64(s + 24);
    b = std::rotr(b + a + last, 21);
    a += Fetch64(s + 8) + Fetch64(s + 16);
    return {a + last, b + std::rotr(a, 44) + start};
}

// What the long 64-bit and 128-bit hashes carry from one 64-byte block to the next.
struct BlockState {
    uint64_t x, y, z;
    Pair v, w;

    // Takes in 64 bytes. The lines use what those above them changed, so they can't be reordered.
    // The swap gives x and z each other's role in the next block.
    void Add(const uint8_t* s) {
        x = std::rotr(x + y + v.first + Fetch64(s + 8), 37) * k1;
        y = std::rotr(y + v.second + Fetch64(s + 48), 42) * k1;
        x ^= w.second;
        y += v.first + Fetch64(s + 40);
        z = std::rotr(z + w.first, 33) * k1;
        v = WeakHash32(s, v.second * k1, x + w.first);
        w = WeakHash32(s + 32, z + w.second, y + Fetch64(s + 16));
        std::swap(z, x);
    }
};

// --- 128 bits ----------------------------------------------------------------------------------------------------

Uint128 CityMurmur(const uint8_t* s, size_t size, Uint128 seed) {
    uint64_t a = seed.low, b = seed.high, c, d;
    if (size <= 16) {
        a = ShiftMix(a * k1) * k1;
        c = b * k1 + Hash64To16(s, size);
        d = ShiftMix(a + (size >= 8 ? Fetch64(s) : c));
    } else {
        c = HashLen16(Fetch64(s + size - 8) + k1, a);
        d = HashLen16(b + size, c + Fetch64(s + size - 16));
        a += d;
        // The last 16 bytes were read above, so the loop may stop short of them: 33 bytes take two
        // steps, at 0 and 16.
        for (const uint8_t* end = s + size - 16; s < end; s += 16) {
            a = (a ^ ShiftMix(Fetch64(s) * k1) * k1) * k1;
            b ^= a;
            c = (c ^ ShiftMix(Fetch64(s + 8) * k1) * k1) * k1;
            d ^= c;
        }
    }
    a = HashLen16(a, c);
    b = HashLen16(d, b);
    return {a ^ b, HashLen16(b, a)};
}

// Needs at least 128 bytes, since the reads for the rest may begin up to 31 bytes in front of it.
Uint128 LongHash128(const uint8_t* s, size_t size, Uint128 seed) {
    BlockState state{seed.low, seed.high, size * k1, {}, {}};
    auto& [x, y, z, v, w] = state;
    v.first = std::rotr(y ^ k1, 49) * k1 + Fetch64(s);
    v.second = std::rotr(v.first, 42) * k1 + Fetch64(s + 8);
    w.first = std::rotr(y + z, 35) * k1 + x;
    w.second = std::rotr(x + Fetch64(s + 88), 53) * k1;
    for (; size >= 128; size -= 128, s += 128) {
        state.Add(s);
        state.Add(s + 64);
    }
    x += std::rotr(v.first + z, 49) * k0;
    y = y * k0 + std::rotr(w.second, 37);
    z = z * k0 + std::rotr(w.first, 27);
    w.first *= 9;
    v.first *= k0;
    // The rest is taken from the end in steps of 32 bytes; the last step reaches back into hashed bytes.
    for (size_t done = 0; done < size;) {
        done += 32;
        // With 2 bytes left, the only step starts 30 bytes before them.
        const uint8_t* tail = s + size - done;
        y = std::rotr(x + y, 42) * k0 + v.second;
        w.first += Fetch64(tail + 16);
        x = x * k0 + w.first;
        z += w.second + Fetch64(tail);
        w.second += v.first;
        v = WeakHash32(tail, v.first + z, v.second);
        v.first *= k0;
    }
    x = HashLen16(x, v.first);
    y = HashLen16(y + z, w.first);
    return {HashLen16(x + v.second, w.second) + y, HashLen16(x + w.second, y + v.second)};
}

// --- 256 bits, on CRC-32C ----------------------------------------------------------------------------------------

// Row k advances a byte that has k more bytes behind it, so that eight bytes take one step.
constexpr auto kCrcTable = [] {
    // The polynomial with its bits reversed, to go with shifts to the right. Entry 0x80 of row 0
    // is the polynomial itself: seven shifts bring the bit down, and the eighth puts the
    // polynomial in.
    constexpr uint32_t kCastagnoli = 0x82F63B78;
    std::array<std::array<uint32_t, 256>, 8> table{};
    for (uint32_t byte = 0; byte < 256; ++byte) {
        uint32_t crc = byte;
        for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ (crc & 1 ? kCastagnoli : 0);
        table[0][byte] = crc;
    }
    for (size_t row = 1; row < table.size(); ++row) {
        for (size_t byte = 0; byte < 256; ++byte) {
            const uint32_t before = table[row - 1][byte];
            table[row][byte] = before >> 8 ^ table[0][before & 0xFF];
        }
    }
    return table;
}();

// Gives what the CRC32 instruction of x86 gives for 64 bits: the high half of crc is ignored, and
// nothing is inverted before or after.
uint64_t Crc32c(uint64_t crc, uint64_t word) {
    word ^= static_cast<uint32_t>(crc);
    uint32_t result = 0;
    // The lowest byte comes first and has seven more behind it, hence row 7.
    for (size_t row = kCrcTable.size(); row-- > 0; word >>= 8) result ^= kCrcTable[row][word & 0xFF];
    return result;
}

struct CrcState {
    uint64_t a, b, c, d, e, f, g, h, x, y, z;

    // Takes in 40 bytes.
    void Add(const uint8_t* s, int rotation) {
        // The three checksums change places before each step, so that none is fed by the same sum
        // all the time.
        Permute3(x, z, y);
        b += Fetch64(s);
        c += Fetch64(s + 8);
        d += Fetch64(s + 16);
        e += Fetch64(s + 24);
        f += Fetch64(s + 32);
        a += b;
        h += f;
        b += c;
        f += d;
        g += e;
        e += z;
        g += x;
        z = Crc32c(z, b + g);
        y = Crc32c(y, e + h);
        x = Crc32c(x, f + a);
        e = std::rotr(e, rotation);
        c += e;
    }
};

// Needs at least 240 bytes; the set-up alone reads as far as byte 191. The first c and d are also
// kept in the result, where they meet the final state.
std::array<uint64_t, 4> LongHashCrc256(const uint8_t* s, size_t size, uint32_t seed) {
    CrcState state{.a = Fetch64(s + 56) + k0,
                   .b = Fetch64(s + 96) + k0,
                   .c = HashLen16(Fetch64(s + 96) + k0, size),
                   .d = Fetch64(s + 120) * k0 + size,
                   .e = Fetch64(s + 184) + seed,
                   .f = 0,
                   .g = 0,
                   .h = 0,
                   .x = seed,
                   .y = 0,
                   .z = 0};
    auto& [a, b, c, d, e, f, g, h, x, y, z] = state;
    h = c + d;
    std::array<uint64_t, 4> result{c, d, 0, 0};

    for (; size >= 240; size -= 240, s += 240) {
        state.Add(s, 0);
        Permute3(a, h, c);
        state.Add(s + 40, 33);
        Permute3(a, h, f);
        state.Add(s + 80, 0);
        Permute3(b, h, f);
        state.Add(s + 120, 42);
        Permute3(b, h, d);
        state.Add(s + 160, 0);
        Permute3(b, h, e);
        state.Add(s + 200, 33);
        Permute3(a, h, e);
    }
    for (; size >= 40; size -= 40, s += 40) {
        state.Add(s, 29);
        e ^= std::rotr(a, 20);
        h += std::rotr(b, 30);
        g ^= std::rotr(c, 40);
        f += std::rotr(d, 34);
        Permute3(c, h, g);
    }
    if (size > 0) {
        // With 250 bytes 10 are left, and this step reads 210 to 249, of which 30 were hashed
        // before.
        state.Add(s + size - 40, 33);
        e ^= std::rotr(a, 43);
        h += std::rotr(b, 42);
        g ^= std::rotr(c, 41);
        f += std::rotr(d, 40);
    }

    result[0] ^= h;
    result[1] ^= g;
    g += h;
    a = HashLen16(a, g + z);
    // Both come from Crc32c and have 32 bits at most, so y fills the empty high half of x.
    x += y << 32;
    b += x;
    c = HashLen16(c, z) + h;
    d = HashLen16(d, e + result[0]);
    g += e;
    h += HashLen16(x, f);
    e = HashLen16(a, d) + g;
    z = HashLen16(b, c) + a;
    y = HashLen16(g, h) + c;
    result[0] = e + z + y + x;
    a = ShiftMix((a + y) * k0) * k0 + b;
    result[1] += a + result[0];
    a = ShiftMix(a * k0) * k0 + c;
    result[2] = a + result[1];
    a = ShiftMix((a + e) * k0) * k0;
    result[3] = a + result[2];
    return result;
}

}  // namespace

uint32_t CityHash32(const void* data, size_t size) {
    const auto* s = static_cast<const uint8_t*>(data);
    const auto size32 = static_cast<uint32_t>(size);
    if (size <= 4) return Hash32To4(s, size32);
    if (size <= 12) return Hash32To12(s, size32);
    if (size <= 24) return Hash32To24(s, size32);

    const uint8_t* end = s + size;
    uint32_t h = Stir(Stir(size32 ^ Scramble(Fetch32(end - 4)), 19) ^ Scramble(Fetch32(end - 16)), 19);
    uint32_t g = Stir(Stir(c1 * size32 ^ Scramble(Fetch32(end - 8)), 19) ^ Scramble(Fetch32(end - 12)), 19);
    uint32_t f = Stir(c1 * size32 + Scramble(Fetch32(end - 20)), 19);
    // The last 20 bytes went into h, g and f above. So 40 bytes take one block here, and 41 take
    // two, which overlap those.
    for (size_t left = (size - 1) / 20; left != 0; --left, s += 20) {
        const uint32_t a0 = Scramble(Fetch32(s)), a1 = Fetch32(s + 4), a4 = Fetch32(s + 16);
        h = Stir(h ^ a0, 18);
        f = std::rotr(f + a1, 19) * c1;
        g = Stir(g + Scramble(Fetch32(s + 8)), 18);
        h = Stir(h ^ (Scramble(Fetch32(s + 12)) + a1), 19);
        g = __builtin_bswap32(g ^ a4) * 5;
        h = __builtin_bswap32(h + a4 * 5);
        f += a0;
        Permute3(f, h, g);
    }
    const auto finish = [](uint32_t value) { return std::rotr(std::rotr(value, 11) * c1, 17) * c1; };
    h = std::rotr(Stir(h + finish(g), 19), 17) * c1;
    return std::rotr(Stir(h + finish(f), 19), 17) * c1;
}

uint64_t CityHash64(const void* data, size_t size) {
    const auto* s = static_cast<const uint8_t*>(data);
    if (size <= 16) return Hash64To16(s, size);
    if (size <= 32) return Hash64To32(s, size);
    if (size <= 64) return Hash64To64(s, size);

    const uint8_t* end = s + size;
    uint64_t x = Fetch64(end - 40);
    const uint64_t y = Fetch64(end - 16) + Fetch64(end - 56);
    const uint64_t z = HashLen16(Fetch64(end - 48) + size, Fetch64(end - 24));
    const Pair v = WeakHash32(end - 64, size, z), w = WeakHash32(end - 32, y + k1, x);
    x = x * k1 + Fetch64(s);
    BlockState state{x, y, z, v, w};
    // 128 bytes take one block and 129 take two; the last 64 bytes are in the start state already.
    for (size_t left = (size - 1) / 64; left != 0; --left, s += 64) state.Add(s);
    return HashLen16(HashLen16(state.v.first, state.w.first) + ShiftMix(state.y) * k1 + state.z,
                     HashLen16(state.v.second, state.w.second) + state.x);
}

uint64_t CityHash64WithSeeds(const void* data, size_t size, uint64_t seed0, uint64_t seed1) {
    // The seeds come in only at the end, so two inputs with the same CityHash64 stay equal under
    // any seeds.
    return HashLen16(CityHash64(data, size) - seed0, seed1);
}

Uint128 CityHash128(const void* data, size_t size) {
    const auto* s = static_cast<const uint8_t*>(data);
    if (size < 16) return CityHash128WithSeed(s, size, {k0, k1});
    // The first 16 bytes serve as the seed. Of 20 bytes 4 are left for CityMurmur; from 144 on,
    // LongHash128 gets the rest.
    return CityHash128WithSeed(s + 16, size - 16, {Fetch64(s), Fetch64(s + 8) + k0});
}

Uint128 CityHash128WithSeed(const void* data, size_t size, Uint128 seed) {
    const auto* s = static_cast<const uint8_t*>(data);
    return size < 128 ? CityMurmur(s, size, seed) : LongHash128(s, size, seed);
}

// Below this size the CRC steps don't pay.
constexpr size_t kShortForCrc = 900;

Uint128 CityHashCrc128(const void* data, size_t size) {
    // The two ways give different hashes for the same bytes, so moving the limit changes results
    // for the sizes in between.
    if (size <= kShortForCrc) return CityHash128(data, size);
    const auto hash = CityHashCrc256(data, size);
    return {hash[2], hash[3]};
}

std::array<uint64_t, 4> CityHashCrc256(const void* data, size_t size) {
    constexpr size_t kShortest = 240;
    const auto* s = static_cast<const uint8_t*>(data);
    if (size >= kShortest) return LongHashCrc256(s, size, 0);
    std::array<uint8_t, kShortest> padded{};
    // memcpy must not get a null pointer even for no bytes, and empty input may have one.
    if (size != 0) std::memcpy(padded.data(), s, size);
    // The padding hides the size, so it becomes the seed; else 3 bytes would equal the same 3 with
    // a zero behind them. It is at least 0xFFFFFF10 and never the 0 of longer input.
    return LongHashCrc256(padded.data(), kShortest, ~static_cast<uint32_t>(size));
}
